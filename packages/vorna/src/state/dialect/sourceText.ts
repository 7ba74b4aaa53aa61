import { trim, trimEnd, trimStart } from '../trim'
import { type BlockToken, type HolderToken, type IListToken, isHolder } from './tokens'

/**
 * A saved document must hold what was written, but the lexer hands texts over in the form that HTML needs:
 * paragraphs lose the indents of their lines, code that ends in an empty line gains another one, info strings
 * lose backslashes, lists lose the spaces at their end, and whatever stands in lists and quotes is read from a
 * copy in which tabs are spaces. This pass reads the texts back from the source that the tokens cover, and together
 * the outermost tokens cover all of it.
 */
export function restoreSourceText(tokens: readonly BlockToken[], source: string, lexed: string): void {
  let offset = 0
  for (const token of tokens) {
    const isExact = source === lexed || source.startsWith(token.raw, offset)
    const end = isExact ? offset + token.raw.length : endOfLines(source, offset, token.raw)
    // The lexer puts its texts together bit by bit; a slice of the source needs no memory and is read faster.
    if (isExact) token.raw = source.slice(offset, end)
    if (!isExact || (isContainer(token) && (isSpace(source[end]) || isAltered(token)))) {
      const newline = source.indexOf('\n', end)
      const lines = new SourceLines(source.slice(offset, newline < 0 ? source.length : newline))
      restoreContained([token], lines, 0, [])
      token.raw = source.slice(offset, end)
    } else {
      restoreExact(token)
    }
    offset = end
  }
}

const isSpace = (character: string | undefined) => character === ' ' || character === '\t'

/** Where as many lines end in the source as a text has that differs from it in white space. */
function endOfLines(source: string, offset: number, text: string): number {
  let end = offset
  for (let count = countNewlines(text); count > 0; count--) end = source.indexOf('\n', end) + 1
  if (text.endsWith('\n')) return end
  const newline = source.indexOf('\n', end)
  return offset + trimEnd(source.slice(offset, newline < 0 ? source.length : newline)).length
}

const TAB_BEHIND_MARKER = /^[ \t]*(?:>|[*+-]|\d{1,9}[.)])[ >*+\-\d.)]*\t/m

/**
 * The lexer measures tabs from the start of the text that it reads, which in a quote or a list is not the start
 * of the line. With spaces in their place behind markers it reads the same blocks as everybody else.
 */
export function expandMarkerTabs(source: string): string {
  if (!source.includes('\t') || !TAB_BEHIND_MARKER.test(source)) return source
  return source.replace(/^(?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)])(?=[ \t])))+[ \t]*/gm, (prefix) => {
    if (!prefix.includes('\t')) return prefix
    let column = 0
    let expanded = ''
    for (const character of prefix) {
      const width = character === '\t' ? 4 - (column % 4) : 1
      expanded += character === '\t' ? ' '.repeat(width) : character
      column += width
    }
    return expanded
  })
}

type ContainerToken = IListToken | HolderToken

function isContainer(token: BlockToken): token is ContainerToken {
  return token.type === 'list' || isHolder(token)
}

function everyChild(token: ContainerToken, test: (child: BlockToken) => boolean): boolean {
  return token.type === 'list' ? token.items.every(({ tokens }) => tokens.every(test)) : token.tokens.every(test)
}

