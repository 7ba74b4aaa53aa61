/*
 * Drives the undo history through a stub engine and compares the documents, carets and stacks that
 * it leaves. Scripted cases go through a small writer that types letter by letter at the end of
 * one paragraph, with a frame after each letter and a clock that the test moves. Seeded random
 * runs then edit nested blocks, replace documents, undo and redo, and check that both ends can be
 * reached again. An edit without a frame after it still waits, which some cases use on purpose.
 */
import diff from 'fast-diff'
import { type } from 'ot-json1'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { choices } from '../../test/support/choices'
import { StubEngine } from '../../test/support/stubEngine'
import { type IBlockState, type IHistorySelection, SelectionCaretType, SelectionDirection } from '../types'
import { DEFAULT_OPTIONS } from './history'
import { diffToTextOp, JSONState } from './jsonState'
import { applyOperation } from './operations'

beforeEach(() => {
  // Only the date is faked, and it starts far from 0. A cutoff sets the start of the open step to
  // 0, so with a clock below the delay of 1000 the next change would still join.
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 })
})
afterEach(() => {
  vi.useRealTimers()
})

const paragraph = (text: string): IBlockState => ({ name: 'paragraph', text })
const caret = (offset: number): IHistorySelection => ({
  anchor: { offset, path: [0, 'text'] },
  focus: { offset, path: [0, 'text'] },
  isCollapsed: true,
  isSelectionInSameBlock: true,
  direction: SelectionDirection.NONE,
  type: SelectionCaretType.CARET,
})

/** One paragraph and someone who types at its end. */
class Writer {
  engine: StubEngine
  constructor(
    public text = '',
    options = DEFAULT_OPTIONS,
  ) {
    this.engine = new StubEngine([paragraph(text)], options)
  }
  get history() {
    return this.engine.editor.history
  }
  get document(): string {
    return this.engine.editor.jsonState.getMarkdown().trimEnd()
  }
  #become(text: string, inputType: string, data: string | null) {
    // The boundary comes before the edit, or a blank would join the step that it should end. The
    // caret is set before the frame, because recording reads it as the place that the step left.
    this.history.markInputBoundary(inputType, data)
    this.engine.editor.jsonState.editOperation([0, 'text'], diffToTextOp(diff(this.text, text)))
    this.text = text
    this.engine.selection = caret(text.length)
    this.engine.frame()
  }
  type(text: string) {
    for (const letter of text) this.#become(this.text + letter, 'insertText', letter)
    return this
  }
  backspace() {
    this.#become(this.text.slice(0, -1), 'deleteContentBackward', null)
    return this
  }
  wait(milliseconds: number) {
    vi.advanceTimersByTime(milliseconds)
    return this
  }
  /** What follows is another step. */
  apart() {
    this.history.cutoff()
    return this
  }
  /** The document after each undo, until nothing is left to undo. */
  undoAll(): string[] {
    const documents: string[] = []
    // A step that does not fit clears both stacks, so this loop ends in that case too.
    while (this.history.canUndo) {
      this.history.undo()
      documents.push(this.document)
    }
    return documents
  }
}

describe('a step', () => {
  // The documents are listed newest step first, without the text as it was written. In the third
  // row the letters come at 0, 600 and 1200 ms: the second joins, the third is past 1000 ms from
  // the first, so undoing gives two letters and then none.
  it.each<[string, (writer: Writer) => void, string[]]>([
    ['holds what is typed within a second', (writer) => writer.type('+').wait(900).type('b'), ['']],
    [
      'holds a word, however slowly it is typed',
      (writer) => writer.type('a').wait(9000).type('b').type(' c'),
      ['ab', ''],
    ],
    [
      'is counted from its first change',
      (writer) => writer.type('語').wait(600).type('語').wait(600).type('語'),
      ['語語', ''],
    ],
    [
      'ends when the clock is set back',
      (writer) => {
        writer.type('%')
        // The distance is 500,000 ms whichever way the clock went. A plain difference would be
        // negative, thus below the delay, and "b" would join. The "%" before it is no word
        // character, so the rule for slowly typed words stays out of this.
        vi.setSystemTime(500_000)
        writer.type('b').apart().type('c')
      },
      ['%b', '%', ''],
    ],
    ['ends before white space', (writer) => writer.type('one two'), ['one', '']],
    ['ends where typing turns into deleting', (writer) => writer.type('abc').backspace(), ['abc', '']],
  ])('%s', (_, write, documents) => {
    const writer = new Writer()
    write(writer)
    expect(writer.undoAll()).toEqual(documents)
  })

  it('that cancels out leaves the one before it closed', () => {
    const writer = new Writer().type('a').apart()
    writer.engine.editor.jsonState.editOperation([0, 'text'], [1, 'x'])
    writer.engine.frame()
    // This joins the step of the insertion, and together they come to nothing, so no entry is
    // pushed. The step of "a" is on top again; if it were still open, "b" would join it and one
    // undo would empty the text.
    writer.engine.editor.jsonState.editOperation([0, 'text'], [1, { d: 'x' }])
    writer.engine.frame()
    writer.type('b')
    expect(writer.undoAll()).toEqual(['a', ''])
  })
})

