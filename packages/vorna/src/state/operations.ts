/**
 * The transform library's operations, as the engine makes them: values inserted and removed, texts edited,
 * nothing ever moved. Composing and inverting are the library's; its own `apply` copies the list of all
 * blocks once for each block that an operation touches, which for a book takes half a minute.
 */
import { type JSONOpComponent, type JSONOpList, type } from 'ot-json1'
import type { IBlockState, IStateOperation } from '../types'

type Key = string | number
type Step = JSONOpList[number]

const isKey = (step: Step | undefined): step is Key => typeof step === 'string' || typeof step === 'number'
const isComponent = (step: Step | undefined): step is JSONOpComponent =>
  typeof step === 'object' && !Array.isArray(step)

/** An operation as it reads from one value on: a key in it, what happens there, and what follows below. */
interface IVisit {
  key: Key
  here: JSONOpComponent
  below: JSONOpList
}

/** A list goes down one key after the other until it ends in branches, each of which goes on from there. */
export function visits(list: JSONOpList): IVisit[] {
  const [key, here] = list
  if (isKey(key)) {
    return [isComponent(here) ? { key, here, below: list.slice(2) } : { key, here: {}, below: list.slice(1) }]
  }
  return list.flatMap((branch) => {
    if (Array.isArray(branch)) return visits(branch)
    throw new Error('An operation must not replace the document as a whole')
  })
}

/** An operation without components is no change either, and the library refuses it. */
export function isEmptyOperation(operation: IStateOperation | undefined): operation is null | undefined | [] {
  return !operation || operation.length === 0
}

/** Operations count code points. */
export function applyText(text: string, operation: NonNullable<JSONOpComponent['es']>): string {
  let result = ''
  let at = 0
  for (const part of operation) {
    if (typeof part === 'string') {
      result += part
      continue
    }
    const start = at
    if (typeof part === 'object' && typeof part.d === 'string') at += part.d.length
    else
      for (let left = Number(typeof part === 'object' ? part.d : part); left > 0; left--) at += isPair(text, at) ? 2 : 1
    if (at > text.length) throw new Error('The edit is too long for this text')
    if (typeof part === 'number') result += text.slice(start, at)
  }
  return result + text.slice(at)
}

const isPair = (text: string, at: number) => (text.charCodeAt(at) & 0xfc00) === 0xd800

/** The next document, which shares with this one whatever the operation does not touch. */
export function applyOperation<T>(doc: T, operation: IStateOperation, editText = applyText): T {
  if (!operation) return doc
  return putIn(takeOut(doc, operation), operation, editText) as T
}

type Container = unknown[] | Record<string, unknown>

function isContainer(value: unknown): value is Container {
  return typeof value === 'object' && value !== null
}

function copyContainer(container: Container): Container {
  return Array.isArray(container) ? container.slice() : { ...container }
}

function read(container: Container, key: Key): unknown {
  return Reflect.get(container, key)
}

/** Removals name the places of the old document, so the last one goes first. */
function takeOut(value: unknown, list: JSONOpList): unknown {
  if (!isContainer(value)) return value
  let next = value
  for (const { key, here, below } of visits(list).reverse()) {
    const old = read(next, key)
    const child = takeOut(old, below)
    if (child === old && here.r === undefined) continue
    if (next === value) next = copyContainer(value)
    if (here.r === undefined) Reflect.set(next, key, child)
    else if (old === undefined) throw new Error(`Nothing to remove at ${key}`)
    else if (Array.isArray(next)) next.splice(Number(key), 1)
    else Reflect.deleteProperty(next, key)
  }
  return next
}

/** Insertions and edits name the places of the new document, so the first one goes first. */
function putIn(value: unknown, list: JSONOpList, editText: typeof applyText): unknown {
  let next = value
  for (const { key, here, below } of visits(list)) {
    if (here.p !== undefined || here.d !== undefined) throw new Error('Nothing is ever moved')
    const isInsertion = here.i !== undefined
    const old = isInsertion ? here.i : isContainer(next) ? read(next, key) : undefined
    if (here.es && typeof old !== 'string') throw new Error('No text to edit')
    const edited = here.es ? editText(old as string, here.es) : old
    const child = putIn(edited, below, editText)
    if (child === old && !isInsertion) continue
    if (!isContainer(next)) throw new Error(`Nothing to insert into at ${key}`)
    const copy: Container = next === value ? copyContainer(next) : next
    if (isInsertion && Array.isArray(copy)) copy.splice(Number(key), 0, child)
    else Reflect.set(copy, key, child)
    next = copy
  }
  return next
}

