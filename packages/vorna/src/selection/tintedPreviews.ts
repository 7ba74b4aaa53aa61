import type { Vorna } from '../vorna'
import { PREVIEW_SELECTOR } from './dom'

/** The browser tints nothing that stands for its source. What lies within selected text has a class for it. */
export function tintSelectedPreviews({ domNode, eventCenter }: Vorna) {
  let tinted = new Set<Element>()
  eventCenter.attachDOMEvent(document, 'selectionchange', () => {
    const selection = getSelection()
    const range = selection?.type === 'Range' && domNode.contains(selection.anchorNode) ? selection.getRangeAt(0) : null
    const { commonAncestorContainer: scope } = range ?? {}
    const previews = scope instanceof Element ? [...scope.querySelectorAll(PREVIEW_SELECTOR)] : []
    const selected = new Set(previews.filter((preview) => range?.intersectsNode(preview)))
    for (const preview of tinted) if (!selected.has(preview)) preview.classList.remove('vn-selected')
    for (const preview of selected) preview.classList.add('vn-selected')
    tinted = selected
  })
}
