/**
 * Some HTML goes on, for every reader of Markdown, until its own end comes, and so does code that has come into it. Who
 * damages that end while he writes must not lose all that follows: it is written with another one.
 */
import type { IBlockState } from '../types'
import { lexBlock } from './dialect/lexBlock'

/** How such a block begins, and its end. */
const ENDS: ReadonlyArray<readonly [RegExp, string]> = [
  [/^ {0,3}<(script|pre|style|textarea)(?=[\s>]|$)/i, '</$1>'],
  [/^ {0,3}<!--/, '-->'],
  [/^ {0,3}<\?/, '?>'],
  [/^ {0,3}<!\[CDATA\[/, ']]>'],
  [/^ {0,3}<![a-z]/i, '>'],
  [/^ {0,3}(`{3,}|~{3,})/, '$1'],
]

/** What such a text lacks; an empty one where a paragraph below it is one. */
function missingEnd(text: string): string {
  const below = lexBlock(`${text}\n\nx`).at(-1)?.raw ?? ''
  for (const [opening, end] of ENDS) {
    const [start, name = ''] = opening.exec(below) ?? []
    if (start) return `\n${end.replace('$1', name)}`
  }
  return ''
}

/** Asked of every block at each key. */
const MISSING = new WeakMap<IBlockState, string>()

function missingIn(state: IBlockState): string {
  if (state.name !== 'html-block') return ''
  const end = MISSING.get(state) ?? missingEnd(state.text)
  MISSING.set(state, end)
  return end
}

const holdsOpen = (state: IBlockState): boolean =>
  'children' in state ? state.children.some(holdsOpen) : missingIn(state) !== ''

/** At the end of what holds it nothing follows that could be lost. */
export function closeHtml(states: readonly IBlockState[]): readonly IBlockState[] {
  if (!states.some(holdsOpen)) return states
  return states.map((state, index) => {
    if (!holdsOpen(state)) return state
    if ('children' in state) return Object.assign({}, state, { children: closeHtml(state.children) })
    return index < states.length - 1 ? { ...state, text: state.text + missingIn(state) } : state
  })
}
