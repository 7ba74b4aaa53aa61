/**
 * Brings the live tree in line with an operation that the document state has applied already, touching only
 * what the operation names. Two walks, as in the transform library's own apply: `pick` takes out what is
 * removed, then `drop` puts in what is inserted and edits texts. Nothing is validated: what does not fit
 * throws, and the caller builds the tree anew.
 */
import { type JSONOpComponent, type JSONOpList, type } from 'ot-json1'
import type { TreeNode } from '../block/base/treeNode'
import { checkboxOf } from '../block/gfm/checkCascade'
import { createBlock } from '../block/registry'
import type { ScrollPage } from '../block/scrollPage'
import type { IStateOperation } from '../types'
import type { Vorna } from '../vorna'

type Step = JSONOpList[number]
type TextEdit = NonNullable<JSONOpComponent['es']>

const isKey = (step: Step | undefined): step is string | number => typeof step === 'string' || typeof step === 'number'
const isComponent = (step: Step | undefined): step is JSONOpComponent =>
  typeof step === 'object' && !Array.isArray(step)

/** An operation as it reads from one node on: a key, what happens there, and what follows below. */
interface IVisit {
  key: string | number
  here: JSONOpComponent
  below: JSONOpList
}

/** A list goes down one key after the other until it ends in branches, each of which goes on from there. */
function visits(list: JSONOpList): IVisit[] {
  const [key, here] = list
  if (isKey(key))
    return [isComponent(here) ? { key, here, below: list.slice(2) } : { key, here: {}, below: list.slice(1) }]
  return list.flatMap((branch) => {
    if (Array.isArray(branch)) return visits(branch)
    throw new Error('The document as a whole is no block')
  })
}

function childOf(node: TreeNode | null, key: string | number): TreeNode | null {
  return node?.isParent() ? node.queryBlock([key]) : null
}

/** The last branch goes first, so that the offsets of the others hold. */
export function pick(root: ScrollPage, operation: IStateOperation): ScrollPage {
  takeOut(root, operation ?? [])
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
  putIn(root, operation ?? [], vorna)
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
  throw new Error(`Unknown operation path ${key}`)
}

function edit(node: TreeNode | null, operation: TextEdit) {
  const edited = (text: string) => String(type.apply(text, [{ es: operation }]))
  if (node?.is('table.cell')) {
    const align = edited(node.align)
    node.align = align === 'left' || align === 'center' || align === 'right' ? align : 'none'
  } else if (node?.is('code-block')) {
    node.meta.type = edited(node.meta.type) === 'fenced' ? 'fenced' : 'indented'
  } else if (node?.isContent()) {
    // Past the setter, which would record the edit.
    node._text = edited(node._text)
    const { parent } = node
    if (node.is('language-input') && parent?.is('code-block')) parent.meta.lang = node._text
    node.update()
  } else {
    throw new Error('No text to edit')
  }
}
