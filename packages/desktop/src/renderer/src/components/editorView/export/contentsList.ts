/** The table of contents that takes the place of "[TOC]". */
import { EXPORT_PROFILE } from 'vorna/config'
import { escapeHTML, sanitize } from 'vorna/utils'
import type { ExportOptions } from '../../../bus'

interface ListedHeading {
  content: string
  lvl: number
  /** What a link to it reads. */
  id: string
}

type TocOptions = Pick<ExportOptions, 'tocTitle' | 'tocIncludeTopHeading' | 'autoNumberingHeadings'>

const DEFAULT_TITLE = 'Table of Contents'

/** Those of the text itself: not of quotes, lists and footnotes. Formulas may stand there twice. */
export function headingsOf(article: Element): ListedHeading[] {
  return [...article.querySelectorAll(':scope > :is(h1, h2, h3, h4, h5, h6)')].map((heading) => {
    const text = heading.cloneNode(true) as Element
    for (const drawn of text.querySelectorAll('.katex-mathml, sup.footnote-ref')) drawn.remove()
    return { content: text.textContent?.trim() ?? '', lvl: Number(heading.localName.slice(1)), id: heading.id }
  })
}

/** As the style sheet numbers them: from the second level on. */
function numberHeadings(headings: readonly ListedHeading[]): string[] {
  const counts = [0, 0, 0, 0, 0]
  return headings.map(({ lvl }) => {
    if (lvl === 1) return ''
    const own = lvl - 2
    counts[own] = (counts[own] ?? 0) + 1
    counts[own + 1] = 0
    return `${counts.slice(0, lvl - 1).join('.')}. `
  })
}

export function getHtmlToc(headings: readonly ListedHeading[], options: TocOptions): string {
  const numbers = options.autoNumberingHeadings ? numberHeadings(headings) : []
  let next = 0
  /** The items below a heading of this level. */
  const listItems = (level: number): string => {
    let items = ''
    for (let heading = headings[next]; heading; heading = headings[next]) {
      const { content, lvl, id } = heading
      const isLeftOut = lvl === 1 && !options.tocIncludeTopHeading
      if (!isLeftOut && lvl <= level) break
      const text = (numbers[next++] ?? '') + content
      if (isLeftOut) continue
      const link = `<a class="toc-h${lvl}" href="#${escapeHTML(id)}">${escapeHTML(text)}</a>`
      const nested = (headings[next]?.lvl ?? 0) > lvl ? `<ul>${listItems(lvl)}</ul>` : ''
      items += `<li><span>${link}<span class="dots"></span></span>${nested}</li>`
    }
    return items
  }
  const items = listItems(0)
  if (!items) return ''
  const title = `<p class="toc-title">${options.tocTitle || DEFAULT_TITLE}</p>`
  return sanitize(`<div class="toc-container">${title}<ul class="toc-list">${items}</ul></div>`, EXPORT_PROFILE)
}
