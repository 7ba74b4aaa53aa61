/** Undo steps as texts: of a document that was edited as plain text, or is to be read in another way. */
import { isEqual } from 'es-toolkit'
import { changedPlace } from '../selection/changedPlace'
import type { IHistoryEntry, IHistorySnapshot } from '../state/historyEntry'
import { type IBlockState, type IHistorySelection, SelectionCaretType, SelectionDirection } from '../types'
import { holdData } from './heldData'
import { replaceRun } from './historyTexts'
import type { KeptText } from './layout/authorsText'
import { MarkdownReader } from './markdownReader'
import { applyOperation } from './operations'

type States = readonly IBlockState[]

interface IDocument {
  state: States
  text: KeptText
}

/** A document as it was before it was edited as plain text. */
export interface IPlainStart extends IDocument {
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
interface IReadSteps extends IDocument {
  undo: IHistoryEntry[]
  redo: IHistoryEntry[]
}

/** Each step leads back to its text letter by letter, also where that says the same as the next one. */
export function readSteps(
  { state, text, selection }: Omit<IPlainStart, 'history'>,
  { done, undone }: ITextSteps,
  toState: (markdown: string) => IBlockState[],
): IReadSteps {
  const read = createReader(toState)
  const documentOf = (markdown: string): IDocument => {
    const states = read(markdown)
    return { state: states, text: { text: holdData(markdown), states } }
  }
  const stepBetween = (from: IDocument, to: IDocument): IHistoryEntry => {
    const operation = replaceRun(from.state, to.state, isEqual)
    const [there, back] = [caretBehindChange(from.state, to.state), caretBehindChange(to.state, from.state)]
    return { operation, selection: there ?? selection, wayBack: back ?? selection, text: to.text, rebuild: true }
  }
  const past = [{ state, text }, ...done.map(documentOf)]
  const today = past.at(-1)!
  const future = [today, ...undone.map(documentOf)]
  return {
    ...today,
    undo: past.slice(1).map((document, index) => stepBetween(document, past[index]!)),
    redo: future
      .slice(1)
      .map((document, index) => stepBetween(future[index]!, document))
      .reverse(),
  }
}

/** The texts that undoing and redoing lead to, the oldest apart. */
export function writeSteps(
  { stack, state: today = [], text }: IHistorySnapshot,
  write: (states: States, kept?: KeptText) => string,
): ITextSteps & { start: string } {
  const textsBy = (steps: readonly IHistoryEntry[]) => {
    let state = today
    return steps.toReversed().map(({ operation, text }) => {
      state = applyOperation(state, operation)
      return write(state, text)
    })
  }
  const [start = '', ...done] = [write(today, text), ...textsBy(stack.undo)].reverse()
  return { start, done, undone: textsBy(stack.redo) }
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
