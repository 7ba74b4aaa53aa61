/** Paragraphs that open another block when Enter is pressed in them. */
import { HTML_TAGS, VOID_HTML_TAGS } from '../../config'
import typingConversions from '../../data/typing-conversions.json'
import { readBlockFormula } from '../../state/dialect/math'
import type { IBlockState, ITableCellState, ITableRowState } from '../../types'
import { diagramMeta, isDiagramType } from '../kinds'
import { CLOSING_FENCE } from './codeText'

type BlockConversion =
  { kind: 'math' } | { kind: 'code'; lang: string } | { kind: 'table' } | { kind: 'html'; tagName: string }

const OPENERS = typingConversions.openersOnEnter.map(({ kind, source, flags }) => ({
  kind,
  pattern: new RegExp(source, flags),
}))

/** Two words and no sign that formulas are made of. */
const SENTENCE = /^\$\$ +\p{L}+,? \p{L}+[^\\^_=+{}]*$/u

/** The first opener that the text matches, wherever the caret stands in it. */
export function matchBlockConversion(text: string): BlockConversion | null {
  const [line = ''] = text.split('\n', 1)
  for (const { kind, pattern } of OPENERS) {
    const match = pattern.exec(kind === 'html' ? text : line)
    if (!match) continue
    const { lang = '', tagName = '' } = match.groups ?? {}
    switch (kind) {
      case 'math':
        // A formula in a sentence is none, nor is the sentence behind the dollars that end one.
        return /^\$\$.+\$\$\s*\S/.test(line) || SENTENCE.test(line) ? null : { kind }
      case 'code':
        return { kind, lang }
      case 'table':
        return { kind }
      case 'html':
        return HTML_TAGS.includes(tagName) && !VOID_HTML_TAGS.includes(tagName) ? { kind, tagName } : null
    }
  }
  return null
}

interface IOpener {
  conversion: BlockConversion
  /** Where its line begins. */
  start: number
  /** From there on, with what stood behind the caret on lines of its own. */
  text: string
}

