import { isEqual } from 'es-toolkit'
import type { Diff } from 'fast-diff'
import { type Doc, editOp, insertOp, type JSONOpList, removeOp, replaceOp, type } from 'ot-json1'
import { getTOC } from '../block/toc'
import type {
  ChangeSource,
  IBlockState,
  IJsonChange,
  IStateOperation,
  ITextOperation,
  ITocEntry,
  JSONPath,
} from '../types'
import { namespace } from '../utils/logger'
import type { Vorna } from '../vorna'
import { copyStates, copyValue } from './copy'
import { holdData } from './heldData'
import { AuthorsText, type KeptText } from './layout/authorsText'
import type { IDialect } from './layout/parts'
import { MarkdownReader } from './markdownReader'
import { MarkdownToState } from './markdownToState'
import {
  applyOperation,
  applyText,
  composeAll,
  invertBlocks,
  invertTexts,
  isEmptyOperation,
  rowOperation,
  together,
} from './operations'
import { StateReader } from './stateReader'
import { ExportMarkdown } from './stateToMarkdown'

const debug = namespace('jsonState:')

/** A character diff as a text operation, which counts code points and never ends in a retain. */
export function diffToTextOp(diffs: readonly Diff[]): ITextOperation {
  const operation = diffs.map(([kind, text]) => (kind === 0 ? codePoints(text) : kind < 0 ? { d: text } : text))
  while (typeof operation.at(-1) === 'number') operation.pop()
  return operation
}

function codePoints(text: string): number {
  return text.length - (text.match(/[\ud800-\udbff][\udc00-\udfff]/g)?.length ?? 0)
}

/** States are plain JSON, which the library's type for it cannot see in an interface. */
function asDoc(value: unknown): Doc {
  return value as Doc
}

class JsonChange implements IJsonChange {
  #prevDoc?: IBlockState[]
  #doc?: IBlockState[]

  constructor(
    readonly op: IStateOperation,
    readonly source: ChangeSource,
    readonly prevState: readonly IBlockState[],
    readonly state: readonly IBlockState[],
  ) {}

  get prevDoc(): IBlockState[] {
    this.#prevDoc ??= copyStates(this.prevState)
    return this.#prevDoc
  }
  get doc(): IBlockState[] {
    this.#doc ??= copyStates(this.state)
    return this.#doc
  }
}

interface IKnownEdit {
  operation: ITextOperation
  before: string
  after: string
}

/** To put a text of megabytes together once more takes longer than the rest of a key. */
function editWith(known: IKnownEdit | undefined): typeof applyText {
  return (text, operation) =>
    operation === known?.operation && text === known.before ? known.after : applyText(text, operation)
}

/** Characters that fill the first window and its surroundings. */
const FIRST_STRETCH = 20_000

/**
 * The document of one engine, and the only place where it changes. Edits of the live tree are queued and
 * applied once per animation frame; whoever reads the whole document in between flushes first.
 *
 * A state is never changed in place: the next one shares every block that an operation did not touch, and
 * so do the live tree and the undo history. Whatever is derived from a block can therefore be kept under its
 * state in a `WeakMap`. The price is a rule: nobody writes into `state`, into anything below it, or into a
 * value that was handed to an operation. Whoever wants to change something takes a copy (`getState`).
 */
export class JSONState {
  static compose(first: IStateOperation, second: IStateOperation): IStateOperation {
    return type.compose(first, second) ?? null
  }
  /** Also undoes removals, whose values stand only in the document that the operation was applied to. */
  static invert(operation: IStateOperation, doc: readonly IBlockState[]): IStateOperation {
    return invertBlocks(operation, doc) ?? invertTexts(operation) ?? type.invertWithDoc(operation, asDoc(doc)) ?? null
  }
  static transform(operation: IStateOperation, other: IStateOperation, side: 'left' | 'right'): IStateOperation {
    return type.transformNoConflict(operation, other, side) ?? null
  }

  _state: readonly IBlockState[] = []
  /** Holds the end of a long text that is still being read. */
  #reader: MarkdownReader | StateReader | null = null
  _operationCache: IStateOperation[] = []
  #lastEdit: IKnownEdit | undefined
  _rafId: number | null = null
  _revision = 0
  /** The document's text as its author has laid it out. */
  readonly authorsText = new AuthorsText(() => this.dialect)

