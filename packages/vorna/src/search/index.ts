import { partition } from 'es-toolkit'
import type { Content } from '../block/base/content'
import { Format } from '../block/base/format'
import { flattenTokens, tokensAround } from '../block/base/formatText'
import type { Parent } from '../block/base/parent'
import { revealInTable } from '../selection/revealCaret'
import {
  type IBlockState,
  type IHighlight,
  type IInlineToken,
  type IRange,
  SelectionCaretType,
  SelectionDirection,
} from '../types'
import { editBetween, edited, type ITextEdit, movedBy, sameEnds } from '../utils/ranges'
import type { Vorna } from '../vorna'
import { type HiddenKind, hiddenKind, hiddenParts, tokensIn } from './hidden'
import { possibleLabels, renameNotes } from './labels'
import { buildRegexValue, DEFAULT_SEARCH_OPTIONS, type ISearchOptions } from './match'
import { PatternReader } from './patternReader'

interface ISearchMatch {
  block: Content
  start: number
  end: number
  match: string
  subMatches: Array<string | undefined>
}

export interface IReplaceOptions extends Partial<ISearchOptions> {
  isSingle?: boolean
}

interface IEdit extends ITextEdit {
  text: string
  /** All of the match shows, and syntax stands in or beside it: the text is to read as what is shown then. */
  isBesideSyntax: boolean
}

/** What is to be written. */
interface IPlan {
  edits: Map<Content, IEdit[]>
  /** New labels of notes by their old ones. */
  labels: Map<string, string>
  /** How many matches stay, since nobody sees them. */
  hidden: number
}

interface IMarkedText {
  text: string
  highlights: IHighlight[]
}

/**
 * Find and replace. The matches are highlighted wherever their texts are drawn, now or later, and belong to the
 * document as it was searched: when it has changed since, it is searched again before anything is done with them.
 */
export class Search {
  matches: ISearchMatch[] = []
  index = -1
  /** How many matches the last replacement has left alone, since they do not show. */
  leftHidden = 0
  private _value = ''
  private _options: ISearchOptions = DEFAULT_SEARCH_OPTIONS
  private _reader = new PatternReader('', DEFAULT_SEARCH_OPTIONS)
  /** Somebody has gone to the active match, and not just typed what is searched. */
  private _isChosen = false
  /** The document's revision that was searched. */
  private _revision = 0
  private _highlights = new Map<Content, IMarkedText>()
  private _activeBlock: Content | null = null

  constructor(private vorna: Vorna) {}

  get value(): string {
    return this._value
  }

  get options(): Readonly<ISearchOptions> {
    return this._options
  }

  /** What the renderer marks in a text; nothing once the text has changed. */
  highlightsOf(content: Content): readonly IHighlight[] {
    const marked = this._highlights.get(content)
    return marked?.text === content.text ? marked.highlights : []
  }

  /**
   * Before a pattern that somebody has typed is searched, or found again behind a replacement. False when it takes too
   * long; it finds nothing in what it has not read.
   */
  async read(value: string, options: IReplaceOptions, replacement?: string): Promise<boolean> {
    this.vorna.flush()
    const reader = this._readerFor(value, { ...DEFAULT_SEARCH_OPTIONS, ...options })
    if (!reader.options.isRegexp) return true
    const isRead = await reader.read(textsIn(this.vorna.editor.jsonState.state))
    if (!isRead || replacement === undefined) return isRead
    this.renew()
    const active = this.matches[this.index]
    if (!active) return true
    const { edits } = this._plan(options.isSingle === false ? this.matches : [active], replacement, true)
    return reader.read(Array.from(edits, ([content, all]) => stepsOf(content, all).reduce(edited, content.text)))
  }

  /** What is being read is told to take too long. */
  stopReading() {
    this._reader.stop()
  }

  private _readerFor(value: string, options: ISearchOptions): PatternReader {
    if (!this._reader.isFor(value, options)) this._reader = new PatternReader(value, options)
    return this._reader
  }

  search(value: string, options: Partial<ISearchOptions> = {}): this {
    this._options = { ...DEFAULT_SEARCH_OPTIONS, ...options }
    const { highlightIndex, selectHighlight } = this._options
    const former = this.matches[this.index]
    this._isChosen = false
    this._collect(value, (matches) => (matches[highlightIndex] ? highlightIndex : 0))

    const selected = selectHighlight ? (this.matches[this.index] ?? former) : null
    if (selected?.block.outMostBlock && selected.end <= selected.block.text.length) {
      selected.block.setCursor(selected.start, selected.end, true)
      this.vorna.editor.selection.showFoundImage()
    }
    this._revealInTable()
    return this
  }

