/**
 * People put the marks of a comment wherever what they want to hide begins and ends: in the middle of a sentence, in two
 * items of a list, around code that has an arrow in it. For every reader of Markdown a comment ends at the first arrow,
 * and where its block does unless it begins a line; the rest would be published. So such a comment is written as
 * several, each of which hides its part.
 */

import { FORMATTED_BLOCKS } from '../block/kinds'
import type { IBlockState } from '../types'
import { rewriteBlock } from './rewriteBlock'

/** Stand for the marks of such a comment until it is written. No text has these characters. */
const START = '\uFFFE'
const END = '\uFFFF'

const OPEN_LINE = /(?:^|\n) {0,3}<!--(?!>|->)(?:(?!-->)[\s\S])*$/
const OPEN = /<!--(?!>|->)(?:(?!-->)[\s\S])*$/
/** Where marks are letters. */
const LITERAL = /\\[\s\S]|(?<!`)(`+)(?!`)[\s\S]*?[^`]\1(?!`)/g
const MARKS = /<!--[\s\S]*?-->|<!--|-->([ \t]*\S)?/g
const WHOLE = /^\s*<!--(?:(?!-->)[\s\S])*-->\s*$/

const SOURCES: ReadonlySet<string> = new Set(['code-block', 'diagram', 'math-block'])

/** Read with a mark that begins nothing: it is text for every reader, and whoever edits elsewhere must not hide it. */
const shown = new WeakSet<IBlockState>()

/** For states that have just been read. */
export function keepShownMarks(states: readonly IBlockState[]): void {
  for (const state of states) {
    if ('children' in state) keepShownMarks(state.children)
    else if (openComment(state.text) >= 0) shown.add(state)
  }
}

const beginsComment = (state: IBlockState) =>
  'text' in state && FORMATTED_BLOCKS.has(state.name) && !shown.has(state) && openComment(state.text) >= 0

/** Where a comment begins that does not end in this text; -1 without one. */
function openComment(text: string): number {
  const last = text.lastIndexOf('<!--')
  if (last < 0 || text.includes('-->', last)) return -1
  const line = OPEN_LINE.exec(text)
  if (line) return text.indexOf('<!--', line.index)
  return text.replace(LITERAL, ({ length }) => ' '.repeat(length)).search(OPEN)
}

/** Asked of every block at each key. */
const OPENING = new WeakMap<IBlockState, boolean>()

/** Whether one begins in this block's own texts that does not end there. */
export function opensComment(state: IBlockState): boolean {
  const isOpening =
    OPENING.get(state) ?? ('children' in state ? state.children.some(opensComment) : beginsComment(state))
  OPENING.set(state, isOpening)
  return isOpening
}

type TextState = Extract<IBlockState, { text: string }>

const textsIn = (states: readonly IBlockState[]): TextState[] =>
  states.flatMap((state) => ('children' in state ? textsIn(state.children) : [state]))

/** The document with each comment closed where every reader sees its end. `write` gives the Markdown of some blocks. */
export function closeComments(
  states: readonly IBlockState[],
  write: (states: readonly IBlockState[]) => string,
): readonly IBlockState[] {
  const texts = textsIn(states)
  const marked = new Map<number, string>()
  for (let index = 0; index < texts.length; index++) {
    const state = texts[index]!
    if (!beginsComment(state)) continue
    const { text } = state
    const start = openComment(text)
    const end = endBelow(texts, index)
    if (!end) continue
    marked.set(index, text.slice(0, start) + START + text.slice(start + 4))
    marked.set(end.index, end.text)
    index = end.index
  }
  if (marked.size === 0) return states
  let next = 0
  const withMarks = (state: IBlockState) => rewriteBlock(state, (text) => marked.get(next++) ?? text)
  return new Hider(write).hide(states.map(withMarks))
}

/** An arrow in a sentence or in code is no end, unless the sentence comes right below. */
function endBelow(texts: readonly TextState[], start: number): { index: number; text: string } | null {
  let isNext = true
  for (let index = start + 1; index < texts.length; index++) {
    const { name, text } = texts[index]!
    for (const { 0: mark, 1: isInLine, index: at } of SOURCES.has(name) ? [] : text.matchAll(MARKS)) {
      if (mark === '<!--') return null
      if (mark.startsWith('<!--') || (isInLine && !isNext)) continue
      const tail = text.slice(at + 3)
      return { index, text: `${text.slice(0, at)}${END}${tail}${openComment(tail) < 0 ? '' : ' -->'}` }
    }
    if (text.trim()) isNext = false
  }
  return null
}

const holds = (state: IBlockState, mark: string): boolean =>
  'children' in state ? state.children.some((child) => holds(child, mark)) : state.text.includes(mark)

class Hider {
  /** A comment has begun above. */
  #isOpen = false

  constructor(private write: (states: readonly IBlockState[]) => string) {}

  hide(states: readonly IBlockState[]): IBlockState[] {
    const result: IBlockState[] = []
    for (let index = 0; index < states.length; index++) {
      const state = states[index]!
      const begins = !this.#isOpen && holds(state, START)
      if (!this.#isOpen && !begins) result.push(state)
      else if (isInner(state) || (begins && 'children' in state)) {
        // Nothing can stand between items or cells: each hides its own.
        result.push(
          'children' in state ? Object.assign({}, state, { children: this.hide(state.children) }) : this.#inLine(state),
        )
      } else if (begins && !(state.name === 'paragraph' && OPEN_LINE.test(state.text.replace(START, '<!--')))) {
        result.push(this.#inLine(state))
      } else {
        const end = this.#endOfGroup(states, index)
        result.push(this.#together(states.slice(index, end)))
        index = end - 1
      }
    }
    return result
  }

  /** Comments that stand alone hide themselves, and would end the one around them. */
  #endOfGroup(states: readonly IBlockState[], start: number): number {
    let end = start
    while (end < states.length && !isWhole(states[end]!)) if (holds(states[end++]!, END)) return end
    return Math.max(end, start + 1)
  }

  #inLine(state: IBlockState): IBlockState {
    return 'text' in state ? Object.assign({}, state, { text: this.#marked(state.text, ' ') }) : state
  }

  #together(states: readonly IBlockState[]): IBlockState {
    const [first] = states
    if (first && states.length === 1 && (first.name === 'paragraph' || isWhole(first)))
      return isWhole(first) ? first : this.#inLine(first)
    const text = this.write(states).replace(/\n$/, '')
    return { name: 'html-block', text: this.#marked(text, first?.name === 'paragraph' ? ' ' : '\n') }
  }

  /** The text with what is hidden in it between marks of its own. */
  #marked(text: string, space: string): string {
    if (!text.trim()) return text
    const start = this.#isOpen ? 0 : text.indexOf(START)
    const end = text.indexOf(END)
    const hidden = text.slice(this.#isOpen ? 0 : start + 1, end < 0 ? undefined : end).replaceAll('-->', '--&gt;')
    const tail = text.slice(end + 1)
    if (this.#isOpen && end >= 0 && !hidden.trim()) {
      this.#isOpen = false
      return tail
    }
    const opened = `${text.slice(0, start)}<!--${this.#isOpen ? space : ''}${hidden}`
    this.#isOpen = end < 0
    return end < 0 ? `${opened}${hidden.includes('\n') ? '\n' : ' '}-->` : `${opened}-->${tail}`
  }
}

const isInner = ({ name }: IBlockState) =>
  name === 'list-item' || name === 'task-list-item' || name.startsWith('table.')
const isWhole = (state: IBlockState) => 'text' in state && WHOLE.test(state.text)
