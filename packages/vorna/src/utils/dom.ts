/** Functions on elements and events. What turns page positions into text offsets stands in `selection/dom`. */

import { isOsx } from '../config'

/** The node itself when nothing up to the body scrolls. */
export function findScrollContainer(node: HTMLElement): HTMLElement {
  let element: HTMLElement | null = node
  while (element && element !== document.body && element !== document.documentElement) {
    const { overflowY } = getComputedStyle(element)
    if (overflowY === 'auto' || overflowY === 'scroll') return element
    element = element.parentElement
  }
  return node
}

export function verticalPositionInRect({ clientY }: MouseEvent, { top, height }: DOMRect): 'up' | 'down' {
  return clientY - top > height / 2 ? 'down' : 'up'
}

export const isKeyboardEvent = (event: Event): event is KeyboardEvent => 'key' in event
export const isMouseEvent = (event: Event): event is MouseEvent => 'clientX' in event
export const isInputEvent = (event: Event): event is InputEvent => 'inputType' in event
export const isClipboardEvent = (event: Event): event is ClipboardEvent => 'clipboardData' in event

/** Whether the key gives a character. AltGr reports itself as Ctrl and Alt, and Option gives characters too. */
export function isTyping(event: KeyboardEvent): boolean {
  const { key, altKey, ctrlKey, metaKey } = event
  const isShortcut = ctrlKey || metaKey || (altKey && !isOsx)
  return [...key].length === 1 && (!isShortcut || event.getModifierState('AltGraph'))
}

export const isElement = (node: EventTarget | null | undefined): node is Element => node instanceof Element
/** The node itself, or the element around a text. */
export const elementOf = (node: Node | null | undefined): Element | null =>
  isElement(node) ? node : (node?.parentElement ?? null)
export const isHTMLElement = (node: EventTarget | null | undefined): node is HTMLElement => node instanceof HTMLElement
export const isHTMLInputElement = (node: EventTarget | null | undefined): node is HTMLInputElement =>
  node instanceof HTMLInputElement

export function isContentDOM(node: Node | null | undefined): node is HTMLSpanElement {
  return node instanceof HTMLSpanElement && node.classList.contains('vn-content')
}

/** One by one: a page can have more of them side by side than a call takes arguments. */
export function appendAll(parent: ParentNode, nodes: Iterable<Node | string>): void {
  for (const node of [...nodes]) parent.append(node)
}

export function replaceWithAll(old: ChildNode, nodes: Iterable<Node | string>): void {
  for (const node of [...nodes]) old.before(node)
  old.remove()
}

/** Of an exported page: the numbers of notes are no words, and formulas stand there twice. */
export function headingWords(heading: Element): string {
  const words = heading.cloneNode(true) as Element
  for (const other of words.querySelectorAll('.katex-mathml, sup.footnote-ref')) other.remove()
  return words.textContent?.trim() ?? ''
}