it('keeps a hundred steps', () => {
  const writer = new Writer()
  for (let step = 0; step < 101; step++) writer.type('a').apart()
  expect(writer.undoAll()).toHaveLength(100)
  // The first of the 101 steps was dropped from the bottom of the stack, so its letter can no
  // longer be taken back.
  expect(writer.document).toBe('a')
})

it('undoes what still waits for its frame, and loses what could be redone', () => {
  const writer = new Writer('a')
  writer.type('b').apart().type('c')
  writer.history.undo()
  writer.engine.editor.jsonState.editOperation([0, 'text'], ['x'])
  // The redo first flushes the waiting "x", which is recorded as a new step and empties the redo
  // stack. Nothing is left to redo, so "c" does not return.
  writer.history.redo()
  expect(writer.document).toBe('xab')
  writer.history.undo()
  expect(writer.document).toBe('ab')
})

it('what comes to nothing leaves what could be redone', () => {
  const writer = new Writer('a')
  writer.type('b').apart()
  writer.history.undo()
  const { jsonState } = writer.engine.editor
  jsonState.editOperation([0, 'text'], [1, '****'])
  writer.engine.frame()
  // The frame before has recorded the asterisks and set the undone "b" aside. Their removal is
  // joined to that step, which cancels out, and the history puts "b" back on the redo stack.
  writer.history.inNewestStep(() => jsonState.editOperation([0, 'text'], [1, { d: '****' }]))
  expect(writer.history.canUndo).toBe(false)
  writer.history.redo()
  expect(writer.document).toBe('ab')
})

it('leads to where each step happened, both ways', () => {
  const writer = new Writer().type('a').apart().type('b').apart().type('c')
  const { engine, history } = writer
  writer.undoAll()
  // The caret is moved away, so that the offsets 1, 2 and 3 of the redone steps must come from the
  // entries. The undefined one is the first step, before which no selection had been noted.
  engine.selection = caret(0)
  while (history.canRedo) history.redo()
  history.undo()
  expect(engine.restored.map(({ selection }) => selection?.anchor.offset)).toEqual([2, 1, undefined, 1, 2, 3, 2])
})

it('takes a replaced document back in one step, and lets nothing join it', () => {
  const writer = new Writer('old').type('!')
  const { jsonState } = writer.engine.editor
  const { op, prevState } = jsonState.buildReplaceOp('# new\n\ntext\n')
  // The step is recorded first, while the old text can still be kept, and the operation is then
  // applied with recording suppressed, or the replacement would stand on the stack twice.
  writer.history.recordRebuild(op, prevState, caret(1))
  writer.history.suppressRecording(() => jsonState.dispatch(op, 'api'))
  jsonState.editOperation([1, 'text'], ['more '])
  writer.engine.frame()
  expect(writer.undoAll()).toEqual(['# new\n\ntext', 'old!', 'old'])
  expect(writer.engine.restored.map(({ isRebuilt }) => isRebuilt)).toEqual([false, true, false])
  while (writer.history.canRedo) writer.history.redo()
  expect(writer.document).toBe('# new\n\nmore text')
})

it('goes on from a snapshot that went through JSON', () => {
  const writer = new Writer().type('a').apart().type('b')
  writer.history.undo()
  const snapshot = JSON.parse(JSON.stringify(writer.history.getHistory()))
  // The operations hold paths and offsets, so the other document must read "a", as the first did
  // when the snapshot was taken.
  const other = new Writer('a')
  other.history.setHistory(snapshot)
  other.history.redo()
  expect(other.document).toBe('ab')
  expect(other.undoAll()).toEqual(['a', ''])
})

it('with userOnly keeps the changes of others', () => {
  const writer = new Writer('text', { ...DEFAULT_OPTIONS, userOnly: true }).type('!')
  // The seven characters put in front move the recorded step along: its removal of "!" goes from
  // offset 4 to 11. Unmoved, it would take a letter out of the others' word.
  writer.engine.editor.jsonState.dispatch([0, 'text', { es: ['theirs '] }], 'api')
  writer.history.undo()
  expect(writer.document).toBe('theirs text')
})

it('forgets steps that fit no more', () => {
  const writer = new Writer().type('a')
  writer.engine.editor.jsonState.setContent([paragraph('x'), paragraph('y')])
  writer.history.setHistory({
    stack: { undo: [{ operation: [5, 'children', 1, { r: true }], selection: null }], redo: [] },
    lastRecorded: 0,
    selectionStack: [],
  })
  // The document has two blocks and the step reaches into a sixth. The failure shows before
  // anything is dispatched, so the text stays, and the history gives up both stacks.
  writer.history.undo()
  expect(writer.document).toBe('x\n\ny')
  expect([writer.history.canUndo, writer.history.canRedo]).toEqual([false, false])
})

