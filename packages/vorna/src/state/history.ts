import { isEqual, partition } from 'es-toolkit'
import { PARSE_AFFECTING_OPTIONS } from '../config'
import type { IHistoryEntry, IHistorySnapshot } from '../state/historyEntry'
import type { IBlockState, IHistorySelection, IJsonChange, IStateOperation } from '../types'
import { namespace } from '../utils/logger'
import type { Vorna } from '../vorna'
import { replaceTexts, rewriteSteps, type TextReplacements } from './historyTexts'
import { JSONState } from './jsonState'
import type { AuthorsText, KeptText } from './layout/authorsText'
import { applyOperation, isEmptyOperation } from './operations'
import { type Rewrite, rewriteBlock } from './rewriteBlock'
import { moveBehind, moveStepsBehind } from './stepsBehind'
import { readSteps, writeSteps } from './textSteps'

const debug = namespace('history:')

export interface IHistoryOptions {
  /** A change joins the open step when that step began less than this many milliseconds ago. */
  delay: number
  maxStack: number
  /** Records the user's changes only, and moves the steps along with all others. */
  userOnly: boolean
}

export const DEFAULT_OPTIONS: IHistoryOptions = { delay: 1000, maxStack: 100, userOnly: false }

type InputKind = 'insert' | 'delete'

