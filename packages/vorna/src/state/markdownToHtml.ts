import { DIAGRAM_TYPE } from '../block/kinds'
import { generateGithubSlug } from '../block/toc'
import { isKnownLanguage, loadLanguage } from '../code/languages'
import { EXPORT_PROFILE } from '../config'
import { ExportDrawings } from '../diagram/exportDrawings'
import { loadRenderer } from '../diagram/renderers'
import { loadTypesetter } from '../inlineRenderer/typesetter'
import { headingWords } from '../utils/dom'
import { namespace } from '../utils/logger'
import { nextTask } from '../utils/nextTask'
import { sanitize, sanitizeInPieces } from '../utils/sanitize'
import type { Vorna } from '../vorna'
import { transformFootnotes } from './exportFootnotes'
import exportStyle from './exportStyle.css?raw'
import { type IMarkdownToStateOptions, MarkdownToState } from './markdownToState'
import { separateNotes } from './notes'
import { CDN_STYLESHEET_LINKS } from './publicStyles'
import { getHighlightHtml } from './renderMarkdown'
import { ExportMarkdown } from './stateToMarkdown'

const debug = namespace('markdownToHtml:')

export interface IExportPageOptions {
  title?: string
  /** Rules after all others. */
  extraCSS?: string
  /** Styles in the page itself; otherwise links to public copies. */
  inlineStyles?: boolean
  dir?: string
}

/** A document as a page of its own, with everything drawn that the editor draws. */
export class MarkdownToHtml {
  _exportContainer: HTMLElement | null = null

  constructor(
    readonly markdown: string,
    private readonly vorna?: Vorna,
  ) {}

  async renderHtml(): Promise<string> {
    const {
      footnote = false,
      superSubScript = true,
      isGitlabCompatibilityEnabled = true,
      math = true,
    } = this.vorna?.options ?? {}
    await Promise.all([loadGrammars(this.markdown), math && loadTypesetter()])
    const dialect = { footnote, superSubScript, isGitlabCompatibilityEnabled, math }
    const markdown = footnote ? withSeparateNotes(this.markdown, dialect) : this.markdown
    const rendered = await joinInTurns(getHighlightHtml(markdown, dialect))
    const pieces = sanitizeInPieces(footnote ? transformFootnotes(rendered) : rendered, EXPORT_PROFILE)
    const html = await joinInTurns(pieces)

    // In a document that is not shown, pictures are not asked for at addresses that count in the page only.
    const container = document.implementation.createHTMLDocument('').createElement('div')
    container.innerHTML = html
    this._exportContainer = container
    try {
      keepInPlace(container)
      await this.#drawDiagrams(container)
      removeLayoutSpace(container)
      injectHeadingIds(container)
      return `<article class="markdown-body">${container.innerHTML}</article>`
    } finally {
      this._exportContainer = null
    }
  }

  async generate({ title = '', extraCSS = '', inlineStyles = true, dir }: IExportPageOptions = {}): Promise<string> {
    const article = await this.renderHtml()
    const direction = dir === 'rtl' || dir === 'auto' ? ` dir="${dir}"` : ''
    return [
      '<!DOCTYPE html>',
      `<html lang="en"${direction}>`,
      '<head>',
      '  <meta charset="UTF-8">',
      '  <meta name="viewport" content="width=device-width, initial-scale=1">',
      `  <title>${sanitize(title, EXPORT_PROFILE, true)}</title>`,
      inlineStyles
        ? (await import('./exportBaseStyles')).baseStyles.map(styleElement).join('\n')
        : CDN_STYLESHEET_LINKS,
      styleElement(exportStyle),
      styleElement(extraCSS),
      '</head>',
      '<body>',
      `  ${article}`,
      '</body>',
      '</html>',
    ].join('\n')
  }

