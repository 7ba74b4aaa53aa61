import { sameEnds } from '../utils/ranges'

/**
 * Gives an element new children and keeps every node that stays the same. So a paragraph that is rendered
 * while somebody types in it keeps its caret, its pictures and formulas, and the marks of the spell checker.
 */
export function morph(
  element: Element,
  children: DocumentFragment | Element,
  /** Those in whose place they come: side by side, and all of them by default. */
  old: readonly ChildNode[] = [...element.childNodes],
  behind: Node | null = null,
) {
  const fresh = [...children.childNodes]
  const { start, end } = sameEnds<Node>(old, fresh, adopt)

  const next = end > 0 ? old.at(-end)! : behind
  for (const node of old.slice(start, old.length - end)) node.remove()
  for (const node of fresh.slice(start, fresh.length - end)) element.insertBefore(node, next)
}

/** Makes an old node equal to a new one; false when they are too different. */
function adopt(old: Node, fresh: Node): boolean {
  if (old instanceof Text && fresh instanceof Text) return old.data === fresh.data
  if (!(old instanceof Element) || !(fresh instanceof Element)) return false
  if (old.localName !== fresh.localName || old.className !== fresh.className) return false
  if (old.isEqualNode(fresh)) return true

  for (const { name } of [...old.attributes]) if (!fresh.hasAttribute(name)) old.removeAttribute(name)
  for (const { name, value } of fresh.attributes) if (old.getAttribute(name) !== value) old.setAttribute(name, value)
  morph(old, fresh)
  return true
}

/** Moves no element that stands right: the caret may be in it. */
export function arrange(parent: HTMLElement, elements: readonly HTMLElement[]) {
  if (standRight(parent, elements)) return
  const wanted = new Set<Node>(elements)
  for (const node of [...parent.childNodes]) if (!wanted.has(node)) node.remove()
  let node = parent.firstChild
  for (const element of elements) {
    if (node === element) node = node.nextSibling
    else parent.insertBefore(element, node)
  }
}

/** At most keys all do, and there can be a thousand. */
function standRight(parent: HTMLElement, elements: readonly HTMLElement[]): boolean {
  let node = parent.firstChild
  for (const element of elements) {
    if (node !== element) return false
    node = node.nextSibling
  }
  return node === null
}
