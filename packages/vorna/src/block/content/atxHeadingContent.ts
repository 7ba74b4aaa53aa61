import type { IHighlight } from '../../types'
import type { Vorna } from '../../vorna'
import type { IRenderCursor } from '../base/content'
import { Format } from '../base/format'
import type { Parent } from '../base/parent'

export class AtxHeadingContent extends Format {
  static override blockName = 'atxheading.content'

  static create(vorna: Vorna, text: string): AtxHeadingContent {
    return new AtxHeadingContent(vorna, text)
  }

  override get classList(): readonly string[] {
    return [...super.classList, 'vn-atxheading-content']
  }

  override getAnchor(): Parent | null {
    return this.parent
  }

  override update(cursor?: IRenderCursor, highlights: IHighlight[] = []) {
    this.inlineRenderer.patch(this, cursor, highlights)
  }
}
