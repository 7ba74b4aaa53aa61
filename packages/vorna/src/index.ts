export { drawPictures, type IDiagramPicture, type IDrawnPicture, redrawPicture } from './diagram/pictures'
export type * from './events'
export * from './i18n'
export { loadFormulas } from './inlineRenderer/typesetter'
export type { IReadingPlace } from './offscreen/readingPlace'
export type { IExportReader } from './review/export'
export { authorColor } from './review/marks'
export type { IReplaceOptions } from './search'
export {
  buildRegexValue,
  compileSearch,
  DEFAULT_SEARCH_OPTIONS,
  escapePattern,
  type ISearchOptions,
  type ITextMatch,
} from './search/match'
export { PatternReader } from './search/patternReader'
export { movesBetween } from './selection/movedPlace'
export type * from './selection/types'
export { changeAddresses, findAddresses } from './state/addresses'
export { decodeAnchor, findPlace, toAnchor } from './state/anchors'
export { giveData, holdData } from './state/heldData'
export type * from './state/historyEntry'
export { type IExportPageOptions, MarkdownToHtml } from './state/markdownToHtml'
export type { IPlainStart, ITextSteps } from './state/textSteps'
export type * from './types'
export * from './ui'
export { type IUiPlugin, Vorna } from './vorna'