  /** "next" goes on, anything else goes back; both turn at the end. */
  find(action: string): this {
    this.renew()
    const { length } = this.matches
    if (length === 0) return this
    this.index = (this.index + (action === 'next' ? 1 : length - 1)) % length
    this._isChosen = true
    this._show()
    this._revealInTable()
    return this
  }

  private _revealInTable() {
    const active = this.matches[this.index]?.block.domNode.querySelector('.vn-highlight')
    if (active) revealInTable(active)
  }

  replace(replacement: string, { isSingle = true, isRegexp = false, ...options }: IReplaceOptions = {}): this {
    this.renew()
    this.leftHidden = 0
    const active = this.matches[this.index]
    if (!active) return this
    const plan = this._plan(isSingle ? [active] : this.matches, replacement, isRegexp)
    this.leftHidden = plan.hidden
    const { history } = this.vorna.editor
    history.asOneStep(() => {
      // The caret is elsewhere, and undo is to show what it has put back.
      const { path } = active.block
      history.noteSelection({
        anchor: { offset: active.start, path },
        focus: { offset: active.end, path },
        isCollapsed: false,
        isSelectionInSameBlock: true,
        direction: SelectionDirection.FORWARD,
        type: SelectionCaretType.RANGE,
      })
      this._write(plan)
    })
    this._options = { ...DEFAULT_SEARCH_OPTIONS, ...this._options, ...options, isRegexp }
    // The next match takes the place of the one that is gone, behind those that the new text brings along.
    const { block, start, end } = active
    const edit = plan.edits.get(block)?.[0]
    const place = isSingle ? (edit ? edit.start + edit.text.length : end) : 0
    const { index } = this
    this._collect(this._value, (matches) => {
      if (!isSingle) return 0
      const added = matches.filter((match) => match.block === block && match.start >= start && match.start < place)
      return Math.min(index + added.length, matches.length - 1)
    })
    this._isChosen ||= isSingle
    return this
  }

  /** Forgets the search without drawing anything: the document is another one. */
  reset() {
    this.matches = []
    this.index = -1
    this._value = ''
    this._reader = new PatternReader('', DEFAULT_SEARCH_OPTIONS)
    this._highlights = new Map()
    this._activeBlock = null
  }

  /** The blocks that were searched have given way to others with the same texts. */
  findAnew() {
    this._highlights = new Map()
    this._activeBlock = null
    this._revision = -1
    this.renew()
  }

  /** Finds again when the document has changed since. */
  renew(): this {
    this.vorna.flush()
    if (this._revision === this.vorna.editor.jsonState.revision) return this
    const { index } = this
    this._collect(this._value, (matches) => (matches[index] ? index : 0))
    return this
  }

  private _collect(value: string, choose: (matches: readonly ISearchMatch[]) => number) {
    this.vorna.flush()
    const { scrollPage, jsonState } = this.vorna.editor
    const reader = this._readerFor(value, this._options)
    const matches: ISearchMatch[] = []
    for (const block of value && scrollPage ? scrollPage.children : []) {
      // Most blocks of a long document were never looked into; their state tells whether to.
      if (!block.isParent() || !hasMatch(block.peekState(), reader)) continue
      for (const content of contentsOf(block)) {
        for (const { match, subMatches, index } of reader.matchesIn(content.text)) {
          matches.push({ block: content, start: index, end: index + match.length, match, subMatches })
        }
      }
    }
    this.matches = matches
    this.index = matches.length > 0 ? choose(matches) : -1
    this._value = value
    this._revision = jsonState.revision
    this._show()
  }

