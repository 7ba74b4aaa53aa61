import { CLASS_NAMES } from '../../config'
import { labelKey } from '../../inlineRenderer/tokenizer'
import { LongContainer } from '../../offscreen/longContainer'
import { comparePaths } from '../../selection/pagePlaces'
import { textsWith } from '../../state/textsWith'
import type { IFootnoteState } from '../../types'
import type { Content } from '../base/content'
import type { Parent } from '../base/parent'
import { createDomNode } from '../base/treeNode'

/**
 * The notes that the references in a text mean, by the keys of their names. Of several with one name it is the nearest
 * behind the text, or, for a text in a note, among that and the notes around it.
 */
export function notesFrom(content: Content): ReadonlyMap<string, Footnote> {
  let first = content.getAncestors().findLast((block) => block instanceof Footnote)
  while (first?.prev instanceof Footnote) first = first.prev
  const { path } = first ?? content
  const notes = new Map<string, Footnote>()
  content.scrollPage?.breadthFirstTraverse((node) => {
    if (!(node instanceof Footnote)) return
    const key = labelKey(node.meta.identifier)
    const known = notes.get(key)
    if (!known || comparePaths(known.path, path) < 0) notes.set(key, node)
  })
  return notes
}

export class Footnote extends LongContainer<IFootnoteState> {
  static override blockName = 'footnote'

  /** The text whose reference was followed here. */
  origin: Content | null = null
  override get tagName() {
    return 'figure'
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    const label = createDomNode('span', { classList: [CLASS_NAMES.VN_FOOTNOTE_INPUT] })
    label.textContent = this.meta.identifier
    // A caret in the label would take no letters.
    label.addEventListener('click', () => this.firstContentInDescendant()?.setCursor(0, 0))
    const backlink = createDomNode('i', {
      classList: [CLASS_NAMES.VN_FOOTNOTE_BACKLINK],
      attributes: { 'aria-hidden': 'true' },
    })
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

  /** To where the reader came from, or else to the first one that means this note, which may have no element yet. */
  #showReference() {
    const mark = `[^${this.meta.identifier}]`
    const { scrollPage, jsonState, origin } = this
    jsonState.flush()
    if (!scrollPage) return
    const contents = [...textsWith(mark, jsonState.state)].map((path) => scrollPage.queryBlock(path))
    for (const content of [origin?.outMostBlock ? origin : null, ...contents]) {
      if (
        !content?.isContent() ||
        (content !== origin && notesFrom(content).get(labelKey(this.meta.identifier)) !== this)
      )
        continue
      scrollPage.reveal(content)
      const reference = content.domNode.querySelector(`#${CSS.escape(`noteref-${this.meta.identifier}`)}`)
      if (!reference) continue
      const { top } = reference.getBoundingClientRect()
      if (top < 0 || top > innerHeight) scrollPage.jumpTo(content)
      const end = content.text.indexOf(mark) + mark.length
      content.setCursor(end, end, true)
      return
    }
  }

  /** The back link stays behind the last block. */
  override place(node: Parent, next: Parent | null) {
    const backlink = !next && this.isDrawn ? this.domNode.lastElementChild : null
    super.place(node, next)
    if (backlink) this.domNode.append(backlink)
  }
}
