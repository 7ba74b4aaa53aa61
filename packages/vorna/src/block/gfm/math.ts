import type { IMathBlockState, JSONPath } from '../../types'
import type { Vorna } from '../../vorna'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import { SourceContainer } from '../extra/sourceContainer'
import { loadBlock } from '../registry'

/** Shown as its source. */
export class MathBlock extends Parent<MathContainer> {
  static override blockName = 'math-block'

  static create(vorna: Vorna, state: IMathBlockState): MathBlock {
    return new MathBlock(vorna, state)
  }

  readonly meta: Readonly<IMathBlockState['meta']>

  constructor(vorna: Vorna, state: IMathBlockState) {
    super(vorna, state)
    this.meta = state.meta
  }

  override get tagName() {
    return 'figure'
  }
  override get classList() {
    return ['vn-math-block']
  }

  protected override build(state: IMathBlockState) {
    this.append(loadBlock('math-container').create(this.vorna, state))
  }

  override queryBlock([step]: JSONPath): TreeNode | null {
    return step === 'text' ? this.lastContentInDescendant() : this
  }

  override getState(): IMathBlockState {
    return { name: 'math-block', text: this.lastContentInDescendant()?.text ?? '', meta: { ...this.meta } }
  }
}

export class MathContainer extends SourceContainer {
  static override blockName = 'math-container'

  static create(vorna: Vorna, state: IMathBlockState): MathContainer {
    return new MathContainer(vorna, state)
  }

  get lang(): string {
    return 'latex'
  }
}
