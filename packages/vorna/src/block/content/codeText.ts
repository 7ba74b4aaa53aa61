/** Edits of code as plain text. Offsets are in UTF-16 units. */
import { BACK_HASH, HTML_TAGS, VOID_HTML_TAGS } from '../../config'
import type { ITypedPair } from '../base/autoPair'

/** A text with what is selected in it. */
export interface IEditedCode {
  text: string
  start: number
  end: number
}

/** From a place before the text the browser would search at its first character. */
const lineStart = (text: string, offset: number) => (offset > 0 ? text.lastIndexOf('\n', offset - 1) + 1 : 0)

/**
 * What one more level of a code is indented by: as its lines are, else by as many blanks as the user likes. More than
 * four are several levels, as after the second of three tabs.
 */
export function indentStep(text: string, tabSize: number): string {
  if (/^\t/m.test(text)) return '\t'
  const indents = text.match(/^ {2,4}(?=\S)/gm) ?? []
  return indents.reduce(
    (least, indent) => (indent.length < least.length ? indent : least),
    indents[0] ?? ' '.repeat(tabSize),
  )
}

/** Whether the offset lies between two brackets, or two tags, that a new line spreads. */
function checkAutoIndent(text: string, offset: number): boolean {
  return offset > 0 && ['{}', '[]', '()', '><'].includes(text.slice(offset - 1, offset + 1))
}

