import type { JSONOpList } from 'ot-json1'
import type { IHistoryEntry } from '../state/historyEntry'
import type { IBlockState, IHistorySelection, IStateOperation, JSONPath } from '../types'
import { sameEnds } from '../utils/ranges'
import { applyOperation, together } from './operations'
import { type Rewrite, rewriteBlock } from './rewriteBlock'

/** Old text → the text that is to stand in its place. */
export type TextReplacements = ReadonlyMap<string, string>

export function replaceTexts(text: string, replacements: TextReplacements): string {
  let replaced = text
  for (const [old, next] of replacements) if (replaced.includes(old)) replaced = replaced.replaceAll(old, () => next)
  return replaced
}

/**
 * The steps of an undo or redo stack as if the texts had been others in every document that they lead through,
 * beginning with the current one. Steps that touch no such text stay as they are.
 */
export function rewriteSteps(
  steps: readonly IHistoryEntry[],
  current: readonly IBlockState[],
  rewrite: Rewrite,
): IHistoryEntry[] {
  const known = new Map<IBlockState, IBlockState>()
  const replacedBlock = (state: IBlockState): IBlockState => {
    const replaced = known.get(state) ?? rewriteBlock(state, rewrite)
    known.set(state, replaced)
    return replaced
  }
  const replacedSteps: IHistoryEntry[] = []
  let before = current
  for (const step of steps.toReversed()) {
    const after = applyOperation(before, step.operation)
    const isTouched = [...changedRun(before, after)].some((state) => replacedBlock(state) !== state)
    const operation = isTouched ? replaceRun(before.map(replacedBlock), after.map(replacedBlock)) : step.operation
    const selection = isTouched ? moveSelection(step.selection, after, rewrite) : step.selection
    const wayBack = isTouched ? moveSelection(step.wayBack, before, rewrite) : step.wayBack
    replacedSteps.unshift({ ...step, operation, selection, wayBack })
    before = after
  }
  return replacedSteps
}

/** Its offsets count the texts of the given document. */
function moveSelection(
  selection: IHistorySelection | null = null,
  states: readonly IBlockState[],
  rewrite: Rewrite,
): IHistorySelection | null {
  if (!selection) return null
  const move = <T extends { path: JSONPath; offset: number }>(end: T): T => {
    const block: IBlockState = Object(end.path.slice(0, -1).reduce<unknown>((value, key) => Object(value)[key], states))
    if (!('text' in block)) return end
    const before = block.text.slice(0, end.offset)
    return { ...end, offset: end.offset + rewrite(before, block).length - before.length }
  }
  return { ...selection, anchor: move(selection.anchor), focus: move(selection.focus) }
}

type IsSame = (one: IBlockState, other: IBlockState) => boolean

/** The stretch in which two documents differ: they share all blocks around it. */
function differingRun(before: readonly IBlockState[], after: readonly IBlockState[], isSame?: IsSame) {
  const { start, end } = sameEnds(before, after, isSame)
  return { start, beforeEnd: before.length - end, afterEnd: after.length - end }
}

function* changedRun(before: readonly IBlockState[], after: readonly IBlockState[]): Generator<IBlockState, void> {
  const { start, beforeEnd, afterEnd } = differingRun(before, after)
  yield* before.slice(start, beforeEnd)
  yield* after.slice(start, afterEnd)
}

export function replaceRun(
  before: readonly IBlockState[],
  after: readonly IBlockState[],
  isSame?: IsSame,
): IStateOperation {
  const { start, beforeEnd, afterEnd } = differingRun(before, after, isSame)
  const branches: JSONOpList[] = []
  for (let at = start; at < Math.max(beforeEnd, afterEnd); at++) {
    const inserted = at < afterEnd ? after[at] : undefined
    branches.push([at, { ...(at < beforeEnd && { r: true }), ...(inserted && { i: inserted }) }])
  }
  return together(branches)
}
