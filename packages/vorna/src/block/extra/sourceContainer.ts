import type { JSONPath } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import type { Code } from '../commonMark/code'
import type { ICodeLikeState } from '../content/codeBlockContent'
import { loadBlock } from '../registry'

/** Holds the source of an HTML, math or diagram block; adds no step to its path. */
export abstract class SourceContainer<State extends ICodeLikeState = ICodeLikeState> extends LeafQueryBlock<
  State,
  Code
> {
  override get tagName() {
    return 'pre'
  }
  override get path(): JSONPath {
    return this.parent?.path ?? []
  }

  override get active(): boolean {
    return super.active
  }
  override set active(active: boolean) {
    if (active !== this.active) this.#holdHeight(active)
    super.active = active
    // Until now the source had no width, and was scrolled for that.
    const content = this.lastContentInDescendant()
    if (!active || !content?.is('codeblock.content')) return
    content.domNode.scrollLeft = 0
    content.revealCaret()
  }

  /** The source may be lower than what it looks like: the text below does not move up for it. */
  #holdHeight(active: boolean) {
    const figure = this.isDrawn && this.parent?.isDrawn ? this.parent.domNode : null
    if (!figure) return
    const height = active ? figure.getBoundingClientRect().height / figure.currentCSSZoom : 0
    figure.style.minHeight = active ? `${height}px` : ''
  }

  protected override build(state: State) {
    this.append(loadBlock('code').create(this.vorna, state))
  }
}
