import type { IInlineToken, IRange } from '../types'
import { firstIndex } from '../utils/firstIndex'
import type { IChange } from '../utils/ranges'
import { RUN_LENGTH } from './runs'
import { type ITokenizerSettings, MAX_DEPTH, tokenizePart } from './tokenizer'

/**
 * May begin something that ends far behind it, or end it. Brackets around plain words do not, nor do a closing tag and
 * what breaks off at the next one.
 */
const OPENER =
  /[`$~]|\*(?![\s*])|(?<![a-z\d])_(?!\s)|<(?:!|(?!\/[a-z][a-z\d-]* *>)[a-z/](?![^<>]*<))|\{(?:\+\+|--|==|>>)|\\(?!\w)|!\[|\[(?![^[\]]*\](?!\())|(?<!\[[^[\]]*)\]/i
const OPENING_TAG = /<([a-z][a-z\d-]*)[^\n<>]*>/gi
const CLOSING_TAG = /<\/([a-z][a-z\d-]*) *>/gi
/** Where a text begins with these, all of it may be one construct. */
const WHOLE = /^ {0,3}(?:#+\s+)?(?:\[[^\]]*\]:|`{3}|\$\$|[*_-]{3})/
/** With one of them anywhere, marks of emphasis without a partner are read otherwise. */
const RIVAL = /[`[<$:{]/
/** Goes on up to the next blank. */
const ADDRESS = /www\.|https?:/i
/** Begins what holds tags and escaped signs, but no blanks. */
const OVER_TAGS = /[\^:]|www\./i
/** Takes emoji codes as letters like any others. */
const OVER_EMOJI = /[\^@]|www\.|https?:/i
/** With the backslash that is left over at the end of a run of them. A bracket before an address may end a link. */
const ESCAPED = /^(?:\\\\(?!\S)|(?!\]\().)/
/** The names of tags tell which of them belong together. */
const NO_SYNTAX = /(<\/?[a-z\d-]*[^<]?)|[^*_`$~[\]()<>{}\\!^&:#+=-]/gi

/**
 * Makes the tokens of a known text those of one that differs in one place: only what stands around that place is read,
 * the others move along. Answers whether the types of the tokens stay the same; null where something before the place, or
 * at it, could reach far, so that all of the text is to be read.
 */
export function readAround(
  known: string,
  tokens: IInlineToken[],
  text: string,
  change: IChange,
  settings: ITokenizerSettings,
): boolean | null {
  if (settings.hasBeginRules !== false && (WHOLE.test(known) || WHOLE.test(text))) return null
  if (RIVAL.test(known) !== RIVAL.test(text)) return null
  const hasCloseBorders = !OVER_TAGS.test(text)
  const hasEmojiBorders = !hasCloseBorders && !OVER_EMOJI.test(text)
  const edit = { known, text, change, settings, hasCloseBorders, hasEmojiBorders }
  return readList(edit, tokens, { start: 0, end: known.length }, known.length, 0)
}

interface IEdit {
  known: string
  text: string
  change: IChange
  settings: ITokenizerSettings
  /** Whether the text can be read in two parts behind a tag, and within a run of backslashes. */
  hasCloseBorders: boolean
  /** Whether it can be between two emoji codes. */
  hasEmojiBorders: boolean
}

/**
 * `whole` is the place of the tokens in the known text. A bracket in them can find its end up to `lastBracket`: in all
 * formats but a link also behind them.
 */
function readList(
  edit: IEdit,
  tokens: IInlineToken[],
  whole: IRange,
  lastBracket: number,
  depth: number,
): boolean | null {
  const { known, text, change, settings } = edit
  const { growth } = change
  let first = Math.max(firstIndex(tokens, ({ range }) => range.start >= change.start) - 1, 0)
  if (firstOpen(tokens) >= first && readFormat(edit, tokens, first, lastBracket, depth)) return true

  /** Between words a text can be read in two parts. */
  const isBorder = (index: number) => {
    const place = tokens[index]!.range.start
    const isBehindTag = edit.hasCloseBorders && tokens[index - 1]?.type === 'html_tag'
    if (isBehindTag && /[a-z\d<]/i.test(known.charAt(place))) return true
    if (depth === 0 && edit.hasCloseBorders && isBetweenBackslashes(tokens, index)) return true
    if (edit.hasEmojiBorders && tokens[index]!.type === 'emoji' && tokens[index - 1]?.type === 'emoji') return true
    // Superscripts hold no blanks.
    if (tokens[index - 1]?.type === 'super_sub_script' && /\s/.test(known.charAt(place))) return true
    return /\s/.test(known.charAt(place - 1)) && /[^\s#]/.test(known.charAt(place)) && known.charAt(place - 2) !== '\\'
  }
  while (first > 0 && !isBorder(first)) first--
  const start = first > 0 ? tokens[first]!.range.start : whole.start
  let next = 0
  let end = change.end
  for (let reach: number | null = end; reach !== null; reach = reachOfTags(edit, start, end)) {
    if (reach - change.end > RUN_LENGTH.characters) return null
    const place = reach
    next = firstIndex(tokens, ({ range }) => range.start > place)
    while (next < tokens.length && !isBorder(next)) next++
    end = tokens[next]?.range.start ?? whole.end
    if (end < place) return null
  }
  if (firstOpen(tokens) < next || closesEarlierTag(edit, start, end)) return null

  if (depth > 0 && syntaxOf(known.slice(start, end)) !== syntaxOf(text.slice(start, end + growth))) return null
  const part = { start: start - whole.start, end: end + growth - whole.start }
  // Brackets before it could find that end.
  if (/^[^[\]]*\]/.test(text.slice(end + growth, lastBracket + growth))) return null
  const fresh = tokenizePart(text.slice(whole.start, whole.end + growth), whole.start, part, settings, depth)
  if (!fresh?.every(isClosed)) return null
  // What held marks may let them go, and the format around them ends there.
  if (depth > 0 && typesOf(tokens.slice(first, next)) !== typesOf(fresh)) return null
  moveFrom(tokens, next, growth)
  return typesOf(replace(tokens, first, next, fresh)) === typesOf(fresh)
}

/** Whether an escaped backslash ends before a token, and another begins with it. */
const isBetweenBackslashes = (tokens: readonly IInlineToken[], index: number) =>
  tokens[index]?.type === 'backlash' &&
  tokens[index + 1]?.raw.startsWith('\\') === true &&
  tokens[index - 1]?.raw === '\\' &&
  tokens[index - 2]?.type === 'backlash'

const closingTag = (name: string) => new RegExp(`</${name} *>`, 'i')

/**
 * A tag goes up to the first one that closes it, however far that is. Where that stands behind a part of the known text,
 * once the part has changed; else null.
 */
function reachOfTags({ text, change: { growth } }: IEdit, start: number, end: number): number | null {
  const part = text.slice(start, end + growth)
  for (const { 0: tag, 1: name = '', index } of part.matchAll(OPENING_TAG)) {
    const closing = closingTag(name)
    if (closing.test(part.slice(index + tag.length))) continue
    const found = closing.exec(text.slice(end + growth))
    if (found) return end + found.index + found[0].length
  }
  return null
}

/** Whether a part has got a tag that closes one before it. */
function closesEarlierTag({ known, text, change: { growth } }: IEdit, start: number, end: number): boolean {
  const before = known.slice(start, end)
  return Array.from(text.slice(start, end + growth).matchAll(CLOSING_TAG), ([, name = '']) => name).some(
    (name) => !closingTag(name).test(before) && new RegExp(`<${name}(?![a-z\\d-])`, 'i').test(text.slice(0, start)),
  )
}

/** Where the change lies inside of a format, only what stands around it there is read. */
function readFormat(edit: IEdit, tokens: IInlineToken[], index: number, lastBracket: number, depth: number): boolean {
  const { change, known, text } = edit
  const format = tokens[index]
  const whole = format && contentOf(format)
  if (!whole || depth === MAX_DEPTH || change.start < whole.start + 2 || change.end > whole.end - 2) return false
  // Which marks belong together depends on the characters beside them, and beside the backslashes before them.
  if (whole.borders.test(known.slice(change.start - 2, change.end + 2))) return false
  if (format.type === 'html_tag' && isInTag(known, change.start)) return false
  const content = text.slice(whole.start, whole.end + change.growth)
  // An address at its start may begin before it, one at its end go on behind it.
  if (/^\S*@/.test(content)) return false
  const lastWord = content.slice(Math.max(content.lastIndexOf(' '), content.lastIndexOf('\n')) + 1)
  if (ADDRESS.test(lastWord)) return false
  // So may the last of several emoji codes, once another colon begins it.
  if (lastWord.includes(':') && change.end >= whole.end - lastWord.length) return false
  const last = format.type === 'link' ? whole.end : lastBracket
  if (readList(edit, whole.children, whole, last, depth + 1) === null) return false
  const { range } = format
  const end = range.end + change.growth
  const changed = { ...format, raw: text.slice(range.start, end), range: { start: range.start, end } }
  if (changed.type === 'link') changed.anchor = content
  if (changed.type === 'critic' || changed.type === 'html_tag') changed.content = content
  tokens[index] = changed
  moveFrom(tokens, index + 1, change.growth)
  return true
}

interface IFormatContent extends IRange {
  children: IInlineToken[]
  /** Beside these a change can move an end of the format. */
  borders: RegExp
}

/** What a format stands around; null where that is not read as any other text. */
function contentOf(token: IInlineToken): IFormatContent | null {
  const { start, end } = token.range
  switch (token.type) {
    case 'strong':
    case 'em':
    case 'del': {
      const { marker, backlash, children } = token
      const range = { start: start + marker.length, end: end - marker.length - backlash.length }
      return { ...range, children, borders: /[*_\\]/ }
    }
    case 'critic': {
      const { openMarker, closeMarker, children } = token
      if (token.kind === 'comment' || token.separator !== undefined) return null
      const range = { start: start + openMarker.length, end: end - closeMarker.length }
      return { ...range, children, borders: /[\\+={}-]/ }
    }
    case 'link':
      return {
        start: start + 1,
        end: start + 1 + token.anchor.length,
        children: token.children,
        borders: /[*_\\[\]()]/,
      }
    case 'html_tag': {
      const { openTag, closeTag, children = [] } = token
      if (!closeTag) return null
      return { start: start + openTag.length, end: end - closeTag.length, children, borders: /[*_\\<>]/ }
    }
    default:
      return null
  }
}

function isInTag(text: string, place: number): boolean {
  const tag = text.lastIndexOf('<', place - 1)
  return tag >= 0 && !text.slice(tag, place).includes('>')
}

const syntaxOf = (text: string) => text.replace(NO_SYNTAX, '$1')

const typesOf = (tokens: readonly IInlineToken[]) =>
  tokens
    .flatMap(({ type }) => (type === 'text' ? [] : type))
    .sort()
    .join()

/** Puts tokens in the place of others, which it gives back. Texts that meet are one. */
function replace(tokens: IInlineToken[], start: number, end: number, fresh: readonly IInlineToken[]): IInlineToken[] {
  const open = firstOpen(tokens) - tokens.length
  for (const token of fresh) token.parent = tokens
  const old = tokens.splice(start, end - start, ...fresh)
  joinTexts(tokens, start + fresh.length)
  joinTexts(tokens, start)
  opens.set(tokens, open + tokens.length)
  return old
}

function joinTexts(tokens: IInlineToken[], index: number) {
  const [last, next] = [tokens[index - 1], tokens[index]]
  if (last?.type !== 'text' || next?.type !== 'text') return
  const raw = last.raw + next.raw
  const range = { start: last.range.start, end: next.range.end }
  tokens.splice(index - 1, 2, { ...last, raw, content: raw, range })
}

/** The first token of a list that is not closed. */
function firstOpen(tokens: readonly IInlineToken[]): number {
  let index = opens.get(tokens)
  if (index === undefined) {
    index = tokens.findIndex((...at) => !isClosed(...at))
    if (index < 0) index = tokens.length
    opens.set(tokens, index)
  }
  return index
}
const opens = new WeakMap<readonly IInlineToken[], number>()

/** Whether nothing in a token could begin what ends behind it. */
function isClosed(token: IInlineToken, index: number, among: readonly IInlineToken[]): boolean {
  switch (token.type) {
    case 'text':
      return !OPENER.test(
        (among[index - 1]?.type === 'backlash' ? token.raw.replace(ESCAPED, '') : token.raw) +
          (among[index + 1]?.raw.startsWith('<') ? '<' : ''),
      )
    case 'del':
      // Behind a brace it may begin replaced words.
      return !among[index - 1]?.raw.endsWith('{') && token.children.every(isClosed)
    case 'strong':
    case 'em':
      // Behind backslashes a mark may end it only as long as no better one follows. Those of a loose one may pair with
      // marks far behind it, which then are no pair of their own.
      return token.backlash === '' && !token.isLoose && holdsClosed(token.children)
    case 'link':
      return !/[()\\]/.test(token.hrefAndTitle) && !OPENER.test(token.hrefAndTitle) && holdsClosed(token.children)
    case 'reference_link':
      // With what stands behind it, it may become another link.
      return !/^[[(]/.test(among[index + 1]?.raw ?? '') && !OPENER.test(token.label) && holdsClosed(token.children)
    case 'image':
      return !/[()\\]/.test(token.srcAndTitle) && !OPENER.test(token.srcAndTitle) && !OPENER.test(token.alt)
    case 'footnote_identifier':
      return !among[index - 1]?.raw.endsWith('!')
    case 'inline_code':
    case 'inline_math':
      return !OPENER.test(token.content)
    case 'critic':
      if (token.kind === 'comment') return !OPENER.test(token.content)
      return holdsClosed(token.children) && holdsClosed(token.newChildren ?? [])
    case 'html_tag':
      // Whether one that is not closed could be is asked of what is read anew.
      return !OPENER.test(token.openTag.slice(1)) && holdsClosed(token.children ?? [])
    case 'emoji':
    case 'super_sub_script':
    case 'html_escape':
    case 'header':
      return !OPENER.test(token.raw.slice(1))
    case 'auto_link_extension':
      return !OPENER.test(token.raw)
    case 'backlash':
    case 'soft_line_break':
    case 'hard_line_break':
      return true
    default:
      return false
  }
}

const isSubstitution = (token: IInlineToken) => token.type === 'critic' && token.kind === 'substitution'

/** The "~~" that ends deleted or replaced words could begin others: then the format around them would give way. */
function holdsClosed(children: readonly IInlineToken[]): boolean {
  return children.every(isClosed) && !children.some((token) => token.type === 'del' || isSubstitution(token))
}

function moveFrom(tokens: readonly IInlineToken[], start: number, by: number) {
  if (by === 0) return
  for (let index = start; index < tokens.length; index++) {
    const token = tokens[index]!
    token.range.start += by
    token.range.end += by
    if ('children' in token && token.children) moveFrom(token.children, 0, by)
    if (token.type === 'critic' && token.newChildren) moveFrom(token.newChildren, 0, by)
  }
}
