import { getBlock } from '../block/base/treeNode'
import { findContentDOM } from '../selection/dom'
import { watchPointer } from '../ui/underPointer'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'

const markAt = (target: EventTarget | null) =>
  isElement(target) ? target.closest<HTMLElement>('[data-critic-start]') : null

/** Announces the review mark under the pointer. */
export function attachCriticMouseHandlers(vorna: Vorna) {
  const { eventCenter, domNode } = vorna
  const hasMoved = watchPointer(vorna)
  eventCenter.attachDOMEvent(domNode, 'mouseover', (event) => {
    const reference = hasMoved(event) ? markAt(event.target) : null
    const block = getBlock(findContentDOM(reference))
    if (!reference || !block?.isContent()) return
    eventCenter.emit('vorna-review-tools', { reference, block, start: Number(reference.dataset.criticStart) })
  })
  eventCenter.attachDOMEvent(domNode, 'mouseout', ({ target }) => {
    if (markAt(target)) eventCenter.emit('vorna-review-tools', { reference: null })
  })
}
