/** Undo steps for a document that was edited as plain text, where all that is known of a step is the text it led to. */
import { isEqual } from 'es-toolkit'
import { changedPlace } from '../selection/changedPlace'
import {
  type IBlockState,
  type IHistoryEntry,
  type IHistorySelection,
  type IHistorySnapshot,
  SelectionCaretType,
  SelectionDirection,
} from '../types'
import { sameEnds } from '../utils/ranges'
import { replaceRun } from './historyTexts'
import { MarkdownReader } from './markdownReader'
import { isEmptyOperation } from './operations'

type States = readonly IBlockState[]

/** A document as it was before it was edited as plain text. */
export interface IPlainStart {
  state: States
  history: IHistorySnapshot
  /** Where the caret was. */
  selection: IHistorySelection | null
}

export interface ITextSteps {
  /** The texts that the steps led to, the last one being that of today. */
  done: readonly string[]
  /** The texts that redoing leads to, one after the other. */
  undone: readonly string[]
}

/** Characters that are read anew for an edit among them. */
const STRETCH = 8000

/** Reads texts that have nearly all in common: what stood in one before is not read again. */
function createReader(toState: (markdown: string) => IBlockState[]): (markdown: string) => States {
  const known = new Map<string, IBlockState[]>()
  const readStretch = (markdown: string) => {
    const states = known.get(markdown) ?? toState(markdown)
    known.set(markdown, states)
    return states
  }
  return (markdown) => {
    const reader = new MarkdownReader(markdown, readStretch)
    const states = reader.read(STRETCH)
    const all = [...states]
    while (!reader.isDone) all.push(...reader.read(STRETCH))
    return all
  }
}

/** The document that the steps end with, and how they are taken back and done again. */
export function readSteps(
  { state: start, selection }: IPlainStart,
  { done, undone }: ITextSteps,
  toState: (markdown: string) => IBlockState[],
): { state: States; undo: IHistoryEntry[]; redo: IHistoryEntry[]; rows: States[] } {
  const read = createReader(toState)
  const rows: States[] = []
  const stepsBetween = (documents: readonly States[], isBack: boolean) =>
    documents.slice(1).flatMap((next, index) => {
      const before = documents[index]!
      const [from, to] = isBack ? [next, before] : [before, next]
      const operation = replaceRun(from, to, isEqual)
      if (isEmptyOperation(operation)) return []
      rows.push(...changedRows(before, next))
      const [there, back] = [caretBehindChange(from, to), caretBehindChange(to, from)]
      return { operation, selection: there ?? selection, wayBack: back ?? selection, rebuild: true as const }
    })
  const past = [start, ...done.map(read)]
  const state = past.at(-1)!
  const future = [state, ...undone.map(read)]
  return { state, undo: stepsBetween(past, true), redo: stepsBetween(future, false).reverse(), rows }
}

/** The blocks in which two documents differ, each time behind the one before them. */
function changedRows(before: States, after: States): States[] {
  const { start, end } = sameEnds(before, after, isEqual)
  return [before, after].map((states) => states.slice(Math.max(start - 1, 0), states.length - end))
}

/** None where more than one text has changed. */
function caretBehindChange(before: States, after: States): IHistorySelection | null {
  const { parent, first, offset } = changedPlace(before, after)
  if (offset === null) return null
  const end = { path: [...parent, first, 'text'], offset }
  return {
    anchor: end,
    focus: end,
    isCollapsed: true,
    isSelectionInSameBlock: true,
    direction: SelectionDirection.NONE,
    type: SelectionCaretType.CARET,
  }
}
