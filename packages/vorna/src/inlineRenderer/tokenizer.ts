import { VOID_HTML_TAGS } from '../config'
import type { CriticKind, IHighlight, IInlineToken, IReferenceDefinitionToken } from '../types'
import { isLengthEven, union } from '../utils'
import { parseSrcAndTitle, trimAutoLinkExtent } from './destinations'
import { getAttributes } from './htmlAttributes'
import { Landmarks } from './landmarks'
import { nestEmphasis } from './nestEmphasis'
import { beginRules, CRITIC_KINDS, characterOf, disallowedHtmlTag, inlineRules, SILENT_HTML_TAGS } from './rules'

interface ITokenizerOptions {
  superSubScript?: boolean
  footnote?: boolean
}
/** Only the keys count: the known reference labels, in lower case. */
export type Labels = ReadonlyMap<string, unknown>

export interface ITokenizerSettings {
  highlights?: readonly IHighlight[]
  hasBeginRules?: boolean
  labels?: Labels
  /** Replaces the default as a whole: a missing switch is off. */
  options?: ITokenizerOptions
}

/** One text on its way into tokens: a block's, or the inner text of a token. */
interface IScan {
  text: string
  /** The offset of the text in the block's. */
  offset: number
  /** Where the rest begins that is still to be read. */
  index: number
  /** Where the characters begin that no construct took since the last token. */
  pendingIndex: number
  tokens: IInlineToken[]
  labels: Labels
  options: ITokenizerOptions
  /** Zero for the block's own text. */
  depth: number
  /** Whether it stands in a link: addresses in it are text. */
  isLinked: boolean
  landmarks: Landmarks
  /** Whether the text may end with the closing "#" run of a heading. */
  hasTail: boolean
}

type TokenFields<T = IInlineToken> = T extends IInlineToken ? Omit<T, 'raw' | 'range' | 'parent'> : never
/** Reads one construct, if it begins there. */
type Reader = (scan: IScan, rest: string) => boolean

const DEFAULT_OPTIONS: ITokenizerOptions = { superSubScript: true, footnote: false }
const NO_LABELS: Labels = new Map()
/** Deeper text is plain. No writer nests like this, and each level reads its text anew. */
const MAX_DEPTH = 50

/** The inline tokens of a block's text. Any text has some: what no construct takes is text. */
export function tokenizer(
  text: string,
  { highlights = [], hasBeginRules = true, labels = NO_LABELS, options = DEFAULT_OPTIONS }: ITokenizerSettings = {},
): IInlineToken[] {
  const scan = createScan(text, 0, { labels, options, depth: 0, isLinked: false })
  if (hasBeginRules) readBeginning(scan)
  const tokens = run(scan)
  if (highlights.length > 0) attachHighlights(tokens, highlights)
  return tokens
}

type ScanSettings = Pick<IScan, 'labels' | 'options' | 'depth' | 'isLinked'>

function createScan(text: string, offset: number, { labels, options, depth, isLinked }: ScanSettings): IScan {
  const hasTail = depth === 0 && text.trimEnd().endsWith('#')
  const landmarks = new Landmarks(text)
  return { text, offset, index: 0, pendingIndex: 0, tokens: [], labels, options, depth, isLinked, landmarks, hasTail }
}

function run(scan: IScan): IInlineToken[] {
  const { text } = scan
  while (scan.index < text.length) {
    const readers = READERS.get(text.charAt(scan.index)) ?? []
    const rest = readers.length > 0 ? text.slice(scan.index) : ''
    if (readers.some((read) => read(scan, rest))) continue
    scan.index++
    WITHIN_WORD.lastIndex = scan.index
    if (WITHIN_WORD.test(text)) scan.index = WITHIN_WORD.lastIndex
  }
  pushPending(scan)
  return nestEmphasis(text, scan.tokens, MAX_DEPTH - scan.depth)
}

/** The tokens of a text inside the construct at the current position, `shift` characters after its start. */
function inner(scan: IScan, text: string, shift: number, isLinked = scan.isLinked): IInlineToken[] {
  const start = scan.offset + scan.index + shift
  const depth = scan.depth + 1
  if (depth > MAX_DEPTH || !INNER_MARKUP.test(text)) return pushText([], text, start)
  return run(createScan(text, start, { ...scan, depth, isLinked }))
}