it('lets the others hear of a change that it cannot take back', () => {
  const writer = new Writer('a').type('b')
  const op = [5, { r: true }]
  // The operation cannot be inverted against an empty state. The history catches that in its own
  // listener and clears itself, so the later listener still gets the change; the other one counted
  // is the letter "b".
  writer.engine.eventCenter.emit('json-change', { op, source: 'user', prevDoc: [], doc: [], prevState: [], state: [] })
  expect(writer.engine.changes).toHaveLength(2)
  expect(writer.history.canUndo).toBe(false)
})

/** Blocks of a few kinds, nested at will. */
function randomBlocks({ below, pick }: ReturnType<typeof choices>) {
  const word = () => pick(['one', 'zwei', '三', '😀', '**b**', ''])
  const block = (depth = 0): IBlockState => {
    // Quotes nest two deep at most and have at least one child. An undo that left an empty one
    // would be refused.
    if (depth < 2 && below(3) === 0) {
      return { name: 'block-quote', children: Array.from({ length: 1 + below(3) }, () => block(depth + 1)) }
    }
    if (below(4) === 0) return { name: 'atx-heading', meta: { level: 2 }, text: `## ${word()}` }
    return paragraph(`${word()} ${word()}`)
  }
  return { word, block, blocks: () => Array.from({ length: 1 + below(6) }, () => block()) }
}

it('gives both ends of long random runs back exactly', () => {
  for (let seed = 0; seed < 60; seed++) {
    const random = choices(seed)
    const { below } = random
    const { word, block, blocks } = randomBlocks(random)
    // With the default limit the oldest steps could fall off during 150 rounds, and the start
    // would be out of reach.
    const engine = new StubEngine(blocks(), { ...DEFAULT_OPTIONS, maxStack: 1000 })
    const { jsonState, history } = engine.editor
    const start = jsonState.getState()

    for (let step = 0; step < 150; step++) {
      vi.advanceTimersByTime(below(700))
      // The edits of one frame are made one after the other, each for the document as it then is.
      let state = jsonState.state
      for (let edits = below(4); edits > 0; edits--) {
        const offset = below(state.length)
        const target = state[offset]
        const kind = below(5)
        // With a single block left the edit is an insertion, so the document never becomes empty.
        // The history takes an empty result for a step that does not fit and clears itself.
        if (kind === 0 || state.length < 2) jsonState.insertOperation([below(state.length + 1)], block())
        else if (kind === 1) jsonState.removeOperation([offset])
        else if (target?.name === 'block-quote') {
          jsonState.insertOperation([offset, 'children', below(target.children.length + 1)], block(1))
        } else if (target && 'text' in target) {
          // Splitting by code points keeps the two halves of an emoji together.
          const characters = [...target.text]
          const text = [...characters.slice(0, below(4)), word(), ...characters.slice(below(6))].join('')
          // Without an edit there is no new operation, and the line below the branches must not
          // apply the last one again.
          if (text === target.text) continue
          jsonState.editOperation([offset, 'text'], diffToTextOp(diff(target.text, text)))
        }
        // The expected document is built one operation at a time, to compare with what the flush
        // makes of them together.
        state = applyOperation(state, jsonState._operationCache.at(-1) ?? null)
      }
      jsonState.flush()
      expect(jsonState.state).toEqual(state)

      if (below(12) === 0) {
        const { op, prevState } = jsonState.buildReplaceOp(blocks())
        history.recordRebuild(op, prevState, null)
        history.suppressRecording(() => jsonState.dispatch(op, 'api'))
      }
      if (below(15) === 0) for (let times = below(4); times > 0; times--) history.undo()
      if (below(15) === 0) for (let times = below(4); times > 0; times--) history.redo()
    }

    // Redoing everything first makes the newest state the end; otherwise steps undone in the last
    // rounds would still lie beyond it.
    while (history.canRedo) history.redo()
    const end = jsonState.getState()
    while (history.canUndo) history.undo()
    expect(jsonState.getState()).toEqual(start)
    while (history.canRedo) history.redo()
    expect(jsonState.getState()).toEqual(end)
  }
})

it('takes a random document back from any other', () => {
  for (let seed = 0; seed < 500; seed++) {
    const { blocks } = randomBlocks(choices(seed))
    const engine = new StubEngine(blocks())
    const { jsonState } = engine.editor
    const old = jsonState.getState()
    const next = blocks()
    const { op, prevState } = jsonState.buildReplaceOp(next)
    // Two equal random documents leave nothing to replace or take back.
    if (op?.length === 0) continue
    type.checkValidOp(op)
    jsonState.dispatch(op, 'api')
    expect(jsonState.state).toEqual(next)
    jsonState.dispatch(JSONState.invert(op, prevState), 'api')
    expect(jsonState.state).toEqual(old)
  }
})
