import type { Content } from '../block/base/content'
import { getBlock } from '../block/base/treeNode'
import type { IRange } from '../types'
import { isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'
import { findContentDOM, getCursorCoords, PREVIEW_SELECTOR } from './dom'
import { endpointAt, isBefore, selectInPage } from './pagePlaces'
import type { ISeen } from './seenText'
import { wordAt } from './seenWords'
import type { ITextPlace } from './types'

/**
 * A double click takes the word, or the thing, that is seen there, a triple click its line, and a drag from there on goes
 * by the same. The browser would take hidden syntax along; and the first click shows the syntax around it, which can put
 * another word, or another paragraph, under the mouse. What was clicked first is what gets selected.
 */
export function attachRepeatedClicks(vorna: Vorna) {
  const { eventCenter, domNode } = vorna
  let clicked: Content | null = null
  let place: ITextPlace | null = null
  /** The blank beside the letters was clicked. */
  let isBeside = false
  eventCenter.attachDOMEvent(domNode, 'mousedown', (event) => {
    if (event.detail < 2) {
      clicked = findText(event.target)
      place = null
      isBeside = event.target === clicked?.domNode
    }
    if (!clicked || event.detail < 2 || event.button !== 0 || event.shiftKey) return
    if (event.detail === 2) {
      const { selection: selected } = vorna.editor
      const selection = selected.getSelection()
      if (selection?.anchor.block !== clicked) return
      place = selected.mouse.meantEnds(selection.anchor, selection.focus).focus
      // The first click on a formula has selected its source.
      if (!selection.isCollapsed) return
    }
    if (!place?.block.outMostBlock) return
    event.preventDefault()
    const partAt: typeof wordAt = event.detail === 2 ? wordAt : writtenLineAt
    const rest = clicked.seenBetween(place.offset, writtenLineAt(clicked, place.offset).end)
    const { left = 0, top = 0, bottom = Infinity } = getCursorCoords() ?? {}
    // Where a line wraps the caret shows at the end of the one, and the letter behind it begins the next.
    const isOnLineAbove = event.clientY < top || (event.clientY <= bottom && event.clientX < left)
    const isBehind = event.detail === 2 && isBeside && rest.length === 0
    const first = isBehind ? { start: place.offset, end: place.offset } : partAt(clicked, place.offset, isOnLineAbove)
    const clickedPart = rangeOf(place.block, first)
    // Other letters may have come under the mouse since the first click, though it has not moved.
    const pressed = endpointAt(event)
    const drag = (move: MouseEvent) => {
      const under = endpointAt(move)
      if (!under) return
      const isMoved = under.block !== pressed?.block || under.offset !== pressed.offset
      selectInPage(...(isMoved ? dragged(clickedPart, under, partAt) : clickedPart))
    }
    const end = (release: MouseEvent) => {
      document.removeEventListener('mousemove', drag)
      // Where the first click met selected text, the browser would still give that up.
      release.preventDefault()
    }
    selectInPage(...clickedPart)
    document.addEventListener('mousemove', drag)
    document.addEventListener('mouseup', end, { once: true })
  })
}

type Ends = readonly [ITextPlace, ITextPlace]

const rangeOf = (block: Content, { start, end }: IRange): Ends => [
  { block, offset: start },
  { block, offset: end },
]

/** What was clicked stays selected, whichever way the mouse goes. */
function dragged([start, end]: Ends, under: ITextPlace, partAt: typeof wordAt): Ends {
  const [from, to] = rangeOf(under.block, partAt(under.block, under.offset))
  return isBefore(from, start) ? [end, from] : [start, to]
}

/** Null for what is no text: pictures and check boxes. */
function findText(target: EventTarget | null): Content | null {
  const isText = isHTMLElement(target) && (target.isContentEditable || target.closest(PREVIEW_SELECTOR) !== null)
  const block = isText ? getBlock(findContentDOM(target)) : null
  return block?.isContent() ? block : null
}

/** However it wraps, without the break that ends it, and the blanks that make one. */
function writtenLineAt(content: Content, offset: number): IRange {
  const { text, wordsOffset } = content
  const breaks = content.seenBetween(0, text.length).flatMap(breaksIn)
  const start = breaks.findLast((each) => each.end <= offset)?.end ?? 0
  const end = breaks.find((each) => each.start >= offset)?.start ?? text.length
  return { start: Math.max(start, wordsOffset), end: Math.max(end, wordsOffset) }
}

function breaksIn({ start, end, text }: ISeen): IRange[] {
  if (text === '\n') return [{ start, end }]
  return Array.from(text.matchAll(/\n/g), ({ index }) => ({ start: start + index, end: start + index + 1 }))
}
