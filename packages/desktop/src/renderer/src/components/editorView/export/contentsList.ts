/** The table of contents that takes the place of "[TOC]". */
import { EXPORT_PROFILE } from 'vorna/config'
import { escapeHTML, headingWords, sanitize } from 'vorna/utils'
import type { ExportOptions } from '../../../bus'

interface ListedHeading {
  content: string
  lvl: number
  /** What a link to it reads. */
  id: string
  /** Part of a quotation or a list: it is counted, and not listed. */
  isWithin: boolean
}

type TocOptions = Pick<ExportOptions, 'tocTitle' | 'tocIncludeTopHeading' | 'autoNumberingHeadings'>

const DEFAULT_TITLE = 'Table of Contents'

export function headingsOf(article: Element): ListedHeading[] {
  return [...article.querySelectorAll('h1, h2, h3, h4, h5, h6')].map((heading) => {
    const isWithin = heading.parentElement !== article
    return {
      content: headingWords(heading),
      lvl: Number(heading.localName.slice(1)),
      id: heading.id,
      isWithin,
    }
  })
}

/** As the style sheet numbers them: from the second level on. */
function numberHeadings(headings: readonly ListedHeading[]): ListedHeading[] {
  const counts = [0, 0, 0, 0, 0]
  return headings.map((heading) => {
    const { lvl, content, isWithin } = heading
    if (lvl === 1) return heading
    const own = lvl - 2
    counts[own] = (counts[own] ?? 0) + 1
    if (!isWithin) counts[own + 1] = 0
    return { ...heading, content: `${counts.slice(0, lvl - 1).join('.')}. ${content}` }
  })
}

export function getHtmlToc(all: readonly ListedHeading[], options: TocOptions): string {
  const headings = (options.autoNumberingHeadings ? numberHeadings(all) : all).filter(({ isWithin }) => !isWithin)
  let next = 0
  /** The items below a heading of this level. */
  const listItems = (level: number): string => {
    let items = ''
    for (let heading = headings[next]; heading; heading = headings[next]) {
      const { content, lvl, id } = heading
      const isLeftOut = lvl === 1 && !options.tocIncludeTopHeading
      if (!isLeftOut && lvl <= level) break
      next++
      if (isLeftOut) continue
      const link = `<a class="toc-h${lvl}" href="#${escapeHTML(id)}">${escapeHTML(content)}</a>`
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