/** One operation for several branches, each of which goes on from the same place. */
export const together = (branches: JSONOpList[]): IStateOperation =>
  branches.length > 1 ? branches : (branches[0] ?? null)

/** What happens to siblings in a row, the path being that of the first. */
export function rowOperation(path: readonly Key[], components: readonly JSONOpComponent[]): IStateOperation {
  const start = Number(path.at(-1))
  const row = together(components.map((component, index): JSONOpList => [start + index, component]))
  return row && [...path.slice(0, -1), ...row]
}

/**
 * The inverse of an operation that only puts in and takes out outermost blocks, or null. The library's copies the
 * list of all blocks for each one.
 */
export function invertBlocks(operation: IStateOperation, doc: readonly IBlockState[]): IStateOperation {
  const steps = operation ? visits(operation) : []
  if (steps.some(({ here, below }) => below.length > 0 || here.es !== undefined)) return null
  const branches = steps.map(({ key, here }): JSONOpList => {
    const old = here.r === undefined ? undefined : doc[Number(key)]
    return [key, { ...(here.i !== undefined && { r: true }), ...(old && { i: old }) }]
  })
  return together(branches)
}

/** The inverse of an operation that only edits texts, and says what it takes out of them; null for any other. */
export function invertTexts(operation: IStateOperation): IStateOperation {
  if (!operation) return null
  const inverse: JSONOpList = []
  for (const step of operation) {
    const inverted = isKey(step) ? step : Array.isArray(step) ? invertTexts(step) : invertEdit(step)
    if (inverted === null) return null
    inverse.push(inverted)
  }
  return inverse
}

function invertEdit({ es, ...rest }: JSONOpComponent): JSONOpComponent | null {
  if (!es || Object.keys(rest).length > 0) return null
  const inverse: NonNullable<JSONOpComponent['es']> = []
  for (const part of es) {
    if (typeof part === 'object' && typeof part.d !== 'string') return null
    inverse.push(typeof part === 'object' ? String(part.d) : typeof part === 'string' ? { d: part } : part)
  }
  return { es: inverse }
}

/**
 * One operation for a whole frame. Edits of different texts, in order, are only put together: a replacement
 * throughout a book makes thousands of them. Everything else composes by halves, so that no operation meets
 * an ever longer one.
 */
export function composeAll(operations: readonly IStateOperation[]): IStateOperation {
  if (operations.length < 2) return operations[0] ?? null
  if (operations.every((operation, index) => isTextEdit(operation) && isAfter(operation, operations[index - 1]))) {
    return join(operations.filter(isTextEdit), 0)
  }
  const middle = operations.length >> 1
  return type.compose(composeAll(operations.slice(0, middle)), composeAll(operations.slice(middle))) ?? null
}

function isTextEdit(operation: IStateOperation | undefined): operation is JSONOpList {
  const component = operation?.at(-1)
  return isComponent(component) && component.es !== undefined && (operation?.slice(0, -1).every(isKey) ?? false)
}

/** Whether the first text stands behind the second one in the document. */
function isAfter(operation: JSONOpList, previous: IStateOperation | undefined): boolean {
  if (!previous) return true
  const depth = operation.findIndex((key, index) => key !== previous[index])
  const [key, before] = [operation[depth], previous[depth]]
  if (typeof key === 'number' && typeof before === 'number') return key > before
  return typeof key === 'string' && typeof before === 'string' && key > before
}

/** Texts that share the beginning of their paths become branches below it. */
function join(edits: JSONOpList[], depth: number): JSONOpList {
  const branches: JSONOpList[] = []
  for (let start = 0, end = 0; start < edits.length; start = end) {
    const key = edits[start]?.[depth]
    while (end < edits.length && edits[end]?.[depth] === key) end++
    const below = edits.slice(start, end)
    const [only = []] = below
    branches.push(below.length === 1 ? only.slice(depth) : [...only.slice(depth, depth + 1), ...join(below, depth + 1)])
  }
  const [only = []] = branches
  return branches.length === 1 ? only : branches
}
