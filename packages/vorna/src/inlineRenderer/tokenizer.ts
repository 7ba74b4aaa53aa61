import type { CriticKind, IHighlight, IInlineToken, IReferenceDefinitionToken } from '../types'
import { isBalanced, isLengthEven, union } from '../utils'
import { correctUrl, parseSrcAndTitle, trimAutoLinkExtent } from './destinations'
import { getAttributes } from './htmlAttributes'
import { Landmarks } from './landmarks'
import { nestEmphasis } from './nestEmphasis'
import {
  beginRules,
  CRITIC_KINDS,
  characterOf,
  criticMarkupRules,
  disallowedHtmlTag,
  INLINE_HANDLERS,
  type InlineRules,
  inlineRules,
} from './rules'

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
  rules: InlineRules
  labels: Labels
  options: ITokenizerOptions
  /** Zero for the block's own text. */
  depth: number
  landmarks: Landmarks
  /** Whether the text may end with the closing "#" run of a heading. */
  hasTail: boolean
}

type TokenFields<T = IInlineToken> = T extends IInlineToken ? Omit<T, 'raw' | 'range' | 'parent'> : never
type Handler = (scan: IScan, rest: string) => boolean

const DEFAULT_OPTIONS: ITokenizerOptions = { superSubScript: true, footnote: false }
const NO_LABELS: Labels = new Map()
/** Deeper text is plain. No writer nests like this, and each level reads its text anew. */
const MAX_DEPTH = 50

/** The inline tokens of a block's text. Any text has some: what no construct takes is text. */
export function tokenizer(
  text: string,
  { highlights = [], hasBeginRules = true, labels = NO_LABELS, options = DEFAULT_OPTIONS }: ITokenizerSettings = {},
): IInlineToken[] {
  const tokens = tokenizerFac(text, hasBeginRules ? beginRules : null, inlineRules, 0, true, labels, options)
  if (highlights.length > 0) attachHighlights(tokens, highlights)
  return tokens
}

/** The tokens of a text that begins at offset `pos` of its block. */
function tokenizerFac(
  text: string,
  begins: typeof beginRules | null,
  rules: InlineRules,
  pos: number,
  top: boolean,
  labels: Labels,
  options: ITokenizerOptions,
): IInlineToken[] {
  const scan = createScan(text, pos, rules, labels, options, top ? 0 : 1)
  if (begins && pos === 0) consumeBeginRules(scan, begins)
  return run(scan)
}

function createScan(
  text: string,
  offset: number,
  rules: InlineRules,
  labels: Labels,
  options: ITokenizerOptions,
  depth: number,
): IScan {
  return {
    text,
    offset,
    index: 0,
    pendingIndex: 0,
    tokens: [],
    rules,
    labels,
    options,
    depth,
    landmarks: new Landmarks(text),
    hasTail: depth === 0 && text.trimEnd().endsWith('#'),
  }
}

function run(scan: IScan): IInlineToken[] {
  const { text } = scan
  while (scan.index < text.length) {
    const handlers = handlersAt(scan)
    const rest = handlers.length > 0 ? text.slice(scan.index) : ''
    if (handlers.some((handler) => handler(scan, rest))) continue
    scan.index++
    WITHIN_WORD.lastIndex = scan.index
    if (WITHIN_WORD.test(text)) scan.index = WITHIN_WORD.lastIndex
  }
  pushPending(scan)
  return nestEmphasis(text, scan.tokens, MAX_DEPTH - scan.depth)
}

/** The tokens of a text inside the construct at the current position, `shift` characters after its start. */
function inner({ offset, index, rules, labels, options, depth }: IScan, text: string, shift: number): IInlineToken[] {
  const start = offset + index + shift
  if (depth >= MAX_DEPTH || !INNER_MARKUP.test(text)) return plainTokens(text, start)
  return run(createScan(text, start, rules, labels, options, depth + 1))
}

function plainTokens(text: string, start: number): IInlineToken[] {
  const tokens: IInlineToken[] = []
  if (text) {
    const range = { start, end: start + text.length }
    tokens.push({ type: 'text', raw: text, content: text, range, parent: tokens })
  }
  return tokens
}

function pushPending(scan: IScan) {
  const { text, offset, index, pendingIndex, tokens } = scan
  scan.pendingIndex = index
  if (pendingIndex >= index) return
  const raw = text.slice(pendingIndex, index)
  tokens.push({
    type: 'text',
    raw,
    content: raw,
    range: { start: offset + pendingIndex, end: offset + index },
    parent: tokens,
  })
}