/** Whether a line ends there with a bracket that another line closes. */
const isOpened = (text: string, offset: number) =>
  /[{[(]/.test(text.charAt(offset - 1)) && /^[^\S\n]*(?:\n|$)/.test(text.slice(offset))

/** The white space that a new line takes over from the one that is broken at the offset; none from a blank one. */
function getIndentSpace(text: string, offset: number): string {
  const start = lineStart(text, offset)
  const [, indent = ''] = /^([^\S\n]*)\S/.exec(text.slice(start)) ?? []
  // What stands behind the offset moves along with the rest of the line.
  return indent.slice(0, offset - start)
}

export function breakLine(text: string, offset: number, step: string): IEditedCode {
  const indent = getIndentSpace(text, offset)
  const closing = checkAutoIndent(text, offset) ? `\n${indent}` : ''
  const inner = closing || isOpened(text, offset) ? indent + step : indent
  const caret = offset + 1 + inner.length
  return { text: `${text.slice(0, offset)}\n${inner}${closing}${text.slice(offset)}`, start: caret, end: caret }
}

/**
 * Who types all of his code also closes what Enter has spread over lines: the bracket that was put in for that, on one
 * of the next lines, gives way to the one before the offset. Null when that closes something else.
 */
export function closeLines(text: string, offset: number, pairs: readonly ITypedPair[]): IEditedCode | null {
  const typed = text.charAt(offset - 1)
  const [gap = ''] = /^\s*\n\s*/.exec(text.slice(offset)) ?? []
  const partner = offset + gap.length
  const pair = gap && ')]}'.includes(typed) ? pairs.find(({ end }) => end === text.length - partner) : undefined
  const count = (sign = '') => text.slice(pair?.start, offset).split(sign).length
  if (!pair || text.charAt(partner) !== typed || count(typed) !== count(BACK_HASH[typed])) return null
  const from = lineStart(text, offset)
  // On a line of its own it stands below the line that it closes.
  const isAlone = text.slice(from, offset).trim() === typed
  const head = isAlone ? text.slice(0, from) + gap.slice(gap.lastIndexOf('\n') + 1) : text.slice(0, offset - 1)
  return { text: head + text.slice(partner), start: head.length + 1, end: head.length + 1 }
}

/** A text whose last line has lost up to so many blanks at its start. */
export function withoutBlanks(text: string, count: number): string {
  const start = lineStart(text, text.length)
  return text.slice(0, start) + text.slice(start).replace(new RegExp(`^ {0,${count}}`), '')
}

/** Behind the blanks that Enter has taken over from the line above. */
export const CLOSING_FENCE = /^\s*(?:`{3,}|~{3,})\s*$/
const CLOSING_DOLLARS = /^\s*\$\$\s*$/
const CLOSING_LINES: Readonly<Record<string, RegExp>> = {
  'code-block': CLOSING_FENCE,
  diagram: CLOSING_FENCE,
  'math-block': CLOSING_DOLLARS,
}

/**
 * Who knows Markdown by heart types the closing line too, though the block has one. Gives the source without it,
 * or null when the line before the offset is none. A listing of Markdown has fences of its own.
 */
export function withoutClosingLine(text: string, offset: number, blockName: string): string | null {
  const typed = text.slice(0, offset)
  const from = lineStart(typed, offset)
  const line = typed.slice(from)
  if (blockName === 'html-block') return /^<\/[\w-]+>$/.test(line) && text.slice(offset) === `\n${line}` ? typed : null
  if (offset < text.length || !CLOSING_LINES[blockName]?.test(line)) return null
  const fences = typed.slice(0, from).match(/^ *(?:`{3,}|~{3,})/gm) ?? []
  return fences.length % 2 === 0 ? typed.slice(0, Math.max(0, from - 1)) : null
}

/** Moves the selected lines in by one step, or out by at most one. */
export function indentLines({ text, start, end }: IEditedCode, step: string, isOut: boolean): IEditedCode {
  const from = lineStart(text, start)
  // A line that is selected up to its start is not meant.
  const to = text.indexOf('\n', end > start && text[end - 1] === '\n' ? end - 1 : end)
  const lines = text.slice(from, to < 0 ? text.length : to).split('\n')
  const outward = new RegExp(`^(?:\\t| {1,${step === '\t' ? 4 : step.length}})`)
  const moved = lines.map((line) => (isOut ? line.replace(outward, '') : line && step + line))
  const [before, after] = [lines.join('\n'), moved.join('\n')]
  const first = Math.max(from, start + (moved[0]?.length ?? 0) - (lines[0]?.length ?? 0))
  return {
    text: text.slice(0, from) + after + text.slice(from + before.length),
    start: first,
    end: Math.max(first, end + after.length - before.length),
  }
}

interface ISelector {
  tag: string
  id: string
  className: string
  isVoid: boolean
}

/** Reads "div#a.b". Without a known tag in front everything is empty. */
function parseSelector(text = ''): ISelector {
  const [tag = ''] = /^[a-z\d]*(?=$|[#.])/.exec(text) ?? []
  if (!HTML_TAGS.includes(tag)) return { tag: '', id: '', className: '', isVoid: false }
  const last = (sign: string) =>
    text
      .match(/[#.][^#.]*/g)
      ?.findLast((piece) => piece.startsWith(sign))
      ?.slice(1) ?? ''
  return { tag, id: last('#'), className: last('.'), isVoid: VOID_HTML_TAGS.includes(tag) }
}

/** The attributes that a tag is written for, and the one to fill in first. */
const ATTRIBUTES: Readonly<Record<string, { attributes: string; caretAt: string; selects?: string }>> = {
  img: { attributes: ' alt="" src=""', caretAt: 'src="' },
  input: { attributes: ' type="text"', caretAt: 'type="', selects: 'text' },
  a: { attributes: ' href=""', caretAt: 'href="' },
  link: { attributes: ' rel="stylesheet" href=""', caretAt: 'href="' },
}

/** Writes out the tag that stands in short before the selection, which it replaces too. Null when none does. */
export function expandTag({ text, start, end }: IEditedCode, word: string): IEditedCode | null {
  const { tag, id, className, isVoid } = parseSelector(word)
  if (!tag) return null
  const { attributes = '', caretAt = null, selects = '' } = ATTRIBUTES[tag] ?? {}
  const opening = `<${tag}${attributes}${id && ` id="${id}"`}${className && ` class="${className}"`}>`
  const from = start - word.length
  const caret = from + (caretAt ? opening.indexOf(caretAt) + caretAt.length : opening.length)
  const markup = isVoid ? opening : `${opening}</${tag}>`
  return { text: text.slice(0, from) + markup + text.slice(end), start: caret, end: caret + selects.length }
}
