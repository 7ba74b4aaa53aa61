import type { IDiagramState, JSONPath } from '../../types'
import type { Vorna } from '../../vorna'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import { SourceContainer } from '../extra/sourceContainer'
import { loadBlock } from '../registry'

/** Shown as its source. */
export class DiagramBlock extends Parent<DiagramContainer> {
  static override blockName = 'diagram'

  static create(vorna: Vorna, state: IDiagramState): DiagramBlock {
    return new DiagramBlock(vorna, state)
  }

  readonly meta: Readonly<IDiagramState['meta']>

  constructor(vorna: Vorna, state: IDiagramState) {
    super(vorna, state)
    this.meta = state.meta
  }

  override get tagName() {
    return 'figure'
  }
  override get classList() {
    return ['vn-diagram-block']
  }

  protected override build(state: IDiagramState) {
    this.append(loadBlock('diagram-container').create(this.vorna, state))
  }

  override queryBlock([step]: JSONPath): TreeNode | null {
    return step === 'text' ? this.lastContentInDescendant() : this
  }

  override getState(): IDiagramState {
    return { name: 'diagram', text: this.lastContentInDescendant()?.text ?? '', meta: { ...this.meta } }
  }
}

export class DiagramContainer extends SourceContainer {
  static override blockName = 'diagram-container'

  static create(vorna: Vorna, state: IDiagramState): DiagramContainer {
    return new DiagramContainer(vorna, state)
  }

  readonly meta: Readonly<IDiagramState['meta']>

  constructor(vorna: Vorna, state: IDiagramState) {
    super(vorna, state)
    this.meta = state.meta
  }

  get lang(): string {
    return this.meta.lang
  }
}
