import type {
  IBlockState,
  IFrontmatterState,
  ILeafState,
  IMathBlockState,
  IOrderListState,
  IParagraphState,
  ISetextHeadingState,
  ITableState,
} from '../types'
import { namespace } from '../utils/logger'
import { closeComments, opensComment } from './comments'
import { getFrontMatterInfo } from './dialect/frontMatter'
import { readBlockFormula } from './dialect/math'
import { giveData } from './heldData'
import { leadBefore } from './layout/containers'
import { saysSame } from './layout/sameBlocks'
import { MarkdownToState } from './markdownToState'
import { writeHtml } from './openHtml'
import { isUnread } from './plainParagraphs'
import { plainText, withoutLastBreak } from './plainText'
import {
  type ItemState,
  isBlank,
  isContainer,
  isList,
  isSeparated,
  isWritable,
  type ListState,
  takesIndentedLines,
  type WritableState,
  withSafeMarker,
} from './siblings'
import { tableLines } from './tableToMarkdown'
import { trim, trimEnd, trimStart } from './trim'

export { escapeText, stringWidth } from './tableToMarkdown'

const debug = namespace('export markdown: ')

/** What has no blocks in it. */
type LeafState = Extract<WritableState, ILeafState | ITableState>

export interface IExportMarkdownOptions {
  /** Columns between a marker and a nested list; "dfm" puts nested lists four columns further in. */
  listIndentation?: number | string
  /** Leaves the names that stand for the data of pictures. */
  keepsNames?: boolean
  /** Reads the text again. */
  reader?: MarkdownToState
}

/** Behind its box the first line of a task is text, whatever it looks like. */
const BOX = /\[[ x]\] $/

/**
 * Document state as Markdown: the text that is saved. Inline Markdown is written as it stands; only the blocks
 * around it are the writer's business, and they must read back as the same blocks.
 */
export class ExportMarkdown {
  readonly _listIndentation: 'number' | 'dfm'
  readonly _listIndentationCount: number
  /** Whether the next list to begin gets an empty line before it. The first one in a tight item does not. */
  _isLooseParentList = true

  #pieces: string[] = []
  /**
   * What stands before the next line in place of its indent: the markers of the items and footnotes that begin
   * there. `width` is the length of the indent that they replace, `start` is where the first of them stands.
   */
  #lead: { text: string; width: number; start: number } | null = null

  readonly #reader: MarkdownToState
  readonly #keepsNames: boolean

  constructor({
    listIndentation = 1,
    keepsNames = false,
    reader = new MarkdownToState(),
  }: IExportMarkdownOptions = {}) {
    this.#reader = reader
    this.#keepsNames = keepsNames
    this._listIndentation = listIndentation === 'dfm' ? 'dfm' : 'number'
    const count = typeof listIndentation === 'number' ? listIndentation : listIndentation === 'dfm' ? 4 : 1
    this._listIndentationCount = Math.min(Math.max(count, 1), 4)
  }

  /** The document with what its comments hide, where they go over several blocks, and with all HTML as it is read. */
  hide(states: readonly IBlockState[]): readonly IBlockState[] {
    const closed = states.some(opensComment) ? closeComments(states, (some) => this.generate(some)) : states
    return writeHtml(closed, (markdown) => this.#read(markdown))
  }

  #read(markdown: string): IBlockState[] {
    return this.#reader.readSources(markdown).map(({ state }) => state)
  }

  /** Ends with one line feed; an empty list gives an empty text. */
  generate(shown: readonly IBlockState[]): string {
    const states = this.hide(shown)
    const written = this.#write(states)
    const isRead = !states.some(hasDollars) || saysSame(this.#read(written), states)
    const markdown = isRead ? written : this.#write(states.map(escapeDollars))
    // At the very start, a break would open front matter when a closing delimiter follows.
    const [first] = states
    const opensWithBreak = first?.name === 'thematic-break' && trim(first.text) === '---'
    const text = opensWithBreak && getFrontMatterInfo(markdown).token ? `***${markdown.slice(3)}` : markdown
    return this.#keepsNames ? text : giveData(text)
  }

  #write(states: readonly IBlockState[]): string {
    this.#pieces = []
    this.#siblings(states, '', '')
    return this.#pieces.join('')
  }

  /** `listIndent` comes before the items of the lists among these blocks. */
  #siblings(states: readonly IBlockState[], indent: string, listIndent: string): void {
    let before: IBlockState | null = null
    let isBehindBox = false
    // Empty paragraphs leave nothing but empty lines, through which a list goes on.
    let content: IBlockState | null = null
    let listStart = indent
    for (const sibling of states) {
      if (!isWritable(sibling)) {
        debug.warn('convertStatesToMarkdown: Unknown state type:', sibling.name)
        continue
      }
      const wantsLine = this._isLooseParentList
      const state: WritableState = wantsLine ? sibling : withSafeMarker(sibling, before)
      if (isList(state)) {
        this._isLooseParentList = true
        // Further in, a list that opens an item would move the column where the item's content begins.
        if (!content || !isList(content)) listStart = content ? indent + listIndent : indent
      }
      // What looks like a definition there is none, and would take in the one below.
      const isSplit = before && ((isBehindBox && !isList(state)) || isSeparated(before, state, wantsLine))
      if (isSplit) this.#pieces.push(trimEnd(indent), '\n')
      isBehindBox = BOX.test(this.#lead?.text ?? '')
      this.#block(state, isList(state) ? listStart : indent, content)
      before = state
      if (!isBlank(state)) content = state
    }
  }

