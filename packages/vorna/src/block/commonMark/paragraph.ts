/*
 * Draws a paragraph as `p` and leaves its words to a content child, which is built from the text
 * of the state.
 */
import type { IParagraphState } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import { loadBlock } from '../registry'

export class Paragraph extends LeafQueryBlock<IParagraphState> {
  static override blockName = 'paragraph'

  override get tagName() {
    return 'p'
  }

  protected override build({ text }: IParagraphState) {
    this.append(loadBlock('paragraph.content').create(this.vorna, text))
  }
}
