import type { IBlockState } from '../types'

/** Deeper than anybody writes, and far from what overflows the stack of a writer or a page. */
export const MAX_DEPTH = 200

/** A line that begins with so many markers of quotes and items, or more. */
export const markersInARow = (count: number) => `^(?:[ \\t]*(?:>|(?:[*+-]|\\d{1,9}[.)])(?=[ \\t]))){${count},}`

// Such lines can stand in code, where they are harmless, so only those count that the lexer itself cannot take.
const DEEP_LINE = new RegExp(markersInARow(1000), 'm')
const DEEP_INDENT = /^[ \t]{1000,}(?:[*+-]|\d{1,9}[.)])[ \t]/m
/** Holds for both, and takes a tenth of the time to rule out. */
const LONG_BEGINNING = /(?:^|\n)[ \t>*+\-\d.)]{1000}/

/**
 * Whether a text would keep the lexer busy for minutes or overflow its stack. None of these is a document; they are
 * accidents, such as a log file, or attacks.
 */
export function isUnreadable(markdown: string): boolean {
  const mayBeDeep = LONG_BEGINNING.test(markdown)
  return (mayBeDeep && (DEEP_LINE.test(markdown) || DEEP_INDENT.test(markdown))) || hasEndlessItem(markdown)
}

const LONG_STRETCH = 100_000
const MAX_LAZY_LINES = 1000

/**
 * Lines without the indent of the list item above them belong to its paragraph, up to the next empty line. For each
 * of them the lexer copies the whole item.
 */
function hasEndlessItem(markdown: string): boolean {
  let start = 0
  while (markdown.length - start > LONG_STRETCH) {
    const blank = markdown.indexOf('\n\n', start)
    const end = blank < 0 ? markdown.length : blank
    if (end - start > LONG_STRETCH && isEndlessItem(markdown.slice(start, end))) return true
    start = end + 2
  }
  return false
}

function isEndlessItem(stretch: string): boolean {
  let lazyLines = -1
  for (const line of stretch.split('\n')) {
    const text = line.replace(/^(?: {0,3}> ?)+/, '')
    if (/^\s*(?:[*+-]|\d{1,9}[.)])[ \t]/.test(text)) lazyLines = 0
    else if (!text.trim()) lazyLines = -1
    else if (lazyLines >= 0 && !/^[ \t]{2}/.test(line) && !/^[ \t]{2}/.test(text) && ++lazyLines > MAX_LAZY_LINES)
      return true
  }
  return false
}

/**
 * A text as it stands, in paragraphs that are written back unchanged. None begins with white space or a link
 * definition, which the writer may bring closer to its neighbour.
 */
export function plainParagraphs(markdown: string): IBlockState[] {
  const text = markdown.endsWith('\n') ? markdown.slice(0, -1) : markdown
  const states = text.split(/\n\n(?=[^\s[])/).map((text): IBlockState => ({ name: 'paragraph', text }))
  for (const state of states) unread.add(state)
  return states
}

const unread = new WeakSet<IBlockState>()

/** Whether a paragraph is a part of a text that nobody can read. */
export const isUnread = (state: IBlockState) => unread.has(state)
