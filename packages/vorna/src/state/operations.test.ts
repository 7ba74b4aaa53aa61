/*
 * Checks the engine's own way of applying, composing and inverting operations against the ot-json1
 * library. Seeded random edits of a small tree are applied by the library to get the expected
 * document, and the engine must reach the same one. Two further tests cover text edits that are
 * joined without composing, and operations that must throw.
 */
import { editOp, insertOp, type JSONOp, removeOp, replaceOp, type } from 'ot-json1'
import { expect, it } from 'vitest'
import { choices } from '../../test/support/choices'
import { applyOperation, composeAll, invertBlocks } from './operations'

/** Random edits of a small tree, each made for the document that the ones before it leave. */
function randomEdits(seed: number, count: number) {
  const { below, pick } = choices(seed)
  const leaf = () => ({ name: 'p', text: pick(['one', '二月', '😀 x']), meta: { checked: false } })
  const start = Array.from({ length: 4 }, () => ({ name: 'q', children: [leaf(), leaf()] }))
  let doc: typeof start = structuredClone(start)
  const operations: JSONOp[] = []
  for (let edit = 0; edit < count; edit++) {
    const outer = below(doc.length)
    const children = doc[outer]?.children ?? []
    const inner = below(children.length)
    const child = children[inner]
    const path = [outer, 'children', inner]
    const possible: JSONOp[] = [
      insertOp([below(doc.length + 1)], { name: 'q', children: [leaf()] }),
      insertOp([outer, 'children', below(children.length + 1)], leaf()),
    ]
    // One outer block always remains, so there is a place to go on from. Its children can all go,
    // and then only insertions and this removal are possible.
    if (doc.length > 1) possible.push(removeOp([outer]))
    if (child) {
      const { checked } = child.meta
      // The flag can be replaced by false, so an insertion must be told by undefined and not by a
      // falsy value. The text edit keeps one code point and replaces the second: in "😀 x" that is
      // the space, at UTF-16 index 2.
      possible.push(
        removeOp(path),
        replaceOp(path, child, leaf()),
        replaceOp([...path, 'meta', 'checked'], checked, !checked),
        editOp([...path, 'text'], 'text-unicode', [1, { d: [...child.text][1] ?? '' }, 'new']),
      )
    }
    const operation = pick(possible)
    doc = type.apply(doc, operation) as typeof start
    operations.push(operation)
  }
  return { start, operations, end: doc }
}

it('composes and applies as the library does, one by one or all at once', () => {
  for (let seed = 0; seed < 2000; seed++) {
    const { start, operations, end } = randomEdits(seed, 1 + (seed % 12))
    const before = structuredClone(start)
    expect(operations.reduce<unknown>((state, operation) => applyOperation(state, operation), start)).toEqual(end)
    const composed = composeAll(operations)
    expect(applyOperation(start, composed)).toEqual(end)
    expect(applyOperation(end, type.invertWithDoc(composed, start))).toEqual(start)
    // Null as soon as the composed operation reaches below the outermost blocks, so this is
    // checked only for some seeds.
    const inverse = invertBlocks(composed, start as never)
    if (inverse) expect(applyOperation(end, inverse)).toEqual(start)
    // Applying must copy what it changes and leave the given document alone.
    expect(start).toEqual(before)
  }
})

it('joins edits of many texts as composing them would', () => {
  // In document order, "meta" before "text" included; otherwise composeAll would compose by halves
  // instead of joining. Paths that begin alike must become branches.
  const paths = [
    [0, 'children', 0, 'text'],
    [0, 'children', 2, 'text'],
    [1, 'text'],
    [4, 'meta', 'lang'],
    [4, 'text'],
  ]
  const edits = paths.map((path) => editOp(path, 'text-unicode', ['x']))
  expect(composeAll(edits)).toEqual(edits.reduce(type.compose))
})

it('refuses what does not fit', () => {
  const doc = [{ name: 'p', text: 'a' }]
  // In turn: no block to remove, no text to edit, and no container to insert into.
  for (const operation of [
    removeOp([1]),
    editOp([1, 'text'], 'text-unicode', ['x']),
    insertOp([3, 'children', 0], 1),
  ]) {
    expect(() => applyOperation(doc, operation)).toThrow()
  }
})