function pushText(tokens: IInlineToken[], raw: string, start: number): IInlineToken[] {
  const range = { start, end: start + raw.length }
  if (raw) tokens.push({ type: 'text', raw, content: raw, range, parent: tokens })
  return tokens
}

function pushPending(scan: IScan) {
  const { text, offset, index, pendingIndex, tokens } = scan
  scan.pendingIndex = index
  pushText(tokens, text.slice(pendingIndex, index), offset + pendingIndex)
}

/** Takes `length` characters as a token. */
function push(scan: IScan, length: number, fields: TokenFields): true {
  pushPending(scan)
  const { text, offset, index, tokens } = scan
  // Copying the fields takes several times as long, and a long text has tens of thousands of tokens.
  const token = fields as IInlineToken
  token.raw = text.slice(index, index + length)
  token.range = { start: offset + index, end: offset + index + length }
  token.parent = tokens
  tokens.push(token)
  scan.index = scan.pendingIndex = index + length
  return true
}

const BEGIN_TYPES = ['header', 'hr', 'code_fence', 'multiple_math'] as const

/** A definition may follow a heading's marker. */
function readBeginning(scan: IScan) {
  for (const type of BEGIN_TYPES) {
    const match = beginRules[type].exec(scan.text)
    if (!match) continue
    const { marker = '', content = '' } = match.groups ?? {}
    push(scan, match[0].length, { type, marker, content, backlash: '' })
    break
  }
  const definition = readDefinition(scan.text.slice(scan.index))
  if (definition) push(scan, scan.text.length - scan.index, definition)
}

/** By what a definition is found: letter case and line breaks make no difference. */
export const labelKey = (label: string): string => label.trim().replace(/\s+/g, ' ').toLowerCase()

/** By what the text of a footnote is found among the definitions. */
export const noteKey = (identifier: string): string => labelKey(`^${identifier}`)

