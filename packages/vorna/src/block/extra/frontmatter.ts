/*
 * Shows front matter as a `pre` around one code block built from the same state. The delimiters
 * are computed from `meta` on each read of the attributes and are not stored.
 */
import type { IFrontmatterState } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import type { Code } from '../commonMark/code'
import { loadBlock } from '../registry'

export class Frontmatter extends LeafQueryBlock<IFrontmatterState, Code> {
  static override blockName = 'frontmatter'

  override get tagName() {
    return 'pre'
  }
  override get attributes() {
    const [frontMatterStart, frontMatterEnd] = delimiters(this.meta)
    return { frontMatterStart, frontMatterEnd }
  }

  get lang(): IFrontmatterState['meta']['lang'] {
    return this.meta.lang
  }
  set lang(lang: IFrontmatterState['meta']['lang']) {
    this.meta = { ...this.meta, lang }
    // Comes after `meta` is replaced, so that the content updates with the new language already
    // set.
    this.lastContentInDescendant()?.update()
  }

  protected override build(state: IFrontmatterState) {
    this.append(loadBlock('code').create(this.vorna, state))
  }
}

function delimiters({ lang, style }: IFrontmatterState['meta']): readonly [string, string] {
  if (lang === 'toml') return ['+++', '+++']
  // Only ";" is asked for: when `lang` is set from YAML to JSON the style is still "-", and the
  // result is the braces.
  if (lang === 'json') return style === ';' ? [';;;', ';;;'] : ['{', '}']
  return ['---', '---']
}