  constructor(
    private readonly vorna: Vorna,
    content: string | IBlockState[],
  ) {
    this.setContent(content)
  }

  /** The document itself, for reading: see the rule above. Reads a long text to its end. */
  get state(): readonly IBlockState[] {
    this.readOn()
    return this._state
  }

  /** As much of the document as has been read. */
  get stateSoFar(): readonly IBlockState[] {
    return this._state
  }
  get isRead(): boolean {
    return this.#reader === null
  }

  /**
   * Reads the next stretch of a long text, or all that is left. The live tree grows with it; nothing is
   * announced, since the document does not change.
   */
  readOn(size = Number.POSITIVE_INFINITY) {
    const reader = this.#reader
    if (!reader) return
    const states = reader.read(size)
    if (reader.isDone) this.#reader = null
    this.#become([...this._state, ...states])
    const { scrollPage, inlineRenderer } = this.vorna.editor
    if (!scrollPage) return
    // First, since blocks that are drawn take the new labels for known.
    inlineRenderer.refreshLabelUses()
    scrollPage.extend(states)
  }

  /** Grows by one with every change. */
  get revision(): number {
    return this._revision
  }

  /** Edits that still wait belong to the outgoing document and go with it. */
  setContent(content: string | IBlockState[]) {
    if (typeof content === 'string') {
      this.authorsText.give(holdData(content))
      this.#open(new MarkdownReader(content, (markdown) => this.markdownToState(markdown)))
    } else {
      this.authorsText.give('', [])
      this.#open(null)
      this.#become(copyStates(content))
    }
  }

  /** A document that was here before: its blocks are shared, not copied. */
  reopen(states: readonly IBlockState[], text: KeptText) {
    this.authorsText.bringBack(text)
    this.#open(new StateReader(states))
  }

