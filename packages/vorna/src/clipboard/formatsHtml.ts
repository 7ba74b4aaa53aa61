/** Bold, italic and struck text in the shape that the marks of Markdown can say. */
import { appendAll, replaceWithAll } from '../utils/dom'

const MARKED = 'b, strong, i, em, del, s, strike'
const BLOCKS = 'p, div, h1, h2, h3, h4, h5, h6, li, td, th, blockquote, pre'

export function mendFormats(body: HTMLElement) {
  for (const element of body.querySelectorAll<HTMLElement>(MARKED)) sinkIntoBlocks(element)
  for (const element of body.querySelectorAll<HTMLElement>(`${MARKED}, u, mark`)) {
    const outer = element.parentElement?.closest<HTMLElement>(element.localName)
    // Twice the same says no more, but twice the marker does.
    if (outer && looksOf(outer) === looksOf(element)) replaceWithAll(element, element.childNodes)
  }
  for (const element of body.querySelectorAll<HTMLElement>(`${MARKED}, code, span[style]`)) joinNext(element)
  for (const element of [...body.querySelectorAll<HTMLElement>(`${MARKED}, span[style]`)].reverse()) freeBreaks(element)
}

const isEdge = (node: ChildNode | null): node is ChildNode =>
  node?.nodeName === 'BR' || (node instanceof Text && !node.data.trim())

/** A mark begins and ends at a word, not at a line break. */
function freeBreaks(element: HTMLElement) {
  if (!element.querySelector('br')) return
  while (isEdge(element.firstChild)) element.before(element.firstChild)
  while (isEdge(element.lastChild)) element.after(element.lastChild)
}

/** A mark ends with its paragraph. */
function sinkIntoBlocks(element: HTMLElement) {
  const blocks = [...element.querySelectorAll(BLOCKS)]
  if (blocks.length === 0) return
  const isPlain = /^(?:normal|[1-5]00)$/.test(element.style.fontWeight)
  for (const block of blocks) {
    if (isPlain || block.localName === 'pre' || block.querySelector(BLOCKS)) continue
    const format = element.ownerDocument.createElement(element.localName)
    format.style.cssText = element.style.cssText
    appendAll(format, block.childNodes)
    block.append(format)
  }
  replaceWithAll(element, element.childNodes)
}

const looksOf = ({ localName, style }: HTMLElement) =>
  [localName, style.fontWeight, style.fontStyle, style.textDecoration, style.verticalAlign].join()

/** Two marks that touch would read as one. */
function joinNext(element: HTMLElement) {
  if (!element.parentNode) return
  for (let next = element.nextSibling; next instanceof HTMLElement && looksOf(next) === looksOf(element); ) {
    appendAll(element, next.childNodes)
    next.remove()
    next = element.nextSibling
  }
}