/** Takes `length` characters as a token. */
function push(scan: IScan, length: number, fields: TokenFields): true {
  pushPending(scan)
  const { text, offset, index, tokens } = scan
  const range = { start: offset + index, end: offset + index + length }
  // Copying the fields takes several times as long, and a long text has tens of thousands of tokens.
  const token = fields as IInlineToken
  token.raw = text.slice(index, index + length)
  token.range = range
  token.parent = tokens
  tokens.push(token)
  scan.index = scan.pendingIndex = index + length
  return true
}

const BEGIN_TYPES = ['header', 'hr', 'code_fence', 'multiple_math'] as const

/** A definition may follow a heading's marker. */
function consumeBeginRules(scan: IScan, rules: typeof beginRules) {
  for (const type of BEGIN_TYPES) {
    const match = rules[type].exec(scan.text)
    if (!match) continue
    const { marker = '', content = '' } = match.groups ?? {}
    push(scan, match[0].length, { type, marker, content, backlash: '' })
    break
  }
  const definition = readDefinition(scan.text.slice(scan.index), rules)
  if (definition) push(scan, scan.text.length - scan.index, definition)
}

/** By what a definition is found: letter case and line breaks make no difference. */
export const labelKey = (label: string): string => label.trim().replace(/\s+/g, ' ').toLowerCase()

