import type { ICodeBlockState } from '../../types'
import type { Vorna } from '../../vorna'
import { Content } from '../base/content'
import type { Parent } from '../base/parent'

/** The info string of a code block. */
export class LangInputContent extends Content {
  static override blockName = 'language-input'

  static create(vorna: Vorna, { meta }: ICodeBlockState): LangInputContent {
    return new LangInputContent(vorna, meta.lang)
  }

  override get classList() {
    return [...super.classList, 'vn-language-input']
  }

  override getAnchor(): Parent | null {
    return this.parent
  }

  override inputHandler(event: Event) {
    super.inputHandler(event)
    if (this.parent?.is('code-block')) this.parent.lang = this.text
  }

  override enterHandler(event: Event) {
    event.preventDefault()
    this.nextContentInContext()?.setCursor(0, 0)
  }
}