  async #drawDiagrams(container: HTMLElement): Promise<void> {
    for (const code of container.querySelectorAll(DIAGRAM_TYPE.map((type) => `code.language-${type}`).join())) {
      const box = container.ownerDocument.createElement('div')
      box.className = DIAGRAM_TYPE.find((type) => code.classList.contains(`language-${type}`)) ?? ''
      box.textContent = code.textContent
      code.parentElement?.replaceWith(box)
    }
    const drawings = new ExportDrawings(this.vorna)
    for (const target of container.querySelectorAll<HTMLElement>(DIAGRAM_TYPE.map((type) => `div.${type}`).join())) {
      const type = DIAGRAM_TYPE.find((name) => target.classList.contains(name))
      if (!type) continue
      // Without its renderer the whole export fails; a faulty source only shows as one.
      await loadRenderer(type)
      try {
        await drawings.draw(type, target.textContent ?? '', target)
      } catch (error) {
        debug.error(error)
        target.textContent = '< Invalid Diagram >'
      }
    }
  }
}

/** A page knows one note of a name. */
function withSeparateNotes(markdown: string, dialect: Partial<IMarkdownToStateOptions>): string {
  const names = Array.from(markdown.matchAll(/^[ \t>]*\[\^([^\]\s]+)\]:/gm), ([, name]) => name)
  if (new Set(names).size === names.length) return markdown
  const reader = new MarkdownToState({ ...dialect, frontMatter: false })
  return new ExportMarkdown({ reader }).generate(separateNotes(reader.generate(markdown)))
}

/** Milliseconds of work that nobody notices while writing. */
const TURN = 30

async function joinInTurns(pieces: Iterable<string>): Promise<string> {
  let html = ''
  let end = performance.now() + TURN
  for (const piece of pieces) {
    html += piece
    if (performance.now() < end) continue
    await nextTask()
    end = performance.now() + TURN
  }
  await nextTask()
  return html
}

/** Nothing in a style sheet may end its element. */
function styleElement(css: string): string {
  return `  <style>${css.replace(/<\/(?=style)/gi, '<\\/')}</style>`
}

/** Far code blocks of a long document have not been shown yet, and their grammars not loaded. */
async function loadGrammars(markdown: string): Promise<void> {
  const infos = markdown.matchAll(/^[ \t>]*(?:`{3,}|~{3,})[ \t]*([^\s`]+)/gm)
  const languages = [...new Set([...infos].map(([, language = '']) => language))].filter(isKnownLanguage)
  if (languages.length > 0) await loadLanguage(languages).catch((error: unknown) => debug.error(error))
}

/** What is fixed lies over all text, and on every sheet of paper. What stands elsewhere needs a place to stand in. */
function keepInPlace(container: HTMLElement): void {
  const styled = container.querySelectorAll<HTMLElement | SVGElement>('[style]')
  for (const { style, parentElement } of styled) {
    const isPlaced = style.position === 'absolute' && parentElement?.closest('[style*="relative" i]')
    if (/fixed|absolute|sticky/.test(style.position) && !isPlaced) style.removeProperty('position')
  }
}

const BLOCKS = 'p, ul, ol, li, pre, blockquote, table, div, hr, h1, h2, h3, h4, h5, h6'

/** Lists keep the line ends of their texts, so those beside their blocks would show as empty lines. */
function removeLayoutSpace(container: HTMLElement): void {
  for (const list of container.querySelectorAll('ul, ol, li, li blockquote')) {
    for (const node of [...list.childNodes]) {
      const isSpace = node.nodeType === Node.TEXT_NODE && !node.textContent?.trim()
      if (isSpace && [node.previousSibling, node.nextSibling].some(isBlock)) node.remove()
    }
  }
}

function isBlock(node: Node | null): boolean {
  return node instanceof Element && node.matches(BLOCKS)
}

/** The anchors that GitHub gives, each once. */
function injectHeadingIds(container: HTMLElement): void {
  const headings = [...container.querySelectorAll('h1, h2, h3, h4, h5, h6')]
  const reserved = new Set(headings.map(({ id }) => id).filter(Boolean))
  for (const heading of headings) {
    if (heading.id) continue
    const base = generateGithubSlug(headingWords(heading)) || 'heading'
    let id = base
    for (let count = 1; reserved.has(id); count++) id = `${base}-${count}`
    reserved.add(id)
    heading.id = id
  }
}
