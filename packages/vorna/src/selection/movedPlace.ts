/** Where a caret stays with its words when another text of the same document takes its place. */
import { isEqual } from 'es-toolkit'
import type { IBlockState, IHistorySelection, JSONPath } from '../types'
import { sameEnds } from '../utils/ranges'

type End = IHistorySelection['anchor']
type States = readonly IBlockState[]

export function movedSelection(selection: IHistorySelection, before: States, after: States): IHistorySelection {
  const move = movesBetween(before, after)
  return { ...selection, anchor: move(selection.anchor), focus: move(selection.focus) }
}

/** Where a place of the one document is in the other. */
export function movesBetween(before: States, after: States): (end: End) => End {
  const { start: head, end: tail } = sameEnds(before, after, isEqual)
  return ({ offset, path }) => {
    const index = Number(path[0])
    const at = (moved: number): JSONPath => [moved, ...path.slice(1)]
    if (index < head) return { offset, path }
    if (index >= before.length - tail) return { offset, path: at(index + after.length - before.length) }
    const text = textAt(before, path)
    const start = Math.max(0, offset - NEAR)
    const words = text.slice(start, offset + NEAR)
    for (let moved = head; words.trim() && moved < after.length - tail; moved++) {
      const place = textAt(after, at(moved)).indexOf(words)
      if (place >= 0) return { offset: place + offset - start, path: at(moved) }
    }
    return { offset: movedOffset(text, textAt(after, path), offset), path }
  }
}

/** Letters on either side by which a place is known again. */
const NEAR = 12

export function textAt(states: States, path: JSONPath): string {
  let value: unknown = states
  for (const key of path) value = typeof value === 'object' && value !== null ? Reflect.get(value, key) : undefined
  return typeof value === 'string' ? value : ''
}

/** What was written before or behind a place moves it along. */
export function movedOffset(before: string, after: string, offset: number): number {
  if (after.startsWith(before.slice(0, offset))) return offset
  const rest = before.slice(offset)
  return after.endsWith(rest) ? after.length - rest.length : Math.min(offset, after.length)
}
