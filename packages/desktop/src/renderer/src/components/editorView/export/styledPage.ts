/** The document as a page that stands alone: with its style, its table of contents, and what repeats on paper. */
import { findPlace, MarkdownToHtml, toAnchor, type Vorna } from 'vorna'
import { EXPORT_PROFILE } from 'vorna/config'
import { headingWords, sanitize } from 'vorna/utils'
import type { ExportOptions } from '../../../bus'
import { findMissing, resolveLocalImageSrc, resolveLocalLinkHref } from './addresses'
import { getHtmlToc, headingsOf } from './contentsList'
import headerFooterCss from './headerFooter.css?raw'

type HeaderFooter = NonNullable<ExportOptions['header']>
type PageOptions = Pick<
  ExportOptions,
  'header' | 'footer' | 'headerFooterStyled' | 'tocTitle' | 'tocIncludeTopHeading' | 'autoNumberingHeadings'
> & {
  title: string
  extraCss: string | Promise<string>
  dir: string
  /** Told of the pictures that the page will lack. */
  onMissing?: (paths: string[]) => void
}

export async function exportStyledHTML(
  vorna: Vorna | undefined,
  markdown: string,
  options: PageOptions,
): Promise<string> {
  const { title, extraCss, dir, header, footer } = options
  // Another document may be the current one when the page is built.
  const folder = globalThis.DIRNAME
  const extraCSS = (header || footer ? headerFooterCss : '') + (await extraCss)
  const html = await new MarkdownToHtml(markdown, vorna).generate({ title, extraCSS, dir })
  const page = new DOMParser().parseFromString(html, 'text/html')
  const article = page.querySelector('article.markdown-body')
  if (!article) throw new Error('The page has no text.')

  const images = [...article.querySelectorAll('img[src]')]
  for (const image of images) rewrite(image, 'src', (address) => resolveLocalImageSrc(address, folder))
  const missing = await findMissing(images.map((image) => image.getAttribute('src') ?? ''))
  if (missing.length > 0) options.onMissing?.(missing)
  for (const link of article.querySelectorAll('a[href]'))
    rewrite(link, 'href', (address) => resolveLocalLinkHref(address, folder))
  const places = placesIn(article)
  for (const link of article.querySelectorAll('a[href^="#"]'))
    rewrite(link, 'href', (href) => findPlace(places, href.slice(1))?.href ?? href)
  for (const list of article.querySelectorAll('ol')) makeRoomForNumbers(list)
  insertContents(article, options)
  if (header || footer) surround(article, options)
  // What a stranger has written runs nowhere, whatever a reader's program makes of it.
  page.head.insertAdjacentHTML(
    'afterbegin',
    `<meta http-equiv="Content-Security-Policy" content="script-src 'none'; object-src 'none'">`,
  )
  return `<!DOCTYPE html>\n${page.documentElement.outerHTML}\n`
}

function rewrite(element: Element, attribute: string, resolve: (address: string) => string): void {
  const written = element.getAttribute(attribute) ?? ''
  const resolved = resolve(written)
  if (resolved !== written) element.setAttribute(attribute, resolved)
}

/** A browser has room for numbers below a hundred. Of longer ones, paper cuts off the first digits. */
function makeRoomForNumbers(list: HTMLOListElement): void {
  const { length } = String(list.start + list.children.length - 1)
  if (length > 2) list.style.paddingInlineStart = `${length + 2}ch`
}

/** By their names, and headings also by their words: other programs keep the letters of every language in their anchors. */
function placesIn(article: Element): Array<{ anchor: string; href: string }> {
  const named = Array.from(article.querySelectorAll('[id], a[name]'), (element) => {
    const anchor = element.id || (element.getAttribute('name') ?? '')
    return { anchor, href: `#${anchor}` }
  })
  const headings = Array.from(article.querySelectorAll('h1, h2, h3, h4, h5, h6'), (heading) => ({
    anchor: toAnchor(headingWords(heading)),
    href: `#${heading.id}`,
  }))
  return [...named, ...headings]
}

/** In the place of the first paragraph that asks for it. In code the marker is text. */
function insertContents(article: Element, options: PageOptions): void {
  const marker = [...article.querySelectorAll('p')].find(
    (paragraph) => /^\s*\[toc\]\s*$/i.test(paragraph.textContent ?? '') && !paragraph.querySelector('code'),
  )
  if (!marker) return
  const contents = getHtmlToc(headingsOf(article), options)
  if (contents) marker.outerHTML = contents
}

const classOf = (name: string, { type }: HeaderFooter, isStyled?: boolean): string =>
  [name, type === 1 && 'single', isStyled !== undefined && (isStyled ? 'styled' : 'simple')].filter(Boolean).join(' ')

/** Whoever writes them may use markup, and name the parts in a style sheet. */
const textsOf = (edge: 'header' | 'footer', { left, center, right }: HeaderFooter): string => {
  const parts = { '-left': left, '': center, '-right': right }
  const texts = Object.entries(parts).map(
    ([side, text]) => `<div class="${edge}-content${side}">${sanitize(text, EXPORT_PROFILE)}</div>`,
  )
  return `<div class="hf-container">${texts.join('')}</div>`
}

function surround(article: Element, { header, footer, headerFooterStyled }: PageOptions): void {
  const head =
    header &&
    `<thead class="${classOf('page-header', header, headerFooterStyled)}"><tr><th>${textsOf('header', header)}</th></tr></thead>`
  const room =
    footer && '<tfoot class="page-footer-fake"><tr><td><div class="hf-container">&nbsp;</div></td></tr></tfoot>'
  const real =
    footer && `<div class="${classOf('page-footer', footer, headerFooterStyled)}">${textsOf('footer', footer)}</div>`
  const body = '<tbody><tr><td><div class="main-container"></div></td></tr></tbody>'
  const table = `<table class="page-container">${head ?? ''}${room ?? ''}${body}</table>`
  article.insertAdjacentHTML('beforebegin', `${real ?? ''}${table}`)
  article.previousElementSibling?.querySelector('.main-container')?.append(article)
}
