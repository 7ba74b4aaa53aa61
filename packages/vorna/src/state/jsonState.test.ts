/*
 * Checks how text diffs become operations and how queued edits reach the document. Each test opens
 * paragraphs in a stub engine and queues edits. It then lets a frame or `flush` apply them, and
 * compares the document with the changes that the engine has collected. Later tests dispatch or
 * build whole operations, and check what is copied and what is shared.
 */
import diff from 'fast-diff'
import { describe, expect, it } from 'vitest'
import { StubEngine } from '../../test/support/stubEngine'
import type { IBlockState, ITextOperation } from '../types'
import { diffToTextOp } from './jsonState'

const paragraph = (text: string): IBlockState => ({ name: 'paragraph', text })

/**
 * `type` only queues. Its `old` has to be the text that the edits queued before it leave behind,
 * not what `getState` still shows.
 */
function open(...texts: string[]) {
  const engine = new StubEngine(texts.map(paragraph))
  const { jsonState } = engine.editor
  const type = (path: Array<string | number>, old: string, text: string) =>
    jsonState.editOperation(path, diffToTextOp(diff(old, text)))
  return { engine, jsonState, type }
}

// Retains count code points, so the emoji is 1 although it takes two UTF-16 units. From 'abc' to
// 'ac' the diff ends in a retain for 'c', which is dropped; equal texts therefore give an empty
// list.
it.each<[string, string, ITextOperation]>([
  ['abc', 'abxc', [2, 'x']],
  ['abc', 'ac', [1, { d: 'b' }]],
  ['😀b', '😀xb', [1, 'x']],
  ['', 'a', ['a']],
  ['a', 'a', []],
])('%j to %j as a text operation', (old, text, operation) => {
  expect(diffToTextOp(diff(old, text))).toEqual(operation)
})

describe('queued edits', () => {
  it('become one change per frame', () => {
    const { engine, jsonState, type } = open('ab', 'cd')
    type([0, 'text'], 'ab', 'abx')
    type([0, 'text'], 'abx', 'abxy')
    jsonState.removeOperation([1])
    // Reading the state does not flush, so all three edits still wait here.
    expect(jsonState.getState()).toEqual([paragraph('ab'), paragraph('cd')])
    engine.frame()
    expect(jsonState.getState()).toEqual([paragraph('abxy')])
    expect(engine.changes).toHaveLength(1)
    expect(engine.changes[0]).toMatchObject({ source: 'user', prevDoc: [paragraph('ab'), paragraph('cd')] })
  })

  it('say nothing when they cancel out', () => {
    const { engine, jsonState, type } = open('ab')
    const { revision } = jsonState
    type([0, 'text'], 'ab', 'abx')
    type([0, 'text'], 'abx', 'ab')
    jsonState.flush()
    expect(engine.changes).toEqual([])
    // The composed operation is empty, so the queue returns before it sets a state or announces
    // anything.
    expect(jsonState.revision).toBe(revision)
  })

  it('go with the document that they were made for', () => {
    const { engine, jsonState, type } = open('ab')
    type([0, 'text'], 'ab', 'abx')
    jsonState.setContent([paragraph('new')])
    engine.frame()
    jsonState.flush()
    expect(engine.changes).toEqual([])
    expect(jsonState.getState()).toEqual([paragraph('new')])
  })

  it('reach the document before an operation that is applied at once', () => {
    const { engine, jsonState, type } = open('ab')
    type([0, 'text'], 'ab', 'abx')
    // Building flushes first: 'abx' is already in the document, and the operation only inserts the
    // second paragraph.
    const { op } = jsonState.buildReplaceOp([paragraph('abx'), paragraph('c')])
    jsonState.dispatch(op, 'api')
    expect(jsonState.getState()).toEqual([paragraph('abx'), paragraph('c')])
    expect(engine.changes.map(({ source }) => source)).toEqual(['user', 'api'])
  })

  it('that do not fit are replaced by what the live tree says, and later ones arrive', () => {
    const { engine, jsonState, type } = open('ab')
    engine.editor.scrollPage = {
      map: (read) => ['ab', 'typed'].map((text) => read({ getState: () => paragraph(text) })),
    }
    // There is no block 7, so applying this fails and the states are read from `scrollPage`
    // instead. The change announced is the difference: block 1 inserted.
    type([7, 'text'], '', 'typed')
    jsonState.flush()
    expect(jsonState.getState()).toEqual([paragraph('ab'), paragraph('typed')])
    expect(engine.changes[0]?.doc).toEqual(jsonState.getState())

    // The failed edit left the queue before it was tried, so it cannot spoil this one.
    type([1, 'text'], 'typed', 'typed on')
    jsonState.flush()
    expect(jsonState.getState()[1]).toEqual(paragraph('typed on'))
    engine.editor.history.undo()
    expect(jsonState.getState()).toEqual([paragraph('ab')])
  })

  it('throughout a book are one change', () => {
    // Composed and applied one by one they would take minutes.
    const { engine, jsonState, type } = open(...Array.from({ length: 20_000 }, () => 'word'))
    for (let index = 0; index < 20_000; index++) type([index, 'text'], 'word', 'ward')
    jsonState.flush()
    expect(engine.changes).toHaveLength(1)
    expect(jsonState.state.at(-1)).toEqual(paragraph('ward'))
  })
})