/** Of the scripts that part words by blanks: in the others a word would be all that is typed. */
const WORD =
  /^(?:(?!\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Thai}|\p{Script=Lao}|\p{Script=Khmer}|\p{Script=Myanmar}|\p{Script=Tibetan})[\p{L}\p{M}\p{N}'’-])+$/u

/**
 * Undo and redo of one engine. An entry holds the operation that takes its step back, the caret as it was read at
 * the change before and the one that the step left, never live blocks. Entries and their operations are not changed
 * once they stand on a stack.
 */
export class History {
  _stack: { undo: IHistoryEntry[]; redo: IHistoryEntry[] } = { undo: [], redo: [] }
  /** When the open step began; 0 when none is open. */
  _lastRecorded = 0
  _lastInputKind: InputKind | null = null
  #isInWord = false
  _ignoreChange = false
  /** The last two selections that were read. */
  _selectionStack: Array<IHistorySelection | null> = []
  /** The next change belongs to the newest step, whatever comes between. */
  #isContinued = false
  /** Changes are not recorded, and the steps lead past them. */
  #isAside = false
  /** What could be redone before the open step began: when that comes to nothing, it can be again. */
  #undone: IHistoryEntry[] = []

  constructor(
    private readonly vorna: Vorna,
    readonly _options: IHistoryOptions = DEFAULT_OPTIONS,
  ) {
    vorna.eventCenter.subscribe('json-change', (change) => {
      try {
        this.#record(change)
      } catch (error) {
        // Whoever hears of the change next saves it.
        debug.error('a change cannot be undone:', error)
        this.clear()
      }
    })
  }

  get canUndo(): boolean {
    return this._stack.undo.length > 0
  }
  get canRedo(): boolean {
    return this._stack.redo.length > 0
  }

  #record({ op, source, prevState }: IJsonChange) {
    if (this._ignoreChange || isEmptyOperation(op)) return
    if (this.#isAside || (this._options.userOnly && source !== 'user')) {
      this.#pass(op, prevState)
      return
    }

    const wayBack = this.#currentSelection()
    const previous = this.#readSelection(wayBack)
    let operation = JSONState.invert(op, prevState)
    let selection = previous
    let text: KeptText | undefined = this.#authorsText.keep()
    const now = Date.now()
    const isOpen = this.#isContinued || Math.abs(now - this._lastRecorded) < this._options.delay
    const open = isOpen ? this._stack.undo.pop() : undefined
    if (open) {
      operation = JSONState.compose(operation, open.operation)
      selection = open.selection
      text = open.text
    }
    if (!open || this.#isContinued) this._lastRecorded = now
    if (!open || this.canRedo) this.#undone = open ? [] : this._stack.redo
    this._stack.redo = []
    this.#isContinued = false
    if (isEmptyOperation(operation)) {
      // An older step is on top now, which later changes must not join.
      this.cutoff()
      this._stack.redo = this.#undone
      this.#undone = []
    } else this.#push({ operation, selection, wayBack, text })
  }

  get #authorsText(): AuthorsText {
    return this.vorna.editor.jsonState.authorsText
  }

  #push(entry: IHistoryEntry) {
    this._stack.undo.push(entry)
    if (this._stack.undo.length > this._options.maxStack) this._stack.undo.shift()
  }

  /** Before a key or a click that may edit: undoing the edit brings this caret back. */
  noteSelection(known?: IHistorySelection) {
    // Edits that still wait for their frame began at the caret that was noted before them.
    const selection = this.vorna.editor.jsonState.isWaiting ? null : (known ?? this.#currentSelection())
    if (!selection) return
    // What is written elsewhere is another step: one that reached over both places would change one of them unseen.
    if (!isSamePlace(selection, this._stack.undo.at(-1)?.wayBack)) this.cutoff()
    this.#readSelection(selection)
  }

  /** Notes the current selection and gives the one noted before it. */
  #readSelection(current = this.#currentSelection()): IHistorySelection | null {
    this._selectionStack = [...this._selectionStack.slice(-1), current]
    return this._selectionStack.length > 1 ? (this._selectionStack[0] ?? null) : null
  }

  #currentSelection(): IHistorySelection | null {
    return withoutBlocks(this.vorna.editor.selection.getPlace())
  }

  undo() {
    this.#move('undo', 'redo')
  }
  redo() {
    this.#move('redo', 'undo')
  }

  #move(from: 'undo' | 'redo', to: 'undo' | 'redo') {
    const { editor } = this.vorna
    // What was typed in this frame is the newest step, or belongs to it.
    editor.jsonState.flush()
    const { state } = editor.jsonState
    this.#isContinued = false
    this.#undone = []
    const entry = this._stack[from].pop()
    if (!entry) return
    const { operation, selection, wayBack, rebuild, text } = entry
    try {
      if (isHollow(applyOperation(state, operation), state)) throw new Error('Nothing would be left of a block')
      const inverse = JSONState.invert(operation, state)
      const opposite = { operation: inverse, selection: wayBack ?? this.#currentSelection(), wayBack: selection }
      this._stack[to].push({ ...opposite, text: this.#authorsText.keep(), ...(rebuild && { rebuild }) })
      this._lastRecorded = 0
      this.suppressRecording(() => {
        // Nothing but the layout of the text has changed.
        if (isEmptyOperation(operation)) editor.jsonState.dispatch(operation)
        else if (rebuild) editor.rebuildContents(operation, selection, 'user')
        else editor.updateContents(operation, selection, 'user')
      })
      if (text) this.#authorsText.bringBack(text)
    } catch (error) {
      // The step was made for another text, and so were all below it.
      debug.error('the undo history does not fit the document:', error)
      this.clear()
    }
    this.#readSelection()
  }

  /** The next recorded change starts a step of its own. */
  cutoff() {
    this._lastRecorded = 0
  }

  /**
   * Makes one step of whatever `run` does, apart from what came before and from what follows. Taking it back
   * also restores the selection of this moment.
   */
  asOneStep(run: () => void) {
    const { jsonState } = this.vorna.editor
    jsonState.flush()
    this.cutoff()
    this.noteSelection()
    const before = new Set(this._stack.undo)
    try {
      run()
    } finally {
      jsonState.flush()
      const [older, steps] = partition(this._stack.undo, (step) => before.has(step))
      this._stack.undo = older
      const step = joined(steps)
      if (step) this.#push(step)
      this.cutoff()
    }
  }

  /** What is typed over a selection is one step with the removal of what was selected. */
  continueStep() {
    this.#isContinued = true
  }

  /** What `run` changes belongs to the newest step: taking back all that was done there leaves none. */
  inNewestStep(run: () => void) {
    const { jsonState } = this.vorna.editor
    // Edits of this frame are newer than any step, and it joins them. While a step is undone, none is recorded.
    if (jsonState.isWaiting || this._ignoreChange) return run()
    if (this.canRedo) return this.keepRedo(run)
    this.continueStep()
    run()
    jsonState.flush()
  }

  /** What `run` changes for a caret that only moves is no edit of the writer's: what he has undone can still be redone. */
  keepRedo(run: () => void) {
    const { jsonState } = this.vorna.editor
    jsonState.flush()
    this.#isAside = this.canRedo
    try {
      run()
      if (this.#isAside) jsonState.flush()
    } finally {
      this.#isAside = false
    }
  }

  /**
   * Called by a content before it changes its text for an input, so that white space begins the next step
   * and does not end the last one.
   */
  markInputBoundary(inputType: string, data: string | null = null) {
    const kind = (['insert', 'delete'] as const).find((known) => inputType.startsWith(known))
    if (!kind) return
    const isSwitch = this._lastInputKind !== null && this._lastInputKind !== kind
    if (isSwitch || (kind === 'insert' && /\s/.test(data ?? ''))) this.cutoff()
    const isInWord = kind === 'insert' && WORD.test(data ?? '')
    // However slowly it is typed, a word is one step.
    if (isInWord && this.#isInWord && this._lastRecorded !== 0) this._lastRecorded = Date.now()
    this.#isInWord = isInWord
    this._lastInputKind = kind
  }

  /**
   * Records the replacement of the whole document as a step of its own, which is taken back by building the
   * tree anew. The caller then applies the operation inside `suppressRecording`.
   */
  recordRebuild(
    operation: IStateOperation,
    prevState: readonly IBlockState[],
    selection: IHistorySelection | null = null,
  ) {
    if (isEmptyOperation(operation)) return
    const inverse = JSONState.invert(operation, prevState)
    if (isEmptyOperation(inverse)) return
    this._stack.redo = []
    this.cutoff()
    const text = this.#authorsText.keep()
    this.#push({ operation: inverse, selection: withoutBlocks(selection), text, rebuild: true })
  }

  /** Steps that were made elsewhere, on top of those that a document had before. They are what can be redone, too. */
  takeSteps({ stack }: IHistorySnapshot, undo: readonly IHistoryEntry[], redo: readonly IHistoryEntry[]) {
    this.clear()
    this._stack = {
      undo: [...stack.undo, ...undo].slice(-this._options.maxStack),
      redo: undo.length + redo.length > 0 ? [...redo] : stack.redo,
    }
  }

  suppressRecording(run: () => void) {
    const before = this._ignoreChange
    this._ignoreChange = true
    try {
      run()
    } finally {
      this._ignoreChange = before
    }
  }

  /**
   * Somebody else has changed the document, unrecorded. No step brings that back: undo and redo lead past it, to the
   * writer's own edits. `state` is the document before.
   */
  passBy(change: IStateOperation, state: readonly IBlockState[]) {
    // The texts that the steps led to have nothing of it.
    this._stack = withoutTexts(this._stack)
    this.#pass(change, state)
  }

  #pass(change: IStateOperation, state: readonly IBlockState[]) {
    const { undo, redo } = this._stack
    this._stack = { undo: moveStepsBehind(undo, change, state), redo: moveStepsBehind(redo, change, state) }
    this.#undone = moveStepsBehind(this.#undone, change, null)
    this._selectionStack = this._selectionStack.map((selection) => moveBehind(selection, change))
    this.cutoff()
  }

  clear() {
    this._stack = { undo: [], redo: [] }
    this.#undone = []
    this._selectionStack = []
    this._lastRecorded = 0
    this._ignoreChange = false
  }

  /** What leads back from the document that is here, and to it again. */
  getHistory(replacements: TextReplacements = new Map()): IHistorySnapshot {
    const { undo, redo } = this.#stackWith(replacements)
    const { state } = this.vorna.editor.jsonState
    const rewrite: Rewrite = (text) => replaceTexts(text, replacements)
    return {
      ...((this.canUndo || this.canRedo) && {
        state: replacements.size > 0 ? state.map((block) => rewriteBlock(block, rewrite)) : state,
        text: this.#authorsText.keep(),
        readBy: this.#readBy,
      }),
      stack: { undo: [...undo], redo: [...redo] },
      lastRecorded: this._lastRecorded,
      selectionStack: this._selectionStack,
    }
  }

  get #readBy(): unknown[] {
    return PARSE_AFFECTING_OPTIONS.map((key) => Reflect.get(this.vorna.options, key))
  }

  /** Whether the document of a history would be read in another way today. */
  isReadAnew({ readBy }: IHistorySnapshot): boolean {
    return readBy !== undefined && !isEqual(readBy, this.#readBy)
  }

  /** As if the texts had never been others: no step leads back to them. The document is to follow at once, unrecorded. */
  replaceTexts(replacements: TextReplacements) {
    this._stack = this.#stackWith(replacements)
  }

  /** The same for texts that are told by a rule. */
  rewriteTexts(rewrite: Rewrite) {
    this._stack = rewriteStack(this._stack, this.vorna.editor.jsonState.state, rewrite)
  }

  #stackWith(replacements: TextReplacements): IHistorySnapshot['stack'] {
    if (replacements.size === 0) return this._stack
    return rewriteStack(this._stack, this.vorna.editor.jsonState.state, (text) => replaceTexts(text, replacements))
  }

  /** Of the document as it is now. What was read in another way then is read again, step by step. */
  setHistory(history: IHistorySnapshot) {
    const { stack, lastRecorded = 0, selectionStack = [] } = history
    const { undo, redo } = this.isReadAnew(history) ? unlessUnfit(() => this.#readAgain(history)) : stack
    this._stack = { undo: [...undo], redo: [...redo] }
    this._lastRecorded = lastRecorded
    this._selectionStack = selectionStack
  }

  #readAgain(history: IHistorySnapshot): IHistorySnapshot['stack'] {
    const { jsonState } = this.vorna.editor
    const toState = (markdown: string) => jsonState.markdownToState(markdown)
    const { start, ...steps } = writeSteps(history, (states, text) => this.#authorsText.after(states, text).text)
    return readSteps({ state: toState(start), text: { text: start }, selection: null }, steps, toState)
  }
}

function withoutTexts({ undo, redo }: IHistorySnapshot['stack']): IHistorySnapshot['stack'] {
  const withoutText = ({ text, ...step }: IHistoryEntry): IHistoryEntry => step
  return { undo: undo.map(withoutText), redo: redo.map(withoutText) }
}

/** What survives JSON of it. */
export function plainHistory({ text, stack, ...history }: IHistorySnapshot): IHistorySnapshot {
  return { ...history, stack: withoutTexts(stack) }
}

/** The steps of a document as if it had never had other texts. */
export function rewriteStack(
  { undo, redo }: IHistorySnapshot['stack'],
  state: readonly IBlockState[],
  rewrite: Rewrite,
): IHistorySnapshot['stack'] {
  return unlessUnfit(() => ({ undo: rewriteSteps(undo, state, rewrite), redo: rewriteSteps(redo, state, rewrite) }))
}

/** No steps where they were made for another document. */
function unlessUnfit(change: () => IHistorySnapshot['stack']): IHistorySnapshot['stack'] {
  try {
    return change()
  } catch (error) {
    debug.error('the undo history does not fit the document:', error)
    return { undo: [], redo: [] }
  }
}

/** One step for several, the oldest first. Null when they cancel out. */
function joined(steps: readonly IHistoryEntry[]): IHistoryEntry | null {
  const [oldest, ...newer] = steps
  if (!oldest || newer.length === 0) return oldest ?? null
  const operation = newer.reduce((all, step) => JSONState.compose(step.operation, all), oldest.operation)
  const rebuild = steps.some((step) => step.rebuild)
  const { wayBack } = newer.at(-1) ?? oldest
  return isEmptyOperation(operation) ? null : { ...oldest, operation, wayBack, ...(rebuild && { rebuild }) }
}

/** A step that others have overtaken can take out the last item of a list of which they have removed the rest. */
function isHollow(next: readonly IBlockState[], before: readonly IBlockState[]): boolean {
  const known = new Set(before)
  const isEmpty = (block: IBlockState): boolean =>
    'children' in block && (block.children.length === 0 || block.children.some(isEmpty))
  return next.length === 0 || next.some((block) => !known.has(block) && isEmpty(block))
}

function isSamePlace(one: IHistorySelection, other: IHistorySelection | null | undefined): boolean {
  const places = ({ anchor, focus }: IHistorySelection) => [anchor, focus].map(({ offset, path }) => [offset, path])
  return !!other && isEqual(places(one), places(other))
}

/** A live block would keep its whole tree in memory; its path finds it again. */
export function withoutBlocks(selection: IHistorySelection | null | undefined): IHistorySelection | null {
  if (!selection) return null
  const { anchor, focus, isCollapsed, isSelectionInSameBlock, direction, type } = selection
  return {
    anchor: { offset: anchor.offset, path: [...anchor.path] },
    focus: { offset: focus.offset, path: [...focus.path] },
    isCollapsed,
    isSelectionInSameBlock,
    direction,
    type,
  }
}
