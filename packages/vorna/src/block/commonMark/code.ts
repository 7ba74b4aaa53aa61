import type { JSONPath } from '../../types'
import type { Vorna } from '../../vorna'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import type { CodeBlockContent, ICodeLikeState } from '../content/codeBlockContent'
import { loadBlock } from '../registry'

/** Holds the source of a code-like block; adds no step to its path. */
export class Code extends Parent<CodeBlockContent> {
  static override blockName = 'code'

  static create(vorna: Vorna, state: ICodeLikeState): Code {
    const code = new Code(vorna)
    code.append(loadBlock('codeblock.content').create(vorna, state))
    return code
  }

  override get tagName() {
    return 'code'
  }
  override get classList() {
    return ['vn-code']
  }
  override get attributes() {
    return { spellcheck: 'false' }
  }
  override get path(): JSONPath {
    return this.parent?.path ?? []
  }
  override queryBlock(): TreeNode | null {
    return this.firstChild
  }
  override getState(): never {
    throw new Error('A code holder has no state of its own')
  }
}