it('announces an empty operation without a change', () => {
  const { engine, jsonState } = open('ab')
  const { revision } = jsonState
  jsonState.dispatch(null)
  // Nothing is applied, so both documents are equal, yet listeners still hear of it.
  expect(engine.changes[0]).toMatchObject({
    op: null,
    source: 'user',
    prevDoc: [paragraph('ab')],
    doc: [paragraph('ab')],
  })
  expect(jsonState.revision).toBe(revision)
})

it('hands out copies and keeps none of what it is given', () => {
  const given = [paragraph('ab'), paragraph('cd')]
  const engine = new StubEngine(given)
  const { jsonState } = engine.editor
  jsonState.removeOperation([1])
  jsonState.flush()
  const [change] = engine.changes
  // A change copies its documents when they are first read and then keeps those copies, so writing
  // into them never reaches the state.
  for (const states of [given, jsonState.getState(), change?.doc ?? [], change?.prevDoc ?? []]) {
    for (const state of states) Object.assign(state, { text: 'changed outside' })
  }
  expect(jsonState.getState()).toEqual([paragraph('ab')])
})

it('takes no half of a character, which would shift every edit behind it', () => {
  const { engine, jsonState, type } = open('a\ud83d b')
  const text = 'a\ufffd b'
  expect(jsonState.getState()).toEqual([paragraph(text)])
  expect(jsonState.markdownToState('a\ud83d b')).toEqual([paragraph(text)])
  // The replacement character counts as one code point, which makes this operation [4, 'c'].
  type([0, 'text'], text, `${text}c`)
  jsonState.flush()
  expect(jsonState.getState()).toEqual([paragraph(`${text}c`)])
  engine.editor.history.undo()
  expect(jsonState.getState()).toEqual([paragraph(text)])
})

it('shares what an operation did not touch', () => {
  const { jsonState, type } = open('ab', 'cd')
  const [, before] = jsonState.state
  type([0, 'text'], 'ab', 'x')
  jsonState.flush()
  // The same object, not just an equal one: whatever is kept under a block's state in a `WeakMap`
  // would be lost otherwise.
  expect(jsonState.state[1]).toBe(before)
})

it.each([
  [['a', 'b'], ['a', 'b'], []],
  [
    ['a', 'b'],
    ['a', 'x', 'c'],
    [1, 2],
  ],
  [['a', 'b', 'c'], ['a'], [1, 2]],
])('replaces %j by %j and touches only %j', (from, to, touched) => {
  const { jsonState } = open(...from)
  const { op, nextState } = jsonState.buildReplaceOp(to.map(paragraph))
  expect(nextState).toEqual(to.map(paragraph))
  // Several branches come as a list of lists, each beginning with its block's index. A single one
  // is flat and begins with the index itself, so it is wrapped first.
  const offsets = (Array.isArray(op?.[0]) ? op : op?.length ? [op] : []).map((branch) => (branch as unknown[])[0])
  expect(offsets).toEqual(touched)
})
