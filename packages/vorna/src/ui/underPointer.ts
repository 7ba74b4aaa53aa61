import type { Parent } from '../block/base/parent'
import type { TreeNode } from '../block/base/treeNode'
import { getBlock } from '../block/base/treeNode'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'

/** Pixels to the right of the pointer where the text is looked for, so that the margin beside it counts too. */
const LEFT_OFFSET = 100

/** The topmost node of a kind among all elements that lie at a point of the window. */
export function findAt<Node extends TreeNode>(
  x: number,
  y: number,
  isWanted: (node: TreeNode) => node is Node,
): Node | null {
  for (const element of document.elementsFromPoint(x, y)) {
    const node = getBlock(element)
    if (node && isWanted(node)) return node
  }
  return null
}

/** Over the text or the tool itself, not over something of the window that covers them, such as a dialog. */
export const isOverText = ({ domNode }: Vorna, tool: Element, target: EventTarget | null): boolean =>
  isElement(target) && (domNode.contains(target) || target.contains(domNode) || tool.contains(target))

export function findTopBlock({ domNode, editor }: Vorna, { clientX, clientY }: MouseEvent): Parent | null {
  const isTop = (node: TreeNode): node is Parent => node.parent === editor.scrollPage
  return findAt(clientX, clientY, isTop) ?? findAt(clientX + LEFT_OFFSET * domNode.currentCSSZoom, clientY, isTop)
}

/** Tells whether the mouse has come to an element, or the text has only moved under it: that asks for no tool. */
export function watchPointer({ eventCenter }: Vorna): (event: MouseEvent) => boolean {
  let last: MouseEvent | null = null
  eventCenter.attachDOMEvent(document, 'mousemove', (event) => {
    last = event
  })
  return ({ clientX, clientY }) => clientX !== last?.clientX || clientY !== last.clientY
}
