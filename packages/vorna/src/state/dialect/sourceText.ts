import { trimEnd } from '../trim'
import type { BlockToken, ICodeToken } from './tokens'

/**
 * A saved document must hold what was written, but the lexer hands texts over in the form that HTML needs:
 * paragraphs lose the indents of their lines, code that ends in an empty line gains another one, info strings
 * lose backslashes, and whatever stands in lists and quotes is read from a copy in which tabs are spaces. This
 * pass reads the texts back from the source.
 */
export function restoreSourceText(tokens: readonly BlockToken[]): void {
  for (const token of tokens) {
    if (isContainer(token)) {
      // Without tabs and hanging lines the lexer's copy is exact.
      if (isAltered(token)) restoreContained([token], new SourceLines(token.raw), 0, [])
      else for (const children of childLists(token)) restoreSourceText(children)
    } else {
      restoreLeaf(token)
    }
  }
}

type ContainerToken = Extract<BlockToken, { type: 'list' | 'blockquote' | 'footnote' }>

function isContainer(token: BlockToken): token is ContainerToken {
  return token.type === 'list' || token.type === 'blockquote' || token.type === 'footnote'
}

function childLists(token: ContainerToken): BlockToken[][] {
  return token.type === 'list' ? token.items.map(({ tokens }) => tokens) : [token.tokens]
}

function isAltered(token: BlockToken): boolean {
  if (token.raw.includes('\t')) return true
  if (isContainer(token)) return childLists(token).some((tokens) => tokens.some(isAltered))
  return isText(token) && /\n /.test(token.raw)
}

type TextToken = Extract<BlockToken, { type: 'paragraph' | 'text' }>

function isText(token: BlockToken): token is TextToken {
  return token.type === 'paragraph' || token.type === 'text'
}

function restoreLeaf(token: BlockToken): void {
  if (isText(token)) token.text = withoutTrailingNewline(token.raw)
  else if (token.type === 'code' && token.codeBlockStyle !== 'indented') restoreFencedCode(token)
}

const FENCE_LINE = /^( {0,3})(?:`{3,}|~{3,})[ \t]*([^\n]*)/

function restoreFencedCode(token: ICodeToken): void {
  token.text = withoutTrailingNewline(token.text)
  token.lang = trimEnd(FENCE_LINE.exec(token.raw)?.[2] ?? '')
}

function withoutTrailingNewline(text: string): string {
  return text.endsWith('\n') ? text.slice(0, -1) : text
}

/** What a container takes off the start of each of its lines, in columns of the page. */
type Container =
  | { type: 'quote' }
  /** The first line holds the marker there; later ones white space. */
  | { type: 'item'; firstLine: number; indent: number }
  /** At most so much white space, but all of the label on the first line. */
  | { type: 'dedent'; firstLine: number; label: number; atMost: number }

function restoreContained(
  tokens: readonly BlockToken[],
  source: SourceLines,
  firstLine: number,
  containers: readonly Container[],
): void {
  let line = firstLine
  for (const token of tokens) {
    if (token.type === 'list') {
      let itemLine = line
      for (const item of token.items) {
        const indent = widthOfMarker(source.read(itemLine, containers) ?? { text: item.raw, column: 0 })
        restoreContained(item.tokens, source, itemLine, [...containers, { type: 'item', firstLine: itemLine, indent }])
        itemLine += countNewlines(item.raw)
      }
    } else if (token.type === 'blockquote') {
      restoreContained(token.tokens, source, line, [...containers, { type: 'quote' }])
    } else if (token.type === 'footnote') {
      const [head = '', newlines = ''] = /^[^\n]*?\]:[ \t]*(\n*)/.exec(token.raw) ?? []
      const label = head.length - newlines.length
      const footnote = { type: 'dedent', firstLine: line, label, atMost: 4 } as const
      restoreContained(token.tokens, source, line + newlines.length, [...containers, footnote])
    } else {
      restoreLeaf(token)
      restoreLines(token, source, line, containers)
    }
    line += countNewlines(token.raw)
  }
}

function restoreLines(token: BlockToken, source: SourceLines, line: number, containers: readonly Container[]): void {
  if (isText(token)) {
    const [first, ...more] = token.text.split('\n')
    const restored = more.map((text, index) => hangingLine(text, source.read(line + index + 1, containers)?.text))
    token.text = [first, ...restored].join('\n')
  } else if (token.type === 'html') {
    token.text = linesAsWritten(token.text, source, line, containers)
  } else if (token.type === 'multiplemath') {
    token.text = linesAsWritten(token.text, source, line + 1, containers)
  } else if (token.type === 'code') {
    const isIndented = token.codeBlockStyle === 'indented'
    const atMost = isIndented ? 4 : (FENCE_LINE.exec(token.raw)?.[1]?.length ?? 0)
    const dedent = { type: 'dedent', firstLine: -1, label: 0, atMost } as const
    token.text = linesAsWritten(token.text, source, isIndented ? line : line + 1, [...containers, dedent])
  }
}

/** The same lines with their own white space in front; the lexer's text when they are not the same. */
function linesAsWritten(text: string, source: SourceLines, line: number, containers: readonly Container[]): string {
  const lines = text.split('\n')
  const written = lines.map((_, index) => source.read(line + index, containers)?.text ?? '')
  const isSame = lines.every((content, index) => content.trimStart() === written[index]?.trimStart())
  return isSame ? written.join('\n') : text
}

/** What would start a block of its own if its line stood less than four columns in. */
const BLOCK_LIKE = /^(?:[-+*>#=|:<~`[$]|\d{1,9}[.)])/

