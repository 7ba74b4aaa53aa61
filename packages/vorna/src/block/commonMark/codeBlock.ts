import diff from 'fast-diff'
import { diffToTextOp } from '../../state/jsonState'
import type { ICodeBlockState, JSONPath } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import type { TreeNode } from '../base/treeNode'
import { loadBlock } from '../registry'

export class CodeBlock extends LeafQueryBlock<ICodeBlockState, TreeNode> {
  static override blockName = 'code-block'

  /** A change of the option shows when the blocks are built anew. */
  readonly hasLineNumbers = this.vorna.options.codeBlockLineNumbers

  override get tagName() {
    return 'pre'
  }
  override get classList() {
    const kind = this.meta.type === 'fenced' ? 'vn-fenced-code' : 'vn-indented-code'
    return [...super.classList, kind, ...(this.hasLineNumbers ? ['vn-line-numbers'] : [])]
  }

  get lang(): string {
    return this.meta.lang
  }
  /** Recorded by the language field. A language makes an indented block a fenced one, which is recorded here. */
  set lang(lang: string) {
    this.meta = { ...this.meta, lang }
    this.lastContentInDescendant()?.update()
    const { type } = this.meta
    if (type === 'fenced') return
    this.setType('fenced')
    this.jsonState.editOperation([...this.path, 'meta', 'type'], diffToTextOp(diff(type, 'fenced')))
  }

  /** Records nothing. */
  setType(type: ICodeBlockState['meta']['type']) {
    this.meta = { ...this.meta, type }
    if (!this.isDrawn) return
    this.domNode.classList.toggle('vn-fenced-code', type === 'fenced')
    this.domNode.classList.toggle('vn-indented-code', type === 'indented')
  }

  protected override build(state: ICodeBlockState) {
    this.append(loadBlock('language-input').create(this.vorna, state), loadBlock('code').create(this.vorna, state))
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    const code = this.lastChild
    if (code?.is('code') && code.lineNumbers) element.append(code.lineNumbers.element)
    return element
  }

  /** "meta" alone is the block, "meta", "lang" its language field. */
  override queryBlock(path: JSONPath): TreeNode | null {
    const step = path.at(path[0] === 'meta' ? -1 : 0)
    if (step === undefined || step === 'meta' || step === 'type') return this
    return step === 'lang' ? this.firstContentInDescendant() : this.lastContentInDescendant()
  }
}
