/**
 * What a page shows as text is text, also where it looks like Markdown: "2*3*4" does not lose its stars. Only what is
 * there in the end tells whether a sign would be read as syntax, so each one that may be is marked until then.
 */
import { flattenTokens, syntaxOf } from '../block/base/formatText'
import { piecesOf } from '../block/base/textPieces'
import { writePieces } from '../block/base/writePieces'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { IInlineToken } from '../types'

/** No text holds these. */
const MARK = '\ufdd0'
const WRITTEN = '\ufdd1'
const FORMAT = '\ufdd2'
const IS_MARKED = /[\ufdd0\ufdd2]/

/** Signs within a text, and those that begin or end a line. */
const SIGNS =
  /[\\`*_~$^<[\]]|&(?=#?\w+;)|:(?=[\w+-]+:)|\{(?=[+=~>-]{2})|!$|(?<=^\s*)[#>+=-]|(?<=^\s*\d{0,9})[.)](?=\s|$)|#+(?=\s*$)/g

/** Markdown in the text of a page, which `markSigns` leaves as it is. */
export const written = (markdown: string) => WRITTEN + markdown + WRITTEN

/** A format of the page. What comes to stand beside it tells how it is written. */
export const formatted = (tag: string, text: string) => text && `${FORMAT}<${tag}>${text}${FORMAT}</${tag}>`

export const markSigns = (text: string): string =>
  text
    .split(WRITTEN)
    .map((part, index) => (index % 2 === 0 ? part.replace(SIGNS, `${MARK}$&`) : part))
    .join('')

/** A link ends at the first bracket that has no partner, and few readers follow brackets in brackets. */
export function escapeBrackets(text: string): string {
  const isPlain = !/[[\]]/.test(text.replace(/\[[^[\]]*\]/g, ''))
  return isPlain ? text : text.replace(new RegExp(`${MARK}(?=[[\\]])`, 'g'), '\\')
}

/** In a cell no sign begins a block. */
export function settleSigns(markdown: string, { isCell = false } = {}): string {
  if (!IS_MARKED.test(markdown)) return markdown
  if (isCell) return settleText(markdown)
  return markdown
    .split(/(\n(?=[ \t]*(?:\n|[-*+][ \t]|\d{1,9}[.)][ \t])))/)
    .map((part) => (IS_MARKED.test(part) ? settleText(settleLines(part)) : part))
    .join('')
}

const ANY = `${MARK}?`
const OPENED = `^((?:[ \\t]*(?:>|[-*+](?=[ \\t])|\\d{1,9}[.)](?=[ \\t])))*[ \\t]*)`
/** What opens a block, or underlines the text above it, where nothing but markers stands before it. */
const OPENERS = [
  `${MARK}(?:#${ANY}){1,6}(?=\\s|$)`,
  `${MARK}[-*+>](?=\\s|$)`,
  `${MARK}>`,
  `\\d{1,9}${MARK}[.)](?=\\s|$)`,
  `${MARK}(?:=+|-{2,})[ \\t]*$`,
  `${MARK}(?<sign>[-*_])(?:[ \\t]*${ANY}\\k<sign>){2,}[ \\t]*$`,
  `(?=[~\`$]*${MARK})(?:(?:${ANY}\`){3}|(?:${ANY}~){3}|${ANY}\\$${ANY}\\$)`,
  `${MARK}<(?=[a-z/!?])`,
  `${MARK}\\[[^\\]\\n]+\\]:`,
  // A box, where the text is that of an item.
  `(?<=[-*+.)][ \\t]+)${MARK}\\[[ xX]${ANY}\\](?=\\s)`,
]
const OPENING = new RegExp(`${OPENED}(${OPENERS.join('|')})`, 'm')

const ITEM = new RegExp(`^[ \\t]*(?:(\\d{1,9})${MARK}[.)]|${MARK}([-*+]))[ \\t]+\\S`)

/** Lines below each other that count on, or have the same sign, are a list that somebody has typed. */
function settleLines(text: string): string {
  const lines = text.split('\n')
  const items = lines.map((line) => ITEM.exec(line))
  const isListed = (index: number) =>
    [-1, 1].some((step) => {
      const [[, number, sign] = [], [, nextNumber, nextSign] = []] = [items[index] ?? [], items[index + step] ?? []]
      return sign ? sign === nextSign : Number(nextNumber) === Number(number) + step
    })
  const settle = (_: string, start: string, opener: string) => start + opener.replace(new RegExp(`${MARK}(.)`), escaped)
  return lines.map((line, index) => (isListed(index) ? line : line.replace(OPENING, settle))).join('\n')
}

/** After a backslash, the editor knows these. */
const ESCAPABLE = /[\\`*{}[\]()#+\-.!_>~:|<$]/
const escaped = (_: string, sign: string): string => (ESCAPABLE.test(sign) ? `\\${sign}` : `&#${sign.charCodeAt(0)};`)

const read = (text: string) =>
  tokenizer(text, { hasBeginRules: false, options: { superSubScript: true, footnote: true } })
/** Each round frees the signs of the outermost formats that nobody meant. */
const MOST_ROUNDS = 10

function settleText(marked: string): string {
  const text = settleInline(marked.replaceAll(FORMAT, ''))
  return marked.includes(FORMAT) ? writePieces(piecesOf({ text, read }), read) : text
}

function settleInline(marked: string): string {
  if (!marked.includes(MARK)) return marked
  // The next reader may take any tag for one.
  const [start = '', ...parts] = marked.replace(new RegExp(`${MARK}(<(?=[a-z/!?][^<]*>))`, 'gi'), escaped).split(MARK)
  const needsEscape = new Set<number>()
  for (let round = 0; ; round++) {
    const places = new Map<number, number>()
    let text = start
    for (const [index, part] of parts.entries()) {
      if (!needsEscape.has(index)) places.set(text.length, index)
      text += needsEscape.has(index) ? part.replace(/^(.)/s, escaped) : part
    }
    const tokens = read(text)
    const freed = round === MOST_ROUNDS ? placesInText(tokens, places) : findMisread(tokens, places)
    if (freed.length === 0 || round > MOST_ROUNDS) return text
    for (const place of freed) needsEscape.add(places.get(place) ?? 0)
  }
}

type Places = ReadonlyMap<number, number>

/** The first marked sign of each token that takes one for its syntax. */
function findMisread(tokens: readonly IInlineToken[], places: Places): number[] {
  return tokens.flatMap((token) => {
    if (AS_TEXT.includes(token.type)) return []
    const children = ('children' in token && token.children) || []
    const ranges = children.length > 0 ? syntaxOf(token) : [token.range]
    for (const { start, end } of ranges)
      for (let place = start; place < end; place++) if (places.has(place)) return [place]
    return findMisread(children, places)
  })
}
const AS_TEXT: ReadonlyArray<IInlineToken['type']> = ['text', 'auto_link_extension', 'soft_line_break']

/** All but those in addresses, which would lead elsewhere. */
function placesInText(tokens: readonly IInlineToken[], places: Places): number[] {
  const addresses = flattenTokens(tokens).filter(({ type }) => type === 'auto_link_extension')
  return [...places.keys()].filter((place) => !addresses.some(({ range }) => range.start <= place && place < range.end))
}
