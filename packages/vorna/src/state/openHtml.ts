/**
 * A block of HTML that begins with one of these goes on, for every reader of Markdown, until its own end comes. Who
 * damages that end while he writes must not lose all that follows: it is written with another one.
 */
import type { IBlockState } from '../types'
import { lexBlock } from './dialect/lexBlock'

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
  return text.includes(end) ? missingFence(text) : `\n${end}`
}

/** Code that has come into HTML ends with it. */
function missingFence(text: string): string {
  if (!/^ {0,3}(?:`{3}|~{3})/m.test(text)) return ''
  const last = lexBlock(`${text}\n\nx`).at(-1)
  const [, fence] = /^ {0,3}(`{3,}|~{3,})/.exec(last?.type === 'code' ? last.raw : '') ?? []
  return fence ? `\n${fence}` : ''
}

const holdsOpen = (state: IBlockState): boolean =>
  'children' in state ? state.children.some(holdsOpen) : state.name === 'html-block' && missingEnd(state.text) !== ''

/** At the end of what holds it nothing follows that could be lost. */
export function closeHtml(states: readonly IBlockState[]): readonly IBlockState[] {
  if (!states.some(holdsOpen)) return states
  return states.map((state, index) => {
    if (!holdsOpen(state)) return state
    if ('children' in state) return Object.assign({}, state, { children: closeHtml(state.children) })
    return index < states.length - 1 ? { ...state, text: state.text + missingEnd(state.text) } : state
  })
}
