/**
 * Who types in the source of HTML sees all of it as one block, whatever stands in it meanwhile. For every reader of
 * Markdown HTML ends at an empty line, or goes on until its own end comes: it is written as what it is then, and hides
 * nothing that follows.
 */
import type { IBlockState, IHtmlBlockState } from '../types'
import { lexBlock } from './dialect/lexBlock'
import { isBlank } from './siblings'
import { trimStart } from './trim'

/** How HTML begins that no empty line ends, and its end. */
const ENDS: ReadonlyArray<readonly [RegExp, string]> = [
  [/^ {0,3}<(script|pre|style|textarea)(?=[\s>]|$)/i, '</$1>'],
  [/^ {0,3}<!--/, '-->'],
  [/^ {0,3}<\?/, '?>'],
  [/^ {0,3}<!\[CDATA\[/, ']]>'],
  [/^ {0,3}<![a-z]/i, '>'],
]

/** What such a text lacks; an empty one where a paragraph below it is one. */
function missingEnd(text: string): string {
  const below = lexBlock(`${trimStart(text)}\n\nx`).at(-1)?.raw ?? ''
  for (const [opening, end] of ENDS) {
    const [start, name = ''] = opening.exec(below) ?? []
    if (start) return `\n${end.replace('$1', name)}`
  }
  return ''
}

type Read = (markdown: string) => readonly IBlockState[]

/** The blocks that a source of HTML says; null while it is nothing but HTML. */
export function blocksInHtml(source: string, read: Read): readonly IBlockState[] | null {
  // An indent that somebody types would make code of it, and what begins a document is front matter nowhere else.
  const states = read(`\n${trimStart(source)}`)
  return states.every((state) => state.name === 'html-block' || isBlank(state)) ? null : states
}

interface IHtmlRead {
  blocks: readonly IBlockState[]
  /** The same with the end that the last one lacks. */
  closed: readonly IBlockState[]
}

/** Asked of every block at each key. Null for what is nothing but HTML, and ends where it does. */
const READ = new WeakMap<IBlockState, IHtmlRead | null>()

function readHtml(state: IBlockState, read: Read): IHtmlRead | null {
  if (state.name !== 'html-block') return null
  let html = READ.get(state)
  if (html === undefined) {
    const [first, below, ...others] = read(`\n${trimStart(state.text)}\n\nx`)
    const isWhole = first?.name === 'html-block' && below?.name === 'paragraph' && others.length === 0
    html = isWhole ? null : readParts(state, read)
    READ.set(state, html)
  }
  return html
}

function readParts(state: IHtmlBlockState, read: Read): IHtmlRead {
  const blocks = blocksInHtml(state.text, read) ?? [state]
  const last = blocks.at(-1)
  const end = last?.name === 'html-block' ? missingEnd(last.text) : ''
  const closed = last?.name === 'html-block' && end ? blocks.with(-1, { ...last, text: last.text + end }) : blocks
  return { blocks, closed }
}

/** The document with all HTML as it is read. */
export function writeHtml(states: readonly IBlockState[], read: Read): readonly IBlockState[] {
  const isOther = (state: IBlockState): boolean =>
    'children' in state ? state.children.some(isOther) : readHtml(state, read) !== null
  if (!states.some(isOther)) return states
  const last = states.findLastIndex((state) => !isBlank(state))
  return states.flatMap((state, index) => {
    if ('children' in state) return Object.assign({}, state, { children: writeHtml(state.children, read) })
    const html = readHtml(state, read)
    // At the end of what holds it nothing follows that could be lost.
    return (index < last ? html?.closed : html?.blocks) ?? state
  })
}