  /** Draws the texts that gain or lose a highlight, and puts the active match into the page. */
  private _show() {
    const former = this._highlights
    this._highlights = new Map()
    for (const [position, { block, start, end }] of this.matches.entries()) {
      const marked = this._highlights.get(block) ?? { text: block.text, highlights: [] }
      marked.highlights.push({ start, end, active: position === this.index })
      this._highlights.set(block, marked)
    }
    const active = this.matches[this.index]?.block ?? null
    if (active) this.vorna.editor.scrollPage?.reveal(active)
    for (const content of new Set([...former.keys(), ...this._highlights.keys()])) {
      if (content.isDrawn && !isSame(former.get(content), this._highlights.get(content))) content.refresh()
    }
    if (active === this._activeBlock) return
    // The blocks around the active match show that they are at work, as around the caret.
    // The caret's own block stays at work.
    if (this._activeBlock !== this.vorna.editor.activeContentBlock) this._activeBlock?.blurHandler()
    active?.focusHandler()
    this._activeBlock = active
    // Whoever scrolls to a match in the source of a diagram finds it where it stays.
    this.vorna.editor.scrollPage?.showFocused()
  }

  /**
   * All of them at once are the words that show. What is hidden, such as the address of a link, changes with them only
   * when somebody has gone to a match of its kind, which opens it, or when there is nothing else.
   */
  private _plan(matches: readonly ISearchMatch[], replacement: string, isRegexp: boolean): IPlan {
    const plan: IPlan = { edits: new Map(), labels: new Map(), hidden: 0 }
    const byContent = Map.groupBy(matches, ({ block }) => block)
    const kinds = new Map<ISearchMatch, HiddenKind | null>()
    const texts = new Map<ISearchMatch, string>()
    const tokens = new Map<Content, IInlineToken[]>()
    for (const [content, found] of byContent) {
      const inside = tokensIn(content)
      tokens.set(content, inside)
      const parts = hiddenParts(content, inside)
      for (const match of found) {
        const text = isRegexp ? buildRegexValue(match, replacement) : replacement
        texts.set(match, text)
        kinds.set(match, hiddenKind(parts, match, changedRange(match, text)))
      }
    }
    const active = this.matches[this.index]
    const isMeant = matches.length === 1 || this._isChosen || [...kinds.values()].every((kind) => kind !== null)
    const meant = isMeant && active ? kinds.get(active) : null

    for (const [content, found] of byContent) {
      const changed = found.filter((match) => {
        const kind = kinds.get(match)
        return kind === null || (kind !== 'fixed' && kind === meant)
      })
      plan.hidden += found.length - changed.length
      const inside = tokens.get(content) ?? []
      const edits = changed
        .map((match) => ({
          start: match.start,
          end: match.end,
          text: texts.get(match) ?? match.match,
          isBesideSyntax:
            inside.length > 0 && kinds.get(match) === null && isBesideSyntax(content, match, texts.get(match)),
        }))
        .filter(({ start, end, text }) => text !== content.text.slice(start, end))
      const rest = takeLabels(inside, edits, plan)
      if (rest.length > 0) plan.edits.set(content, rest)
    }
    if (plan.labels.size > 0) {
      const { size } = plan.labels
      plan.labels = possibleLabels(plan.labels, this.vorna.editor.jsonState.state)
      plan.hidden += size - plan.labels.size
    }
    return plan
  }

  private _write({ edits, labels }: IPlan) {
    const { scrollPage, selection } = this.vorna.editor
    for (const [content, all] of edits) {
      const { text } = content
      let caret = selection.focusBlock === content ? selection.focus?.offset : undefined
      const startsLine = all.some(({ start }) => start === 0 || text[start - 1] === '\n')
      for (const step of stepsOf(content, all)) {
        content.edit(step)
        if (caret !== undefined) caret = movedBy(step, caret)
      }
      if (content.isDrawn) content.refresh()
      if (caret !== undefined) selection.keepPlace(content, caret)
      // A paragraph that now begins with "- " is a list.
      if (startsLine) content.checkInlineUpdate()
    }
    if (labels.size > 0 && scrollPage) renameNotes(scrollPage, labels)
  }
}

/** What is different where a text is put in the place of a match. */
function changedRange({ start, end, match }: ISearchMatch, text: string): IRange {
  const same = sameEnds(match.split(''), text.split(''))
  return { start: start + same.start, end: end - same.end }
}

