import type {
  IBlockQuoteState,
  IBlockState,
  IBulletListState,
  ICodeBlockState,
  IFootnoteState,
  IFrontmatterState,
  IListItemState,
  IOrderListState,
  ITableCellState,
  ITableRowState,
  ITaskListItemState,
  ITaskListState,
} from '../types'
import { namespace } from '../utils/logger'
import { getFrontMatterInfo } from './dialect/frontMatter'
import { tableLines } from './tableToMarkdown'
import { trim, trimEnd, trimStart } from './trim'

export { escapeText, stringWidth, WIDE_RANGES } from './tableToMarkdown'

const debug = namespace('export markdown: ')

type ListState = IBulletListState | IOrderListState | ITaskListState
type ItemState = IListItemState | ITaskListItemState

/** Under a paragraph, a line of "-" alone would be the paragraph's underline. */
export const SETEXT_SAFE_BULLET_MARKER = '*'

export interface IExportMarkdownOptions {
  /** Columns between a marker and a nested list; "dfm" puts nested lists four columns further in. */
  listIndentation?: number | string
}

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
   * there. `width` is the length of the indent that they replace.
   */
  #lead: { text: string; width: number } | null = null

  constructor({ listIndentation = 1 }: IExportMarkdownOptions = {}) {
    this._listIndentation = listIndentation === 'dfm' ? 'dfm' : 'number'
    const count = typeof listIndentation === 'number' ? listIndentation : listIndentation === 'dfm' ? 4 : 1
    this._listIndentationCount = Math.min(Math.max(count, 1), 4)
  }

  /** Ends with one line feed; an empty list gives an empty text. */
  generate(states: readonly IBlockState[]): string {
    this.#siblings(states, '', '')
    const markdown = this.#pieces.join('')
    this.#pieces = []
    // At the very start, a break would open front matter when a closing delimiter follows.
    const opensWithBreak = states[0]?.name === 'thematic-break' && markdown.startsWith('---\n')
    return opensWithBreak && getFrontMatterInfo(markdown).token ? `***${markdown.slice(3)}` : markdown
  }

  /** `listIndent` comes before the items of the lists among these blocks. */
  #siblings(states: readonly IBlockState[], indent: string, listIndent: string): void {
    let before: IBlockState | null = null
    for (const state of states) {
      if (isList(state)) {
        const wantsLine = this._isLooseParentList
        this._isLooseParentList = true
        const list: ListState = wantsLine ? state : withSafeMarker(state, before)
        if (before && !isNextList(before, list) && (wantsLine || !canFollow(before, list))) this.#separator(indent)
        // Further in, a list that opens an item would move the column where the item's content begins.
        this._serializeListBlock(list, before ? indent + listIndent : indent)
        before = list
      } else if (isWritable(state)) {
        if (before && state.name !== 'frontmatter' && !isDefinitionRun(before, state)) this.#separator(indent)
        this.#block(state, indent, before)
        before = state
      } else {
        debug.warn('convertStatesToMarkdown: Unknown state type:', state.name)
      }
    }
  }

  #separator(indent: string): void {
    this.#pieces.push(trimEnd(indent), '\n')
  }

  /** A text's lines, each behind the indent. */
  #lines(text: string, indent: string): void {
    const lead = this.#takeLead(indent)
    this.#pieces.push(lead, indent && text.includes('\n') ? text.replaceAll('\n', `\n${indent}`) : text, '\n')
  }

  #takeLead(indent: string): string {
    const lead = this.#lead
    this.#lead = null
    return lead ? lead.text + indent.slice(lead.width) : indent
  }

  #block(state: WritableState, indent: string, before: IBlockState | null): void {
    if (state.name === 'block-quote') {
      this.#siblings(state.children, `${indent}> `, '')
    } else if (state.name === 'footnote') {
      const inner = `${indent}    `
      this.#lead = { text: `${this.#takeLead(indent)}[^${state.meta.identifier}]: `, width: inner.length }
      this.#siblings(state.children, inner, '')
      if (this.#lead) this.#lines('', inner)
    } else {
      this.#lines(this.#leaf(state, before), indent)
    }
  }

  #leaf(state: LeafState, before: IBlockState | null): string {
    // After a marker it would move the item's content; after a list it would make the block part of the last item.
    const mustLoseIndent = this.#lead !== null || (before !== null && isList(before))
    switch (state.name) {
      case 'paragraph':
        return mustLoseIndent || /^(?: {4}| {0,3}\t)/.test(state.text) ? trimStart(state.text) : state.text
      case 'thematic-break':
        return mustLoseIndent ? breakAfter(this.#lead?.text ?? '', state.text) : state.text
      case 'atx-heading':
        return atxHeading(state.text, state.meta.level)
      case 'setext-heading': {
        // Without a text the underline would be a break.
        const text = trim(state.text)
        return text ? `${text}\n${trim(state.meta.underline)}` : atxHeading('', state.meta.level)
      }
      case 'html-block':
        return state.text
      case 'code-block': {
        const { type, lang, fenceLength } = state.meta
        return type === 'indented' && this.#canIndentCode(state.text, before)
          ? `    ${state.text.replaceAll('\n', '\n    ')}`
          : fenced(state.text, lang, fenceLength)
      }
      case 'diagram':
        return fenced(state.text, state.meta.type)
      case 'math-block': {
        const needsFence = state.meta.mathStyle !== '' || /^\$\$[ \t]*$/m.test(state.text)
        return needsFence ? fenced(state.text, 'math') : `$$\n${state.text}\n$$`
      }
      case 'frontmatter':
        return frontMatter(state)
      case 'table':
        return tableLines(state).join('\n')
    }
  }

  /** The indent must not continue what stands before it, and empty lines at its ends would be lost. */
  #canIndentCode(text: string, before: IBlockState | null): boolean {
    if (this.#lead?.text.endsWith(']: ')) return false
    if (before && (isList(before) || before.name === 'footnote' || isIndentedCode(before))) return false
    return /^[ \t]*[^ \t\n]/.test(text) && trimEnd(text, ' \t') === trimEnd(text)
  }

  _serializeListBlock(list: ListState, indent: string): void {
    let number = list.name === 'order-list' ? list.meta.start : 0
    for (const [index, item] of list.children.entries()) {
      if (index > 0 && list.meta.loose) this.#separator(indent)
      this._isLooseParentList = list.meta.loose
      this._serializeListItem(
        item,
        list.name === 'order-list' ? this.#number(number, list) : `${list.meta.marker} `,
        indent,
      )
      this._isLooseParentList = true
      number += 1
    }
  }

  /** Markdown has no longer numbers, and with "dfm" no room for them. */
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
    this.#lead = { text: this.#takeLead(indent) + marker + box, width: inner.length }
    if (box && children[0] && children[0].name !== 'paragraph') {
      // A box counts only before text, or alone on its line.
      this.#lines('', inner)
      this.#separator(inner)
    }
    this.#siblings(children, inner, listIndent)
    if (this.#lead) this.#lines('', inner)
  }
}

