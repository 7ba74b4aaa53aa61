/**
 * Tab writes, so whoever has no mouse leaves the text with Escape before it. Tab then goes through the links, boxes,
 * pictures and buttons behind the caret, and on to all that lies around the text. The selection stays: who writes on
 * writes there.
 */

import { getBlock } from '../block/base/treeNode'
import { CLASS_NAMES } from '../config'
import { LINK_SELECTOR } from '../inlineRenderer/linkInfo'
import { findContentDOM } from '../selection/dom'
import type { IBlockState } from '../types'
import { isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'
import { openLink, PREVIEW_LINKS } from './linkMouseEvents'

const LINKS = `${LINK_SELECTOR}, ${PREVIEW_LINKS}`
/** Their tools open by a click; Tab leads on into these. */
const WITH_TOOLS = `.${CLASS_NAMES.VN_INLINE_IMAGE}, .${CLASS_NAMES.VN_INLINE_FOOTNOTE_IDENTIFIER}`
/** Groups of blocks, and children of long lists and tables. */
const FAR = '.vn-far, .vn-far-children'
const STOPS = `[type=checkbox], [role=button][tabindex], ${LINKS}, ${WITH_TOOLS}`

/** Whether the key is meant for leaving the text, or for what it has led to, and not for the text. */
export function watchTabOut(vorna: Vorna) {
  const { domNode, eventCenter } = vorna
  let isOpen = false
  const close = () => {
    isOpen = false
  }
  eventCenter.attachDOMEvent(domNode, 'mousedown', close)
  // The host's commands have keys that are not heard here.
  eventCenter.subscribe('selection-change', close)
  return {
    leavesText(event: KeyboardEvent): boolean {
      const { key } = event
      if (/^(?:Shift|Control|Alt|Meta)$/.test(key)) return false
      const leaves = isOpen && key === 'Tab'
      isOpen = key === 'Escape'
      if (leaves && !event.shiftKey) leave(vorna, event)
      return leaves
    },
    isForControl(event: KeyboardEvent): boolean {
      const { target, key } = event
      // Also a wide block: the browser leads to what can only be scrolled.
      if (!isHTMLElement(target) || target === domNode || !domNode.contains(target)) return false
      const isWriting = (key.length === 1 && key !== ' ') || key === 'Backspace' || key === 'Escape'
      if (isWriting) domNode.focus({ preventScroll: true })
      else if (key === 'Tab') goOn(vorna, event, target)
      else if (key === 'Enter' && target.matches(LINKS)) {
        event.preventDefault()
        // As with the key that makes a click follow links, on every system.
        openLink(vorna, target, new MouseEvent('click', { ctrlKey: true, metaKey: true }))
      } else if (key === 'Enter' && target.matches(WITH_TOOLS)) {
        event.preventDefault()
        // The next key is for the tool, which hears those of the text.
        domNode.focus({ preventScroll: true })
        const picture = target.querySelector('img')
        ;(picture ?? target).click()
      }
      return !isWriting
    },
  }
}

/** From a table by way of its column's tools. */
function leave(vorna: Vorna, event: KeyboardEvent): void {
  const from = document.getSelection()?.focusNode
  const cell = getBlock(findContentDOM(from))?.parent
  if (cell?.is('table.cell')) {
    vorna.eventCenter.emit('vorna-column-tools', { block: cell, goOn: (next) => goOn(vorna, next, from) })
    if (document.activeElement !== vorna.domNode) {
      event.preventDefault()
      return
    }
  }
  goOn(vorna, event, from)
}

/** Behind the last stop the browser leads on, from the end of the text: it would stop at each wide block before it. */
function goOn(vorna: Vorna, event: KeyboardEvent, from: Node | null | undefined): void {
  if (!from) return
  const next = findNext(vorna, from, event.shiftKey)
  if (next) {
    event.preventDefault()
    if (next.isContentEditable || next.matches(WITH_TOOLS)) focusForNow(next)
    else next.focus()
  } else if (!event.shiftKey) {
    const elements = [...vorna.domNode.querySelectorAll<HTMLElement>('*')]
    const end = elements.findLast((element) => element.checkVisibility())
    if (end) focusForNow(end, true)
  }
}

/** What is far from the window has no elements, and gets them where there may be a stop. */
function findNext(vorna: Vorna, from: Node, isBack: boolean): HTMLElement | undefined {
  const wanted = isBack
    ? Node.DOCUMENT_POSITION_PRECEDING
    : // The link that holds the caret as well.
      Node.DOCUMENT_POSITION_FOLLOWING | Node.DOCUMENT_POSITION_CONTAINS
  const { scrollPage } = vorna.editor
  const all = [...vorna.domNode.querySelectorAll<HTMLElement>(`${STOPS}, ${FAR}`)]
  const onTheWay = all.filter((element) => from.compareDocumentPosition(element) & wanted)
  for (const element of isBack ? onTheWay.reverse() : onTheWay) {
    if (!element.matches(FAR)) {
      if (element.checkVisibility()) return element
      continue
    }
    const child = scrollPage?.farBlocksAt(element).find((each) => !isPlain(each.peekState()))
    if (!child) continue
    scrollPage?.reveal(child)
    return findNext(vorna, from, isBack)
  }
  return undefined
}

/** Texts without any of these have no link, picture or footnote. */
const LINK_SIGNS = /[[<@]|:\/\/|www\./i
const PLAIN = /^(?:paragraph|bullet-list|order-list|list-item|table\.row|table\.cell)$/
const isPlain = (state: IBlockState): boolean =>
  PLAIN.test(state.name) &&
  !('text' in state && LINK_SIGNS.test(state.text)) &&
  !('children' in state && !state.children.every(isPlain))

/** A link that could always have the focus would take it from the text with every click. */
function focusForNow(link: HTMLElement, preventScroll = false): void {
  link.tabIndex = -1
  link.addEventListener('blur', () => link.removeAttribute('tabindex'), { once: true })
  link.focus({ preventScroll })
}
