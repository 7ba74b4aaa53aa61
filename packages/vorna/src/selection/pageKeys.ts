import type { Content } from '../block/base/content'
import { openAbove } from '../block/content/insertParagraph'
import type { ScrollPage } from '../block/scrollPage'
import { isOsx } from '../config'
import { findScrollContainer } from '../utils'
import type { Vorna } from '../vorna'
import { findContentDOM, getCursorCoords } from './dom'
import { codeFor, placeIn } from './enterText'
import { appendParagraph } from './leaveText'
import { endpointAt } from './pagePlaces'
import type { ITextPlace } from './types'

/** Lines that stay in view from one page to the next. */
const OVERLAP = 2
/** Pixels, less than a level of a list. */
const INDENT = 16

/**
 * Page Up and Page Down. The browser's own stop at tables, and know nothing of what is beyond the blocks that
 * are in the page. True when the key was one of them.
 */
export function movePage({ editor, domNode }: Vorna, event: KeyboardEvent): boolean {
  const { scrollPage, selection } = editor
  const isPageKey = event.key === 'PageUp' || event.key === 'PageDown'
  if (!isPageKey || event.ctrlKey || event.metaKey || event.altKey || !scrollPage) return false
  const live = selection.getSelection()
  const caret = getCursorCoords(live?.direction === 'forward')
  if (!live || !caret) return false
  event.preventDefault()

  const left = live.isCollapsed ? selection.column.reach(live.focus.block, live.focus.offset) : caret.left
  const direction = event.key === 'PageDown' ? 1 : -1
  const scroller = findScrollContainer(domNode)
  const window = scroller.getBoundingClientRect()
  // Places in the window are zoomed, what styles and scroll positions tell is not.
  const zoom = scroller.currentCSSZoom
  const lineHeight = Number.parseFloat(getComputedStyle(domNode).lineHeight) * zoom
  const distance = window.height - OVERLAP * lineHeight
  const before = scroller.scrollTop
  scroller.scrollTop += (direction * distance) / zoom
  const scrolled = Math.abs(scroller.scrollTop - before) * zoom
  scrollPage.settle()

  // At either end of the document the caret goes the rest of the way by itself.
  const middle = caret.top + caret.height / 2 + direction * (distance - scrolled)
  const y = Math.min(Math.max(middle, window.top + lineHeight), window.bottom - lineHeight)
  const focus = endpointNear(scrollPage, left, y)
  if (focus && event.shiftKey) selection.setSelection(live.anchor, focus)
  else focus?.block.setCursor(focus.offset, focus.offset, true)
  return true
}

/**
 * To the start or the end of the document. The browser would stop at the end of what is in the page, and what
 * follows may just be on its way there. True when the keys were these.
 */
export function moveToEdge({ editor, domNode }: Vorna, event: KeyboardEvent): boolean {
  const { scrollPage, selection } = editor
  const [start, end] = isOsx ? ['ArrowUp', 'ArrowDown'] : ['Home', 'End']
  const isWanted =
    (isOsx ? event.metaKey : event.ctrlKey) && !event.altKey && (event.key === start || event.key === end)
  const live = isWanted ? selection.getSelection() : null
  if (!live || !scrollPage) return false
  // Only now: to look for the last one reads the whole document.
  const edge = event.key === end ? scrollPage.lastContentInDescendant() : scrollPage.firstContentInDescendant()
  const isRule = !event.shiftKey && edge?.is('thematicbreak.content')
  const block = isRule ? openBeside(edge, event.key === end) : event.shiftKey ? edge : codeFor(edge)
  if (!block) return false
  event.preventDefault()
  const { offset } = placeIn(block, event.key === end)
  scrollPage.jumpTo(block, { block: 'nearest' })
  // A very long text is drawn around the caret, and is higher or lower there than its source was.
  if (event.shiftKey) selection.setSelection(live.anchor, { offset, block })
  else block.setCursor(offset, offset, true)
  const scroller = findScrollContainer(domNode)
  const show = () => {
    // With the room above the first line.
    if (event.key === start) scroller.scrollTop = 0
    // A text that is longer than the window is in view also where its end is not.
    else {
      const isLonger = block.domNode.clientHeight > scroller.clientHeight
      block.domNode.scrollIntoView({ block: isLonger ? 'end' : 'nearest' })
    }
    scrollPage.reading.hold(block, Math.max(offset - 1, 0))
  }
  show()
  // In the next frame a drawing leaves its place to its source.
  if (block.is('codeblock.content')) {
    requestAnimationFrame(() => {
      if (editor.activeContentBlock === block) show()
    })
  }
  return true
}

/** Whoever writes on at either end of the document writes above or below a rule, not in it. */
function openBeside(rule: Content, isBelow: boolean): Content | null {
  if (isBelow) return appendParagraph(rule)
  return openAbove(rule) ? rule.previousContentInContext() : rule
}

/** The text at a point, or on the nearest line: there may be a picture or a gap. */
function endpointNear(page: ScrollPage, x: number, y: number): ITextPlace | null {
  const { height, right } = page.vorna.domNode.getBoundingClientRect()
  const endpoint = endpointOnLine(x, y, right)
  if (endpoint) return endpoint
  // Formulas and diagrams can fill the window: to look at each place of it takes seconds.
  const texts = page
    .drawnContents()
    .filter((content) => content.domNode.checkVisibility({ opacityProperty: true }))
    .map((content) => content.domNode.getBoundingClientRect())
  for (let distance = 8; distance < height; distance += 8) {
    for (const at of [y + distance, y - distance]) {
      if (!texts.some(({ top, bottom }) => top <= at && at <= bottom)) continue
      const endpoint = endpointOnLine(x, at, right)
      if (endpoint) return endpoint
    }
  }
  return null
}

/** The texts of lists and quotes are indented: where those around have their column, they may not have begun yet. */
function endpointOnLine(x: number, y: number, end: number): ITextPlace | null {
  for (let column = x; column < end; column += INDENT) {
    const text = findContentDOM(document.elementFromPoint(column, y))
    if (!text) continue
    const { left, top, bottom } = text.getBoundingClientRect()
    // At its very edge the page finds the start of the text.
    const inside = Math.min(Math.max(y, top + 1), bottom - 1)
    return (
      endpointAt({ clientX: Math.max(x, left), clientY: inside }) ?? endpointAt({ clientX: column, clientY: inside })
    )
  }
  return null
}
