export * from './i18n'
export { type IExportPageOptions, MarkdownToHtml } from './state/markdownToHtml'
export type * from './types'
export { Vorna } from './vorna'
