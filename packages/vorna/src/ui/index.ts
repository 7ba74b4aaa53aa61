export { InlineFormatToolbar } from './inlineFormatToolbar'
