/*
 * Emits 'vorna-review-tools' with the element, block and start of the review mark that the pointer
 * comes over, and with a null reference when it leaves one.
 */
import { getBlock } from '../block/base/treeNode'
import { shownToken } from '../inlineRenderer/shownToken'
import { findContentDOM } from '../selection/dom'
import { watchPointer } from '../ui/underPointer'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'
import { criticTarget, isCritic } from './marks'

const markAt = (target: EventTarget | null) => (isElement(target) ? target.closest<HTMLElement>('.vn-critic') : null)

/** Announces the review mark under the pointer. */
export function attachCriticMouseHandlers(vorna: Vorna) {
  const { eventCenter, domNode } = vorna
  const hasMoved = watchPointer(vorna)
  eventCenter.attachDOMEvent(domNode, 'mouseover', (event) => {
    const reference = hasMoved(event) ? markAt(event.target) : null
    const block = getBlock(findContentDOM(reference))
    const token = reference ? shownToken(reference, isCritic) : undefined
    if (!isCritic(token) || !block?.isContent()) return
    // Over an author tag the start is that of the mark it signs: for `{++big++}{>>AB<<}` it is 0,
    // not 9.
    eventCenter.emit('vorna-review-tools', { reference, block, start: criticTarget(token).range.start })
  })
  // This event bubbles, so moving between elements inside one mark also announces null.
  eventCenter.attachDOMEvent(domNode, 'mouseout', ({ target }) => {
    if (markAt(target)) eventCenter.emit('vorna-review-tools', { reference: null })
  })
}