/** What would start a block of its own if its line stood less than four columns in. */
export const BLOCK_LIKE =
  /^(?:>|#{1,6}(?:\s|$)|(?:[-+*]|\d{1,9}[.)])(?:\s|$)|(?:[-+*_][ \t]*){3,}$|[-=|:][-=|: \t]*$|\||[`~]{3}|\$\$|\[\^|<(?!\w+:|[^\s>]*@))/
const HANGING_OR_BLOCK_LIKE = /\n[ \t\d\-+*_>#=|:<~`[$]/

/** Whether the lexer's copy of an outermost container can differ from what the container holds. */
function isAltered(token: ContainerToken): boolean {
  return /\t| (?:\n|$)/.test(token.raw) || !everyChild(token, isUnaltered)
}

function isUnaltered(token: BlockToken): boolean {
  if (isContainer(token)) return everyChild(token, isUnaltered)
  return !isText(token) || !token.text.includes('\n') || !HANGING_OR_BLOCK_LIKE.test(token.raw)
}

function restoreExact(token: BlockToken): boolean {
  if (isContainer(token)) return everyChild(token, restoreExact)
  restoreLeaf(token)
  return true
}

type TextToken = Extract<BlockToken, { type: 'paragraph' | 'text' }>

function isText(token: BlockToken): token is TextToken {
  return token.type === 'paragraph' || token.type === 'text'
}

function restoreLeaf(token: BlockToken): void {
  if (isText(token)) {
    token.text = withoutBlankEnd(token.raw)
  } else if (token.type === 'heading') {
    const underline = SETEXT_UNDERLINE.exec(token.raw)
    if (underline) token.text = trim(token.raw.slice(0, underline.index))
  } else if (token.type === 'code') {
    token.text = withoutTrailingNewline(token.text)
    if (token.codeBlockStyle !== 'indented') token.lang = trimEnd(FENCE_LINE.exec(token.raw)?.[2] ?? '')
  }
}

const FENCE_LINE = /^( {0,3})(?:`{3,}|~{3,})[ \t]*([^\n]*)/
const SETEXT_UNDERLINE = /\n {0,3}(?:=+|-+)[ \t]*\n*$/

/** The last line keeps its spaces, which can be a line break; lines of nothing else go. */
export function withoutBlankEnd(text: string): string {
  const newline = text.indexOf('\n', trimEnd(text).length)
  return newline < 0 ? text : text.slice(0, newline)
}

function withoutTrailingNewline(text: string): string {
  return text.endsWith('\n') ? text.slice(0, -1) : text
}

/** What a container takes off the start of each of its lines, in columns of the page. */
type Container =
  | { type: 'quote' }
  /** List items and footnotes: the marker or label on the first line, an indent on later ones. */
  | { type: 'item'; firstLine: number; marker: number; indent: number }
  /** Code: as much of its fence's indent as there is. */
  | { type: 'code'; indent: number }

function restoreContained(
  tokens: readonly BlockToken[],
  source: SourceLines,
  firstLine: number,
  containers: readonly Container[],
): void {
  let line = firstLine
  for (const token of tokens) {
    const nextLine = line + countNewlines(token.raw)
    if (token.type === 'list') {
      let itemLine = line
      for (const item of token.items) {
        const indent = widthOfMarker(source.read(itemLine, containers))
        const container = { type: 'item', firstLine: itemLine, marker: indent, indent } as const
        restoreContained(item.tokens, source, itemLine, [...containers, container])
        itemLine += countNewlines(item.raw)
      }
    } else if (token.type === 'blockquote') {
      restoreContained(token.tokens, source, line, [...containers, { type: 'quote' }])
    } else if (token.type === 'footnote') {
      const [label = ''] = /^[^\n]*?\]:[ \t]*/.exec(token.raw) ?? []
      const footnote = { type: 'item', firstLine: line, marker: label.length, indent: 4 } as const
      restoreContained(token.tokens, source, line, [...containers, footnote])
    } else {
      restoreLeaf(token)
      restoreLines(token, source, line, containers)
    }
    line = nextLine
  }
}

function restoreLines(token: BlockToken, source: SourceLines, line: number, containers: readonly Container[]): void {
  if (isText(token)) {
    token.text = textAsWritten(token.text, source, line, containers)
  } else if (token.type === 'def') {
    token.raw = textAsWritten(withoutTrailingNewline(token.raw), source, line, containers)
  } else if (token.type === 'html') {
    token.text = linesAsWritten(withoutBlankEnd(token.text), source, line, containers)
  } else if (token.type === 'multiplemath') {
    const start = countNewlines(token.raw.slice(0, token.raw.indexOf(token.text)))
    token.text = linesAsWritten(token.text, source, line + start, containers)
  } else if (token.type === 'code') {
    const isIndented = token.codeBlockStyle === 'indented'
    const indent = isIndented ? 4 : (FENCE_LINE.exec(token.raw)?.[1]?.length ?? 0)
    token.text = linesAsWritten(token.text, source, isIndented ? line : line + 1, [
      ...containers,
      { type: 'code', indent },
    ])
  }
}

function isSameButSpace(a: string, b: string): boolean {
  return a === b || a.replace(/[ \t]+/g, '') === b.replace(/[ \t]+/g, '')
}

/** The same lines with their own white space; the lexer's text when they are not the same. */
function linesAsWritten(text: string, source: SourceLines, line: number, containers: readonly Container[]): string {
  const lines = text.split('\n')
  const written = lines.map((_, index) => source.read(line + index, containers).text)
  return lines.every((lexed, index) => isSameButSpace(lexed, written[index] ?? '')) ? written.join('\n') : text
}

/** Indents become spaces: behind another marker a tab would have another width. */
function textAsWritten(text: string, source: SourceLines, line: number, containers: readonly Container[]): string {
  const lines = text.split('\n').map((lexed, index) => {
    const written = source.read(line + index, containers)
    const content = trimStart(written.text)
    let indent = ' '.repeat(widthOfIndent(written.text, written.column))
    if (index === 0) indent = /^ */.exec(lexed)?.[0] ?? ''
    // A line that stood outside of the container moves in.
    else if (written.isOutside) indent = BLOCK_LIKE.test(content) ? '    ' : ''
    if (isSameButSpace(lexed, content)) return indent + content
    // The box of a task is no longer part of the text.
    const start = trimEnd(content).length - trim(lexed).length
    return content.startsWith(trim(lexed), start) ? indent + content.slice(start) : lexed
  })
  return lines.join('\n')
}

/** The rest of a line and the column of the page where it begins, which tabs depend on. */
interface ILine {
  text: string
  column: number
  /** It lacks the mark of a container and only continues a paragraph in there. */
  isOutside: boolean
}

/** The lines of an outermost container. */
class SourceLines {
  readonly #lines: string[]

  constructor(source: string) {
    this.#lines = source.split('\n')
  }

  /** A line as its containers leave it. */
  read(index: number, containers: readonly Container[]): ILine {
    let line = this.#lines[index] ?? ''
    let column = 0
    const cut = (width: number) => {
      line = cutColumns(line, column, width)
      column += width
    }
    for (const container of containers) {
      const indent = widthOfIndent(line, column)
      if (container.type === 'quote') {
        if (indent > 3 || line.trimStart()[0] !== '>') return { text: line, column, isOutside: true }
        cut(indent + 1)
        if (line[0] === ' ' || line[0] === '\t') cut(1)
      } else if (container.type === 'code') {
        cut(Math.min(indent, container.indent))
      } else if (container.firstLine === index) {
        cut(container.marker)
      } else {
        if (indent < container.indent && line.trim()) return { text: line, column, isOutside: true }
        cut(container.indent)
      }
    }
    return { text: line, column, isOutside: false }
  }
}

/** Where the content of a list item begins. */
function widthOfMarker({ text, column }: ILine): number {
  const indent = widthOfIndent(text, column)
  const [marker = '', rest = ''] = /^(?:[*+-]|\d{1,9}[.)])(.*)/.exec(trimStart(text)) ?? []
  const width = indent + marker.length - rest.length
  const padding = widthOfIndent(rest, column + width)
  return width + (padding > 4 || !rest.trim() ? 1 : padding)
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

export function countNewlines(text: string): number {
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count += 1
  return count
}
