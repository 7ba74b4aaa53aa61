/*
 * Mounts an editor on Markdown with a table in it, changes the table through its methods or by
 * keys, and compares the Markdown, the state and the drawn cells with what is expected. After a
 * change, `disagreement()` is mostly expected to be null, and undo has to lead back to where the
 * test began. The later tests measure widths and positions, so they need a real browser layout,
 * and those with very many rows or columns wait some frames after scrolling before they look.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../../test/support/editor'
import { Table } from './table'

afterEach(unmountAll)

const TABLE = `| a | b | c |
| :-- | --: | --- |
| d | e | f |
| g | h | i |`

/** The table's texts row by row, its alignments, and what a call returned. */
function open(markdown = TABLE) {
  // The caret's mark is a broken bar, since the pipe is what the tables themselves are written
  // with.
  const editor = mount(markdown, { caret: '¦' })
  const table = editor.vorna.editor.scrollPage?.firstChild
  if (!table?.is('table')) throw new Error('The document does not begin with a table')
  return { editor, table }
}
/**
 * Drops the delimiter line and turns pipes and spaces into single spaces: `| a | b | c |` becomes
 * `a b c`, and a row of empty cells an empty string. An empty cell beside filled ones leaves no
 * trace, and a text with two hyphens would lose its row.
 */
const rows = (editor: TestEditor) =>
  editor.markdown
    .trimEnd()
    .split('\n')
    .filter((line) => !line.includes('--'))
    .map((line) => line.replace(/[| ]+/g, ' ').trim())
/**
 * Read from the drawn cells of row 1, the one below the header, so the table needs a second row.
 */
const aligns = (table: Table) =>
  Array.from({ length: table.columnCount }, (_, column) => table.cellAt(1, column)?.domNode.dataset.align)

describe('rows and columns', () => {
  // The last entry is the text where the caret should go. Removing row 0 leads to the row behind
  // it, `d`; removing row 2, which has none behind it, leads back to row 1, also `d`. An empty
  // string is a new cell, and undefined means that there was nothing to remove.
  it.each<[string, (table: Table) => { text: string } | null | undefined, string[], string | null | undefined]>([
    ['a new header', (table) => table.insertRow(0), ['', 'a b c', 'd e f', 'g h i'], ''],
    ['a row in the middle', (table) => table.insertRow(2), ['a b c', 'd e f', '', 'g h i'], ''],
    ['a row past the end', (table) => table.insertRow(9), ['a b c', 'd e f', 'g h i', ''], ''],
    ['without its header', (table) => table.removeRow(0), ['d e f', 'g h i'], 'd'],
    ['without its last row', (table) => table.removeRow(2), ['a b c', 'd e f'], 'd'],
    ['without a row it does not have', (table) => table.removeRow(3), ['a b c', 'd e f', 'g h i'], undefined],
    ['without a column', (table) => table.removeColumn(1), ['a c', 'd f', 'g i'], 'c'],
    ['without its last column', (table) => table.removeColumn(2), ['a b', 'd e', 'g h'], 'b'],
    ['without a column it does not have', (table) => table.removeColumn(5), ['a b c', 'd e f', 'g h i'], undefined],
  ])('%s', (_, change, expected, caret) => {
    const { editor, table } = open()
    const before = editor.vorna.getState()
    const content = change(table)
    // Null and undefined are passed on as they are, so that a refused change is not taken for an
    // empty cell.
    expect(content ? content.text : content).toBe(caret)
    expect(rows(editor)).toEqual(expected)
    expect(editor.disagreement()).toBeNull()
    // Where the change was refused, this undo has nothing to take back and must leave the state
    // alone.
    editor.vorna.undo()
    expect(editor.vorna.getState()).toEqual(before)
    expect(editor.disagreement()).toBeNull()
  })

  it('a new row takes the alignments, a new column its own', () => {
    const { table } = open()
    // The new row becomes row 1, which is the row that `aligns` reads.
    table.insertRow(1)
    expect(aligns(table)).toEqual(['left', 'right', 'none'])
    expect(table.insertColumn(1, 'center')?.parent).toBe(table.cellAt(0, 1))
    // No cell has offset 9, so the column lands at the end, with the default alignment.
    table.insertColumn(9)
    expect(aligns(table)).toEqual(['left', 'center', 'right', 'none', 'none'])
  })

  it('a column is aligned, and set free by the same choice', () => {
    const { editor, table } = open()
    table.alignColumn(2, 'center')
    expect(aligns(table)).toEqual(['left', 'right', 'center'])
    editor.vorna.flush()
    // Ends the undo step here. Otherwise the undo below could take back both alignments and not
    // just the second.
    editor.vorna.editor.history.cutoff()
    table.alignColumn(2, 'center')
    expect(editor.markdown).toContain('| --- |')
    editor.vorna.undo()
    expect(aligns(table)).toEqual(['left', 'right', 'center'])
  })
})