/** Items, rows and cells are written with the list or table that holds them. */
type WritableState = Exclude<IBlockState, ListState | ItemState | ITableRowState | ITableCellState>
type LeafState = Exclude<WritableState, IBlockQuoteState | IFootnoteState>

const WRITABLE: ReadonlySet<string> = new Set<WritableState['name']>([
  'paragraph',
  'atx-heading',
  'setext-heading',
  'thematic-break',
  'code-block',
  'html-block',
  'math-block',
  'diagram',
  'frontmatter',
  'table',
  'block-quote',
  'footnote',
])

function isWritable(state: IBlockState): state is WritableState {
  return WRITABLE.has(state.name)
}

function isList(state: IBlockState): state is ListState {
  return state.name === 'bullet-list' || state.name === 'order-list' || state.name === 'task-list'
}

function isIndentedCode(state: IBlockState): state is ICodeBlockState {
  return state.name === 'code-block' && state.meta.type === 'indented'
}

function isBlank(state: IBlockState | undefined): boolean {
  return state === undefined || (state.name === 'paragraph' && !trim(state.text))
}

/** The paragraph in which an empty item holds the caret is none of its content. */
function withoutEmptyStart(children: readonly IBlockState[]): readonly IBlockState[] {
  const start = children.findIndex((child) => !isBlank(child))
  return start > 0 ? children.slice(start) : children
}

function markOf({ meta }: ListState): string {
  return 'delimiter' in meta ? meta.delimiter : meta.marker
}

/** Another marker begins another list without an empty line. */
function isNextList(before: IBlockState, list: ListState): boolean {
  return isList(before) && markOf(before) !== markOf(list)
}

function withSafeMarker(list: ListState, before: IBlockState | null): ListState {
  const isUnderline =
    list.name === 'bullet-list' &&
    list.meta.marker === '-' &&
    before?.name === 'paragraph' &&
    !isBlank(before) &&
    isBlank(list.children[0]?.children[0])
  return isUnderline ? { ...list, meta: { ...list.meta, marker: SETEXT_SAFE_BULLET_MARKER } } : list
}

/** Whether a list can stand right under a block. Only lists that begin with 1 interrupt a paragraph. */
function canFollow(before: IBlockState, list: ListState): boolean {
  return before.name !== 'paragraph' || list.name !== 'order-list' || list.meta.start === 1
}

const DEFINITION =
  /^\[(?!\^|\s*\])(?:\\.|[^\\[\]\n])+\]:[ \t]*(?:<[^<>\n]*>|[^\s<()]+)(?:[ \t]+(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\)))?[ \t]*$/

function isDefinition(state: IBlockState): boolean {
  return state.name === 'paragraph' && state.text.includes(']:') && DEFINITION.test(trimStart(state.text))
}

/** Link definitions stand line by line, as people write them at the end of a document. */
function isDefinitionRun(before: IBlockState, state: IBlockState): boolean {
  return isDefinition(state) && isDefinition(before)
}

/** The marker, one space, the text; "#" alone keeps its space. */
function atxHeading(text: string, level: number): string {
  const marker = /#{1,6}/.exec(text)
  return marker
    ? `${marker[0]} ${trim(text.slice(marker.index + marker[0].length))}`
    : `${'#'.repeat(level)} ${trim(text)}`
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

function frontMatter({ text, meta: { lang, style } }: IFrontmatterState): string {
  if (lang === 'yaml') return `---\n${text}\n---`
  if (lang === 'toml') return `+++\n${text}\n+++`
  return style === ';' ? `;;;\n${text}\n;;;` : `{\n${text}\n}`
}
