/*
 * Keeps a break as editable text such as "- - -", hence a `p` with a content child: an `hr` could
 * hold none.
 */
import type { IThematicBreakState } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import { loadBlock } from '../registry'

export class ThematicBreak extends LeafQueryBlock<IThematicBreakState> {
  static override blockName = 'thematic-break'

  override get tagName() {
    return 'p'
  }

  protected override build({ text }: IThematicBreakState) {
    this.append(loadBlock('thematicbreak.content').create(this.vorna, text))
  }
}
