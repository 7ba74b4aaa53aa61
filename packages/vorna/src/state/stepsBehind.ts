/** What one writer does while somebody else changes the document: neither it nor its undo steps take back what the other has done. */
import { isEqual, sumBy } from 'es-toolkit'
import { type JSONOpList, type } from 'ot-json1'
import type { IBlockState, IHistorySelection, IStateOperation } from '../types'
import { sameEnds } from '../utils/ranges'
import { changeOperation, textChange } from './changeOperation'
import type { IHistoryEntry } from './historyEntry'
import { JSONState } from './jsonState'
import { applyOperation, isEmptyOperation } from './operations'
import { rewriteBlock } from './rewriteBlock'

type States = readonly IBlockState[]

/** Stands between two texts, and in none. */
const BREAK = '\ue000'

function textsOf(states: States): string[] {
  const texts: string[] = []
  for (const state of states) rewriteBlock(state, (text) => texts[texts.push(text) - 1] ?? text)
  return texts
}

/** How much an operation brings into a document. */
function broughtBy(operation: unknown): number {
  if (Array.isArray(operation)) return sumBy(operation, (part) => (typeof part === 'object' ? broughtBy(part) : 0))
  const { es = [], i }: { es?: readonly unknown[]; i?: unknown } = Object(operation)
  const typed = es.filter((part) => typeof part === 'string').join('')
  return typed.length + (i === undefined ? 0 : JSON.stringify(i).length)
}

/**
 * Two edits of one document, an own one and somebody else's. Where the own one joins blocks, or puts another one in their
 * place, their new words go on in the text that stands there then. Null where there is none.
 */
function withTheirWords(before: States, own: States, theirs: States): States | null {
  const { start, end } = sameEnds(before, own, isEqual)
  const runOf = (states: States) => states.slice(start, states.length - end)
  const [old = '', next = '', other = ''] = [before, own, theirs].map((states) => textsOf(runOf(states)).join(BREAK))
  const editTo = (text: string): JSONOpList => [0, 'text', { es: textChange(old, text) }]
  const edit: IStateOperation = JSONState.transform(editTo(other), editTo(next), 'right')
  const [merged] = textsOf(applyOperation<States>([{ name: 'paragraph', text: next }], edit))
  const texts = merged?.split(BREAK) ?? []
  if (theirs.length !== before.length || texts.length !== textsOf(runOf(own)).length) return null
  const run = runOf(own).map((state) => rewriteBlock(state, (text) => texts.shift() ?? text))
  return [...theirs.slice(0, start), ...run, ...theirs.slice(theirs.length - end)]
}

/** The words of each text, without the white space and the backslashes that may come and go as it is written. */
const wordsOf = (states: States) =>
  textsOf(states)
    .map((text) => text.replace(/[\s\\]+/g, ''))
    .filter(Boolean)

/**
 * What others have made of the text `read`, for a document that holds what no text can say, such as an empty paragraph
 * that was just begun. That outlives their change, but where not all they have written would be there.
 */
export function changeOfOthers(document: States, read: States, theirs: States): IStateOperation {
  const change = JSONState.transform(changeOperation(read, theirs), changeOperation(read, document), 'left')
  const isWhole = (states: States) => isEqual(wordsOf(states), wordsOf(theirs))
  if (isWhole(applyOperation(document, change))) return change
  const both = withTheirWords(read, document, theirs)
  return changeOperation(document, both && isWhole(both) ? both : theirs)
}

/** Moves the steps, newest first, behind a change that is not to be undone. They end where one would take it back. */
export function moveStepsBehind(
  stack: readonly IHistoryEntry[],
  change: IStateOperation,
  state: States | null,
): IHistoryEntry[] {
  let running = change
  const moved: IHistoryEntry[] = []
  for (const [index, entry] of [...stack.entries()].reverse()) {
    let operation = JSONState.transform(entry.operation, running, 'left')
    const wayBack = moveBehind(entry.wayBack, running)
    let next = JSONState.transform(running, entry.operation, 'right')
    if (broughtBy(next) < broughtBy(running)) {
      const before =
        state && stack.slice(index + 1).reduceRight((all, newer) => applyOperation(all, newer.operation), state)
      const own = before && applyOperation(before, entry.operation)
      const theirs = before && applyOperation(before, running)
      const both = before && own && theirs && withTheirWords(before, own, theirs)
      if (!both) break
      operation = changeOperation(theirs, both)
      next = changeOperation(own, both)
    }
    running = next
    if (!isEmptyOperation(operation) || entry.text)
      moved.unshift({ ...entry, operation, selection: moveBehind(entry.selection, running), wayBack })
  }
  return moved
}

/** Null where its text has gone. */
export function moveBehind(
  selection: IHistorySelection | null = null,
  change: IStateOperation,
): IHistorySelection | null {
  if (!selection || isEmptyOperation(change)) return selection
  const [anchor, focus] = [selection.anchor, selection.focus].map(({ path, offset }) => {
    const place = type.transformPosition([...path, offset], change)
    return place && { path: place.slice(0, -1), offset: Number(place.at(-1)) }
  })
  return anchor && focus ? { ...selection, anchor, focus } : null
}
