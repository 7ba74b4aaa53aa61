/*
 * Drives an editor mounted in a real browser with clipboard events, keys and mouse events, and
 * compares the Markdown, the caret and the selected cells that result. The table tests share one
 * fixture, in which a drag from cell to cell makes the selection that copy, cut, paste and typing
 * then work on. The tests in suggest mode collect the reasons for which edits were refused. The
 * last one sends its events to a field outside the editor, which must leave them alone.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { copy, paste } from '../../test/support/clipboard'
import { mount, unmountAll } from '../../test/support/editor'
import { CopyType } from '../types'

afterEach(unmountAll)

describe('cells', () => {
  // The `^` marks the caret for `mount` and takes up one column of the padding. With a space in
  // its place the table is spelled just as the editor writes it, which the comparisons after an
  // undo rely on.
  const TABLE = '| a^  | b   | c   |\n| --- | --- | --- |\n| d   | e   | f   |\n| g   | h   | i   |'
  const select = async (from: [number, number], to: [number, number]) => {
    const editor = mount(`x\n\n${TABLE}\n\ny`, { caret: '^' })
    const cells = [...editor.vorna.domNode.querySelectorAll('tr')].map((row) => [...row.children])
    const at = ([row, column]: [number, number]) => cells[row]?.[column] as HTMLElement
    // Aims at the middle of the cell. `buttons: 1` tells the move that the main button is still
    // held, which makes it a drag.
    const box = (element: HTMLElement) => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return { clientX: x + width / 2, clientY: y + height / 2, bubbles: true, button: 0, buttons: 1 }
    }
    at(from).dispatchEvent(new MouseEvent('mousedown', box(at(from))))
    at(to).dispatchEvent(new MouseEvent('mousemove', box(at(to))))
    at(to).dispatchEvent(new MouseEvent('mouseup', box(at(to))))
    const selected = () => editor.vorna.domNode.querySelectorAll('.vn-table-cell-selected').length
    return { editor, selected }
  }

  test('are copied as a table, one of them as text', async () => {
    // Dragged backwards, from `h` up to `d`: two rows by two columns are 4 cells. A Markdown table
    // needs a head, so the first selected row becomes it.
    const { editor, selected } = await select([2, 1], [1, 0])
    expect(selected()).toBe(4)
    expect(copy(editor)).toEqual({ text: '| d   | e   |\n| --- | --- |\n| g   | h   |\n', html: '' })
    editor.vorna.editor.selection.table.clear()
    editor.vorna.editor.scrollPage?.find(1)?.firstContentInDescendant()?.setCursor(0, 0)
    editor.vorna.selectAll()
    expect(copy(editor).text).toBe('a')
    editor.vorna.editor.clipboard.copyType = CopyType.COPY_AS_HTML
    expect(copy(editor).text).toBe('<p>a</p>\n')
  })

  test('are emptied by the first key, and removed by the next one', async () => {
    const { editor, selected } = await select([0, 0], [2, 1])
    // Three rows by two columns are 6 cells. The first key only empties them and keeps them
    // selected, so that the next one can take both columns out. These are two steps for undo.
    await editor.press('{Delete}')
    expect(editor.markdown).toContain('|     |     | f   |')
    expect(selected()).toBe(6)
    await editor.press('{Backspace}')
    expect(editor.marked()).toBe('x\n\n| ^c   |\n| --- |\n| f   |\n| i   |\n\ny')
    expect(editor.disagreement()).toBeNull()
    editor.vorna.undo()
    editor.vorna.undo()
    expect(editor.markdown).toBe(`x\n\n${TABLE.replace('^', ' ')}\n\ny\n`)
  })

  test('give way to what is typed', async () => {
    // Typing over `d`, `e`, `g` and `h` puts the text into the first of them and empties the
    // others. One undo brings back what stood there.
    const { editor, selected } = await select([1, 0], [2, 1])
    await editor.press('xy')
    expect(editor.marked().split('\n').slice(4, 6)).toEqual(['| xy^  |     | f   |', '|     |     | i   |'])
    expect(selected()).toBe(0)
    expect(editor.disagreement()).toBeNull()
    editor.vorna.undo()
    expect(editor.markdown).toContain('| d   | e   | f   |')
  })

  test('are cut with their table only when all are selected', async () => {
    // The head is not among these six cells, so a cut empties them and the table stays.
    const { editor } = await select([1, 0], [2, 2])
    copy(editor, 'cut')
    expect(editor.markdown).toContain('|     |     |     |\n|     |     |     |')
    editor.vorna.undo()
    editor.vorna.editor.selection.table.clear()
    editor.vorna.editor.scrollPage?.find(1)?.firstContentInDescendant()?.setCursor(0, 0)
    // From a caret in a cell the first call takes the text of that cell, and the second one the
    // whole table.
    editor.vorna.selectAll()
    editor.vorna.selectAll()
    expect(copy(editor, 'cut').text).toBe(`${TABLE.replace('^', ' ')}\n`)
    expect(editor.marked()).toBe('x\n\n^y')
    expect(editor.disagreement()).toBeNull()
  })

  test('one of them takes a paste for its text, several take none', async () => {
    const { editor } = await select([1, 0], [1, 1])
    const before = editor.markdown
    await paste(editor, { text: 'no' })
    expect(editor.markdown).toBe(before)
    // With the cell selection gone and the text of one cell selected, the paste replaces `i`. The
    // line break becomes `<br/>`, as a cell has one line.
    editor.vorna.editor.selection.table.clear()
    editor.vorna.editor.scrollPage?.find(1)?.lastContentInDescendant()?.setCursor(0, 0)
    editor.vorna.selectAll()
    await paste(editor, { text: ' two\nlines ' })
    expect(editor.marked()).toContain('| g   | h   | two<br/>lines^ |')
  })

  test('come back into view as they were', async () => {
    const { editor, selected } = await select([0, 0], [1, 1])
    const table = editor.vorna.editor.scrollPage?.find(1)
    const old = table?.domNode
    // The old element has to be held before `forget()`, since it is the one in the page that the
    // element given afterwards replaces. The selection must show on the new one too.
    table?.forget()
    old?.replaceWith(table?.domNode ?? '')
    expect(selected()).toBe(4)
  })
})

describe('in suggest mode', () => {
  const suggest = (text: string) => {
    const editor = mount(text)
    const refused: string[] = []
    editor.vorna.on('suggest-blocked', (reason) => refused.push(reason))
    editor.vorna.setSuggestMode('AB')
    return { editor, refused }
  }

  test('a word replaces a word', async () => {
    const { editor, refused } = suggest('one |two| three')
    // The copied word ends with a line break, which must not turn the replacement into one that
    // spans blocks.
    editor.vorna.domNode.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData: transfer('2\r\n'), bubbles: true, cancelable: true }),
    )
    expect(editor.markdown).toContain('two~>2')
    expect(refused).toEqual([])
  })

  test('what spans blocks is refused, though a cut still copies', async () => {
    const { editor, refused } = suggest('a|b\n\nc|d')
    expect(copy(editor, 'cut').text).toBe('b\n\nc\n')
    await editor.press('{Backspace}x')
    await editor.vorna.pasteImage('a.png')
    await editor.compose(['n', 'ni'])
    // Cut, Backspace, `x` and the picture give one reason each, in this order. The composition
    // comes last and may add more, hence the slice.
    expect(refused.slice(0, 4)).toEqual(['cut', 'cross-paragraph', 'cross-paragraph', 'paste'])
    expect(editor.disagreement()).toBeNull()
    // Takes out what may stand in braces as a suggestion, so that only the untouched text is
    // compared.
    expect(editor.markdown.replace(/\{.*\}/, '')).toBe('ab\n\ncd\n')
  })
})

function transfer(text: string): DataTransfer {
  const data = new DataTransfer()
  data.setData('text/plain', text)
  return data
}

test('other fields keep their clipboard', async () => {
  const editor = mount('a|b\n\nc|d')
  const field = document.createElement('textarea')
  document.body.append(field)
  field.focus()
  const event = new ClipboardEvent('cut', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true })
  field.dispatchEvent(event)
  await userEvent.keyboard('x{Backspace}')
  // Removed before the checks, so that a failing one leaves no field behind for other tests.
  field.remove()
  expect(event.defaultPrevented).toBe(false)
  expect(editor.markdown).toBe('ab\n\ncd\n')
})
