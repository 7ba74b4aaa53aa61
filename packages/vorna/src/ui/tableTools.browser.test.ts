/*
 * Drives the table tools in a real browser: the size picker, the column bar, dragged lines and the
 * row menu. The tools are registered once, and each test mounts its own editor, which is taken
 * down afterwards. Mouse and keys act as a user would, and the result is read from the markdown,
 * the selection and the undo history. Many steps depend on time, so real pauses, polling and
 * stopped timers decide what a step may already find.
 */
import { afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import { click, hover, type IPoint, middleOf, mouse } from '../../test/support/mouse'
import { Vorna } from '..'
import { ParagraphQuickInsertMenu } from './paragraphQuickInsertMenu'
import { TableColumnToolbar } from './tableColumnToolbar'
import { TableDragBar } from './tableDragBar'
import { offsetAfter, targetOf } from './tableLineDrag'
import { TablePicker } from './tablePicker'
import { TableRowColumMenu } from './tableRowColumMenu'

beforeAll(async () => {
  // The whole table is in the window.
  await page.viewport(900, 700)
  for (const tool of [TablePicker, ParagraphQuickInsertMenu, TableColumnToolbar, TableDragBar, TableRowColumMenu])
    Vorna.use(tool)
})
afterEach(unmountAll)

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))
/**
 * Despite its type this gives null for a missing element: `isShown` allows for that, and one test
 * expects it of a third column.
 */
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
/**
 * Offsets count from 0 and `nth-child` from 1. Row 0 is the header.
 */
const cellAt = (row: number, column: number) =>
  find(`.vn-table-row:nth-child(${row + 1}) > .vn-table-cell:nth-child(${column + 1})`)
/**
 * A missing tool gets -9999 and counts as hidden, as does one whose top edge is not below the
 * window's top.
 */
const isShown = (selector: string) => (find(selector)?.getBoundingClientRect().top ?? -9999) > 0

/**
 * A point just outside the cell, level with its middle, where the grips and bars are called.
 */
function beside(cell: HTMLElement, side: 'top' | 'bottom' | 'right', distance = 8): IPoint {
  const { x, y } = middleOf(cell)
  const { top, bottom, right } = cell.getBoundingClientRect()
  return { top: { x, y: top - distance }, bottom: { x, y: bottom + distance }, right: { x: right + distance, y } }[side]
}

describe('the size of a new table', () => {
  const askForTable = async () => {
    const editor = mount('|')
    await editor.press('/table{Enter}')
    await expect.poll(() => isShown('.vn-table-picker')).toBe(true)
    return editor
  }
  const sizeOf = ({ vorna }: TestEditor) => {
    const table = vorna.editor.scrollPage?.firstChild
    return table?.is('table') ? [table.rowCount, table.columnCount] : null
  }

  it.each([
    ['{Enter}', [2, 1]],
    ['{ArrowDown}{ArrowDown}{ArrowDown}{ArrowRight}{Enter}', [3, 2]],
    ['{Escape}', null],
  ])('by keys in the text: %s', async (keys, size) => {
    // Plain Enter hands over 0 and 0, and the table still has two rows. Of three arrows down the
    // first only enters the grid, so they reach row index 2, and the one to the right column index
    // 1. After Escape the typed command stays as text.
    const editor = await askForTable()
    await editor.press(keys)
    expect(sizeOf(editor)).toEqual(size)
    await editor.press('x')
    expect(editor.markdown).toMatch(size ? /^\| x/ : /^\/tablex/)
    expect(editor.disagreement()).toBeNull()
  })

  it('by the mouse', async () => {
    const editor = await askForTable()
    const square = find('.vn-table-picker [data-row="2"][data-column="3"]')
    await userEvent.hover(square)
    // Row 2 and column 3 count from 0, so 3 times 4 squares are lit.
    expect(document.querySelectorAll('.vn-table-picker .selected')).toHaveLength(12)
    await userEvent.click(square)
    expect(sizeOf(editor)).toEqual([3, 4])
  })

  it.each([
    ['12{Tab}3{Enter}', [12, 3]],
    ['5{Backspace}4{ArrowUp}{Tab}x{Enter}', [5, 1]],
  ])('by numbers: %s', async (keys, size) => {
    // In the second case 5 is deleted, 4 typed and raised to 5 by the arrow. The letter in the
    // other field is no number, so the columns stay unchosen and become one.
    const editor = await askForTable()
    await userEvent.click(find('.vn-table-picker .row-input'))
    await userEvent.keyboard(keys)
    expect(sizeOf(editor)).toEqual(size)
    await editor.press('x')
    expect(editor.markdown).toMatch(/^\| x/)
  })
})