/** A later line of a paragraph. One that stood outside of its container moves in. */
function hangingLine(text: string, written: string | undefined): string {
  const content = text.replace(/^[ \t]+/, '')
  if (written === undefined) return BLOCK_LIKE.test(content) ? `    ${content}` : content
  const indent = /^[ \t]*/.exec(written)?.[0] ?? ''
  return written.startsWith(content, indent.length) ? indent + content : text
}

/** The rest of a line and the column of the page where it begins, which tabs depend on. */
interface ILine {
  text: string
  column: number
}

/** The lines of an outermost container. */
class SourceLines {
  readonly #lines: string[]

  constructor(source: string) {
    this.#lines = source.split('\n')
  }

  /** A line as its containers leave it; null when it continues a paragraph from outside of them. */
  read(index: number, containers: readonly Container[]): ILine | null {
    let line = this.#lines[index] ?? ''
    let column = 0
    const cut = (width: number) => {
      line = cutColumns(line, column, width)
      column += width
    }
    for (const container of containers) {
      const indent = widthOfIndent(line, column)
      if (container.type === 'quote') {
        if (indent > 3 || line.trimStart()[0] !== '>') return null
        cut(indent + 1)
        if (line[0] === ' ' || line[0] === '\t') cut(1)
      } else if (container.type === 'dedent') {
        cut(container.firstLine === index ? container.label : Math.min(indent, container.atMost))
      } else {
        if (container.firstLine !== index && indent < container.indent && line.trim()) return null
        cut(container.indent)
      }
    }
    return { text: line, column }
  }
}

/** Where the content of a list item begins. */
function widthOfMarker({ text, column }: ILine): number {
  const marker = /^ {0,3}(?:[*+-]|\d{1,9}[.)])/.exec(text)?.[0].length ?? 0
  const rest = text.slice(marker)
  const padding = widthOfIndent(rest, column + marker)
  return marker + (padding > 4 || !rest.trim() ? 1 : padding)
}

/** The width of a line's leading white space, when the line begins at a column of the page. */
function widthOfIndent(line: string, column: number): number {
  let at = column
  for (const char of line) {
    if (char === ' ') at += 1
    else if (char === '\t') at += 4 - (at % 4)
    else break
  }
  return at - column
}

/** Cuts columns off the start of a line. A tab that reaches beyond the cut leaves spaces. */
function cutColumns(line: string, column: number, width: number): string {
  const end = column + width
  let at = column
  let index = 0
  while (at < end && index < line.length) {
    at += line[index] === '\t' ? 4 - (at % 4) : 1
    index += 1
  }
  return ' '.repeat(Math.max(0, at - end)) + line.slice(index)
}

function countNewlines(text: string): number {
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count += 1
  return count
}
