import { CLASS_NAMES } from '../../config'
import { textsWith } from '../../state/textsWith'
import type { IFootnoteState } from '../../types'
import type { Vorna } from '../../vorna'
import { LongContainer } from '../base/longContainer'
import type { Parent } from '../base/parent'
import { createDomNode } from '../base/treeNode'

export class Footnote extends LongContainer {
  static override blockName = 'footnote'

  static create(vorna: Vorna, state: IFootnoteState): Footnote {
    return new Footnote(vorna, state)
  }

  readonly meta: Readonly<IFootnoteState['meta']>

  constructor(vorna: Vorna, state: IFootnoteState) {
    super(vorna, state)
    this.meta = { identifier: state.meta.identifier }
  }

  override get tagName() {
    return 'figure'
  }
  override get classList() {
    return [CLASS_NAMES.VN_FOOTNOTE]
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    const label = createDomNode('span', { classList: [CLASS_NAMES.VN_FOOTNOTE_INPUT] })
    label.textContent = this.meta.identifier
    // A caret in the label would take no letters.
    label.addEventListener('click', () => this.firstContentInDescendant()?.setCursor(0, 0))
    const backlink = createDomNode('i', { classList: [CLASS_NAMES.VN_FOOTNOTE_BACKLINK] })
    backlink.textContent = '\u21a9\ufe0e'
    // Nor would one in the sign: it stays where it is.
    backlink.addEventListener('mousedown', (event) => event.preventDefault())
    backlink.addEventListener('click', (event) => {
      event.preventDefault()
      event.stopPropagation()
      this.#showReference()
    })
    element.prepend(label)
    element.append(backlink)
    return element
  }

  /** To the first one in the document, which may have no element yet. */
  #showReference() {
    const { identifier } = this.meta
    const { scrollPage, jsonState } = this
    jsonState.flush()
    for (const path of textsWith(`[^${identifier}]`, jsonState.state)) {
      const content = scrollPage?.queryBlock(path)
      if (!scrollPage || !content) return
      scrollPage.reveal(content)
      const reference = content.domNode.querySelector(`#${CSS.escape(`noteref-${identifier}`)}`)
      if (!reference) continue
      // Gliding over far text would stop where its real height shows.
      if (Math.abs(reference.getBoundingClientRect().top) > 2 * innerHeight) scrollPage.jumpTo(content)
      reference.scrollIntoView({ behavior: 'smooth', block: 'nearest' })
      return
    }
  }

  /** The back link stays behind the last block. */
  override place(node: Parent, next: Parent | null) {
    const backlink = !next && this.isDrawn ? this.domNode.lastElementChild : null
    super.place(node, next)
    if (backlink) this.domNode.append(backlink)
  }

  override getState(): IFootnoteState {
    return { name: 'footnote', meta: { ...this.meta }, children: this.map((child) => child.getState()) }
  }
}