it('takes no more rows and columns than a table can have', async () => {
  const editor = mount('|')
  await editor.press('/table{Enter}')
  await userEvent.click(find('.vn-table-picker .row-input'))
  // The fourth 9 already makes 9999 rows, which the field turns into 1000; a fifth makes 10009 and
  // is cut again.
  await userEvent.keyboard('99999{Tab}99999')
  const fields = [...document.querySelectorAll<HTMLInputElement>('.vn-table-picker input')]
  expect(fields.map(({ value }) => value)).toEqual(['1000', '100'])
})

/**
 * Only the first column has an alignment, so a moved or changed column shows in the delimiter
 * line.
 */
const TABLE = '| a | b |\n|:--|---|\n| c | d |'
/**
 * The usual caret mark is the pipe, which tables need for themselves.
 */
const open = (text: string) => mount(text, { caret: '^' })

describe('the bar of a column', () => {
  async function choose(text: string, column: number, button: string) {
    const editor = open(text)
    await pause(310)
    await hover(beside(cellAt(0, column), 'top'))
    await expect.poll(() => isShown('.vn-table-column-tools')).toBe(true)
    // A bar that has just appeared lets the mouse through, as the test with stopped timers shows,
    // so the click has to wait.
    await pause(310)
    // The bar is wider than its column: on the way to the button it stays with it.
    await userEvent.click(find(`.vn-table-column-tools ${button}`))
    return editor
  }

  // Besides inserting and removing, the cases show that pressing the alignment a column already
  // has takes it off, and that a table goes with its last column.
  it.each([
    [`x\n\n${TABLE}`, 0, '.insert.right', 'x\n\n| a | | b |\n|:--|---|---|\n| c | | d |'],
    [`x\n\n${TABLE}`, 1, '.remove', 'x\n\n| a |\n|:--|\n| c |'],
    [`x\n\n${TABLE}`, 0, '.left', 'x\n\n| a | b |\n|---|---|\n| c | d |'],
    [`x\n\n${TABLE}`, 1, '.right', 'x\n\n| a | b |\n|:--|--:|\n| c | d |'],
    ['x\n\n| a |\n|---|\n| b |\n\ny', 0, '.remove', 'x\n\ny'],
  ])('%s, column %i %s', async (text, column, button, expected) => {
    const editor = await choose(text, column, button)
    // Padding and the length of dashes follow the width of the words; without them cells and
    // alignment are compared.
    const compact = (markdown: string) =>
      markdown
        .replace(/(?<=\|) +| +(?=\|)/g, '')
        .replace(/-+/g, '-')
        .trim()
    expect(compact(editor.markdown)).toBe(compact(expected))
    expect(editor.disagreement()).toBeNull()
    // The bar stays after an alignment and goes after a column was inserted or removed.
    // `.insert.right` ends in "right" too, hence the second condition.
    expect(isShown('.vn-table-column-tools')).toBe(/left|right$/.test(button) && !button.includes('insert'))
    // One undo has to bring the whole text back, so each button may make one step only.
    editor.vorna.undo()
    expect(compact(editor.markdown)).toBe(compact(text))
  })

  it('is not pressed by a click into the line above the table', async () => {
    const editor = open(`x\n\n${TABLE}`)
    await pause(310)
    // Stopped after the pause, which would not end otherwise. The bar then stays in the state it
    // has right after appearing.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    await hover(beside(cellAt(0, 0), 'top'))
    await expect.poll(() => isShown('.vn-table-column-tools')).toBe(true)
    const place = middleOf(find('.vn-table-column-tools .insert'))
    for (const step of ['press', 'release'] as const) await mouse(step, place)
    expect(editor.markdown).toContain('| a ')
    // An insertion would have made a third column.
    expect(cellAt(0, 2)).toBeNull()
  })

  it('goes away for whoever types', async () => {
    const editor = await choose(`x^\n\n${TABLE}`, 0, '.left')
    // The letters go on behind the x, so pressing the button has left the caret in the text.
    await editor.press('yz{Enter}')
    expect(isShown('.vn-table-column-tools')).toBe(false)
    expect(editor.markdown).toMatch(/^xyz\n\n\n?\n?\|/)
  })
})

