/*
 * Moves the caret from a line and column of the Markdown into the live document and back, and
 * checks that both directions agree. The first cases look at the path and offset reached from a
 * place in the text; the later ones set a cursor and expect the same one to be read again. The
 * rest cover refused lines, undo and listeners, edits not yet flushed, and carets stored as block
 * paths.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/** Every place in a text, but not between the halves of a surrogate pair. */
const placesIn = (text: string) =>
  text.split('\n').flatMap((line, index) => [...Array(line.length + 1).keys()].map((ch) => ({ line: index, ch })))

describe('the caret between source mode and the live document', () => {
  it.each([
    ['a heading', '# Title', 0, 2, [0, 'text'], 2],
    ['a second line', 'a\nb', 1, 0, [0, 'text'], 2],
    ['a list item', '- one\n- two', 1, 2, [0, 'children', 1, 'children', 0, 'text'], 0],
    ['in front of a list marker', '- one\n- two', 1, 0, [0, 'children', 1, 'children', 0, 'text'], 0],
    ['a nested quote', '> - one\n> - two', 1, 5, [0, 'children', 0, 'children', 1, 'children', 0, 'text'], 1],
    ['a task', '- [ ] one\n- [x] two', 1, 6, [0, 'children', 1, 'children', 0, 'text'], 0],
    ['a table cell', '| a   | b   |\n| --- | --- |\n| cc  | d   |', 2, 9, [0, 'children', 1, 'children', 1, 'text'], 1],
    ['a fence', '```js\nx\n```', 0, 4, [0, 'meta', 'lang'], 1],
    ['code', '```js\nxy\n```', 1, 1, [0, 'text'], 1],
    ['past the end of a line', 'short\n\nnext', 0, 500, [0, 'text'], 5],
    ['before its start', 'short', 0, -3, [0, 'text'], 0],
    ['an empty line', 'above\n\n\nbelow', 1, 0, [0, 'text'], 5],
    ['an empty first line', '\n\ntext', 0, 0, [0, 'text'], 0],
    ['an empty line in a list', '- one\n\n- two', 1, 0, [0, 'children', 0, 'children', 0, 'text'], 3],
    ['the rule of a table', '|a|b|\n|-|:-:|\n|c|d|', 1, 0, [0, 'children', 1, 'children', 0, 'text'], 0],
    ['before a row', '| a | b |\n|-|-|', 0, 0, [0, 'children', 0, 'children', 0, 'text'], 0],
    ['behind a row', '| a | b |\n|-|-|', 0, 9, [0, 'children', 0, 'children', 1, 'text'], 1],
    ['a closing fence', '```js\ncode\n```', 2, 1, [0, 'text'], 4],
    ['a formula', '$$\nx\n$$', 0, 1, [0, 'text'], 0],
    ['front matter', '---\na:\n  - bc\n---\n\nd', 2, 5, [0, 'text'], 8],
    ['an empty item', '- one\n- ', 1, 2, [0, 'children', 1, 'children', 0, 'text'], 0],
  ])('%s', (_name, text, line, ch, path, offset) => {
    // Another caret sign is needed because the bars of tables belong to the text here.
    const editor = mount(text, { caret: '‸' })
    expect(editor.vorna.setCursorByOffset({ anchor: { line, ch }, focus: { line, ch } })).toBe(true)
    expect(editor.vorna.getSelection()?.anchor).toMatchObject({ path, offset })
  })

  it('refuses lines that the text does not have', () => {
    const editor = mount('one\n\ntwo|')
    // The focus is valid each time: one bad end is enough to refuse both. A column out of range is
    // clamped instead, as the rows with 500 and -3 show.
    for (const line of [-1, 0.5, 99]) {
      expect(editor.vorna.setCursorByOffset({ anchor: { line, ch: 0 }, focus: { line: 0, ch: 0 } })).toBe(false)
    }
    expect(editor.marked()).toBe('one\n\ntwo|')
  })

  it.each([
    'Some **bold** [link](https://a.b) $x$ 🌲\nsecond  \nthird\n\n> - quoted\n> - more\n\n- [ ] task\n- [ ] done\n\n| a   | b   |\n| --- | --- |\n| c   | d   |\n\n```js\ncode\n```\n',
    // As no writer but its author lays it out.
    '|a|long|\n|-|-|\n|1|2|\nlast row|x\n\n\n\n>quote\n>- in it\n\n* item  two\nend\n\n\n~~~ js\n\nb\n\n\n c\n\n~~~\nTitle\n===\n\n> quoted\nlazy words\n\n- item\nlazy too\n',
  ])('keeps the letter on the way there and back', (text) => {
    const editor = mount(text, { caret: '‸', trimUnnecessaryCodeBlockEmptyLines: true })
    // Only places before a letter, digit or underscore must come back exactly; blanks and markers
    // may be answered with a place nearby.
    const letters = placesIn(text).filter(({ line, ch }) => /\w/.test(text.split('\n')[line]?.[ch] ?? ''))
    for (const place of letters) {
      editor.vorna.setCursorByOffset({ anchor: place, focus: place })
      expect(editor.vorna.getCursorOffset()).toEqual({ anchor: place, focus: place })
    }
    expect(editor.vorna.getText()).toBe(text)
  })

  it.each([
    ['# Title', 0],
    ['# Title', 1],
    ['> one\n>\n> ## Title', 2],
    ['- # Title', 2],
    ['#tag', 0],
  ])('keeps a caret before or in the marker of %j', (text, ch) => {
    const editor = mount(`first\n\n${text}\n\nlast\n`, { caret: '‸' })
    const place = { line: text.split('\n').length + 1, ch }
    editor.vorna.setCursorByOffset({ anchor: place, focus: place })
    // Reading back puts the marker behind the "#" and subtracts the difference. For column 1 of "#
    // Title" it is written at 2, and 2 - 1 gives 1 again.
    expect(editor.vorna.getCursorOffset()).toEqual({ anchor: place, focus: place })
  })

  it('keeps both ends of a selection between two cells', () => {
    const text = '| a   | b   |\n| --- | --- |\n| c   | d   |\n'
    const editor = mount(text, { caret: '‸' })
    // The ends stand behind "a" and behind "d", in two different blocks.
    const cursor = { anchor: { line: 0, ch: 3 }, focus: { line: 2, ch: 9 } }
    editor.vorna.setCursorByOffset(cursor)
    expect(editor.vorna.getCursorOffset()).toEqual(cursor)
    expect(editor.vorna.getSelection()?.isSelectionInSameBlock).toBe(false)
  })

  it('leaves undo, the document and its listeners alone', async () => {
    const editor = mount('one|\n\ntwo')
    await editor.press('x')
    let changes = 0
    editor.vorna.on('json-change', () => changes++)
    editor.vorna.setCursorByOffset({ anchor: { line: 2, ch: 1 }, focus: { line: 2, ch: 1 } })
    editor.vorna.getCursorOffset()
    expect(changes).toBe(0)
    // One undo must take back the x, so placing the caret may not have added a step of its own.
    editor.vorna.undo()
    expect(editor.markdown).toBe('one\n\ntwo\n')
  })

  it('counts an edit that still waits for its frame', async () => {
    const editor = mount('one|')
    const content = editor.vorna.editor.scrollPage?.firstContentInDescendant()
    if (content) content.text = 'longer one'
    // Offset 10 exists only in the new text. Read against the old state "one", it would be clamped
    // to 3, so the edit has to be flushed first.
    content?.setCursor(10, 10, true)
    expect(editor.vorna.getCursorOffset()?.anchor).toEqual({ line: 0, ch: 10 })
  })
})

describe('a stored caret', () => {
  it('comes back by its paths', () => {
    const editor = mount('one\n\ntwo')
    const { vorna } = editor
    // Within one block the offsets are sorted, so 3 and 1 mark 1 to 3.
    vorna.setCursor({ anchor: { offset: 3 }, focus: { offset: 1 }, anchorPath: [1, 'text'], focusPath: [1, 'text'] })
    expect(editor.marked()).toBe('one\n\nt|wo|')
    // Between two blocks the order is kept, and the selection runs backward.
    vorna.setCursor({ anchor: { offset: 1 }, focus: { offset: 2 }, anchorPath: [1, 'text'], focusPath: [0, 'text'] })
    expect(vorna.getSelection()?.direction).toBe('backward')
    expect(editor.marked()).toBe('on|e\n\nt|wo')
    // No block stands at this path, so the selection stays as it was.
    vorna.setCursor({ start: { offset: 0 }, path: [9, 'text'] })
    expect(editor.marked()).toBe('on|e\n\nt|wo')
  })
})
