/** Whether two documents say the same, whatever their layout. */
import { isEqual } from 'es-toolkit'
import { VOID_HTML_TAGS } from '../../config'
import type { IBlockState } from '../../types'
import { withoutBlankEnd } from '../dialect/sourceText'
import { withoutLastBreak } from '../plainText'
import { isBlank, isList, markOf } from '../siblings'
import { trim } from '../trim'

/** Empty paragraphs are no more than empty lines. */
export function saysSame(one: readonly IBlockState[], other: readonly IBlockState[]): boolean {
  const [blocks, others] = [one, other].map((states) => withoutBlanks(states))
  const isSame = (state: IBlockState, index: number) =>
    isSameBlock(state, others![index]!) && (index === blocks!.length - 1 || hasSameEnd(state, others![index]!))
  return blocks!.length === others!.length && blocks!.every(isSame)
}

/** Above another block a fence that nothing closes would take the next one for its end, and the empty lines before it. */
function hasSameEnd(one: IBlockState, other: IBlockState): boolean {
  const isFenced = one.name === 'code-block' && other.name === 'code-block' && one.meta.type === 'fenced'
  return !isFenced || one.text === other.text
}

/** A list goes on through empty lines, and where it meets another one like it. */
function withoutBlanks(states: readonly IBlockState[]): readonly IBlockState[] {
  const told: IBlockState[] = []
  for (const state of states) {
    if (isBlank(state)) continue
    const last = told.at(-1)
    if (last && isList(last) && isList(state) && markOf(last) === markOf(state) && last.name === state.name)
      told[told.length - 1] = Object.assign({}, last, { children: [...last.children, ...state.children] })
    else told.push(state)
  }
  return told
}

export function isSameBlock(one: IBlockState, other: IBlockState): boolean {
  if (one === other) return true
  if (one.name !== other.name) {
    const bothEmpty = levelOfEmpty(one) > 0 && levelOfEmpty(one) === levelOfEmpty(other)
    return bothEmpty || (isHtml(one) && isHtml(other) && trim(one.text) === trim(other.text))
  }
  if ('children' in one) {
    if (!('children' in other)) return false
    const isFixed = !isList(one) && one.name.startsWith('table')
    const isSame = isFixed
      ? one.children.length === other.children.length &&
        one.children.every((child, index) => isSameBlock(child, other.children[index]!))
      : saysSame(one.children, other.children)
    if (!isSame) return false
  } else if ('children' in other || wordsOf(one) !== wordsOf(other)) return false
  return isEqual(meaningOf(one), meaningOf(other))
}

/** A comment, or an element from its beginning to its end. */
const HTML = new RegExp(
  `^\\s*<(?:!--(?:(?!-->)[^])*--|[a-z][^<>]*/|(?:${VOID_HTML_TAGS.join('|')})(?: [^<>]*)?|([a-z][\\w-]*)(?:\\s[^<>]*)?>[^]*</\\1)>`,
  'i',
)

/** What is text to the editor is a block to readers, and both show it as HTML. */
const isHtml = (state: IBlockState): state is Extract<IBlockState, { text: string }> =>
  /^(?:paragraph|html-block)$/.test(state.name) && 'text' in state && HTML.test(state.text)

/** An underline alone would be a break: a heading without words has marks, whichever it had. */
const levelOfEmpty = (state: IBlockState) =>
  (state.name === 'atx-heading' || state.name === 'setext-heading') && !/[^# \t\n]/.test(state.text)
    ? state.meta.level
    : 0

/** Before what would begin another block. */
const ESCAPED = /(?<=^(?:\d{1,9})?)\\(?=[!-/:-@[-`{-~])/gm

/** Hanging indents say nothing, nor does the width of a tab, and all marks make the same break. */
function wordsOf({ name, text }: Extract<IBlockState, { text: string }>): string {
  if (name === 'thematic-break') return ''
  if (name === 'paragraph' || name === 'setext-heading')
    return trim(
      withoutLastBreak(text)
        .replace(/^[ \t]+/gm, '')
        .replace(/^(\S+)[ \t]+(?=\S)/gm, '$1 ')
        .replace(ESCAPED, ''),
    )
  if (name === 'atx-heading') return trim(text.replace(/^\s*#+|\s#+\s*$/g, ''))
  // The file cannot tell a bar from an escaped one, and nobody sees a difference.
  if (name === 'table.cell') return trim(text.replaceAll('\\|', '|'))
  // Only code that nothing closes is told from the empty lines behind it by where the document ends.
  return name === 'code-block' || name === 'diagram' ? withoutBlankEnd(text) : trim(text)
}

function meaningOf(state: IBlockState): unknown {
  if (!('meta' in state)) return null
  if (state.name === 'code-block') return trim(state.meta.lang)
  // A formula between dollars and one between fences are the same, but for the label behind the dollars.
  if (state.name === 'math-block') return trim(state.meta.closing?.replace(/^\s*\$+/, '') ?? '')
  if (!isList(state)) return state.meta
  // Without words a dash would underline the text above it, and another marker stands there.
  const isUnderline = 'marker' in state.meta && state.children[0]?.children.every(isBlank)
  return { ...state.meta, loose: null, repeatsNumber: null, ...(isUnderline && { marker: null }) }
}