describe('a dragged row or column', () => {
  it.each([
    [[100, 80], 0, 49, 0],
    [[100, 80], 0, 50, 1],
    [[100, 80], 0, 5000, 1],
    [[30, 40, 50], 2, -24, 2],
    [[30, 40, 50], 2, -25, 1],
    [[30, 40, 50], 2, -65, 0],
  ])('of %j, line %i by %i comes to %i', (sizes, index, offset, target) => {
    // A neighbour is passed once half of the dragged line has gone over it: of 100 pixels 49 are
    // too few and 50 enough. With 50 pixels, going back 25 passes the first neighbour, and 25 + 40
    // = 65 the second too. Past the last line, 5000 changes nothing more.
    expect(targetOf(sizes, index, offset)).toBe(target)
  })

  it('takes the others along', () => {
    expect([0, 1, 2, 3, 4].map((offset) => offsetAfter(offset, 1, 4))).toEqual([0, 4, 1, 2, 3])
    expect([0, 1, 2, 3, 4].map((offset) => offsetAfter(offset, 3, 0))).toEqual([1, 2, 3, 0, 4])
  })

  async function drag(from: IPoint, to: (grip: IPoint) => IPoint) {
    await hover(from)
    await expect.poll(() => isShown('.vn-table-drag-bar')).toBe(true)
    const grip = middleOf(find('.vn-table-drag-bar'))
    await mouse('press', grip)
    // The press is held before the move, since a short click on the same grip opens the row's
    // menu.
    await pause(330)
    await mouse('move', to(grip))
    // The button is still down here: the caller has to release it, at this point or elsewhere.
    return to(grip)
  }

  it('keeps its alignment and the caret, in one step', async () => {
    const editor = open(`x\n\n${TABLE.replace('c', 'c^c')}`)
    const before = editor.markdown
    const steps = editor.vorna.getHistory().stack.undo.length
    // Far beyond the edge, the column still stops at the last place.
    const end = await drag(beside(cellAt(1, 0), 'bottom'), ({ x, y }) => ({ x: x + 2000, y }))
    await mouse('release', end)
    await expect.poll(() => editor.markdown).toMatch(/\| b *\| a *\|\n\| ?-+ ?\| ?:-+ ?\|/)
    expect(editor.disagreement()).toBeNull()
    // The caret was in column 0 of row 1 and is now in column 1 of that row: it went along with
    // its cell.
    expect(editor.vorna.getSelection()?.anchor.path).toEqual([1, 'children', 1, 'children', 1, 'text'])
    expect(editor.vorna.getHistory().stack.undo).toHaveLength(steps + 1)
    editor.vorna.undo()
    expect(editor.markdown).toBe(before)
  })

  it('lands where it is dropped in text from right to left, and no farther than its table goes', async () => {
    const editor = open(`x^\n\n${TABLE}`)
    editor.vorna.domNode.dir = 'rtl'
    const table = find('.vn-table')
    const width = table.scrollWidth
    // With text from right to left the last column is on the left, so the mouse goes there.
    const end = await drag(beside(cellAt(1, 0), 'bottom'), ({ x, y }) => ({ x: x - 2000, y }))
    // A cell drawn outside the table must not give it more to scroll.
    expect(table.scrollWidth).toBe(width)
    await mouse('release', end)
    await expect.poll(() => editor.markdown).toMatch(/\| b *\| a *\|/)
  })

  it('is in its place for a key that comes while it still slides', async () => {
    const editor = open(`x^\n\n${TABLE}`)
    await editor.press('yz')
    const before = editor.markdown
    await mouse('release', await drag(beside(cellAt(1, 1), 'right'), ({ x, y }) => ({ x, y: y - 60 })))
    // Pressed right after the release, while the cells slide. The table has to be written before
    // the key takes effect, so the next check does not poll.
    await editor.press('{Control}')
    expect(editor.markdown).toMatch(/^xyz\n\n\| c *\| d *\|/)
    editor.vorna.undo()
    // Longer than the slide, so a second write by a leftover timer would show. The undo took back
    // the move but not the typed letters.
    await pause(350)
    expect(editor.markdown).toBe(before)
  })

  it('becomes the header at the top, and stays after Escape', async () => {
    const editor = open(`x^\n\n${TABLE}\n\ny`)
    const before = editor.markdown
    await drag(beside(cellAt(1, 1), 'right'), ({ x, y }) => ({ x, y: y - 60 }))
    // A row moves as one element, not cell by cell.
    expect(document.querySelectorAll('.vn-drag-cell')).toHaveLength(1)
    await editor.press('{Escape}')
    await pause(350)
    // Escape has ended the drag with the button still down; this late release must not write
    // anything.
    await mouse('release', { x: 5, y: 5 })
    expect(editor.markdown).toBe(before)
    expect(document.querySelector('.vn-drag-cell, .vn-cell-transform, td[style*=transform]')).toBeNull()
    await mouse('release', await drag(beside(cellAt(1, 1), 'right'), ({ x, y }) => ({ x, y: y - 60 })))
    // The dragged row now stands above the delimiter line, which makes it the header.
    await expect.poll(() => editor.markdown).toMatch(/\| c *\| d *\|\n\| ?:?-/)
    expect(editor.disagreement()).toBeNull()
  })

  it('has a menu for its row', async () => {
    const editor = open(`x^\n\n${TABLE}`)
    const choose = async (row: number, index: number) => {
      await hover(beside(cellAt(row, 1), 'right'))
      await expect.poll(() => isShown('.vn-table-drag-bar')).toBe(true)
      await click(middleOf(find('.vn-table-drag-bar')))
      await expect.poll(() => isShown('.vn-table-bar-tools .item')).toBe(true)
      // Its words have room: they do not scroll.
      const menu = find('.vn-table-bar-tools.vn-float-container')
      await expect.poll(() => menu.clientHeight).toBe(menu.offsetHeight)
      // The first arrow enters the menu at item 0, so item `index` takes one press more.
      await editor.press('{ArrowDown}'.repeat(index + 1))
      await editor.press('{Enter}')
    }
    await choose(1, 1)
    await editor.press('new')
    expect(editor.markdown).toMatch(/\| c *\| d *\|\n\| new *\| *\|\n$/)
    // With the header removed, the row below takes its place, and the next insertion goes above
    // that one.
    await choose(0, 2)
    expect(editor.markdown).toMatch(/\n\n\| c *\| d *\|\n\| ?:?-/)
    await choose(0, 0)
    await editor.press('top')
    expect(editor.markdown).toMatch(/\n\n\| top *\| *\|\n\| ?:?-/)
    expect(editor.disagreement()).toBeNull()
  })
})

