/** Where the document stands in the window. All lengths are pixels of the window. */
import type { ISelectionChange, Vorna } from 'vorna'
import { animatedScrollTo } from '../../util/scroll'

/** Where a place comes that somebody asked for; in a low window its middle. */
const STANDAR_Y = 320
const CARET_MARGIN = 100
const PREVIEW_MARGIN = 12
/** Typewriter mode does not follow the caret for less. */
const DEAD_BAND = 2
const TYPEWRITER_DURATION = 100
const DURATION = 300
const FRAME = 20
/** In window heights: beyond that nobody could follow with his eyes. */
const FAR = 3
/** How far a text can move up, and down, for a line that stays in its place where nothing can be scrolled. */
const MAX_UP = 48
const MAX_DOWN = 200

/** The first line of the selection; the engine tells of the last one, where the caret is. */
function getCursorY(): number | null {
  const selection = getSelection()
  return selection && selection.rangeCount > 0 ? topOf(selection.getRangeAt(0)) : null
}

function topOf(range: Range): number | null {
  const start = range.startContainer
  const element = start instanceof Element ? start : start.parentElement
  return (range.getClientRects()[0] ?? element?.getClientRects()[0])?.top ?? null
}

/** Where the caret is, which ends a selection or begins it. */
function getFocusY(): number | null {
  const { focusNode, focusOffset = 0 } = getSelection() ?? {}
  if (!focusNode) return null
  const range = document.createRange()
  range.setStart(focusNode, focusOffset)
  return topOf(range)
}

function scrollBy(container: Element, distance: number, duration: number): void {
  animatedScrollTo(container, container.scrollTop + distance / container.currentCSSZoom, duration)
}

function distanceFromStandard(container: Element, y: number): number {
  const { top, bottom } = container.getBoundingClientRect()
  return y - Math.min(STANDAR_Y, (top + bottom) / 2)
}

export function scrollToCursor(engine: Vorna, duration = DURATION): void {
  const { domNode } = engine
  const y = getCursorY()
  if (y === null) return
  scrollBy(domNode, distanceFromStandard(domNode, y), duration)
  if (duration === 0) holdCaret(engine)
}

export function scrollElementIntoView({ domNode }: Vorna, element: Element | null, duration = DURATION): void {
  if (element) scrollBy(domNode, distanceFromStandard(domNode, element.getBoundingClientRect().top), duration)
}

/** By its place in the table of contents, which lists the top-level headings in order. */
export function findHeading({ editor }: Vorna, index: number) {
  const blocks = [...(editor.scrollPage?.children ?? [])]
  return blocks.filter((block) => block.blockName.endsWith('-heading'))[index]?.firstContentInDescendant()
}

type Place = Parameters<NonNullable<Vorna['editor']['scrollPage']>['jumpTo']>[0]

/** At the last block that somebody asked for. */
let arrival = 0

export function scrollToBlock(engine: Vorna, block: Place): void {
  clearTimeout(arrival)
  const page = engine.editor.scrollPage
  if (!page) return
  // There is nothing to scroll past on the way to a far one.
  const isFar = !block.isDrawn || Math.abs(block.domNode.getBoundingClientRect().top) > FAR * innerHeight
  if (isFar) page.jumpTo(block)
  scrollElementIntoView(engine, block.domNode, isFar ? 0 : DURATION)
  if (isFar) return
  const { domNode } = engine
  // Whoever goes elsewhere by a key is not led back.
  const leave = () => {
    clearTimeout(arrival)
    animatedScrollTo(domNode, domNode.scrollTop, 0)
  }
  domNode.addEventListener('keydown', leave, { capture: true, once: true })
  arrival = window.setTimeout(() => {
    domNode.removeEventListener('keydown', leave, { capture: true })
    if (!block.isDrawn) return
    // What came into view on the way, as of a very long text, was not as high as it was estimated.
    scrollElementIntoView(engine, block.domNode, 0)
    page.reading.hold(block)
  }, DURATION + FRAME)
}

/** For as long as the window around the text changes, the line that is being written stays where it is. */
export function holdLine({ domNode }: Vorna): void {
  const place = getCursorY()
  const { top, bottom } = domNode.getBoundingClientRect()
  if (place === null || place < top || place > bottom) return
  const end = performance.now() + 2 * DURATION
  const distance = () => ((getCursorY() ?? place) - place) / domNode.currentCSSZoom
  const letGo = () => domNode.style.removeProperty('--heldRoom')
  const hold = () => {
    letGo()
    domNode.scrollTop += distance()
    // A text that is wholly in the window cannot be scrolled: the room above it gives way in its place.
    const rest = Math.min(Math.max(distance(), -MAX_DOWN), MAX_UP)
    if (Math.abs(rest) >= 1) domNode.style.setProperty('--heldRoom', `${rest}px`)
    if (performance.now() < end) requestAnimationFrame(hold)
    // Nobody sees it go while the text moves anyway.
    else setTimeout(() => domNode.addEventListener('scroll', letGo, { once: true }), FRAME)
  }
  requestAnimationFrame(hold)
}

let isStill = false

/** Whoever selects all there is has not gone to its end, nor to the caret who comes back from a panel. */
export function selectInPlace(select: () => void): void {
  isStill = true
  select()
  isStill = false
}

/** A caret near an edge moves the document, so that its next lines are in view; typewriter mode holds its height. */
export function followCaret(engine: Vorna, change: ISelectionChange, isTypewriter: boolean): void {
  const { domNode } = engine
  const y = 'cursorCoords' in change ? change.cursorCoords?.top : undefined
  if (y === undefined || isStill) return
  if (isTypewriter) {
    const distance = distanceFromStandard(domNode, y)
    if (Math.abs(distance) > DEAD_BAND) scrollBy(domNode, distance, TYPEWRITER_DURATION)
    return
  }
  const { top, bottom } = domNode.getBoundingClientRect()
  const highest = Math.max(CARET_MARGIN, top)
  const below = Math.max(y - (bottom - CARET_MARGIN), (findPreviewEnd(engine) ?? 0) - bottom)
  const distance = Math.min(Math.max(0, below), y - highest)
  if (distance === 0) return
  domNode.scrollTop += distance / domNode.currentCSSZoom
  if (Math.abs(distance) > bottom - top) holdCaret(engine)
}

/** What is drawn around a far place is not as high as it was estimated, at once and with the next frames. */
function holdCaret({ domNode, editor }: Vorna): void {
  const wanted = getFocusY() ?? 0
  editor.scrollPage?.settle()
  domNode.scrollTop += ((getFocusY() ?? wanted) - wanted) / domNode.currentCSSZoom
  const { focusBlock, focus } = editor.selection
  if (focusBlock && focus) editor.scrollPage?.reading.hold(focusBlock, Math.max(focus.offset - 1, 0))
}

/** What a formula or a diagram looks like hangs below its source, and should be seen while that is typed. */
function findPreviewEnd({ editor }: Vorna): number | null {
  const block = editor.activeContentBlock?.domNode.closest(':is(.vn-math-block, .vn-diagram-block).vn-active')
  const preview = block?.querySelector('.vn-math-preview, .vn-diagram-preview')
  return preview ? preview.getBoundingClientRect().bottom + PREVIEW_MARGIN : null
}