  #open(reader: MarkdownReader | StateReader | null) {
    if (this._rafId !== null) cancelAnimationFrame(this._rafId)
    this._rafId = null
    this._operationCache = []
    if (reader) this.#become(reader.read(FIRST_STRETCH))
    this.#reader = reader?.isDone ? null : reader
  }

  markdownToState(markdown: string): IBlockState[] {
    return this.#markdownToState.generate(markdown.toWellFormed())
  }

  get #markdownToState(): MarkdownToState {
    return new MarkdownToState(this.vorna.options)
  }

  /** How Markdown is read and written now. The data of pictures has names in it. */
  get dialect(): IDialect {
    const reader = this.#markdownToState
    const { listIndentation } = this.vorna.options
    const writer = new ExportMarkdown({ listIndentation, keepsNames: true, reader })
    return {
      read: (markdown) => reader.readSources(markdown.toWellFormed()),
      write: (states) => holdData(writer.generate(states)),
      hide: (states) => writer.hide(states),
      // Who has chosen an indent for lists wants it everywhere.
      ownsLists: listIndentation !== 1,
    }
  }

  /**
   * One operation that turns the document into the given one, block by block and without moves, so that its
   * inverse gives the old one back exactly. The empty list when nothing differs.
   */
  buildReplaceOp(content: string | IBlockState[]): {
    op: IStateOperation
    prevState: readonly IBlockState[]
    nextState: readonly IBlockState[]
  } {
    this.flush()
    const prevState = this.state
    const nextState = typeof content === 'string' ? this.markdownToState(content) : copyStates(content)
    return { op: replaceAll(prevState, nextState) ?? [], prevState, nextState }
  }

  insertOperation(path: JSONPath, state: IBlockState) {
    this.#queue(insertOp(path, asDoc(copyValue(state))))
  }
  removeOperation(path: JSONPath) {
    this.#queue(removeOp(path))
  }
  /**
   * The same for siblings in a row, the path being that of the first: one by one, those of a book take seconds. The
   * states become the document's own and are not copied.
   */
  insertOperations(path: JSONPath, states: readonly IBlockState[]) {
    this.#queue(
      rowOperation(
        path,
        states.map((state) => ({ i: asDoc(state) })),
      ),
    )
  }
  removeOperations(path: JSONPath, count: number) {
    this.#queue(
      rowOperation(
        path,
        Array.from({ length: count }, () => ({ r: true })),
      ),
    )
  }
  replaceOperation(path: JSONPath, oldValue: unknown, newValue: unknown) {
    this.#queue(replaceOp(path, asDoc(copyValue(oldValue)), asDoc(copyValue(newValue))))
  }
  /** Whoever has the text before and after shares it. */
  editOperation(path: JSONPath, operation: ITextOperation, texts?: { before: string; after: string }) {
    this.#lastEdit = texts && { ...texts, operation }
    this.#queue(editOp(path, 'text-unicode', operation))
  }

  #queue(operation: IStateOperation) {
    this._operationCache.push(operation)
    this._rafId ??= requestAnimationFrame(() => this.#onFrame())
  }

  /** Typing does not wait for the end of a long text, but its announcement does. */
  #onFrame() {
    this._rafId = null
    if (this.isRead) this.#applyQueue()
    else this._rafId = requestAnimationFrame(() => this.#onFrame())
  }

  /** Whether edits wait for the next frame. */
  get isWaiting(): boolean {
    return this._rafId !== null
  }

  /** Applies what waits for the next frame now. */
  flush() {
    if (this._rafId === null) return
    cancelAnimationFrame(this._rafId)
    this._rafId = null
    this.#applyQueue()
  }

  #applyQueue() {
    // Taken out first: a failure must not leave edits behind that fail again at every later flush.
    const operations = this._operationCache
    this._operationCache = []
    const lastEdit = this.#lastEdit
    this.#lastEdit = undefined
    const prevState = this.state
    let op: IStateOperation
    try {
      op = composeAll(operations)
      if (isEmptyOperation(op)) return
      this.#become(applyOperation(prevState, op, editWith(lastEdit)))
    } catch (error) {
      debug.error('queued edits do not fit the document; reading it from the live tree:', error)
      const { scrollPage } = this.vorna.editor
      if (!scrollPage) return
      const nextState = scrollPage.map((block) => block.getState())
      op = replaceAll(prevState, nextState)
      if (isEmptyOperation(op)) return
      this.#become(nextState)
    }
    this.#announce(op, 'user', prevState)
  }

  /**
   * Applies a finished operation at once and announces it. The live tree is the caller's business. Queued
   * edits go first: the operation was made for the document that the user sees.
   */
  dispatch(operation: IStateOperation, source: ChangeSource = 'user') {
    this.flush()
    const prevState = this.state
    if (!isEmptyOperation(operation)) this.#become(applyOperation(prevState, operation))
    this.#announce(operation, source, prevState)
  }

  #become(state: readonly IBlockState[]) {
    this._state = state
    this._revision += 1
  }

  #announce(op: IStateOperation, source: ChangeSource, prevState: readonly IBlockState[]) {
    this.authorsText.meet(prevState)
    this.vorna.eventCenter.emit('json-change', new JsonChange(op, source, prevState, this._state))
  }

  /** A deep copy. For reading only, `state` costs nothing. */
  getState(): IBlockState[] {
    return copyStates(this.state)
  }

  /** As its author has laid it out. It has names in place of the data of pictures. */
  getText(): string {
    return this.authorsText.write(this.state)
  }

  getMarkdown(keepsNames = false): string {
    return this.getMarkdownFromState(this.state, keepsNames)
  }

  getMarkdownFromState(state: readonly IBlockState[], keepsNames = false): string {
    const { listIndentation } = this.vorna.options
    return new ExportMarkdown({ listIndentation, keepsNames, reader: this.#markdownToState }).generate(state)
  }

  getTOC(): ITocEntry[] {
    return getTOC(this.vorna)
  }
}

/** Written out and not composed: a book has tens of thousands of blocks. */
function replaceAll(prevState: readonly IBlockState[], nextState: readonly IBlockState[]): IStateOperation {
  const branches: JSONOpList[] = []
  for (const [index, next] of nextState.entries()) {
    const previous = prevState[index]
    if (!previous) branches.push([index, { i: next }])
    else if (!isEqual(previous, next)) branches.push([index, { r: previous, i: next }])
  }
  for (let index = nextState.length; index < prevState.length; index++) branches.push([index, { r: true }])
  return together(branches)
}
