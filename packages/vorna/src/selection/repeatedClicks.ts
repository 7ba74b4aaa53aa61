import type { Content } from '../block/base/content'
import type { ISelectionEndpoint } from '../types'
import { getBlock, isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'
import { findContentDOM } from './dom'
import { readEndpoint, selectInPage } from './textSelection'

/**
 * The first click of a double click shows the syntax around it and hides that of the place it left, which can put
 * another word, or another paragraph, under the mouse. What was clicked first is what gets selected.
 */
export function attachRepeatedClicks(vorna: Vorna) {
  let clicked: Content | null = null
  vorna.eventCenter.attachDOMEvent(vorna.domNode, 'mousedown', (event) => {
    const under = findText(event.target)
    if (event.detail < 2) clicked = under
    const selection = clicked && vorna.editor.selection.getSelection()
    if (!clicked || event.detail < 2 || event.button !== 0 || event.shiftKey) return
    if (!selection?.isSelectionInSameBlock || selection.anchor.block !== clicked) return

    let [start, end] = [0, clicked.text.length]
    if (event.detail === 2) {
      if (!selection.isCollapsed) return
      if (isAt(event, selection.anchor)) return keepSyntax(selection.anchor)
      const { offset } = selection.anchor
      ;[start, end] = findWord(clicked.text, offset)
      if (!isSeen(clicked, start, end)) [start, end] = [offset, offset]
    } else if (under === clicked) return
    event.preventDefault()
    const { path } = clicked
    selectInPage({ block: clicked, path, offset: start }, { block: clicked, path, offset: end })
    // Where the first click met selected text, the browser would still give that up at the end of this one.
    document.addEventListener('mouseup', (release) => release.preventDefault(), { once: true })
  })
}

/** Behind the last word of a line there is only syntax or the line's end, which the next letter would replace. */
const isSeen = (block: Content, start: number, end: number) =>
  block.seenBetween(start, end).some(({ text }) => text !== '\n')

/** The browser selects what it takes for a word. */
function keepSyntax({ block, offset }: ISelectionEndpoint) {
  const leave = () => {
    const cursor = block.getCursor()
    if (cursor && !cursor.isCollapsed && !isSeen(block, cursor.start.offset, cursor.end.offset))
      block.setCursor(offset, offset)
  }
  document.addEventListener('mouseup', leave, { once: true })
}

/** Null for what is no text: pictures, check boxes, previews. */
function findText(target: EventTarget | null): Content | null {
  const block = isHTMLElement(target) && target.isContentEditable ? getBlock(findContentDOM(target)) : null
  return block?.isContent() ? block : null
}

function isAt({ clientX, clientY }: MouseEvent, { block, offset }: ISelectionEndpoint): boolean {
  const position = document.caretPositionFromPoint(clientX, clientY)
  const under = position && readEndpoint({ node: position.offsetNode, offset: position.offset })
  return under?.block === block && under.offset === offset
}

/** The word that holds an offset or touches it, without the underscores that emphasise it. */
export function findWord(text: string, offset: number): [start: number, end: number] {
  const words = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)
  const [behind, before] = [words.containing(offset), words.containing(offset - 1)]
  const found = behind?.isWordLike ? behind : before?.isWordLike ? before : (behind ?? before)
  if (!found) return [offset, offset]
  const { index, segment } = found
  const marks = /^(_+).*[^_]\1$/.exec(segment)?.[1]?.length ?? 0
  return [index + marks, index + segment.length - marks]
}
