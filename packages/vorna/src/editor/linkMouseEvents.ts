import { getBlock } from '../block/base/treeNode'
import { CLASS_NAMES } from '../config'
import { findLinkWrapper, getLinkInfo, isModifierClick } from '../inlineRenderer/linkInfo'
import { findContentDOM } from '../selection/dom'
import { watchPointer } from '../ui/underPointer'
import { isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'

const ANCHORS = `a.${CLASS_NAMES.VN_INLINE_RULE}`
/** Those of rendered HTML, which carry no source. */
export const PREVIEW_LINKS = `.${CLASS_NAMES.VN_HTML_PREVIEW} a[href]`

/** Whether hovering a link opens the link tools: not while its own syntax shows, and never for bare addresses. */
function isPopoverTarget({ classList, previousElementSibling }: Element): boolean {
  if (classList.contains(CLASS_NAMES.VN_AUTO_LINK) || classList.contains(CLASS_NAMES.VN_AUTO_LINK_EXTENSION))
    return false
  if (classList.contains(CLASS_NAMES.VN_RAW_HTML)) return true
  return previousElementSibling?.classList.contains(CLASS_NAMES.VN_HIDE) ?? false
}

/** Announces hovered links, and links that are clicked with Ctrl or Cmd. The page itself never follows one. */
export function attachLinkMouseHandlers(vorna: Vorna) {
  const { eventCenter, domNode } = vorna

  const hasMoved = watchPointer(vorna)
  eventCenter.attachDOMEvent(domNode, 'mouseover', (event) => {
    // Nothing is to come in the way of a selection that is being made.
    if (vorna.options.hideLinkPopup || event.buttons > 0 || !hasMoved(event)) return
    const link = findLinkWrapper(event.target)
    const linkInfo = link && isPopoverTarget(link) ? getLinkInfo(link) : null
    if (!link || !linkInfo) return
    const block = getBlock(findContentDOM(link))
    if (!block?.isContent()) return
    eventCenter.emit('vorna-link-tools', { reference: link, linkInfo, block })
  })

  eventCenter.attachDOMEvent(domNode, 'mouseout', ({ target, relatedTarget }) => {
    const link = findLinkWrapper(target)
    if (!link || (relatedTarget instanceof Node && link.contains(relatedTarget))) return
    eventCenter.emit('vorna-link-tools', { reference: null })
  })

  eventCenter.attachDOMEvent(domNode, 'click', (event) => {
    const { target } = event
    if (!isHTMLElement(target)) return
    if (target.closest(PREVIEW_LINKS) || target.closest(ANCHORS)) event.preventDefault()
    if (isModifierClick(event)) openLink(vorna, target, event)
  })
}

/** Leaves it to the host where the link leads that holds the target, if one does. */
export function openLink({ eventCenter }: Vorna, target: HTMLElement, event: MouseEvent) {
  const link = findLinkWrapper(target)
  const previewLink = target.closest(PREVIEW_LINKS)
  const data = link
    ? getLinkInfo(link)
    : previewLink && {
        href: previewLink.getAttribute('href'),
        raw: previewLink.outerHTML,
        text: previewLink.textContent ?? '',
      }
  if (data?.href) eventCenter.emit('format-click', { event, formatType: 'link', data })
}