/** Edits of a note's label are for all places where it stands, and those of its brackets for none. */
function takeLabels(tokens: readonly IInlineToken[], edits: readonly IEdit[], plan: IPlan): IEdit[] {
  const notes = tokens.filter((token) => token.type === 'footnote_identifier')
  const isIn = ({ start, end }: IEdit) => notes.some(({ range }) => range.start < end && start < range.end)
  let taken = 0
  for (const { content: label, range } of notes) {
    const own = edits.filter(({ start, end }) => range.start + 2 <= start && end <= range.end - 1)
    const moved = own.map((edit) => ({ ...edit, start: edit.start - range.start - 2, end: edit.end - range.start - 2 }))
    if (own.length > 0) plan.labels.set(label, edited(label, moved))
    taken += own.length
  }
  const rest = edits.filter((edit) => !isIn(edit))
  plan.hidden += edits.length - rest.length - taken
  return rest
}

const WORDS = /^(?! )[\p{L}\p{M} ]+(?<! )$/u

/** Words in the place of words leave all syntax as it is, but for a link that names a definition by them. */
function isBesideSyntax(content: Content, { start, end, match }: ISearchMatch, text = match): boolean {
  if (!(content instanceof Format)) return false
  const areWords = WORDS.test(match) && WORDS.test(text)
  const beside = tokensAround(content.inlineRenderer.tokensOf(content), start, end)
  return beside.some(({ type }) => (areWords ? type === 'reference_link' : type !== 'text'))
}

/** Those that mean something beside another one of their kind. */
const SIGN = /[\\`*_~^$[\]<&:{}]/g

/** What can be put among words at once: signs stay signs, also where they would find partners. */
function amongWords(content: Content, edits: readonly IEdit[]): readonly ITextEdit[] {
  const texts = new Set(edits.map(({ text }) => text))
  const isSyntax = (text: string) => content.read(text).some(({ seen, formats }) => seen !== text || formats.length > 0)
  if (!(content instanceof Format) || ![...texts].some((text) => text.search(SIGN) >= 0 && !isSyntax(text)))
    return edits
  const constructsIn = (text: string, ...others: string[]) =>
    flattenTokens(content.inlineRenderer.tokensOf(content, text))
      .flatMap(({ type }) => (type === 'text' || others.includes(type) ? [] : type))
      .join()
  const { text } = content
  if (constructsIn(edited(text, edits)) === constructsIn(text)) return edits
  const escaped = edits.map((edit) => ({ ...edit, text: edit.text.replace(SIGN, '\\$&') }))
  return constructsIn(edited(text, escaped), 'backlash') === constructsIn(text, 'backlash') ? escaped : []
}

/** How a text changes: at once among words, and then once for each place beside syntax, the last one first. */
function stepsOf(content: Content, edits: readonly IEdit[]): ITextEdit[][] {
  const [beside, among] = partition(edits, ({ isBesideSyntax }) => isBesideSyntax)
  const plain = amongWords(content, among)
  let text = edited(content.text, plain)
  const others = plain.length > 0 ? beside : edits
  const steps = others.toReversed().flatMap((edit) => {
    const range = { start: movedBy(plain, edit.start), end: movedBy(plain, edit.end) }
    // Markers before it are written otherwise since the last step: it stays, and is found again where it is now.
    if (text.slice(range.start, range.end) !== content.text.slice(edit.start, edit.end)) return []
    const before = text
    text = content.changed(range, content.read(edit.text), { isWritten: true, text }).text
    return [[editBetween(before, text)]]
  })
  return [[...plain], ...steps]
}

function* textsIn(states: readonly IBlockState[]): Generator<string> {
  for (const state of states) {
    if ('text' in state) yield state.text
    if (state.name === 'code-block') yield state.meta.lang
    if ('children' in state) yield* textsIn(state.children)
  }
}

function hasMatch(state: IBlockState, reader: PatternReader): boolean {
  if ('text' in state && reader.hasMatch(state.text)) return true
  if (state.name === 'code-block' && reader.hasMatch(state.meta.lang)) return true
  return 'children' in state && state.children.some((child) => hasMatch(child, reader))
}

function* contentsOf(block: Parent): Generator<Content> {
  for (const child of block.children) {
    if (child.isContent()) yield child
    else if (child.isParent()) yield* contentsOf(child)
  }
}

function isSame(former: IMarkedText | undefined, now: IMarkedText | undefined): boolean {
  const [a, b] = [former?.highlights ?? [], now?.highlights ?? []]
  return (
    former?.text === now?.text &&
    a.length === b.length &&
    a.every(({ start, end, active }, at) => b[at]?.start === start && b[at].end === end && b[at].active === active)
  )
}
