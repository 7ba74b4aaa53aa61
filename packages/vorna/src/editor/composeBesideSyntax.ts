import { CLASS_NAMES } from '../config'
import { findContentDOM } from '../selection/dom'
import type { Vorna } from '../vorna'

const { VN_REMOVE, VN_OUTPUT_REMOVE, VN_MATH_MARKER } = CLASS_NAMES
const SYNTAX = [VN_REMOVE, VN_OUTPUT_REMOVE, VN_MATH_MARKER].map((name) => `.${name}`).join()

/**
 * What is composed stands where the browser puts it until it is done. Beside syntax that is the element of the syntax:
 * grey, or hidden. So the caret goes to a text of its own there, and the syntax lets nothing in for the time being.
 */
export function composeBesideSyntax({ domNode, editor }: Vorna) {
  const selection = getSelection()
  const range = selection?.isCollapsed ? selection.getRangeAt(0) : null
  // Beside a picture there may be no text at all, or that of a line's end.
  if (range && !(range.startContainer instanceof Text) && range.startContainer.hasChildNodes())
    return editor.selection.getSelection()?.anchor.block.composing.besideSign(range)
  const text = selection?.isCollapsed ? selection.anchorNode : null
  const syntax = text?.parentElement?.closest<HTMLElement>(SYNTAX)
  const content = findContentDOM(text ?? null)
  if (!selection || !syntax || !content?.contains(syntax)) return
  const isBefore = selection.anchorOffset === 0
  if (!isBefore && selection.anchorOffset !== text?.textContent?.length) return
  // Out of the format as well, where it begins or ends there.
  let edge: Element = syntax
  while (edge.parentElement && edge.parentElement !== content && !(isBefore ? edge.previousSibling : edge.nextSibling))
    edge = edge.parentElement
  // At the start of a line the browser would go on in the line above.
  if (isBefore && endsLine(edge.previousSibling)) return
  const typed = document.createTextNode('')
  if (isBefore) edge.before(typed)
  else edge.after(typed)
  syntax.contentEditable = 'false'
  domNode.addEventListener('compositionend', () => syntax.removeAttribute('contenteditable'), {
    once: true,
    capture: true,
  })
  selection.collapse(typed, 0)
}

const endsLine = (node: Node | null) => node?.textContent?.endsWith('\n') || node?.lastChild instanceof HTMLBRElement
