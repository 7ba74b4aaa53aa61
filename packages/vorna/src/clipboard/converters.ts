export { HtmlToMarkdown } from '../state/htmlToMarkdown'
export { buildHtmlOptions, getClipBoardHtml } from '../state/renderMarkdown'
