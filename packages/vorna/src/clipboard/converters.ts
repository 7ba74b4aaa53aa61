import TurndownService from 'turndown'
import { HTML_TO_MARKDOWN_OPTIONS } from '../config'
import type { IVornaOptions, ListMarker } from '../types'
import { escapeHTML } from '../utils'

export class HtmlToMarkdown {
  constructor(private readonly options: { bulletListMarker: ListMarker }) {}
  generate(html: string): string {
    return new TurndownService({ ...HTML_TO_MARKDOWN_OPTIONS, ...this.options }).turndown(html)
  }
}
export const buildHtmlOptions = (options: IVornaOptions) => options
export const getClipBoardHtml = (markdown: string, _options: unknown) => `<pre>${escapeHTML(markdown)}</pre>`
