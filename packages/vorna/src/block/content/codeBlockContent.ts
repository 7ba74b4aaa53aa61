import type { ICodeBlockState, IDiagramState, IFrontmatterState, IHtmlBlockState, IMathBlockState } from '../../types'
import type { Vorna } from '../../vorna'
import { Content } from '../base/content'
import type { Parent } from '../base/parent'

export type ICodeLikeState = ICodeBlockState | IFrontmatterState | IHtmlBlockState | IMathBlockState | IDiagramState

/** The source of a code-like block, as plain text. */
export class CodeBlockContent extends Content {
  static override blockName = 'codeblock.content'

  static create(vorna: Vorna, { text }: ICodeLikeState): CodeBlockContent {
    return new CodeBlockContent(vorna, text)
  }

  override get classList() {
    return [...super.classList, 'vn-codeblock-content']
  }

  /** The block as the document knows it, around the holders of the source. */
  override getAnchor(): Parent | null {
    let block = this.parent
    while (block && /^code$|-container$/.test(block.blockName)) block = block.parent
    return block
  }

  override enterHandler(event: Event) {
    event.preventDefault()
    const cursor = this.getCursor()
    if (!cursor) return
    const { start, end } = cursor
    this.vorna.editor.history.markInputBoundary('insertText', '\n')
    this.text = `${this.text.slice(0, start.offset)}\n${this.text.slice(end.offset)}`
    this.setCursor(start.offset + 1, start.offset + 1, true)
  }

  override tabHandler(event: Event) {
    event.preventDefault()
    this.insertTab()
  }
}
