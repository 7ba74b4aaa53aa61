import { CLASS_NAMES } from '../../config'
import type { IParagraphState } from '../../types'
import type { Vorna } from '../../vorna'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import { loadBlock } from '../registry'

export class Paragraph extends LeafQueryBlock {
  static override blockName = 'paragraph'

  static create(vorna: Vorna, state: IParagraphState): Paragraph {
    return new Paragraph(vorna, state)
  }

  override get tagName() {
    return 'p'
  }
  override get classList() {
    return [CLASS_NAMES.VN_PARAGRAPH]
  }

  protected override build({ text }: IParagraphState) {
    this.append(loadBlock('paragraph.content').create(this.vorna, text))
  }

  override getState(): IParagraphState {
    return { name: 'paragraph', text: this.firstChild?.text ?? '' }
  }
}
