/** Review marks as pandoc reads them: its Word writer makes tracked changes and comments of these spans. */

import { FORMATTED_BLOCKS } from '../block/kinds'
import { HTML_TAGS } from '../config'
import { isShownTag } from '../inlineRenderer/renderers/htmlTag'
import { SILENT_HTML_TAGS } from '../inlineRenderer/rules'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { addressRewrite } from '../state/addresses'
import { findPlace, listPlaces } from '../state/anchors'
import { Equations } from '../state/equations'
import { giveData } from '../state/heldData'
import { foldInnerNotes, separateNotes } from '../state/notes'
import { type Rewrite, rewriteBlock } from '../state/rewriteBlock'
import type { IBlockState, ICriticToken, IInlineToken, IRange } from '../types'
import { isBalanced } from '../utils'
import { parsePage } from '../utils/foreignPage'
import { edited, type ITextEdit } from '../utils/ranges'
import type { Vorna } from '../vorna'
import { resolveAllCritics } from './decide'
import { body, isAttribution, noteOf, span } from './marks'

const UNKNOWN_AUTHOR = 'Reviewer'

const INLINE_CODE = /(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\1(?!`)/g
const quoted = (value: string) => `"${value.replace(/[\\"]/g, '\\$&')}"`

/** Stands for nothing, and keeps apart what would be a picture, a link or a note: "![", "][", "[^". */
const GAP = '<!-- -->'

/** Pandoc drops the blanks at the edges of a span, and the words around it would run together. */
const spanContent = (text: string) =>
  withPairedBrackets(text)
    .replace(/(?<!\\)(?:\\\\)*\\(?=\s*$)/, '$&\\')
    .replace(/^\s+|\s+$/g, (blanks) => '&#32;'.repeat(blanks.length))
    .replace(/^\^/, `${GAP}^`)

/** Brackets that have no partner would end the span. In code they are text, and a backslash would show. */
function withPairedBrackets(text: string): string {
  if (isBalanced(text.replace(INLINE_CODE, ''))) return text
  const escaped = (piece: string) => piece.replace(/(?<!\\)[[\]]/g, '\\$&')
  let written = ''
  let end = 0
  for (const { 0: code, index } of text.matchAll(INLINE_CODE)) {
    written += escaped(text.slice(end, index)) + code
    end = index + code.length
  }
  return written + escaped(text.slice(end))
}

