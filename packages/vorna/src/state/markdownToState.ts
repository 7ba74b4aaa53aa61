import { diagramMeta, isDiagramType } from '../block/kinds'
import type { IBlockState, IListItemState, ITableState, ITaskListItemState, ListMarker } from '../types'
import { namespace } from '../utils/logger'
import { firstWordOfInfo } from '../utils/text'
import { keepShownMarks } from './comments'
import { lexBlock } from './dialect/lexBlock'
import type {
  BlockToken,
  ICodeToken,
  IHeadingToken,
  IListItemToken,
  IListToken,
  IMathBlockToken,
} from './dialect/tokens'
import { giveInSources, holdData } from './heldData'
import { isUnreadable, MAX_DEPTH, plainParagraphs } from './plainParagraphs'
import { SIZED_PICTURE } from './siblings'
import { readCell, readSurplus } from './tableToMarkdown'
import { trim, trimEnd } from './trim'

const debug = namespace('import markdown: ')

export interface IMarkdownToStateOptions {
  footnote: boolean
  math: boolean
  isGitlabCompatibilityEnabled: boolean
  trimUnnecessaryCodeBlockEmptyLines: boolean
  frontMatter: boolean
}

export const DEFAULT_OPTIONS: Readonly<IMarkdownToStateOptions> = {
  footnote: false,
  math: true,
  isGitlabCompatibilityEnabled: true,
  trimUnnecessaryCodeBlockEmptyLines: false,
  frontMatter: true,
}

/** A block and the source that it was read from, up to the next one. */
export interface ISourceBlock {
  readonly state: IBlockState
  source: string
  readonly token?: BlockToken
}

/** Of each outermost block: whoever edits a text need not read it once more. */
const SOURCES = new WeakMap<IBlockState, ISourceBlock>()

/** Null where these are not all blocks that the text was read as. */
export function knownSources(text: string, states: readonly IBlockState[]): ISourceBlock[] | null {
  const blocks: ISourceBlock[] = []
  let length = 0
  for (const state of states) {
    const block = SOURCES.get(state)
    if (!block || !text.startsWith(block.source, length)) return null
    blocks.push(block)
    length += block.source.length
  }
  return length === text.length ? blocks : null
}

function withSources(tokens: readonly BlockToken[], stateOf: (token: BlockToken) => IBlockState | null) {
  const blocks: ISourceBlock[] = []
  let space = ''
  for (const token of tokens) {
    const state = stateOf(token)
    const last = blocks.at(-1)
    // Nothing parts a note or a formula from a line below it that lacks the mark of their quote.
    if (last && !last.source.endsWith('\n') && !/^[ \t]*\n/.test(token.raw)) last.source += '\n'
    if (state) blocks.push({ state, source: space + token.raw, token })
    else if (last) last.source += token.raw
    else space += token.raw
    if (state) space = ''
  }
  return blocks
}

/** The same for what stands in a block: its lines there, whatever stands before them. */
export function sourcesInside({ token }: ISourceBlock, content: readonly IBlockState[]): ISourceBlock[] {
  if (!token) return []
  const states = content.values()
  const tokens = token.type === 'list' ? token.items : 'tokens' in token ? (token.tokens as BlockToken[]) : []
  // The box of a task can stand alone on its line.
  return withSources(tokens, ({ type, raw }) => (type === 'space' && !trim(raw) ? null : (states.next().value ?? null)))
}

/** Markdown text as document state. Inline Markdown stays as written, in the blocks' texts. */
export class MarkdownToState {
  readonly #options: IMarkdownToStateOptions

  constructor(options: Partial<IMarkdownToStateOptions> = DEFAULT_OPTIONS) {
    this.#options = { ...DEFAULT_OPTIONS, ...options }
  }

  /** Never empty: an empty text is one empty paragraph. */
  generate(given: string): IBlockState[] {
    const markdown = holdData(given)
    const blocks = this.#outermost(markdown)
    for (const block of blocks) SOURCES.set(block.state, block)
    const states: IBlockState[] =
      blocks.length > 0 ? blocks.map(({ state }) => state) : [{ name: 'paragraph', text: '' }]
    return markdown === given ? states : giveInSources(states)
  }

  /** The outermost blocks, each with the source up to the next one. */
  readSources(markdown: string): ISourceBlock[] {
    const blocks = this.#outermost(markdown.replace(/\r\n?/g, '\n'))
    return blocks.map((block) => ({ ...block, state: giveInSources([block.state])[0]! }))
  }

