/** Where an undo step has changed the document: who ticks a box, or writes in plain text, has his caret elsewhere. */
import { isEqual } from 'es-toolkit'
import type { IBlockState, IHistorySelection, JSONPath } from '../types'
import { changeBetween, sameEnds } from '../utils/ranges'

type States = readonly IBlockState[]

interface IChangedPlace {
  /** Of the siblings that have changed. */
  parent: JSONPath
  first: number
  last: number
  /** Behind what has changed in the first one's text. */
  offset: number | null
}

export function changedPlace(before: States, after: States, parent: JSONPath = []): IChangedPlace {
  const { start, end } = sameEnds(before, after, isEqual)
  const place = { parent, first: Math.min(start, after.length - 1), last: after.length - end - 1, offset: null }
  const [old, next] = [before[start], after[start]]
  if (!old || !next || before.length !== after.length || place.last !== start) return place
  if ('text' in old && 'text' in next) {
    const change = changeBetween(old.text, next.text)
    return { ...place, offset: change.end + change.growth }
  }
  const isInside = 'children' in old && 'children' in next && !isEqual(old.children, next.children)
  return isInside ? changedPlace(old.children, next.children, [...parent, start, 'children']) : place
}

/** In it, or in the block above or below. */
export function isNear({ anchor }: IHistorySelection, { parent, first, last }: IChangedPlace): boolean {
  const sibling = Number(anchor.path[parent.length])
  return parent.every((step, at) => step === anchor.path[at]) && sibling >= first - 1 && sibling <= last + 1
}
