import type { Diff } from 'fast-diff'
import type { Content } from '../block/base/content'
import { Format } from '../block/base/format'
import type { Parent } from '../block/base/parent'
import { type IBlockState, type IHighlight, SelectionCaretType, SelectionDirection } from '../types'
import type { Vorna } from '../vorna'
import { buildRegexValue, compileSearch, DEFAULT_SEARCH_OPTIONS, type ISearchOptions, matchString } from './match'

export interface ISearchMatch {
  block: Content
  start: number
  end: number
  match: string
  subMatches: Array<string | undefined>
}

export interface IReplaceOptions extends Partial<ISearchOptions> {
  isSingle?: boolean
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
  private _value = ''
  private _options: ISearchOptions = DEFAULT_SEARCH_OPTIONS
  /** The document's revision that was searched. */
  private _revision = 0
  private _highlights = new Map<Content, IMarkedText>()
  private _activeBlock: Content | null = null

  constructor(private vorna: Vorna) {}

  get value(): string {
    return this._value
  }

  /** What the renderer marks in a text; nothing once the text has changed. */
  highlightsOf(content: Content): readonly IHighlight[] {
    const marked = this._highlights.get(content)
    return marked?.text === content.text ? marked.highlights : []
  }

  search(value: string, options: Partial<ISearchOptions> = {}): this {
    this._options = { ...DEFAULT_SEARCH_OPTIONS, ...options }
    const { highlightIndex, selectHighlight } = this._options
    const former = this.matches[this.index]
    this.vorna.flush()
    this.matches = this._collect(value)
    this.index = this.matches[highlightIndex] ? highlightIndex : this.matches.length > 0 ? 0 : -1
    this._value = value
    this._revision = this.vorna.editor.jsonState.revision
    this._show()

    const selected = selectHighlight ? (this.matches[this.index] ?? former) : null
    if (selected?.block.outMostBlock && selected.end <= selected.block.text.length) {
      selected.block.setCursor(selected.start, selected.end, true)
    }
    return this
  }

  /** "next" goes on, anything else goes back; both turn at the end. */
  find(action: string): this {
    this._renew()
    const { length } = this.matches
    if (length === 0) return this
    this.index = (this.index + (action === 'next' ? 1 : length - 1)) % length
    this._show()
    return this
  }

  replace(replacement: string, { isSingle = true, isRegexp = false, ...options }: IReplaceOptions = {}): this {
    this._renew()
    const active = this.matches[this.index]
    if (!active) return this
    const { history } = this.vorna.editor
    history.cutoff()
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
    const isWritten = this._write(isSingle ? [active] : this.matches, (match) =>
      isRegexp ? buildRegexValue(match, replacement) : replacement,
    )
    // The next match takes the place of the one that is gone, behind those that the new text brings along.
    const pattern = compileSearch(this._value, { ...this._options, ...options, isRegexp })
    const written = isRegexp ? buildRegexValue(active, replacement) : replacement
    const added = isWritten ? matchString(written, pattern).length : 1
    const highlightIndex = isSingle ? Math.min(this.index + added, this.matches.length - 2 + added) : -1
    this.search(this._value, { ...options, isRegexp, highlightIndex })
    history.cutoff()
    return this
  }

  /** Forgets the search without drawing anything: the document is another one. */
  reset() {
    this.matches = []
    this.index = -1
    this._value = ''
    this._highlights = new Map()
    this._activeBlock = null
  }

  private _renew() {
    this.vorna.flush()
    if (this._revision === this.vorna.editor.jsonState.revision) return
    this.search(this._value, { ...this._options, highlightIndex: this.index, selectHighlight: false })
  }

  private _collect(value: string): ISearchMatch[] {
    const { scrollPage } = this.vorna.editor
    const pattern = value ? compileSearch(value, this._options) : null
    if (!scrollPage || !pattern) return []
    const matches: ISearchMatch[] = []
    for (const block of scrollPage.children) {
      // Most blocks of a long document were never looked into; their state tells whether to.
      if (!block.isParent() || !hasMatch(block.peekState(), pattern)) continue
      for (const content of contentsOf(block)) {
        for (const { match, subMatches, index } of matchString(content.text, pattern)) {
          matches.push({ block: content, start: index, end: index + match.length, match, subMatches })
        }
      }
    }
    return matches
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
    this._activeBlock?.blurHandler()
    active?.focusHandler()
    this._activeBlock = active
  }

  /** One edit for each text. False when nothing could be replaced. */
  private _write(matches: readonly ISearchMatch[], replacementOf: (match: ISearchMatch) => string): boolean {
    const byContent = Map.groupBy(
      // A heading without its marker would be none.
      matches.filter(({ block, start }) => start >= block.wordsOffset),
      ({ block }) => block,
    )
    for (const [content, found] of byContent) {
      const { text } = content
      const pieces: Diff[] = []
      let end = 0
      for (const match of found) {
        const replacement = replacementOf(match)
        if (replacement === match.match) continue
        pieces.push([0, text.slice(end, match.start)], [-1, match.match], [1, replacement])
        end = match.end
      }
      if (pieces.length === 0) continue
      const startsLine = found.some(({ start }) => start === 0 || text[start - 1] === '\n')
      content.editText([...pieces, [0, text.slice(end)]])
      if (content.isDrawn) content.refresh()
      // A paragraph that now begins with "- " is a list.
      if (startsLine && content instanceof Format) content.checkInlineUpdate()
    }
    return byContent.size > 0
  }
}

/** `search` knows no last index, which `test` would keep from text to text. */
function hasMatch(state: IBlockState, pattern: RegExp): boolean {
  if ('text' in state && state.text.search(pattern) >= 0) return true
  if (state.name === 'code-block' && state.meta.lang.search(pattern) >= 0) return true
  return 'children' in state && state.children.some((child) => hasMatch(child, pattern))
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
