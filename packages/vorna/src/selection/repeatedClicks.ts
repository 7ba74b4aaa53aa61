import type { Content } from '../block/base/content'
import { getBlock } from '../block/base/treeNode'
import type { IRange } from '../types'
import { isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'
import { findContentDOM, PREVIEW_SELECTOR } from './dom'
import { placeIn } from './enterText'
import { isOneClick } from './mouse'
import { type IPointedLetter, isBefore, pointedLetter, selectInPage } from './pagePlaces'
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
  let letter: IPointedLetter | null = null
  eventCenter.attachDOMEvent(domNode, 'mousedown', (event) => {
    if (event.detail < 2) {
      clicked = findText(event.target)
      letter = clicked && pointedLetter(event)
    }
    if (!clicked || event.detail < 2 || event.button !== 0 || event.shiftKey) return
    if (event.detail === 2) {
      const selection = vorna.editor.selection.getSelection()
      // The first click on a formula has selected its source.
      if (selection?.anchor.block !== clicked || !selection.isCollapsed) return
    }
    if (!letter?.block.outMostBlock) return
    event.preventDefault()
    const partAt = event.detail === 2 ? wordAt : writtenLineAt
    const clickedPart = rangeOf(letter.block, partAt(letter.block, letter))
    // Other letters may have come under the mouse since the first click, though it has not moved.
    const pressed = pointedLetter(event)
    const drag = (move: MouseEvent) => {
      const under = pointedLetter(move)
      if (!under) return
      const isOther = under.block !== pressed?.block || under.start !== pressed.start
      const isMoved = isOther && !isOneClick(event, move)
      selectInPage(...(isMoved ? dragged(clickedPart, rangeOf(under.block, partAt(under.block, under))) : clickedPart))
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
const dragged = ([start, end]: Ends, [from, to]: Ends): Ends => (isBefore(from, start) ? [end, from] : [start, to])

/** Null for what is no text: pictures and check boxes. */
function findText(target: EventTarget | null): Content | null {
  const isText = isHTMLElement(target) && (target.isContentEditable || target.closest(PREVIEW_SELECTOR) !== null)
  const block = isText ? getBlock(findContentDOM(target)) : null
  return block?.isContent() ? block : null
}

/** However it wraps, without the break that ends it, and the blanks that make one. */
function writtenLineAt(content: Content, letter: IRange): IRange {
  const { text } = content
  const breaks = content.seenBetween(0, text.length).flatMap(breaksIn)
  const start = breaks.findLast((each) => each.end <= letter.start)?.end ?? placeIn(content, false).offset
  const end = breaks.find((each) => each.start >= letter.start)?.start ?? text.length
  return { start, end }
}

function breaksIn({ start, end, text }: ISeen): IRange[] {
  if (text === '\n') return [{ start, end }]
  return Array.from(text.matchAll(/\n/g), ({ index }) => ({ start: start + index, end: start + index + 1 }))
}