  #block(state: WritableState, indent: string, before: IBlockState | null): void {
    if (isList(state)) {
      this._serializeListBlock(state, indent)
    } else if (isContainer(state)) {
      const { first, rest } = leadBefore(state)
      const inner = indent + rest
      if (first !== rest) this.#begin(first, indent, inner)
      this.#siblings(state.children, inner, '')
      if (this.#lead) this.#lines('', inner)
    } else {
      this.#lines(this.#leaf(state, before, indent), indent)
    }
  }

  /** A text's lines, each behind the indent. */
  #lines(text: string, indent: string): void {
    const isLeadAlone = this.#lead !== null && !trim(text)
    const start = this.#takeLead(indent)
    if (start) this.#pieces.push(isLeadAlone ? withoutBreak(start) : start)
    this.#pieces.push(indent && text.includes('\n') ? text.replaceAll('\n', `\n${indent}`) : text, '\n')
  }

  #begin(marker: string, indent: string, inner: string): void {
    const start = this.#lead?.start ?? indent.length
    this.#lead = { text: this.#lineStart(indent) + marker, width: inner.length, start }
  }

  #lineStart(indent: string): string {
    return this.#lead ? this.#lead.text + indent.slice(this.#lead.width) : indent
  }

  #takeLead(indent: string): string {
    const start = this.#lineStart(indent)
    this.#lead = null
    return start
  }

  #leaf(state: LeafState, before: IBlockState | null, indent: string): string {
    // After a marker it would move the item's content; after a list it would make the block part of the last item.
    const mustLoseIndent = this.#lead !== null || (before !== null && isList(before))
    switch (state.name) {
      case 'paragraph': {
        const isIndented = mustLoseIndent || /^(?:[ \t]*\n| {4}| {0,3}\t)/.test(state.text)
        const given = withoutLastBreak(isIndented ? trimStart(state.text) : state.text)
        // A line in which nothing stands yet would part the items of a list that has no empty lines.
        const text = this._isLooseParentList ? given : given.replace(/(?:\n[ \t]*)+$/, '')
        return isUnread(state) ? text : plainText(text, (some) => this.#isRead({ ...state, text: some }, some, indent))
      }
      case 'thematic-break':
        return mustLoseIndent ? breakAfter(this.#lead?.text ?? '', state.text) : state.text
      case 'atx-heading':
        return atxHeading(state.text, state.meta.level)
      case 'setext-heading': {
        // Without a text the underline would be a break.
        const words = trim(withoutLastBreak(state.text))
        const underline = trim(state.meta.underline)
        const isRead = (text: string) => this.#isRead({ ...state, text }, `${text}\n${underline}`, indent)
        return words ? `${plainText(words, isRead)}\n${underline}` : atxHeading('', state.meta.level)
      }
      case 'html-block':
        // An indent that somebody types would make code of it.
        return trimStart(state.text)
      case 'code-block': {
        const { type, lang, fenceLength } = state.meta
        return type === 'indented' && this.#canIndentCode(state.text, before)
          ? `    ${state.text.replaceAll('\n', '\n    ')}`
          : fenced(state.text, lang, fenceLength)
      }
      case 'diagram':
        return fenced(state.text, state.meta.type)
      case 'math-block':
        return blockFormula(state)
      case 'frontmatter':
        return frontMatter(state)
      case 'table':
        return tableLines(state).join('\n')
    }
  }

  /** Whether a text is read as a block in the place that is written now. */
  #isRead(state: IParagraphState | ISetextHeadingState, given: string, indent: string): boolean {
    // In an item, a lone marker at the end of a text is an empty item of its own.
    const place = this.#lead || /(?:^|> )$/.test(indent) ? '' : '1. '
    const start = this.#lead?.start ?? indent.length
    const inner = ' '.repeat(place.length) + indent.slice(start)
    const text = trimStart(given.replaceAll('\t', '    ')).replaceAll('\n', `\n${inner}`)
    let states = this.#read(`\n${place}${this.#lineStart(indent).slice(start)}${text}\n`)
    while (states.length === 1 && states[0] && 'children' in states[0] && states[0].name !== 'table')
      states = [...states[0].children]
    return saysSame(states, [{ ...state, text: state.text.replaceAll('\t', '    ') }])
  }

  /** The indent must not continue what stands before it, and empty lines at its ends would be lost. */
  #canIndentCode(text: string, before: IBlockState | null): boolean {
    if (takesIndentedLines(before) || this.#lead?.text.endsWith(']: ')) return false
    return /^[ \t]*[^ \t\n]/.test(text) && trimEnd(text, ' \t') === trimEnd(text)
  }

  _serializeListBlock(list: ListState, indent: string): void {
    let number = list.name === 'order-list' ? list.meta.start : 0
    for (const [index, item] of list.children.entries()) {
      if (index > 0 && list.meta.loose) this.#pieces.push(trimEnd(indent), '\n')
      const marker = list.name === 'order-list' ? this.#number(number, list) : `${list.meta.marker} `
      this._isLooseParentList = list.meta.loose
      this._serializeListItem(item, marker, indent)
      this._isLooseParentList = true
      if (list.name !== 'order-list' || !list.meta.repeatsNumber) number += 1
    }
  }

  /** Markdown has no longer numbers, and with "dfm" there is no room for them. */
  #number(number: number, { meta }: IOrderListState): string {
    const limit = this._listIndentation === 'dfm' ? 99 : 999_999_999
    return `${number > limit ? 1 : number}${meta.delimiter || '.'} `
  }

  _serializeListItem(item: ItemState, marker: string, indent: string): void {
    const inner = indent + ' '.repeat(marker.length)
    const listIndent = ' '.repeat(
      this._listIndentation === 'dfm' ? Math.max(4 - marker.length, 0) : this._listIndentationCount - 1,
    )
    const box = item.name === 'task-list-item' ? `[${item.meta.checked ? 'x' : ' '}] ` : ''
    const children = withoutEmptyStart(item.children)
    this.#begin(marker + box, indent, inner)
    if (box && children[0] && children[0].name !== 'paragraph') {
      // A box counts only before text, or alone on its line.
      this.#lines('', inner)
      this.#pieces.push(trimEnd(inner), '\n')
    }
    this.#siblings(children, inner, listIndent)
    if (this.#lead) this.#lines('', inner)
  }
}

