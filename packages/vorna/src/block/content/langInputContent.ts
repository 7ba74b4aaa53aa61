import type { ICodeBlockState } from '../../types'
import type { Vorna } from '../../vorna'
import { Content } from '../base/content'

/** The info string of a code block. */
export class LangInputContent extends Content {
  static override blockName = 'language-input'

  static create(vorna: Vorna, { meta }: ICodeBlockState): LangInputContent {
    return new LangInputContent(vorna, meta.lang)
  }
}