  #outermost(markdown: string): ISourceBlock[] {
    const blocks =
      this.#lexed(markdown) ?? plainParagraphs(markdown).map((state) => ({ state, source: `${sourceOf(state)}\n\n` }))
    if (markdown.includes('<!--')) keepShownMarks(blocks.map(({ state }) => state))
    return blocks
  }

  /** Null for what nobody can read. */
  #lexed(markdown: string): ISourceBlock[] | null {
    if (isUnreadable(markdown)) return null
    try {
      return withSources(lexBlock(markdown, this.#options), (token) => this.#block(token, 0))
    } catch (error) {
      // The stack overflowed, in the lexer or here.
      if (error instanceof RangeError) return null
      throw error
    }
  }

  /** Quotes, items and notes always hold something to put the caret in. */
  #filled(tokens: readonly BlockToken[], depth: number): IBlockState[] {
    const states = this.#blocks(tokens, depth)
    return states.length > 0 ? states : [{ name: 'paragraph', text: '' }]
  }

  #blocks(tokens: readonly BlockToken[], depth: number): IBlockState[] {
    if (depth > MAX_DEPTH) throw new RangeError('Nested too deeply')
    const states: IBlockState[] = []
    for (const token of tokens) {
      const state = this.#block(token, depth)
      if (state) states.push(state)
    }
    return states
  }

  #block(token: BlockToken, depth: number): IBlockState | null {
    switch (token.type) {
      case 'space':
        return null
      case 'paragraph':
      case 'text':
        return { name: 'paragraph', text: token.text }
      case 'heading':
        return headingState(token)
      case 'code':
        return codeState(token, this.#options.trimUnnecessaryCodeBlockEmptyLines)
      case 'hr':
        return { name: 'thematic-break', text: trimEnd(token.raw, '\n') }
      case 'def':
        // A paragraph of its own, so that it is written back as it stands.
        return { name: 'paragraph', text: trimEnd(token.raw, '\n') }
      case 'html':
        return htmlState(trim(token.text))
      case 'multiplemath':
        return mathState(token)
      case 'frontmatter':
        return {
          name: 'frontmatter',
          text: token.text.replace(/^(?:[ \t]*\n)+/, '').replace(/\s$/, ''),
          meta: { lang: token.lang, style: token.style },
        }
      case 'table':
        return tableState(token)
      case 'blockquote':
        return { name: 'block-quote', children: this.#filled(token.tokens, depth + 1) }
      case 'footnote':
        return {
          name: 'footnote',
          meta: { identifier: token.identifier },
          children: this.#filled(token.tokens, depth + 1),
        }
      case 'list':
        return this.#list(token, depth + 1)
      case 'list_item':
      case 'checkbox':
        // They stand in lists alone.
        return null
      default:
        debug.warn('Unknown type', token satisfies never)
        return null
    }
  }

  #list({ listType, loose, start, items }: IListToken, depth: number): IBlockState {
    const mark = items[0]?.bulletMarkerOrDelimiter
    if (listType === 'order') {
      const delimiter = mark === ')' ? ')' : '.'
      const [first, second] = items.map(({ raw }) => /^\s*(\d+)/.exec(raw)?.[1])
      const repeats = second !== undefined && first === second ? ({ repeatsNumber: true } as const) : null
      const meta = { start: typeof start === 'number' ? start : 1, delimiter, loose, ...repeats } as const
      return { name: 'order-list', meta, children: items.map((item) => this.#item(item, depth)) }
    }
    const marker: ListMarker = mark === '+' || mark === '*' ? mark : '-'
    return listType === 'task'
      ? { name: 'task-list', meta: { marker, loose }, children: items.map((item) => this.#taskItem(item, depth)) }
      : { name: 'bullet-list', meta: { marker, loose }, children: items.map((item) => this.#item(item, depth)) }
  }

  #item({ tokens }: IListItemToken, depth: number): IListItemState {
    return { name: 'list-item', children: this.#filled(tokens, depth) }
  }

  #taskItem({ tokens, checked }: IListItemToken, depth: number): ITaskListItemState {
    return { name: 'task-list-item', meta: { checked: checked === true }, children: this.#filled(tokens, depth) }
  }
}

const sourceOf = (state: IBlockState) => ('text' in state ? state.text : '')

function headingState({ depth: level, text, headingStyle, marker }: IHeadingToken): IBlockState {
  if (headingStyle === 'setext') return { name: 'setext-heading', text, meta: { level, underline: marker ?? '' } }
  // A heading that itself ends like a closing sequence keeps one, or the next reading would take its end for it.
  const closing = /(?:^|[ \t])#+$/.test(text) ? ' #' : ''
  return { name: 'atx-heading', text: `${'#'.repeat(level)} ${text}${closing}`, meta: { level } }
}

function mathState({ text, mathStyle, opening, closing }: IMathBlockToken): IBlockState {
  const meta = { mathStyle, ...(opening !== undefined && { opening }), ...(closing !== undefined && { closing }) }
  return { name: 'math-block', text: trim(text), meta }
}

function htmlState(text: string): IBlockState {
  return { name: SIZED_PICTURE.test(text) ? 'paragraph' : 'html-block', text }
}

function tableState({ raw, header, align, rows }: Extract<BlockToken, { type: 'table' }>): ITableState {
  const lines = raw.trimStart().split('\n')
  return {
    name: 'table',
    children: [header, ...rows].map((cells, row) => ({
      name: 'table.row',
      children: cells.map(({ text }, column) => ({
        name: 'table.cell',
        // Under the header stands a line that is no row.
        text: (column === cells.length - 1 && readSurplus(lines[row + 1] ?? '', cells.length)) || readCell(text),
        meta: { align: align[column] ?? 'none' },
      })),
    })),
  }
}

function codeState({ raw, lang = '', text, codeBlockStyle }: ICodeToken, trimEmptyLines: boolean): IBlockState {
  const info = trim(lang)
  const code = trimEmptyLines ? trim(text, '\n') : text
  if (codeBlockStyle === 'indented') return { name: 'code-block', text: code, meta: { type: 'indented', lang: info } }
  const language = firstWordOfInfo(info)
  if (isDiagramType(language)) return { name: 'diagram', text: code, meta: diagramMeta(language) }
  const fenceLength = /^ {0,3}(`{3,}|~{3,})/.exec(raw)?.[1]?.length ?? 3
  const meta = { type: 'fenced', lang: info } as const
  return { name: 'code-block', text: code, meta: fenceLength > 3 ? { ...meta, fenceLength } : meta }
}