/** The parts of a link reference definition, when the whole text is one. */
export function readDefinition(text: string, rules = beginRules): TokenFields<IReferenceDefinitionToken> | null {
  // The pattern would try each of many backslashes.
  if (text.charAt(text.indexOf(']') + 1) !== ':') return null
  const groups = rules.reference_definition.exec(text)?.groups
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

const HANDLERS: Record<(typeof INLINE_HANDLERS)[number], Handler> = {
  tryBacklash(scan, rest) {
    if (!scan.rules.backlash.test(rest)) return false
    push(scan, 1, { type: 'backlash', marker: '\\', content: '' })
    scan.index++ // The escaped character begins the next text.
    return true
  },

  tryCritic(scan, rest) {
    for (const kind of CRITIC_KINDS) {
      const match =
        scan.landmarks.mayMatch(`critic_${kind}`, scan.index) && criticMarkupRules[`critic_${kind}`].exec(rest)
      if (match) return pushCritic(scan, kind, match)
    }
    return false
  },

  tryChunks(scan, rest) {
    const type = CHUNKS[rest.charAt(0)]
    if (type === 'inline_code') return pushCode(scan)
    const match = type && scan.landmarks.mayMatch(type, scan.index) && scan.rules[type].exec(rest)
    if (!match) return false
    const { marker = '', content = '', backlash = '' } = match.groups ?? {}
    const { length } = match[0]
    if (!isLengthEven(backlash)) return false
    switch (type) {
      case 'inline_math':
        // The "$" of `$HOME` ends no formula. In braces "`" is a quotation mark of TeX.
        if (/`(?![^{}]*\})/.test(content) && !scan.landmarks.isClosed(scan.index, scan.index + length, '`'))
          return false
        return push(scan, length, { type, marker, content, backlash })
      case 'del':
        return push(scan, length, { type, marker: '~~', children: inner(scan, content, 2), backlash })
      case 'emoji':
        if (/\w/.test(scan.text.charAt(scan.index - 1))) return false
        return push(scan, length, { type, marker, content })
    }
  },

  trySuperSubScript(scan, rest) {
    if (!scan.options.superSubScript) return false
    const match = scan.rules.superscript.exec(rest) ?? scan.rules.subscript.exec(rest)
    if (!match) return false
    const { marker = '', content = '' } = match.groups ?? {}
    return push(scan, match[0].length, { type: 'super_sub_script', marker, content })
  },

  tryFootnote(scan, rest) {
    const match = scan.options.footnote && scan.rules.footnote_identifier.exec(rest)
    if (!match) return false
    const isLabel = scan.offset + scan.index === 0 && rest.charAt(match[0].length) === ':' // Of a note that is typed.
    if (isLabel) return false
    const { marker = '', content = '' } = match.groups ?? {}
    return push(scan, match[0].length, { type: 'footnote_identifier', marker, content })
  },

  tryImage(scan, rest) {
    const match = scan.landmarks.mayMatch('image', scan.index) && scan.rules.image.exec(rest)
    if (!match) return false
    const { marker = '', alt = '', backlashFirst: first = '', srcAndTitle: text = '' } = match.groups ?? {}
    // The words between "![draft]" and a later link are none of a picture.
    if (!isBalanced(alt)) return false
    const destination = correctUrl({ length: match[0].length, text, backlash: match.groups?.backlashSecond ?? '' })
    const { length, text: srcAndTitle, backlash: second } = destination
    if (!isLengthEven(first) || !isLengthEven(second)) return false
    const { src, title } = parseSrcAndTitle(srcAndTitle)
    return push(scan, length, {
      type: 'image',
      marker,
      alt,
      srcAndTitle,
      src,
      title,
      attrs: { src: src + encodeURI(second), title, alt: alt + encodeURI(first) },
      backlash: { first, second },
    })
  },

  tryLink(scan, rest) {
    const match = scan.landmarks.mayMatch('link', scan.index) && scan.rules.link.exec(rest)
    if (!match) return false
    const { marker = '', anchor = '', backlashFirst: first = '', hrefAndTitle: text = '' } = match.groups ?? {}
    const destination = correctUrl({ length: match[0].length, text, backlash: match.groups?.backlashSecond ?? '' })
    const { length, text: hrefAndTitle, backlash: second } = destination
    if (!isLengthEven(first) || !isLengthEven(second)) return false
    if (!scan.landmarks.isClosed(scan.index, scan.index + length)) return false
    const { src: href, title } = parseSrcAndTitle(hrefAndTitle)
    const children = inner(scan, anchor, 1)
    const backlash = { first, second }
    return push(scan, length, { type: 'link', marker, anchor, hrefAndTitle, href, title, children, backlash })
  },

  tryReferenceLink(scan, rest) {
    const isPossible = scan.labels.size > 0 && scan.landmarks.brackets.references.get(scan.index)?.isNamed
    const match = isPossible && scan.rules.reference_link.exec(rest)
    if (!match) return false
    const { anchor = '', label = '', backlashFirst: first = '', backlashSecond: second = '' } = match.groups ?? {}
    const { length } = match[0]
    if (!scan.labels.has(labelKey(label || anchor))) return false
    if (!isLengthEven(first) || !isLengthEven(second)) return false
    if (!scan.landmarks.isClosed(scan.index, scan.index + length)) return false
    return push(scan, length, {
      type: 'reference_link',
      anchor,
      label: label || anchor,
      isFullLink: label !== '',
      children: inner(scan, anchor, 1),
      backlash: { first, second },
    })
  },

  tryReferenceImage(scan, rest) {
    const isPossible = scan.labels.size > 0 && scan.landmarks.mayMatch('reference_image', scan.index)
    const match = isPossible && scan.rules.reference_image.exec(rest)
    if (!match) return false
    const { alt = '', label = '', backlashFirst: first = '', backlashSecond: second = '' } = match.groups ?? {}
    if (!scan.labels.has(labelKey(label || alt))) return false
    if (!isLengthEven(first) || !isLengthEven(second)) return false
    return push(scan, match[0].length, {
      type: 'reference_image',
      alt,
      label: label || alt,
      isFullLink: label !== '',
      backlash: { first, second },
    })
  },

  tryHtmlEscape(scan, rest) {
    const [escapeCharacter] = scan.rules.html_escape.exec(rest) ?? []
    if (!escapeCharacter || characterOf(escapeCharacter) === undefined) return false
    return push(scan, escapeCharacter.length, { type: 'html_escape', escapeCharacter })
  },

  tryAutoLinkExtension(scan, rest) {
    const match =
      scan.landmarks.mayMatch('auto_link_extension', scan.index) && scan.rules.auto_link_extension.exec(rest)
    if (!match) return false
    const { www, url, email } = match.groups ?? {}
    if (email) return push(scan, email.length, { type: 'auto_link_extension', email, linkType: 'email' })
    const text = trimAutoLinkExtent(www ?? url ?? '')
    return push(scan, text.length, {
      type: 'auto_link_extension',
      ...(www ? { www: text, linkType: 'www' } : { url: text, linkType: 'url' }),
    })
  },

  tryAutoLink(scan, rest) {
    const match = scan.rules.auto_link.exec(rest)
    if (!match) return false
    const { href, email } = match.groups ?? {}
    return push(scan, match[0].length, { type: 'auto_link', href, email, isLink: href !== undefined, marker: '<' })
  },

  tryHtmlTag(scan) {
    const end = scan.landmarks.tags.end(scan.index)
    const match = end !== null && scan.rules.html_tag.exec(scan.text.slice(scan.index, end))
    if (!match) return false
    const [html] = match
    const { comment, tag = '', openTag = '', content, closeTag } = match.groups ?? {}
    if (comment) return push(scan, html.length, { type: 'html_tag', tag: '<!---->', openTag: comment, attrs: {} })
    const attrs = disallowedHtmlTag.test(tag) ? null : getAttributes(openTag, html)
    if (!attrs) return false
    const children = content ? inner(scan, content, openTag.length) : []
    return push(scan, html.length, { type: 'html_tag', tag, openTag, closeTag, attrs, content, children })
  },

  trySoftLineBreak(scan, rest) {
    if (!scan.rules.soft_line_break.test(rest)) return false
    return push(scan, 1, { type: 'soft_line_break', lineBreak: '\n', isAtEnd: rest.length === 1 })
  },

  tryHardLineBreak(scan, rest) {
    const match = scan.landmarks.mayMatch('hard_line_break', scan.index) && scan.rules.hard_line_break.exec(rest)
    if (!match) return false
    const { spaces = '', lineBreak = '' } = match.groups ?? {}
    const { length } = match[0]
    return push(scan, length, { type: 'hard_line_break', spaces, lineBreak, isAtEnd: length === rest.length })
  },

  tryTailHeader(scan, rest) {
    const match = scan.rules.tail_header.exec(rest)
    return match !== null && push(scan, match[0].length, { type: 'tail_header', marker: match[0] })
  },
}

const CHUNKS: Partial<Record<string, 'inline_code' | 'del' | 'emoji' | 'inline_math'>> = {
  '`': 'inline_code',
  '~': 'del',
  ':': 'emoji',
  $: 'inline_math',
}

/** The characters with which the constructs of a handler begin; the other two depend on more than that. */
const OPENERS: Partial<Record<keyof typeof HANDLERS, string>> = {
  tryBacklash: '\\',
  tryCritic: '{',
  tryChunks: Object.keys(CHUNKS).join(''),
  trySuperSubScript: '^~',
  tryFootnote: '[',
  tryImage: '!',
  tryLink: '[',
  tryReferenceLink: '[',
  tryReferenceImage: '!',
  tryHtmlEscape: '&',
  tryAutoLink: '<',
  tryHtmlTag: '<',
  trySoftLineBreak: '\n',
  tryHardLineBreak: ' \\',
}
const MARKUP = new Set(Object.values(OPENERS).join(''))
/** Inside of a construct, a text without any of these is plain. */
const INNER_MARKUP = /[\\{*_`~:$^[!&<\n]/

/** What may stand before a bare address. */
const BEFORE_ADDRESS = new Set(' \n\t*_~(;')
/** Letters behind a letter, where nothing begins. */
const WITHIN_WORD = /(?<=[^\s*_~(;])[^\s\\{`~:$^[!&<*_(;]+/y
const handlerLists: Array<readonly Handler[] | undefined> = []
/** Most characters open nothing: only what may begin here is asked, in the order of the table. */
function handlersAt({ text, index, depth, hasTail }: IScan): readonly Handler[] {
  const char = text.charAt(index)
  const isAddress = depth === 0 && (index === 0 || BEFORE_ADDRESS.has(text.charAt(index - 1)))
  const isTail = hasTail && /\s/.test(char)
  if (!isAddress && !isTail && !MARKUP.has(char)) return NO_HANDLERS

  const key = 4 * (MARKUP.has(char) ? text.charCodeAt(index) : 0) + 2 * Number(isAddress) + Number(isTail)
  let handlers = handlerLists[key]
  if (!handlers) {
    handlers = INLINE_HANDLERS.filter((name) => {
      if (name === 'tryAutoLinkExtension') return isAddress
      if (name === 'tryTailHeader') return isTail
      return OPENERS[name]?.includes(char)
    }).map((name) => HANDLERS[name])
    handlerLists[key] = handlers
  }
  return handlers
}
const NO_HANDLERS: readonly Handler[] = []

function pushCode(scan: IScan): boolean {
  const { text, index, landmarks } = scan
  const span = landmarks.codeSpans.at(index)
  if (!span) return false
  const { marker, length } = span
  const content = text.slice(index + marker.length, index + length - marker.length)
  return push(scan, length, { type: 'inline_code', marker, content })
}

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

/** The Markdown of a token list. With `rebuildWrappers` replaced children of emphasis and HTML tags reach the text. */
export function generator(tokens: readonly IInlineToken[], rebuildWrappers = false): string {
  return tokens.map((token) => (rebuildWrappers ? rebuildWrapperToken(token) : token.raw)).join('')
}

function rebuildWrapperToken(token: IInlineToken): string {
  switch (token.type) {
    case 'strong':
    case 'em':
    case 'del':
      return token.marker + generator(token.children, true) + token.backlash + token.marker
    case 'html_tag':
      if (!token.closeTag || !token.children) return token.raw
      return token.openTag + generator(token.children, true) + token.closeTag
    default:
      return token.raw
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
