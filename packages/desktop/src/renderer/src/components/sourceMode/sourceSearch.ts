/** Find and replace in the plain text. */
import { isolateHistory } from '@codemirror/commands'
import type { Text } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import {
  buildRegexValue,
  DEFAULT_SEARCH_OPTIONS,
  type IReplaceOptions,
  type ISearchOptions,
  type ITextMatch,
  PatternReader,
} from 'vorna'
import { LONGEST_QUERY } from '../../store/editor/edits'
import type { Searchable } from '../findBar/answerFindBar'
import { markMatches } from './searchMarks'
import { textOf } from './sourceEditor'

interface Match extends ITextMatch {
  start: number
  end: number
}

/**
 * The matches are offsets into the text kept in #doc, and index is the active one, -1 when there
 * is none. Whatever edits or steps through them calls renew() first, since offsets of an older
 * text would hit the wrong places.
 */
export class SourceSearch implements Searchable {
  matches: Match[] = []
  index = -1
  value = ''
  options: Readonly<ISearchOptions> = DEFAULT_SEARCH_OPTIONS
  /** Plain text shows all there is. */
  readonly leftHidden = 0
  #reader = new PatternReader('', DEFAULT_SEARCH_OPTIONS)
  /** What was searched. */
  #doc: Text | null = null

  constructor(private readonly view: EditorView) {}

  /**
   * Reads the current text and, when a replacement is given, also the text that replacing would
   * produce. That second text is only computed, never dispatched, so the view stays as it is.
   */
  async read(value: string, options: IReplaceOptions, replacement?: string): Promise<boolean> {
    const reader = this.#readerFor(value, { ...DEFAULT_SEARCH_OPTIONS, ...options })
    const isRead = await reader.read([textOf(this.view.state.doc)])
    if (!isRead || replacement === undefined) return isRead
    // The text may have been edited during the wait, and #edits takes its offsets from the
    // matches.
    this.renew()
    const changes = this.view.state.changes(this.#edits(replacement, options))
    return reader.read([textOf(changes.apply(this.view.state.doc))])
  }

  stopReading() {
    this.#reader.stop()
  }

  /**
   * One reader is kept as long as value and options stay the same, so read() and #collect() work
   * with the same one.
   */
  #readerFor(value: string, options: ISearchOptions): PatternReader {
    if (!this.#reader.isFor(value, options)) this.#reader = new PatternReader(value, options)
    return this.#reader
  }

  search(value: string, options: Partial<ISearchOptions> = {}): this {
    // Taken before #collect() overwrites the matches: when nothing is found, the selection goes
    // back to this one.
    const former = this.matches[this.index]
    this.options = { ...DEFAULT_SEARCH_OPTIONS, ...options }
    const { highlightIndex, selectHighlight } = this.options
    this.#collect(value, highlightIndex)
    const selected = selectHighlight ? (this.matches[this.index] ?? former) : null
    // The former match may come from a longer text, and CodeMirror throws on a selection beyond
    // the end.
    if (selected && selected.end <= this.view.state.doc.length)
      this.view.dispatch({ selection: { anchor: selected.start, head: selected.end } })
    return this
  }

  renew(): this {
    // A CodeMirror text is immutable, so another object means that there was an edit.
    if (this.#doc !== this.view.state.doc) this.#collect(this.value, this.index)
    return this
  }

  find(action: string): this {
    this.renew()
    const { length } = this.matches
    // Wraps at both ends: with three matches and the first active, a step back gives (0 + 2) % 3 =
    // 2, the last.
    if (length > 0) this.#activate((this.index + (action === 'next' ? 1 : length - 1)) % length)
    return this
  }

  replace(replacement: string, options: IReplaceOptions = {}): this {
    this.renew()
    const active = this.matches[this.index]
    if (!active) return this
    const { isSingle = true } = options
    const changes = this.view.state.changes(this.#edits(replacement, options))
    // Isolated, so that one undo takes back this replacement and no typing next to it.
    this.view.dispatch({ changes, annotations: isolateHistory.of('full'), userEvent: 'input.replace' })
    // Behind those that the new text brings along.
    const next = isSingle ? changes.mapPos(active.end, 1) : 0
    this.#collect(this.value, 0)
    // Replacing "a" at 0 with "aa" maps the end 1 to 2, so the new matches at 0 and 1 are passed
    // over. With none behind, the last one becomes active.
    const index = this.matches.findIndex(({ start }) => start >= next)
    this.#activate(index < 0 ? this.matches.length - 1 : index)
    return this
  }

  /**
   * All offsets refer to the text before the change, so the edits must be applied together. A
   * single replacement without an active match gives none.
   */
  #edits(replacement: string, { isRegexp, isSingle = true }: IReplaceOptions) {
    const active = this.matches[this.index]
    const replaced = isSingle ? (active ? [active] : []) : this.matches
    return replaced.map((match) => ({
      from: match.start,
      to: match.end,
      insert: isRegexp ? buildRegexValue(match, replacement) : replacement,
    }))
  }

  #collect(value: string, index: number) {
    const { doc } = this.view.state
    this.value = value
    this.#doc = doc
    const found = value ? this.#readerFor(value, this.options).matchesIn(textOf(doc)) : []
    this.matches = found.map((match) => ({ ...match, start: match.index, end: match.index + match.match.length }))
    // Keeps the place if it still exists, otherwise takes the first match, or -1 when the list is
    // empty.
    this.#activate(this.matches[index] ? index : Math.min(0, this.matches.length - 1))
  }

  #activate(index: number) {
    this.index = index
    this.view.dispatch({ effects: markMatches(this.matches, index) })
  }

  reveal() {
    const active = this.matches[this.index]
    if (active) this.view.dispatch({ effects: EditorView.scrollIntoView(active.start, { y: 'nearest', yMargin: 100 }) })
  }

  /** What the bar is to look for: a part of one line. */
  get selectedText(): string {
    const { doc, selection } = this.view.state
    const { from, to } = selection.main
    return to > doc.lineAt(from).to || to - from > LONGEST_QUERY ? '' : doc.sliceString(from, to)
  }

  /** Before another text is shown. */
  forget() {
    // An empty value empties the matches without asking the reader, which also clears the marks.
    if (this.value) this.#collect('', -1)
  }
}