it.each([
  ['| a |\n| --- |\n\nafter', 'after', 'after'],
  ['| a |\n| --- |', '', ''],
])('%j without its last row', (markdown, caret, left) => {
  const { editor, table } = open(markdown)
  // Leaves the header alone, so that the next removal finds no surviving row and takes the whole
  // table away. With a neighbour the caret goes there; without one an empty paragraph replaces the
  // table. Either way one block is left.
  while (table.rowCount > 1) table.removeRow(1)
  expect(table.removeRow(0)?.text).toBe(caret)
  expect(editor.markdown.trim()).toBe(left)
  expect(editor.vorna.editor.scrollPage?.length()).toBe(1)
  expect(editor.disagreement()).toBeNull()
})

it('leaves a paragraph in a quote that held nothing else', () => {
  const editor = mount('> | a |\n> | --- |\n\nafter', { caret: '¦' })
  // The first block is the quote, so `open` would throw; the table is reached from its first text.
  const table = editor.vorna.editor.scrollPage?.firstChild?.firstContentInDescendant()?.closestBlock('table')
  const content = table?.removeColumn(0)
  expect(content?.closestBlock('block-quote')?.getState()).toEqual({
    name: 'block-quote',
    children: [{ name: 'paragraph', text: '' }],
  })
  expect(editor.disagreement()).toBeNull()
})

it('is made from a typed header, emptied, and read in part', () => {
  const { editor, table } = open()
  expect(
    Table.createWithHeader(editor.vorna, ['x', 'y'])
      .getState()
      .children.map(({ children }) => children),
  ).toMatchObject([
    [{ text: 'x', meta: { align: 'none' } }, { text: 'y' }],
    [{ text: '' }, { text: '' }],
  ])
  // The corners are swapped and one lies outside: rows 7 and 1 become 1 to 2, as the table has
  // three, and columns 2 and 1 become 1 to 2.
  expect(table.getSubTableState(7, 2, 1, 1).children.map(({ children }) => children.map(({ text }) => text))).toEqual([
    ['e', 'f'],
    ['h', 'i'],
  ])
  expect(table.isEmpty()).toBe(false)
  table.empty()
  expect(table.isEmpty()).toBe(true)
  expect(rows(editor)).toEqual(['', '', ''])
  expect(editor.disagreement()).toBeNull()
})

it('takes a press beside its grid to the last cell', () => {
  const { editor, table } = open()
  // Dispatched on the figure itself, because the handler ignores a press whose target is something
  // inside it. The caret then stands behind `i`, at offset 1 of row 2, column 2.
  table.domNode.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
  expect(editor.vorna.getSelection()?.anchor).toMatchObject({
    offset: 1,
    path: [0, 'children', 2, 'children', 2, 'text'],
  })
})

