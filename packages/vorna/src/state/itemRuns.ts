/**
 * Most of a long list are items of one line, and what the lexer does for each of them takes most of the time in which
 * the list opens. It gets one that stands for a whole run; the others are read here.
 */
import type { IBlockState, IRange } from '../types'
import { BLOCK_LIKE } from './dialect/sourceText'

/** Nobody writes it, and it leaves the text at one byte a letter. */
const MARK = '\x1a'
const MARKS = new RegExp(`${MARK}(\\d+)`, 'g')
/** Where lines like items are no list, such as in code, all is read twice: that must stay rare. */
const FEWEST = 50

/**
 * What is more than a paragraph: another block, a rule, a box. And what makes the lexer read other lines in another
 * way: dollars that may end a formula, and notes.
 */
const OTHER = `${BLOCK_LIKE.source.slice(1)}|[-*_ ]+$|\\[.\\](?:\\s|$)|.*(?:\\[\\^|\\$(?:[$ {]|$))`
/** An item of one line: its indent, its bullet or what stands behind its number, the box of a task, its words and the gap. */
const ITEM = new RegExp(
  `( *)(?:([*+-])|\\d{1,9}([.)])) (?:(?<=[*+-] )\\[([ xX])\\] )?(?!${OTHER})(\\S(?:[^\\t\\r\\n]*\\S)?)(\\n\\n?)`,
  'my',
)

/** What `read` makes of a text. It gets a shorter one, and what gives the whole of any part of that. */
export function readWithRuns(
  markdown: string,
  read: (markdown: string, wholeOf: (part: string) => string) => IBlockState[],
  fewest = FEWEST,
): IBlockState[] {
  const runs = markdown.includes(MARK) ? [] : findRuns(markdown, fewest)
  if (runs.length === 0) return read(markdown, asItIs)
  const pieces = runs.map(({ start }, index) => `${markdown.slice(runs[index - 1]?.end ?? 0, start)}${MARK}${index}`)
  const wholeOf = (part: string) =>
    part.replace(MARKS, (_, index) => markdown.slice(runs[Number(index)]?.start, runs[Number(index)]?.end))
  const states = read(pieces.join('') + markdown.slice(runs.at(-1)?.end), wholeOf)
  return putBack(states, markdown, runs) === runs.length ? states : read(markdown, asItIs)
}

const asItIs = (part: string) => part

/** Each from its first word to its last. */
function findRuns(markdown: string, fewest: number): IRange[] {
  const runs: IRange[] = []
  let before: RegExpExecArray | null = null
  let count = 0
  let start = 0
  let end = 0
  for (let at = 0; at < markdown.length; ) {
    ITEM.lastIndex = at
    const item = ITEM.exec(markdown)
    if (!item || !before || !isLike(item, before)) {
      if (count >= fewest) runs.push({ start, end })
      count = 0
    }
    // The lexer reads the first two and the last one, which have to do with what stands around them.
    if (item && ++count === 3) start = ITEM.lastIndex - widthOf(item[5]) - widthOf(item[6])
    end = at - widthOf(before?.[6])
    before = item
    at = item ? ITEM.lastIndex : markdown.indexOf('\n', at) + 1 || markdown.length
  }
  if (count >= fewest) runs.push({ start, end })
  return runs
}

const widthOf = (part = '') => part.length

function isLike(item: RegExpExecArray, other: RegExpExecArray): boolean {
  return [1, 2, 3, 6].every((part) => item[part] === other[part]) && !item[4] === !other[4]
}

/** Puts the items in the place of those that stood for them. Where there is none, there is no list. */
function putBack(states: readonly IBlockState[], markdown: string, runs: readonly IRange[]): number {
  let count = 0
  for (const state of states) {
    if (!('children' in state)) continue
    count += putBack(state.children, markdown, runs)
    const children: IBlockState[] = []
    for (const [index, item] of state.children.entries()) {
      // Only behind the first two of a list can it stand for items without their numbers.
      const run = index > 1 ? runOf(item, runs) : undefined
      if (run) {
        count += 1
        addItems(children, markdown, run)
      } else children.push(item)
    }
    Object.assign(state, { children })
  }
  return count
}

function runOf(item: IBlockState, runs: readonly IRange[]): IRange | undefined {
  const [only, ...others] = 'children' in item ? item.children : []
  if (only?.name !== 'paragraph' || !only.text.startsWith(MARK) || others.length > 0) return
  return runs[Number(only.text.slice(MARK.length))]
}

function addItems(items: IBlockState[], markdown: string, { start, end }: IRange): void {
  ITEM.lastIndex = markdown.lastIndexOf('\n', start) + 1
  while (ITEM.lastIndex < end) {
    const { 4: box, 5: text = '' } = ITEM.exec(markdown)!
    const children: IBlockState[] = [{ name: 'paragraph', text }]
    if (box) items.push({ name: 'task-list-item', meta: { checked: box !== ' ' }, children })
    else items.push({ name: 'list-item', children })
  }
}