/** The parts of a link reference definition, when the whole text is one. */
export function readDefinition(text: string): TokenFields<IReferenceDefinitionToken> | null {
  // The pattern would try each of many backslashes.
  if (text.charAt(text.indexOf(']') + 1) !== ':') return null
  const groups = beginRules.reference_definition.exec(text)?.groups
  if (!groups || !isLengthEven(groups.backlash)) return null
  const { leftBracket = '', label = '', backlash = '', rightBracket = '', leftHrefMarker = '', href = '' } = groups
  const { rightHrefMarker = '', leftTitleSpace, titleMarker = '', title = '', rightTitleSpace = '' } = groups
  // A sentence behind a word in brackets is none.
  if (title && !titleMarker && !/^[^`]*[/#]/.test(href)) return null
  return {
    type: 'reference_definition',
    leftBracket,
    label,
    backlash,
    rightBracket,
    leftHrefMarker,
    href,
    rightHrefMarker,
    leftTitleSpace,
    titleMarker,
    title,
    rightTitleSpace,
  }
}

function readBackslash(scan: IScan, rest: string) {
  if (!inlineRules.backlash.test(rest)) return false
  push(scan, 1, { type: 'backlash', marker: '\\', content: '' })
  scan.index++ // The escaped character begins the next text.
  return true
}

function readMark(scan: IScan, rest: string) {
  for (const kind of CRITIC_KINDS) {
    const match = scan.landmarks.mayMatch(`critic_${kind}`, scan.index) && inlineRules[`critic_${kind}`].exec(rest)
    if (match) return pushCritic(scan, kind, match)
  }
  return false
}

function readCode(scan: IScan) {
  const { text, index, landmarks } = scan
  const span = landmarks.codeSpans.at(index)
  if (!span) return false
  const { marker, length } = span
  const content = text.slice(index + marker.length, index + length - marker.length)
  return push(scan, length, { type: 'inline_code', marker, content })
}

function readDeletion(scan: IScan, rest: string) {
  const match = scan.landmarks.mayMatch('del', scan.index) && inlineRules.del.exec(rest)
  if (!match) return false
  const { content = '', backlash = '' } = match.groups ?? {}
  if (!isLengthEven(backlash)) return false
  return push(scan, match[0].length, { type: 'del', marker: '~~', children: inner(scan, content, 2), backlash })
}

function readEmoji(scan: IScan, rest: string) {
  const match = inlineRules.emoji.exec(rest)
  if (!match || /\w/.test(scan.text.charAt(scan.index - 1))) return false
  return push(scan, match[0].length, { type: 'emoji', marker: ':', content: match.groups?.content ?? '' })
}

function readMath(scan: IScan, rest: string) {
  const { index, landmarks } = scan
  const match = inlineRules.inline_math.exec(rest)
  if (!match) return false
  const { length } = match[0]
  const { content = '', backlash = '' } = match.groups ?? {}
  if (!isLengthEven(backlash)) return false
  // The "$" of `$HOME` ends no formula. In braces "`" is a quotation mark of TeX.
  if (/`(?![^{}]*\})/.test(content) && !landmarks.isClosed(index, index + length)) return false
  return push(scan, length, { type: 'inline_math', marker: '$', content, backlash })
}

function readScript(scan: IScan, rest: string) {
  if (!scan.options.superSubScript) return false
  const match = inlineRules.superscript.exec(rest) ?? inlineRules.subscript.exec(rest)
  if (!match) return false
  const { marker = '', content = '' } = match.groups ?? {}
  return push(scan, match[0].length, { type: 'super_sub_script', marker, content })
}

function readFootnote(scan: IScan, rest: string) {
  const match = scan.options.footnote && inlineRules.footnote_identifier.exec(rest)
  if (!match) return false
  const isLabel = scan.offset + scan.index === 0 && rest.charAt(match[0].length) === ':' // Of a note that is typed.
  if (isLabel) return false
  const { marker = '', content = '' } = match.groups ?? {}
  const hasNote = scan.labels.has(noteKey(content))
  return push(scan, match[0].length, { type: 'footnote_identifier', marker, content, hasNote })
}

function readImage(scan: IScan) {
  const { text, index, landmarks } = scan
  const pair = text.charAt(index + 1) === '[' ? landmarks.brackets.pairs.get(index + 1) : undefined
  if (!pair || pair.end === null) return false
  const [alt, first] = splitBacklashes(text.slice(index + 2, pair.closing))
  const [srcAndTitle, second] = splitBacklashes(text.slice(pair.closing + 2, pair.end - 1))
  const { src, title } = parseSrcAndTitle(srcAndTitle)
  return push(scan, pair.end - index, {
    type: 'image',
    marker: '![',
    alt,
    srcAndTitle,
    src,
    title,
    attrs: { src: src + encodeURI(second), title, alt: alt + encodeURI(first) },
    backlash: { first, second },
  })
}

function readLink(scan: IScan) {
  const { text, index, landmarks } = scan
  const pair = landmarks.brackets.pairs.get(index)
  if (!pair?.mayLink || pair.end === null) return false
  const [anchor, first] = splitBacklashes(text.slice(index + 1, pair.closing))
  const [hrefAndTitle, second] = splitBacklashes(text.slice(pair.closing + 2, pair.end - 1))
  const { src: href, title } = parseSrcAndTitle(hrefAndTitle)
  const children = inner(scan, anchor, 1, true)
  const backlash = { first, second }
  const fields = { type: 'link', marker: '[', anchor, hrefAndTitle, href, title, children, backlash } as const
  return push(scan, pair.end - index, fields)
}

function readReferenceLink(scan: IScan) {
  const reference = readReference(scan, scan.index)
  if (!reference) return false
  const { words: anchor, length, ...names } = reference
  return push(scan, length, { type: 'reference_link', anchor, ...names, children: inner(scan, anchor, 1, true) })
}

function readReferenceImage(scan: IScan) {
  const reference = scan.text.charAt(scan.index + 1) === '[' && readReference(scan, scan.index + 1)
  if (!reference) return false
  const { words: alt, length, ...names } = reference
  return push(scan, length + 1, { type: 'reference_image', alt, ...names })
}

function readEntity(scan: IScan, rest: string) {
  const [escapeCharacter] = inlineRules.html_escape.exec(rest) ?? []
  if (!escapeCharacter || characterOf(escapeCharacter) === undefined) return false
  return push(scan, escapeCharacter.length, { type: 'html_escape', escapeCharacter })
}

function readBareAddress(scan: IScan, rest: string) {
  if (scan.isLinked || LATIN.test(scan.text.charAt(scan.index - 1))) return false
  const match = scan.landmarks.mayMatch('auto_link_extension', scan.index) && inlineRules.auto_link_extension.exec(rest)
  if (!match) return false
  const { www, url, email } = match.groups ?? {}
  const before = scan.text.charAt(scan.index - 1)
  const wanted = url ? null : BEFORE_ADDRESS[www ? 'www' : 'email']
  if (before && wanted && !wanted.test(before)) return false
  if (email) return push(scan, email.length, { type: 'auto_link_extension', email, linkType: 'email' })
  const text = trimAutoLinkExtent(www ?? url ?? '')
  return push(scan, text.length, {
    type: 'auto_link_extension',
    ...(www ? { www: text, linkType: 'www' } : { url: text, linkType: 'url' }),
  })
}

function readAddressInBrackets(scan: IScan, rest: string) {
  const match = inlineRules.auto_link.exec(rest)
  if (!match) return false
  const { href, email } = match.groups ?? {}
  return push(scan, match[0].length, { type: 'auto_link', href, email, isLink: href !== undefined, marker: '<' })
}

function readTag(scan: IScan) {
  const { text, index, landmarks } = scan
  const found = landmarks.tags.at(index)
  if (!found) return false
  const { name, openEnd, closeStart, end, isClosing } = found
  const openTag = text.slice(index, openEnd)
  // Browsers read "</br>" as a line break.
  const isStray = isClosing && name !== 'br'
  if (isStray && !SILENT_HTML_TAGS.has(name) && !VOID_HTML_TAGS.includes(name)) return false
  if (isStray || !name) return push(scan, end - index, { type: 'html_tag', tag: '<!---->', openTag, attrs: {} })
  const attrs = disallowedHtmlTag.test(name) ? null : getAttributes(openTag, text.slice(index, end))
  if (!attrs) return false
  const tag = isClosing ? name : text.slice(index + 1, index + 1 + name.length)
  const closeTag = text.slice(closeStart, end) || undefined
  const content = closeTag && text.slice(openEnd, closeStart)
  const children = content ? inner(scan, content, openTag.length, scan.isLinked || name === 'a') : []
  return push(scan, end - index, { type: 'html_tag', tag, openTag, closeTag, attrs, content, children })
}

function readSoftBreak(scan: IScan, rest: string) {
  if (!inlineRules.soft_line_break.test(rest)) return false
  return push(scan, 1, { type: 'soft_line_break', lineBreak: '\n', isAtEnd: rest.length === 1 })
}

function readHardBreak(scan: IScan, rest: string) {
  const match = inlineRules.hard_line_break.exec(rest)
  if (!match) return false
  const { spaces = '', lineBreak = '' } = match.groups ?? {}
  const { length } = match[0]
  return push(scan, length, { type: 'hard_line_break', spaces, lineBreak, isAtEnd: length === rest.length })
}

function readTail(scan: IScan, rest: string) {
  const match = scan.hasTail && inlineRules.tail_header.exec(rest)
  return match ? push(scan, match[0].length, { type: 'tail_header', marker: match[0] }) : false
}

/** Before a bracket, backslashes stand in pairs. */
function splitBacklashes(text: string): [text: string, backlashes: string] {
  let end = text.length
  while (text.charAt(end - 1) === '\\') end--
  return [text.slice(0, end), text.slice(end)]
}

/** A text in brackets with a known label, which stands behind it in brackets of its own or is the text itself. */
function readReference({ text, labels, landmarks }: IScan, start: number) {
  const { pairs } = landmarks.brackets
  const pair = labels.size > 0 && pairs.get(start)
  if (!pair) return null
  const labelStart = pair.closing + 2
  const next = text.charAt(labelStart - 1) === '[' ? pairs.get(labelStart - 1) : undefined
  const isFullLink = next !== undefined && next.closing > labelStart
  if (!(isFullLink ? next : pair).mayName) return null
  const [label, second] = next ? splitBacklashes(text.slice(labelStart, next.closing)) : ['', '']
  if (isFullLink && !labels.has(labelKey(label))) return null
  const [words, first] = splitBacklashes(text.slice(start + 1, pair.closing))
  if (!isFullLink && !labels.has(labelKey(words))) return null
  const length = (next ?? pair).closing + 1 - start
  return { words, length, label: label || words, isFullLink, backlash: { first, second } }
}

/** In the order in which they are asked, each at the characters with which it can begin: most open nothing. */
const CONSTRUCTS: ReadonlyArray<readonly [characters: string, read: Reader]> = [
  ['\\', readBackslash],
  ['{', readMark],
  ['`', readCode],
  ['~', readDeletion],
  [':', readEmoji],
  ['$', readMath],
  ['^~', readScript],
  ['[', readFootnote],
  ['!', readImage],
  ['[', readLink],
  ['[', readReferenceLink],
  ['!', readReferenceImage],
  ['&', readEntity],
  ['abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789', readBareAddress],
  ['<', readAddressInBrackets],
  ['<', readTag],
  ['\n', readSoftBreak],
  [' \\', readHardBreak],
  [' \t\n', readTail],
]
const READERS = new Map<string, Reader[]>()
for (const [characters, read] of CONSTRUCTS)
  for (const char of characters) READERS.set(char, [...(READERS.get(char) ?? []), read])

/** Inside of a construct, a text without any of these is plain. */
const INNER_MARKUP = /[\\{*_`~:$^[!&<\n@]|www\./

/** What may stand before a bare address that begins with "www." or names a mailbox. */
const BEFORE_ADDRESS = { www: /[\s*_~(;]/, email: /[^a-z\d\u00c0-\u024f.+\-/:@=%]/i }
const LATIN = /[a-z\d\u00c0-\u024f]/i
/** Letters behind a letter, and signs without a meaning, where nothing begins. */
const WITHIN_WORD = /(?<=[a-z\d])[a-z\d]+|[^a-z\d\s\\{`~:$^[!&<]+/iy

function pushCritic(scan: IScan, kind: CriticKind, { 0: raw, groups = {} }: RegExpExecArray): true {
  const { openMarker = '', content = '', separator, newContent, closeMarker = '' } = groups
  const mark = { type: 'critic', kind, openMarker, closeMarker, content } as const
  const children = kind === 'comment' ? [] : inner(scan, content, openMarker.length)
  if (separator === undefined || newContent === undefined) return push(scan, raw.length, { ...mark, children })
  const newChildren = inner(scan, newContent, openMarker.length + content.length + separator.length)
  return push(scan, raw.length, { ...mark, children, separator, newContent, newChildren })
}

/** The matches stand in order, as the tokens do: each token begins to look where the last one did. */
function attachHighlights(tokens: readonly IInlineToken[], highlights: readonly IHighlight[]) {
  let first = 0
  for (const token of tokens) {
    while (first < highlights.length && highlights[first]!.end <= token.range.start) first++
    let next = first
    while (next < highlights.length && highlights[next]!.start < token.range.end) next++
    if (next === first) continue
    const own = highlights.slice(first, next)
    token.highlights = own.map((highlight) => union(token.range, highlight)).filter((part) => part !== null)
    if ('children' in token && token.children) attachHighlights(token.children, own)
    if ('newChildren' in token && token.newChildren) attachHighlights(token.newChildren, own)
  }
}

/** What a reader sees of a token list: no markers, no notes' numbers, one space for a line break, words for pictures. */
export function tokensToPlainText(tokens: readonly IInlineToken[], hasPictures = true): string {
  return tokens.map((token) => plainText(token, hasPictures)).join('')
}

function plainText(token: IInlineToken, hasPictures: boolean): string {
  const wordsOf = (children: readonly IInlineToken[]) => tokensToPlainText(children, hasPictures)
  switch (token.type) {
    case 'text':
    case 'inline_code':
    case 'inline_math':
    case 'emoji':
    case 'super_sub_script':
      return token.content
    case 'strong':
    case 'em':
    case 'del':
    case 'link':
    case 'reference_link':
      return wordsOf(token.children)
    case 'critic':
      return wordsOf(token.children) + wordsOf(token.newChildren ?? [])
    case 'image':
    case 'reference_image':
      return hasPictures ? token.alt : ''
    case 'html_tag':
      return token.children ? wordsOf(token.children) : (token.content ?? '')
    case 'html_escape':
      return characterOf(token.escapeCharacter) ?? token.raw
    case 'auto_link':
      return token.raw.slice(1, -1)
    case 'auto_link_extension':
      return token.raw
    case 'soft_line_break':
    case 'hard_line_break':
      return ' '
    default:
      return ''
  }
}