it('keeps its columns while somebody writes in a long one, and then follows the text', async () => {
  // With the header and the row that is written in, this makes 82 rows, above the 60 from which
  // columns are held.
  const rows = '| some words | more |\n'.repeat(80)
  const editor = mount(`| a | b |\n|---|---|\n| x% | y |\n${rows}`, { caret: '%' })
  const cells = [...editor.vorna.domNode.querySelector('table')!.rows[0]!.cells]
  const widths = () => cells.map((cell) => Math.round(cell.getBoundingClientRect().width))
  const before = widths()
  // However long a busy machine takes over the keys, the writer has not paused yet.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await editor.press('averylongwordthatneedsroom')
  expect(widths()).toEqual(before)
  // Ends the writer's pause without waiting for it, which gives the columns back to the text.
  vi.runAllTimers()
  vi.useRealTimers()
  expect(widths()).not.toEqual(before)
  // The widths set by hand must be gone too, or the columns could not follow later changes.
  expect(cells.map((cell) => cell.style.width)).toEqual(['', ''])
})

describe('a table of very many rows', () => {
  // Row 700 has twelve words where the others have one. It sets the width of its column from far
  // outside the window, so the columns would shift if its cells were dropped.
  const line = (index: number) => `| ${index} | Item ${index} | ${'long '.repeat(index === 700 ? 12 : 1)}| \`x\` |`
  const markdown = `| id | name | words | code |\n|---|---|---|---|\n${Array.from({ length: 1000 }, (_, index) => line(index)).join('\n')}\n`
  // Drawn in full, the table would have 4004 cells: four in the header and in each of the 1000
  // rows.
  const drawn = ({ vorna }: TestEditor) => vorna.domNode.querySelectorAll('td').length
  const settled = async () => {
    for (let count = 0; count < 4; count++) await nextFrame()
  }

  it('has cells where somebody looks, and looks the same everywhere', async () => {
    const { editor, table } = open(`${markdown}\nafter\n`)
    const scroller = editor.vorna.domNode
    await settled()
    expect(drawn(editor)).toBeLessThan(600)
    const header = [...table.inner.domNode.querySelectorAll('tr:first-child > td')]
    const widths = () => header.map((cell) => cell.getBoundingClientRect().width)
    const height = table.domNode.offsetHeight
    const before = widths()
    // The last step goes back up, to rows that were passed before.
    for (const share of [0.2, 0.45, 0.7, 0.9, 0.1]) {
      scroller.scrollTop = share * height
      await settled()
      const { left, top } = scroller.getBoundingClientRect()
      for (const y of [5, 250, 490]) {
        const cell = document.elementFromPoint(left + 120, top + y)?.closest('td')
        expect(cell?.textContent, `${share} ${y}`).not.toBe('')
      }
      expect(widths()).toEqual(before)
      expect(drawn(editor)).toBeLessThan(900)
    }
    // Now the rows that stood empty get their cells as well, and still no column may move.
    table.inner.revealAll()
    expect(widths()).toEqual(before)
    expect(editor.disagreement()).toBeNull()
  })

  it('is written in anywhere, and changed as a whole', async () => {
    const { editor, table } = open(markdown)
    const before = editor.markdown
    // The header is row 0, so `Item 800` is in row 801. Offset 4 lies behind `Item`, which makes
    // it `Item! 800`.
    table.cellAt(801, 1)?.firstChild?.setCursor(4, 4, true)
    await editor.press('!{ArrowDown}?')
    expect(editor.markdown).toContain('Item! 800')
    expect(editor.markdown).toContain('?')
    table.insertColumn(1)
    table.removeRow(500)
    table.alignColumn(2, 'right')
    editor.vorna.domNode.scrollTop = 400 * 30
    await settled()
    // A row has either no cells, being far from the window, or five: the four it had and the
    // inserted one. A four would be a row that missed the new column.
    expect(new Set([...table.inner.domNode.children].map((row) => row.childElementCount))).toEqual(new Set([0, 5]))
    expect(editor.disagreement()).toBeNull()
    // Five changes were made, so nine undos reach the beginning however they are grouped; the
    // surplus must do no harm.
    for (let count = 0; count < 9; count++) editor.vorna.undo()
    expect(editor.markdown).toBe(before)
    await settled()
    expect(editor.disagreement()).toBeNull()
  })

  it('may have thousands of columns', async () => {
    const columns = 2000
    // Three rows of 2000 cells, 6000 in all, besides the delimiter line.
    const wide = [' a |', '---|', ' b |', ' c |'].map((cell) => `|${cell.repeat(columns)}`).join('\n')
    const { editor, table } = open(wide)
    await settled()
    expect(drawn(editor)).toBeLessThan(1000)
    table.cellAt(1, 1200)?.firstChild?.setCursor(1, 1, true)
    await editor.press('!{ArrowRight}?')
    // The arrow leaves the cell at its end and enters the next at its start, hence `b!` and then
    // `?b`.
    expect([table.cellAt(1, 1200), table.cellAt(1, 1201)].map((cell) => cell?.firstChild?.text)).toEqual(['b!', '?b'])
    table.domNode.scrollLeft = 0.4 * table.domNode.scrollWidth
    await settled()
    const { left, top } = table.domNode.getBoundingClientRect()
    expect(document.elementFromPoint(left + 200, top + 15)?.closest('td')?.textContent).toBe('a')
    table.insertColumn(900)
    table.removeColumn(300)
    expect(editor.disagreement()).toBeNull()
    for (let count = 0; count < 9; count++) editor.vorna.undo()
    expect(table.columnCount).toBe(columns)
    expect(editor.disagreement()).toBeNull()
  })
})

