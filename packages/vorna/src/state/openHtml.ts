/**
 * A block of HTML that begins with one of these goes on, for every reader of Markdown, until its own end comes. Who
 * damages that end while he writes must not lose all that follows: it is written with another one.
 */
import type { IBlockState } from '../types'

const ELEMENT = /^ {0,3}<(script|pre|style|textarea)(?=[\s>]|$)/i
const MARKS: ReadonlyArray<readonly [RegExp, string]> = [
  [/^ {0,3}<!--/, '-->'],
  [/^ {0,3}<\?/, '?>'],
  [/^ {0,3}<!\[CDATA\[/, ']]>'],
  [/^ {0,3}<![a-z]/i, '>'],
]

/** What such a text lacks; an empty one where it ends by itself. */
function missingEnd(text: string): string {
  const [, name] = ELEMENT.exec(text) ?? []
  if (name) return /<\/(?:script|pre|style|textarea)>/i.test(text) ? '' : `\n</${name}>`
  const end = MARKS.find(([opening]) => opening.test(text))?.[1] ?? ''
  return text.includes(end) ? '' : `\n${end}`
}

/** At the end of a document nothing follows that could be lost. */
const swallows = (state: IBlockState, index: number, { length }: readonly IBlockState[]): boolean =>
  state.name === 'html-block' && index < length - 1 && missingEnd(state.text) !== ''

export function closeHtml(states: readonly IBlockState[]): readonly IBlockState[] {
  if (!states.some(swallows)) return states
  return states.map((state, index) =>
    state.name === 'html-block' && swallows(state, index, states)
      ? { ...state, text: state.text + missingEnd(state.text) }
      : state,
  )
}
