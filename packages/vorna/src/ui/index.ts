export { InlineFormatToolbar } from './inlineFormatToolbar'
export { ParagraphFrontButton } from './paragraphFrontButton'
export { ParagraphFrontMenu } from './paragraphFrontMenu'
export { ParagraphQuickInsertMenu } from './paragraphQuickInsertMenu'
