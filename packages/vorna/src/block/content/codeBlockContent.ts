import type { ICodeBlockState, IDiagramState, IFrontmatterState, IHtmlBlockState, IMathBlockState } from '../../types'
import type { Vorna } from '../../vorna'
import { Content } from '../base/content'

export type ICodeLikeState = ICodeBlockState | IFrontmatterState | IHtmlBlockState | IMathBlockState | IDiagramState

/** The source of a code-like block, as plain text. */
export class CodeBlockContent extends Content {
  static override blockName = 'codeblock.content'

  static create(vorna: Vorna, { text }: ICodeLikeState): CodeBlockContent {
    return new CodeBlockContent(vorna, text)
  }
}