/** Alone on a line of a text. Others below, however far, make a formula of what stands between them. */
const DOLLARS = /^[ \t]*(?=\$\$[ \t]*$)/gm

const hasDollars = (state: IBlockState): boolean =>
  'children' in state
    ? state.children.some(hasDollars)
    : state.name === 'paragraph' && state.text.search(DOLLARS) >= 0 && !isUnread(state)

function escapeDollars(state: IBlockState): IBlockState {
  if ('children' in state) return Object.assign({}, state, { children: state.children.map(escapeDollars) })
  return state.name === 'paragraph' ? { ...state, text: state.text.replace(DOLLARS, '$&\\') } : state
}

/** Three lists that begin in one line without a text would be a break. */
const withoutBreak = (lead: string) =>
  lead.replace(/([-*])([ \t]+\1[ \t]+)\1[ \t]*$/, (_, mark, rest) => `${mark}${rest}${mark === '*' ? '-' : '*'} `)

/** The paragraph in which an empty item holds the caret is none of its content. */
function withoutEmptyStart(children: readonly IBlockState[]): readonly IBlockState[] {
  const start = children.findIndex((child) => !isBlank(child))
  return start > 0 ? children.slice(start) : children
}

/** The marker, one space, the text; "#" alone keeps its space. Without its marker a text is still a heading's. */
function atxHeading(text: string, level: number): string {
  const [, marker = '#'.repeat(level), words = text] = /^\s*(#{1,6})(.*)$/s.exec(text) ?? []
  return `${marker} ${trim(words)}`
}

/** A break of the characters that mark the item before it would be one break together with the marker. */
function breakAfter(lead: string, text: string): string {
  const content = trimStart(text)
  const marker = trimEnd(lead).at(-1)
  if (content[0] !== marker) return content
  return marker === '*' ? '---' : '***'
}

/** Code between fences that no line of it can close. */
function fenced(text: string, info: string, minLength = 3): string {
  // An info string between backticks cannot hold one.
  const character = info.includes('`') ? '~' : '`'
  const closing = character === '`' ? /^[ \t]*(`{3,})[ \t]*$/gm : /^[ \t]*(~{3,})[ \t]*$/gm
  let length = minLength
  if (text.includes(character.repeat(3))) {
    for (const [, run = ''] of text.matchAll(closing)) length = Math.max(length, run.length + 1)
  }
  const fence = character.repeat(length)
  return `${fence}${info.startsWith(character) ? ' ' : ''}${info}\n${text}\n${fence}`
}

/** As it was written, as long as that is still read as one formula. */
function blockFormula({ text, meta: { mathStyle, opening = '$$\n', closing = '\n$$' } }: IMathBlockState): string {
  const label = closing.replace(/^\s*\$+/, '')
  const written = [`${opening}${text}${closing}`, `$$\n${text}\n$$${label}`]
  // In an item a tab can be as narrow as a space.
  const isWhole = (formula: string) => {
    const narrow = formula.replaceAll('\t', ' ')
    return readBlockFormula(narrow)?.raw === narrow
  }
  return (mathStyle === '' && written.find(isWhole)) || fenced(text, 'math')
}

function frontMatter({ text, meta: { lang, style } }: IFrontmatterState): string {
  if (lang === 'yaml') return `---\n${text}\n---`
  if (lang === 'toml') return `+++\n${text}\n+++`
  return style === ';' ? `;;;\n${text}\n;;;` : `{\n${text}\n}`
}