/** The whole text can be an opener, or the caret's line and what follows, as lines above it end there. */
export function findOpener(text: string, offset: number): IOpener | null {
  for (const start of new Set([0, text.lastIndexOf('\n', offset - 1) + 1])) {
    const conversion = matchBlockConversion(text.slice(start))
    if (!conversion || isAmongItsLike(conversion, text, start)) continue
    // The caret is in a text below the block.
    if (text.slice(start, offset).includes('\n') && openBlock(conversion, text.slice(start)).rest) continue
    const typed = text.slice(start, offset)
    const [behind = ''] = text.slice(offset).split('\n', 1)
    // Put before a text that was there, it takes that text in. One word may be the language, with the caret in it.
    const isBefore =
      (/^ {0,3}`{3,}\S*$/.test(typed) && /\S\s+\S/.test(behind)) ||
      (typed === '$$' && /\S/.test(behind) && !/\$\$\s*$/.test(behind))
    if (!isBefore) return { conversion, start, text: text.slice(start) }
    return {
      conversion: matchBlockConversion(typed) ?? conversion,
      start,
      text: `${typed}\n${text.slice(offset).trimStart()}`,
    }
  }
  return null
}

/** A line of a table that other programs know, or dollars that end a formula: what belongs together stays so. */
function isAmongItsLike({ kind }: BlockConversion, text: string, start: number): boolean {
  if (kind === 'table') {
    const lines = text.slice(0, start).trimEnd().split('\n').slice(-1).concat(text.slice(start).split('\n').slice(1))
    return lines.some((line) => /^\s*[|+]/.test(line))
  }
  if (kind !== 'math') return false
  const above = text.slice(0, start).split('$$').length - 1
  return above % 2 === 1 || /\n[^\n]*\$\$[ \t]*[^\s${]/.test(text.slice(start))
}

/** The cells as they are written: neither trimmed nor unescaped. The last "|" opens none. */
export function parseTableHeader(text: string): string[] {
  const cells: string[] = []
  for (const { 0: piece, index } of text.matchAll(/\\?./gsu)) {
    if (piece !== '|') cells.push((cells.pop() ?? '') + piece)
    else if (index < text.length - 1) cells.push('')
  }
  return cells
}

interface IOpenedBlock {
  state: IBlockState
  /** Lines that the new block has no place for. */
  rest: string
  /** The caret, in the block's first content or in its last one. Null behind a block that was written to its end. */
  caret: { isInLast: boolean; offset: number } | null
}

/** The block that a paragraph's text opens. The opener's own line goes, the lines behind it become its text. */
export function openBlock(conversion: BlockConversion, text: string): IOpenedBlock {
  const [opener = '', ...lines] = text.split('\n')
  const atStart = { isInLast: false, offset: 0 }
  switch (conversion.kind) {
    case 'math': {
      const [, formula] = /^\$\$(.+)\$\$\s*$/.exec(opener) ?? []
      const state = (text: string, edges = {}): IBlockState => ({
        name: 'math-block',
        meta: { mathStyle: '', ...edges },
        text,
      })
      const written = readBlockFormula(text)
      if (written?.raw === text) {
        const { raw: _, text: source, ...edges } = written
        return { state: state(source, edges), rest: '', caret: null }
      }
      if (formula !== undefined) return { state: state(formula), rest: lines.join('\n'), caret: null }
      // Readers look for a label behind the dollars that close the formula.
      const [, label] = /^\$\$[ \t]*(\{#[^{}]*\})\s*$/.exec(opener) ?? []
      if (label && lines.length === 0)
        return { state: state('', { closing: `\n$$ ${label}` }), rest: '', caret: atStart }
      // A formula may begin and end beside its dollars.
      const begun = opener.replace(/^\$+/, '').trim()
      const isWritten = lines.length > 0
      const source = [...(begun ? [begun] : []), ...(begun && !isWritten ? [''] : lines)].join('\n')
      const closed = source.replace(/\n?[ \t]*\$\$[ \t]*$/, '')
      const caret = { isInLast: false, offset: isWritten ? begun.length : source.length }
      return { state: state(closed), rest: '', caret: closed === source ? caret : null }
    }
    case 'code': {
      // What stands behind the language belongs to the fence too.
      const lang = opener.replace(/^ {0,3}[`~]+/, '').trim() || conversion.lang
      const { source, isClosed } = readSource(lines)
      const info = opener.replace(/^\s*[`~]+/, '').trim()
      const words = isDiagramType(lang) ? info.slice(lang.length).trim() : ''
      const state: IBlockState = isDiagramType(lang)
        ? {
            name: 'diagram',
            meta: diagramMeta(lang),
            // A diagram has no other place for them.
            text: words ? `${words}\n${source}`.trimEnd() : source,
          }
        : { name: 'code-block', meta: { type: 'fenced', lang: info }, text: source }
      return { state, rest: '', caret: isClosed ? null : { isInLast: true, offset: 0 } }
    }
    case 'table': {
      // Blanks beside the bars are layout: read again, the cells have none.
      const header = parseTableHeader(opener.trimEnd()).map((cell) => cell.trim())
      const state: IBlockState = { name: 'table', children: [row(header), row(header.map(() => ''))] }
      return { state, rest: lines.join('\n'), caret: atStart }
    }
    case 'html': {
      const tag = text.trimEnd()
      const source = `${tag}\n\n</${conversion.tagName}>`
      const caret = { isInLast: false, offset: tag.length + 1 }
      return { state: { name: 'html-block', text: source }, rest: '', caret }
    }
  }
}

/** Whoever wrote the whole block by hand has closed it too. */
function readSource(lines: readonly string[]) {
  const isClosed = CLOSING_FENCE.test(lines.at(-1) ?? '')
  return { source: (isClosed ? lines.slice(0, -1) : lines).join('\n'), isClosed }
}

function row(texts: readonly string[]): ITableRowState {
  const cell = (text: string): ITableCellState => ({ name: 'table.cell', meta: { align: 'none' }, text })
  return { name: 'table.row', children: texts.map(cell) }
}