const noteText = (note: string) => note.replace(/[\\[\]*_`<>{}$~^]/g, '\\$&')

/** Puts a comment around a piece of text, and takes the next number for it. */
type Comment = (body: string) => string

/** The tracked form of one mark. `author` is the whole attribute. */
function markToPandoc(mark: ICriticToken, author: string, note: string, comment: Comment): string {
  const change = (text: string, kind: string) => `[${spanContent(text)}]{.${kind} ${author}}`
  const withNote = (body: string) => (note ? comment(body) : body)
  switch (mark.kind) {
    case 'addition':
      return withNote(change(mark.content, 'insertion'))
    case 'deletion':
      return withNote(change(mark.content, 'deletion'))
    case 'substitution':
      return withNote(change(mark.content, 'deletion') + change(mark.newContent ?? '', 'insertion'))
    case 'highlight':
      return note ? comment(mark.content) : `[${spanContent(mark.content)}]{.mark}`
    case 'comment':
      return withNote('')
  }
}

/** Marks inside others stay text. */
function topLevelCritics(tokens: readonly IInlineToken[]): ICriticToken[] {
  return tokens.flatMap((token) => {
    if (token.type === 'critic') return [token]
    return 'children' in token && token.children ? topLevelCritics(token.children) : []
  })
}

const marksIn = (tokens: readonly IInlineToken[]) => topLevelCritics(tokens).filter((mark) => !isAttribution(mark))

interface IWritten extends IRange {
  written: string
}

/** `nextCommentId` goes on from text to text: the numbers run over the whole document. */
export function criticToPandoc(
  text: string,
  tokens: readonly IInlineToken[],
  nextCommentId = 0,
): { text: string; nextCommentId: number } {
  const written = (mark: ICriticToken): IWritten[] => {
    const { initials, note } = noteOf(mark)
    const author = `author=${quoted(initials ?? UNKNOWN_AUTHOR)}`
    const comment = (body: string) => {
      const id = `id="${nextCommentId++}"`
      return `[${noteText(note)}]{.comment-start ${id} ${author}}${body}[]{.comment-end ${id}}`
    }
    const whole = span(mark)
    const inner = mark.kind === 'highlight' && note ? marksIn(mark.children) : []
    if (inner.length === 0) return [{ ...whole, written: markToPandoc(mark, author, note, comment) }]
    // What is suggested among words with a comment stands between its two ends.
    const words = body(mark)
    const [before = '', after = ''] = comment('\0').split('\0')
    return [
      { start: whole.start, end: words.start, written: before },
      ...inner.flatMap(written),
      { start: words.end, end: whole.end, written: after },
    ]
  }
  const pieces = marksIn(tokens).flatMap(written)
  for (const { start, end, written } of pieces.reverse()) {
    const isDoubled = written === '' && text.charAt(start - 1) === ' ' && text.charAt(end) === ' '
    const gap = /[!\]]/.test(text.charAt(start - 1)) && written.startsWith('[') ? GAP : ''
    text = text.slice(0, start) + gap + written + text.slice(isDoubled ? end + 1 : end)
  }
  return { text, nextCommentId }
}

/** Signs before which a backslash has to stand. */
const MISREAD = /\\(?= |$)|<(?=[a-z/])|[`*_~^$]|(?<=^[ \t]*\(?(?:\d+|[a-z]|[ivxlcdm]+))[.)](?=\s|$)/gim
/** The edge of a slanted word that is part of a longer one, as in Korean. */
const EDGE_IN_WORD = /^(?:[\p{L}\p{N}]_|_[\p{L}\p{N}])$/u

const DRAWING = /<svg\b[\s\S]*?<\/svg\s*>/gi

/** Programs that read HTML with a drawing would take its parts for words. It becomes the picture that it is. */
const drawingsAsPictures = (html: string): string =>
  html.replace(DRAWING, (source) => {
    const drawing = parsePage(source).querySelector('svg')
    return drawing
      ? `<img src="data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(drawing))}">`
      : source
  })

/**
 * Pandoc reads a backslash and a blank as one hard blank, and "C:\ is full" would lose its backslash. Of "<output file>",
 * which is no tag here, it would leave nothing. It finds partners for signs that have none here, as in ".*rc and .*profile",
 * and takes "2019." at the start of a line for that of a list. Beside a letter, "_" is text to it.
 */
function keepText(text: string, tokens: readonly IInlineToken[]): string {
  const insert = (place: number, text: string): ITextEdit => ({ start: place, end: place, text })
  const gapAt = (place: number): ITextEdit[] =>
    EDGE_IN_WORD.test(text.slice(place - 1, place + 1)) ? [insert(place, GAP)] : []
  const add = (token: IInlineToken, index: number, tokens: readonly IInlineToken[]): ITextEdit[] => {
    const { start, end } = token.range
    if (token.type === 'html_tag' && /^svg$/i.test(token.tag))
      return [{ start, end, text: drawingsAsPictures(token.raw) }]
    if (token.type === 'html_tag' && isShownTag(token)) return [insert(start, '\\')]
    // It is its own name.
    if (token.type === 'reference_link' && !token.isFullLink) return []
    if (token.type === 'em' || token.type === 'strong')
      return [...gapAt(start), ...token.children.flatMap(add), ...gapAt(end)]
    if ('children' in token && token.children) return token.children.flatMap(add)
    if (token.type !== 'text') return []
    // Its first sign may have a backslash already.
    const from = tokens[index - 1]?.type === 'backlash' ? start + 1 : start
    const signs = Array.from(text.slice(from, end + 1).matchAll(MISREAD), ({ index }) => from + index)
    return signs.filter((place) => place < end).map((place) => insert(place, '\\'))
  }
  return edited(text, tokens.flatMap(add))
}

const CODE_OR_BLOCK_TAG = new RegExp(
  `\\\\<|${INLINE_CODE.source}|<(?<end>/?)(?<tag>ul|ol|li|p|div|center|h[1-6]|blockquote|section|details|summary)(?=[\\s/>])[^<>]*>`,
  'gi',
)

/** A cell would end at its first list or paragraph. They become lines. */
function writeCellLines(text: string): string {
  if (!text.includes('<')) return text
  const counts: number[] = []
  const lines = text.replace(CODE_OR_BLOCK_TAG, (part, ...others) => {
    const { tag = '', end } = others.at(-1) as Record<string, string | undefined>
    const name = tag.toLowerCase()
    if (!name) return part
    if (/^[uo]l$/.test(name) && end) counts.pop()
    else if (/^[uo]l$/.test(name)) counts.push(name === 'ol' ? 1 : 0)
    if (name !== 'li' || end) return '\n'
    const count = counts.pop() ?? 0
    counts.push(count && count + 1)
    return count ? `\n${count}\\. ` : '\n\\- '
  })
  if (lines === text) return text
  return lines
    .split('\n')
    .filter((line) => line.trim())
    .join('<br>')
}

const TAG = /<\/?([a-z][\w-]*)(?:\s[^<>]*|\/)?>/gi

/** In a block of HTML no tag is ever text, and pandoc takes one for text that it does not know. */
const dropUnknownTags = (html: string): string =>
  html.replace(TAG, (tag, name: string) =>
    HTML_TAGS.includes(name.toLowerCase()) || SILENT_HTML_TAGS.has(name.toLowerCase()) ? tag : '',
  )

const TAG_OR_SIGN = /<!--[\s\S]*?-->|<[^<>]*>|[\\`*_~^$[\]>#]|(?<=>\s*)[-+](?=\s)|(?<=>\s*\d+)[.)](?=\s)/g

/** Pandoc reads Markdown in it, where nothing but tags means anything here: neither signs nor the ends of lines. */
const writeHtml = (html: string): string =>
  /<(?:pre|script|style|textarea)\b/i.test(html)
    ? html
    : html
        .trim()
        .replace(/\s*\n\s*/g, ' ')
        .replace(TAG_OR_SIGN, (part) => (part.length > 1 ? part : `\\${part}`))

const LONE_REFERENCE = /^\$\s*\\text\{([^{}]*)\}\s*\$$/

/** Elsewhere they are one list when one follows the other, whatever their bullets are. */
const isBulleted = (state?: IBlockState) => state?.name === 'bullet-list' || state?.name === 'task-list'

/** What the program does by itself that the document is for. */
export interface IExportReader {
  countsFormulas?: boolean
  /** Several references may lead to one note. */
  sharesNotes?: boolean
}

/** The document with its marks tracked, or with every change accepted and every comment gone. */
export function getMarkdownForExport(
  vorna: Vorna,
  mode: 'tracked' | 'accept-all',
  { countsFormulas = false, sharesNotes = false }: IExportReader = {},
): string {
  const { options } = vorna
  const { labels } = vorna.editor.inlineRenderer
  const read = (text: string) => tokenizer(text, { options, labels })
  const equations = new Equations()
  let commentId = 0
  const convert = (given: string): string => {
    const text = /[\\<`*_~^$]|^\s*\(?\w+[.)]/m.test(given) ? keepText(given, read(given)) : given
    if (!text.includes('{')) return text
    const tokens = read(text)
    if (mode === 'accept-all') return resolveAllCritics(text, 'accept', 'all', tokens)
    const converted = criticToPandoc(text, tokens, commentId)
    commentId = converted.nextCommentId
    return converted.text
  }
  const walk = (states: IBlockState[]) => {
    for (const state of states) {
      if (state.name === 'table.cell') state.text = writeCellLines(state.text)
      if ('text' in state && FORMATTED_BLOCKS.has(state.name)) state.text = convert(state.text)
      if (state.name === 'html-block') state.text = writeHtml(dropUnknownTags(drawingsAsPictures(state.text)))
      // Behind the language, pandoc knows nothing, and would take all of the code for words.
      if (state.name === 'code-block') state.meta.lang = /[\w+#-]+/.exec(state.meta.lang)?.[0] ?? ''
      // Pandoc takes a formula between backticks for code.
      if (state.name === 'math-block') state.meta.mathStyle = ''
      if (state.name === 'math-block' && !countsFormulas) state.text = equations.add(state.text)
      if ('children' in state) walk(state.children)
    }
    for (let at = states.length - 1; at > 0; at--)
      if (isBulleted(states[at]) && isBulleted(states[at - 1])) states.splice(at, 0, { name: 'html-block', text: GAP })
  }
  const nameNumbers: Rewrite = (text, { name }) => {
    if (!text.includes('ref')) return text
    if (name === 'math-block') return equations.resolve(text)
    return FORMATTED_BLOCKS.has(name)
      ? text.replace(/\$[^$\n]+\$/g, (formula) => equations.resolve(formula).replace(LONE_REFERENCE, '$1'))
      : text
  }
  const state = vorna.getState()
  const places = listPlaces(state, { ...options, labels })
  // Each program has a spelling of its own for the names of headings.
  const leadOn = addressRewrite((address) => {
    const place = address.startsWith('#') && findPlace(places, address.slice(1))
    return place ? `#${place.anchor}` : address
  })
  const copy = foldInnerNotes(separateNotes(state), sharesNotes).map((block) => rewriteBlock(block, leadOn))
  walk(copy)
  const numbered = copy.map((block) => rewriteBlock(block, nameNumbers))
  const { clipboard, jsonState } = vorna.editor
  return giveData(clipboard.uploads.resolve(jsonState.getMarkdownFromState(numbered, true)))
}
