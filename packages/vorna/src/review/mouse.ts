import { findContentDOM } from '../selection/dom'
import { getBlock, isElement } from '../utils'
import type { Vorna } from '../vorna'

const markAt = (target: EventTarget | null) =>
  isElement(target) ? target.closest<HTMLElement>('[data-critic-start]') : null

/** Announces the review mark under the pointer. */
export function attachCriticMouseHandlers({ eventCenter, domNode }: Vorna) {
  eventCenter.attachDOMEvent(domNode, 'mouseover', ({ target }) => {
    const reference = markAt(target)
    const block = getBlock(findContentDOM(reference))
    if (!reference || !block?.isContent()) return
    eventCenter.emit('vorna-review-tools', { reference, block, start: Number(reference.dataset.criticStart) })
  })
  eventCenter.attachDOMEvent(domNode, 'mouseout', ({ target }) => {
    if (markAt(target)) eventCenter.emit('vorna-review-tools', { reference: null })
  })
}
