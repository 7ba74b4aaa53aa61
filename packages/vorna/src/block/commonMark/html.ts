import { CLASS_NAMES } from '../../config'
import type { IHtmlBlockState, JSONPath } from '../../types'
import type { Vorna } from '../../vorna'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import { SourceContainer } from '../extra/sourceContainer'
import { loadBlock } from '../registry'

/** Shown as its source. */
export class HTMLBlock extends Parent<HTMLContainer> {
  static override blockName = 'html-block'

  static create(vorna: Vorna, state: IHtmlBlockState): HTMLBlock {
    return new HTMLBlock(vorna, state)
  }

  override get tagName() {
    return 'figure'
  }
  override get classList() {
    return [CLASS_NAMES.VN_HTML_BLOCK]
  }

  protected override build(state: IHtmlBlockState) {
    this.append(loadBlock('html-container').create(this.vorna, state))
  }

  override queryBlock([step]: JSONPath): TreeNode | null {
    return step === 'text' ? this.lastContentInDescendant() : this
  }

  override getState(): IHtmlBlockState {
    return { name: 'html-block', text: this.lastContentInDescendant()?.text ?? '' }
  }
}

export class HTMLContainer extends SourceContainer {
  static override blockName = 'html-container'

  static create(vorna: Vorna, state: IHtmlBlockState): HTMLContainer {
    return new HTMLContainer(vorna, state)
  }

  get lang(): string {
    return 'markup'
  }
}
