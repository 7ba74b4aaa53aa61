import type { IThematicBreakState } from '../../types'
import type { Vorna } from '../../vorna'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import { loadBlock } from '../registry'

export class ThematicBreak extends LeafQueryBlock {
  static override blockName = 'thematic-break'

  static create(vorna: Vorna, state: IThematicBreakState): ThematicBreak {
    return new ThematicBreak(vorna, state)
  }

  override get tagName() {
    return 'p'
  }
  override get classList() {
    return ['vn-thematic-break']
  }

  protected override build({ text }: IThematicBreakState) {
    this.append(loadBlock('thematicbreak.content').create(this.vorna, text))
  }

  override getState(): IThematicBreakState {
    return { name: 'thematic-break', text: this.firstChild?.text ?? '' }
  }
}