it('leaves an empty paragraph where a whole document was a table', async () => {
  const editor = open('| a |\n|---|')
  await pause(310)
  await hover(beside(cellAt(0, 0), 'top'))
  await expect.poll(() => isShown('.vn-table-column-tools')).toBe(true)
  await userEvent.click(find('.vn-table-column-tools .remove'))
  // The table had one column and was the whole document, so there has to be a paragraph left for
  // the caret.
  await editor.press('x')
  expect(editor.marked()).toBe('x^')
})

it('columns and rows are changed by keys alone, and Tab leads on', async () => {
  const editor = mount('| a | b |\n| --- | --- |\n| c‸ | d |\n\n- [ ] e', { caret: '‸' })
  const table = () => editor.markdown.split('\n\n')[0]?.replace(/ +/g, ' ')
  await editor.press('{Escape}{Tab}{ArrowRight}{Enter}')
  expect(table()).toContain('|:---:| --- |')
  // From the table, Tab goes on to the checkbox of the task below instead of staying among the
  // tools.
  await editor.press('{Tab}')
  expect(document.activeElement?.matches('[type=checkbox]')).toBe(true)
  await editor.press('{Escape}{Escape}{Tab}{ArrowLeft}{ArrowLeft}{Enter}x')
  expect(table()).toMatch(/^\| a \| x \| b \|/)
  // Removes the column just inserted; the y lands before the b, so the caret has gone on to the
  // next column.
  await editor.press('{Escape}{Tab}{ArrowLeft}{Enter}y')
  expect(table()).toMatch(/^\| a \| yb \|/)
  await editor.press('{ArrowDown}{Escape}{Tab}{ArrowDown}{ArrowUp}{Enter}')
  // The header and its delimiter are left: the row of c and d is gone.
  expect(table()?.split('\n')).toHaveLength(2)
  expect(editor.disagreement()).toBeNull()
})
