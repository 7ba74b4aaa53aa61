import type { IFrontmatterState, JSONPath } from '../../types'
import type { Vorna } from '../../vorna'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import type { Code } from '../commonMark/code'
import { loadBlock } from '../registry'

export class Frontmatter extends Parent<Code> {
  static override blockName = 'frontmatter'

  static create(vorna: Vorna, state: IFrontmatterState): Frontmatter {
    return new Frontmatter(vorna, state)
  }

  meta: IFrontmatterState['meta']

  constructor(vorna: Vorna, state: IFrontmatterState) {
    super(vorna, state)
    this.meta = { ...state.meta }
  }

  override get tagName() {
    return 'pre'
  }
  override get classList() {
    return ['vn-frontmatter']
  }
  override get attributes() {
    const [frontMatterStart, frontMatterEnd] = delimiters(this.meta)
    return { frontMatterStart, frontMatterEnd }
  }

  get lang(): IFrontmatterState['meta']['lang'] {
    return this.meta.lang
  }
  set lang(lang: IFrontmatterState['meta']['lang']) {
    this.meta.lang = lang
    this.lastContentInDescendant()?.update()
  }

  protected override build(state: IFrontmatterState) {
    this.append(loadBlock('code').create(this.vorna, state))
  }

  override queryBlock([step]: JSONPath): TreeNode | null {
    return step === undefined || step === 'meta' || step === 'type' ? this : this.lastContentInDescendant()
  }

  override getState(): IFrontmatterState {
    return { name: 'frontmatter', text: this.lastContentInDescendant()?.text ?? '', meta: { ...this.meta } }
  }
}

function delimiters({ lang, style }: IFrontmatterState['meta']): readonly [string, string] {
  if (lang === 'toml') return ['+++', '+++']
  if (lang === 'json') return style === ';' ? [';;;', ';;;'] : ['{', '}']
  return ['---', '---']
}
