/**
 * The engine's shared vocabulary: option defaults, class names, tag lists, inline formats, key names,
 * address patterns, and the settings of the sanitiser and of the HTML-to-Markdown converter. The long tables are data
 * (`../data`).
 */
import type { Config as SanitizerProfile } from 'dompurify'
import { invert } from 'es-toolkit'
import type { Options as ConverterOptions } from 'turndown'
import classNames from '../data/class-names.json'
import htmlTags from '../data/html-tags.json'
import english from '../i18n/locales/en.json'
import type { IVornaDefaults } from '../types'

export type { ConverterOptions, SanitizerProfile }

/** The options that the host does not set. The host's own lie over them, read live by every room. */
export const VORNA_DEFAULT_OPTIONS: IVornaDefaults = {
  fontSize: 16,
  lineHeight: 1.6,
  focusMode: false,
  markdown: '',
  trimUnnecessaryCodeBlockEmptyLines: false,
  preferLooseListItem: true,
  autoPairBracket: true,
  autoPairMarkdownSyntax: true,
  autoPairQuote: true,
  bulletListMarker: '-',
  orderListDelimiter: '.',
  tabSize: 4,
  codeBlockLineNumbers: false,
  wrapCodeBlocks: false,
  listIndentation: 1,
  frontmatterType: '-',
  mermaidTheme: 'default',
  vegaTheme: 'latimes',
  plantumlServer: '',
  sequenceTheme: 'hand',
  hideQuickInsertHint: false,
  hideLinkPopup: false,
  autoCheck: false,
  spellcheckEnabled: false,
  spellcheckHideMarks: false,
  frontMatter: true,
  superSubScript: true,
  footnote: false,
  math: true,
  isGitlabCompatibilityEnabled: true,
  autoMoveCheckedToEnd: false,
  disableHtml: false,
  locale: english,
}

/** Options whose change makes the engine read its Markdown again. */
export const PARSE_AFFECTING_OPTIONS: readonly string[] = [
  'isGitlabCompatibilityEnabled',
  'math',
  'footnote',
  'frontMatter',
  'trimUnnecessaryCodeBlockEmptyLines',
] satisfies Array<keyof IVornaDefaults>

export const CLASS_NAMES = classNames

/** The property that leads from an element back to its block or content. */
export const BLOCK_DOM_PROPERTY = '__VORNA_BLOCK__'

export const ID_PREFIX = 'vn-'

export const HTML_TAGS = htmlTags.htmlTags
export const VOID_HTML_TAGS = htmlTags.voidHtmlTags
/** The tags with which an HTML block begins. */
export const BLOCK_TYPE6 = htmlTags.blockType6
/** Tags that count as paragraphs when copying. */
export const PARAGRAPH_TYPES = htmlTags.paragraphTypes

export const FORMAT_MARKER_MAP = { em: '*', inline_code: '`', strong: '**', del: '~~', inline_math: '$' }
export const FORMAT_TAG_MAP = {
  u: { open: '<u>', close: '</u>' },
  sub: { open: '<sub>', close: '</sub>' },
  sup: { open: '<sup>', close: '</sup>' },
  mark: { open: '<mark>', close: '</mark>' },
}
export const FORMAT_TYPES = ['strong', 'em', 'del', 'inline_code', 'link', 'image', 'inline_math']

/** Opening character → its partner. */
export const BRACKET_HASH: Readonly<Record<string, string>> = {
  '{': '}',
  '[': ']',
  '(': ')',
  '*': '*',
  _: '_',
  '"': '"',
  "'": "'",
  $: '$',
  '~': '~',
}
/** Closing character → its partner. */
export const BACK_HASH: Readonly<Record<string, string>> = invert(BRACKET_HASH)

export const IMAGE_EXT_REG = /\.(?:jpeg|jpg|png|gif|svg|webp)(?=\?|$)/i
/** A web address with a path: a bare host does not match. */
export const URL_REG = /^https?:\/\/(?:[a-z\d\-._~]+\.[a-z]{2,}|[\d.]+|localhost|\[[a-f\d.:]+\])(?::\d{1,5})?\/\S+/i
export const DATA_URL_REG = /^data:image\/[\w+-]+(?:;[^;,=]+=[^;,]+|;base64)*,[a-z\d+/]+={0,2}$/i

/** Read once; empty outside a page. */
const userAgent = typeof navigator === 'undefined' ? '' : navigator.userAgent
export const isFirefox = userAgent.includes('Firefox')
export const isOsx = userAgent.includes('Mac')
export const isWin = /win32|wow32|win64|wow64/i.test(userAgent)

/** For HTML that the editor itself shows: HTML blocks, diagrams, pasted HTML. */
export const PREVIEW_PROFILE: SanitizerProfile = {
  // A dialog or popover that a button opens lies over the whole window.
  FORBID_ATTR: ['contenteditable', 'popover', 'popovertarget', 'popovertargetaction', 'command', 'commandfor'],
  // A sheet applies to the whole window, not only to the text that it came with. Hundreds of moving texts hold it up.
  FORBID_TAGS: ['style', 'marquee'],
  ALLOW_DATA_ATTR: false,
  USE_PROFILES: { html: true, svg: true, svgFilters: true, mathMl: false },
  RETURN_TRUSTED_TYPE: false,
}

/** Where links lead once a document has left the editor. What other schemes name may be a program that they start. */
export const LINK_SCHEMES = ['ftp', 'ftps', 'http', 'https', 'mailto', 'tel', 'callto', 'cid', 'xmpp', 'file']

/** For exported pages: keeps an image's alignment, and links to files. */
export const EXPORT_PROFILE: SanitizerProfile = {
  ...PREVIEW_PROFILE,
  ADD_ATTR: ['data-align'],
  ALLOWED_URI_REGEXP: new RegExp(`^(?:(?:${LINK_SCHEMES.join('|')}):|[^a-z]|[a-z\\d+.-]+(?:[^a-z\\d+.\\-:]|$))`, 'i'),
}

/** `blankReplacement` is the converter's own business. */
export const HTML_TO_MARKDOWN_OPTIONS: ConverterOptions = {
  headingStyle: 'atx',
  hr: '---',
  bulletListMarker: '-',
  codeBlockStyle: 'fenced',
  fence: '```',
  emDelimiter: '*',
  strongDelimiter: '**',
  linkStyle: 'inlined',
  linkReferenceStyle: 'full',
}
