import type { JSONOpList } from 'ot-json1'
import type { IBlockState, IHistoryEntry, IHistorySelection, IStateOperation, JSONPath } from '../types'
import { applyOperation } from './operations'

/** Old text → the text that is to stand in its place. */
export type TextReplacements = ReadonlyMap<string, string>

export function replaceTexts(text: string, replacements: TextReplacements): string {
  let replaced = text
  for (const [old, next] of replacements) if (replaced.includes(old)) replaced = replaced.replaceAll(old, () => next)
  return replaced
}

/**
 * The steps of an undo or redo stack as if the texts had been replaced in every document that they lead through,
 * beginning with the current one. Steps that touch no such text stay as they are.
 */
export function replaceInSteps(
  steps: readonly IHistoryEntry[],
  current: readonly IBlockState[],
  replacements: TextReplacements,
): IHistoryEntry[] {
  const known = new Map<IBlockState, IBlockState>()
  const replacedBlock = (state: IBlockState): IBlockState => {
    const replaced = known.get(state) ?? replaceInBlock(state, replacements)
    known.set(state, replaced)
    return replaced
  }
  const replacedSteps: IHistoryEntry[] = []
  let before = current
  for (const step of steps.toReversed()) {
    const after = applyOperation(before, step.operation)
    const isTouched = [...changedRun(before, after)].some((state) => replacedBlock(state) !== state)
    const operation = isTouched ? replaceRun(before.map(replacedBlock), after.map(replacedBlock)) : step.operation
    const selection = isTouched ? moveSelection(step.selection, after, replacements) : step.selection
    replacedSteps.unshift({ ...step, operation, selection })
    before = after
  }
  return replacedSteps
}

function replaceInBlock(state: IBlockState, replacements: TextReplacements): IBlockState {
  if ('text' in state) {
    const text = replaceTexts(state.text, replacements)
    return text === state.text ? state : { ...state, text }
  }
  const children = state.children.map((child) => replaceInBlock(child, replacements))
  const isSame = children.every((child, index) => child === state.children[index])
  return isSame ? state : Object.assign({}, state, { children })
}

/** Its offsets count the texts of the document that the step leads to. */
function moveSelection(
  selection: IHistorySelection | null,
  states: readonly IBlockState[],
  replacements: TextReplacements,
): IHistorySelection | null {
  if (!selection) return null
  const move = <T extends { path: JSONPath; offset: number }>(end: T): T => {
    const text = end.path.reduce<unknown>((value, key) => Object(value)[key], states)
    const before = typeof text === 'string' ? text.slice(0, end.offset) : ''
    return { ...end, offset: end.offset + replaceTexts(before, replacements).length - before.length }
  }
  return { ...selection, anchor: move(selection.anchor), focus: move(selection.focus) }
}

/** The stretch in which two documents differ: they share all blocks around it. */
function differingRun(before: readonly IBlockState[], after: readonly IBlockState[]) {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start += 1
  let tail = 0
  while (tail < shorter - start && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1
  return { start, beforeEnd: before.length - tail, afterEnd: after.length - tail }
}

function* changedRun(before: readonly IBlockState[], after: readonly IBlockState[]): Generator<IBlockState, void> {
  const { start, beforeEnd, afterEnd } = differingRun(before, after)
  yield* before.slice(start, beforeEnd)
  yield* after.slice(start, afterEnd)
}

function replaceRun(before: readonly IBlockState[], after: readonly IBlockState[]): IStateOperation {
  const { start, beforeEnd, afterEnd } = differingRun(before, after)
  const branches: JSONOpList[] = []
  for (let at = start; at < Math.max(beforeEnd, afterEnd); at++) {
    const inserted = at < afterEnd ? after[at] : undefined
    branches.push([at, { ...(at < beforeEnd && { r: true }), ...(inserted && { i: inserted }) }])
  }
  return branches.length > 1 ? branches : (branches[0] ?? null)
}