it('Shift with an arrow over a cell’s border marks whole cells', async () => {
  const editor = mount('| Ana‸ | Bonn |\n| --- | --- |\n| c | d |', { caret: '‸' })
  // The selection starts behind `Ana` and crosses into the next cell, so Delete empties both cells
  // and not just a letter.
  await editor.press('{Shift>}{ArrowRight}{/Shift}{Delete}')
  expect(editor.markdown).not.toMatch(/Ana|Bonn/)
  expect(editor.markdown).toMatch(/c +\| d/)
  expect(editor.disagreement()).toBeNull()
})

it('in text from right to left the left arrow leads behind marked cells', async () => {
  const editor = mount('| Ana‸ | Bonn |\n| --- | --- |\n| c | d |', { caret: '‸' })
  editor.vorna.domNode.dir = 'rtl'
  // From right to left, the left arrow leads forward: with Shift it marks both cells, and alone it
  // puts the caret behind the second, where the `x` lands.
  await editor.press('{Shift>}{ArrowLeft}{/Shift}{ArrowLeft}x')
  expect(editor.markdown).toContain('Bonnx')
})

it('Tab brings each cell of a wide table into view as a whole', async () => {
  const cells = 'unbreakable | '.repeat(20)
  const editor = mount(`| ‸${cells}\n| ${'--- | '.repeat(20)}`, { caret: '‸' })
  const isSeen = () => {
    const cell = editor.vorna.editor.activeContentBlock?.domNode.getBoundingClientRect()
    const table = editor.vorna.domNode.querySelector('.vn-table')?.getBoundingClientRect()
    // One pixel of tolerance on both sides, for fractions in the measured edges.
    return !!cell && !!table && cell.left >= table.left - 1 && cell.right <= table.right + 1
  }
  // Nineteen steps lead from the first of the twenty cells to the last, and as many back again, so
  // both directions of scrolling are tried.
  for (const key of ['{Tab}', '{Shift>}{Tab}{/Shift}'])
    for (let step = 0; step < 19; step++) {
      await editor.press(key)
      expect(isSeen(), `${key} ${step}`).toBe(true)
    }
})
