/**
 * Brings the live tree in line with an operation that the document state has applied already, touching only
 * what the operation names. Two walks, as in the transform library's own apply: `pick` takes out what is
 * removed, then `drop` puts in what is inserted and edits texts. Nothing is validated: what does not fit
 * throws, and the caller builds the tree anew.
 */
import type { JSONOpComponent, JSONOpList } from 'ot-json1'
import { isList, setLoose } from '../block/base/lists'
import type { TreeNode } from '../block/base/treeNode'
import { checkboxOf } from '../block/gfm/checkCascade'
import { createBlock } from '../block/registry'
import type { ScrollPage } from '../block/scrollPage'
import { applyText, visits } from '../state/operations'
import type { IStateOperation } from '../types'
import type { Vorna } from '../vorna'

function childOf(node: TreeNode | null, key: string | number): TreeNode | null {
  return node?.isParent() ? node.queryBlock([key]) : null
}

/** The last branch goes first, so that the offsets of the others hold. */
export function pick(root: ScrollPage, operation: IStateOperation): ScrollPage {
  if (operation) takeOut(root, operation)
  return root
}

function takeOut(node: TreeNode | null, list: JSONOpList) {
  for (const { key, here, below } of visits(list).reverse()) {
    const child = childOf(node, key)
    takeOut(child, below)
    // A flag has no node: its old value goes when the new one comes.
    if (typeof key === 'number' && here.r !== undefined) child?.remove('api')
  }
}

export function drop(root: ScrollPage, operation: IStateOperation, vorna: Vorna): ScrollPage {
  if (operation) putIn(root, operation, vorna)
  return root
}

function putIn(node: TreeNode | null, list: JSONOpList, vorna: Vorna) {
  for (const { key, here, below } of visits(list)) {
    if (here.d !== undefined || here.p !== undefined) throw new Error('Blocks are never moved')
    const child = here.i === undefined ? childOf(node, key) : insert(node, key, here.i, vorna)
    if (here.es) edit(child, here.es)
    putIn(child, below, vorna)
  }
}

function insert(container: TreeNode | null, key: string | number, value: JSONOpComponent['i'], vorna: Vorna) {
  if (typeof key === 'number' && container?.isParent()) {
    return container.insertBefore(createBlock(vorna, value), container.find(key), 'api')
  }
  if (key === 'checked' && container?.is('task-list-item')) {
    checkboxOf(container)?.update(value)
    return null
  }
  if (key === 'loose' && isList(container)) {
    setLoose(container, value === true)
    return null
  }
  throw new Error(`Unknown operation path ${key}`)
}

function edit(node: TreeNode | null, operation: NonNullable<JSONOpComponent['es']>) {
  if (node?.is('table.cell')) {
    const align = applyText(node.align, operation)
    node.align = align === 'left' || align === 'center' || align === 'right' ? align : 'none'
  } else if (node?.is('code-block')) {
    node.setType(applyText(node.meta.type, operation) === 'fenced' ? 'fenced' : 'indented')
  } else if (node?.isContent()) {
    // Past the setter, which would record the edit.
    node._text = applyText(node._text, operation)
    const { parent } = node
    if (node.is('language-input') && parent?.is('code-block')) parent.meta = { ...parent.meta, lang: node._text }
    node.update()
  } else {
    throw new Error('No text to edit')
  }
}
