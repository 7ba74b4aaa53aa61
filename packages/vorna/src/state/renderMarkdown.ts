import type { KatexOptions } from 'katex'
import { Marked, type MarkedExtension, Parser } from 'marked'
import { isDiagramType } from '../block/kinds'
import { highlighter } from '../code/highlighter'
import { type Typesetter, typesetter } from '../inlineRenderer/typesetter'
import type { IVornaOptions } from '../types'
import { escapeHTML, firstWordOfInfo } from '../utils/text'
import { cjkEmStrongExtension } from './dialect/cjkEmphasis'
import { createLexer } from './dialect/createLexer'
import { criticMarkupExtension } from './dialect/criticMarkup'
import { emojiExtension } from './dialect/emoji'
import { footnoteExtension } from './dialect/footnote'
import { frontMatterRender, getFrontMatterInfo } from './dialect/frontMatter'
import { DIALECT_DEFAULTS, type IDialectOptions } from './dialect/lexBlock'
import { mathExtension } from './dialect/math'
import { OpenTags } from './dialect/openTags'
import { superSubScriptExtension } from './dialect/superSubScript'
import { walkTokens } from './dialect/walkTokens'
import { Equations } from './equations'

export function buildHtmlOptions(options: Partial<IVornaOptions>): IDialectOptions {
  const { footnote, frontMatter = true, math, isGitlabCompatibilityEnabled, superSubScript } = options
  return { footnote, frontMatter, math, isGitlabCompatibilityEnabled, superSubScript }
}

/**
 * For the clipboard: formulas, emoji and code stay source, so that a paste takes them back as they were. With `breaks`,
 * lines end by a tag: other programs know nothing else.
 */
export function getClipBoardHtml(markdown: string, options: IDialectOptions = {}, breaks = false): string {
  return [...render(markdown, options, [{ breaks }], mathExtension())].join('')
}

/** For exported pages: emoji as characters, formulas and code as far as what draws them has loaded. In pieces. */
export function getHighlightHtml(markdown: string, options: IDialectOptions = {}): Generator<string> {
  const katex = typesetter()
  const equations = new Equations()
  const rules = katex
    ? { typeset: (tex: string, how: KatexOptions) => typeset(katex, tex, how, equations.resolve(tex)) }
    : undefined
  return render(markdown, options, [highlightExtension(), emojiExtension()], mathExtension(rules), equations)
}

/** No page keeps MathML here, so the source says what the drawing means: to screen readers, and to whoever reads it back. */
const typeset = (katex: Typesetter, tex: string, options: KatexOptions, drawn: string): string =>
  katex
    .renderToString(drawn, { ...options, output: 'html' })
    .replace('<span class="katex">', () => `<span class="katex" role="math" aria-label="${escapeHTML(tex)}">`)

/** Where footnotes are off, their definitions are text. The lexer would take one of a single word for a link's. */
const PLAIN_FOOTNOTES: MarkedExtension = {
  tokenizer: { def: (src) => (/^ {0,3}\[\^/.test(src) ? undefined : false) },
}

/** Between single tildes stands a subscript, or text: "~5-~6". */
const DOUBLE_TILDES: MarkedExtension = {
  tokenizer: { del: (src) => (/^~(?!~)/.test(src) ? undefined : false) },
}

/**
 * The steps of `marked.parse` one by one, some of them without any HTML: a book takes seconds, and its export gives way
 * in between. A key that is there overrides its default even without a value.
 */
function* render(
  markdown: string,
  options: IDialectOptions,
  extensions: MarkedExtension[],
  mathRules: MarkedExtension,
  equations?: Equations,
): Generator<string> {
  const { footnote, math, isGitlabCompatibilityEnabled, frontMatter, superSubScript } = {
    ...DIALECT_DEFAULTS,
    ...options,
  }
  const marked = new Marked<string, string>()
  marked.use({ walkTokens: walkTokens({ math, isGitlabCompatibilityEnabled }) }, cjkEmStrongExtension(), DOUBLE_TILDES)
  marked.use(...extensions, criticMarkupExtension())
  if (math) marked.use(mathRules)
  if (superSubScript) marked.use(superSubScriptExtension())
  marked.use(footnote ? footnoteExtension() : PLAIN_FOOTNOTES)

  const text = markdown.replace(/\r\n?/g, '\n')
  const { token: matter, src } = frontMatter ? getFrontMatterInfo(text) : { token: null, src: text }
  if (matter) yield frontMatterRender(matter)
  const { defaults } = marked
  const lexer = createLexer(defaults, { math, footnote }, src)
  lexer.blockTokens(src, lexer.tokens)
  for (const { src, tokens } of lexer.inlineQueue) {
    Object.assign(lexer.state, { inLink: false, inRawBlock: false })
    lexer.inlineTokens(src, tokens)
    yield ''
  }
  const openTags = new OpenTags()
  for (const token of lexer.tokens) {
    marked.walkTokens([token], (inner) => {
      openTags.read(inner)
      if (inner.type === 'multiplemath' || (inner.type === 'code' && inner.lang === 'math')) equations?.add(inner.text)
    })
    yield ''
  }
  openTags.finish()
  const parser = new Parser<string, string>({ ...defaults })
  for (const token of lexer.tokens) {
    if (defaults.walkTokens) marked.walkTokens([token], defaults.walkTokens)
    yield parser.parse([token])
  }
}

function highlightExtension(): MarkedExtension {
  return {
    walkTokens(token) {
      if (token.type !== 'code') return
      const html = highlight(token.text, firstWordOfInfo(token.lang ?? ''))
      if (html !== null) Object.assign(token, { text: html, escaped: true })
    },
  }
}

/** Null for code that stays as it is: a diagram is drawn. */
function highlight(code: string, language: string): string | null {
  if (!language || isDiagramType(language)) return null
  const prism = highlighter()
  const grammar = prism && Object.hasOwn(prism.languages, language) ? prism.languages[language] : undefined
  // The catalogue of grammars also holds functions.
  if (prism && typeof grammar === 'object') return prism.highlight(code, grammar, language)
  console.warn(`Unable to find grammar for "${language}".`)
  return null
}
