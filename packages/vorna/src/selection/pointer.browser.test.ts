/*
 * Drives the mounted editor with a real mouse and keyboard and checks what a pointer does to
 * footnote labels, links, images and table cells. The tests mostly follow one path: mount a text
 * with a caret mark, click or drag, then press a key, because where the typed letter lands tells
 * who had the caret. What the editor announces is gathered by a listener that is emptied each time
 * it is read. Editors are unmounted after each test, so no test sees the page of another.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/**
 * Throws instead of returning null, so a selector that matches nothing fails here with its name
 * and not later in the click.
 */
function find(editor: TestEditor, selector: string): HTMLElement {
  const element = editor.vorna.domNode.querySelector<HTMLElement>(selector)
  if (!element) throw new Error(`Nothing matches ${selector}`)
  return element
}

/** The names of the events, in order. */
function listen(editor: TestEditor) {
  // Shared by all the handlers below, which is what keeps events of different kinds in the order
  // they came.
  const seen: string[] = []
  const { vorna } = editor
  vorna.on('selection-change', (change) => seen.push(`${change.kind} selected`))
  vorna.on('format-click', ({ formatType, data }) =>
    seen.push(`${formatType} ${typeof data === 'string' ? data.slice(0, 10) : data.href}`),
  )
  vorna.on('vorna-link-tools', ({ reference }) => seen.push(`link tools ${reference ? 'shown' : 'hidden'}`))
  vorna.on('vorna-image-toolbar', ({ reference }) => seen.push(`toolbar ${reference ? 'shown' : 'hidden'}`))
  vorna.on('vorna-transformer', ({ reference }) => seen.push(`handles ${reference ? 'shown' : 'hidden'}`))
  vorna.on('vorna-image-selector', () => seen.push('image selector'))
  vorna.on('preview-image', ({ data }) => seen.push(`preview ${data.slice(0, 10)}`))
  // Reading also empties the list: each call returns only what came since the last one.
  return () => seen.splice(0)
}

it('a click on the label of a note brings the caret into the note', async () => {
  const editor = mount('a[^1]|\n\n[^1]: b', { footnote: true })
  await userEvent.click(find(editor, '.vn-footnote-input'))
  // The letter makes the caret visible in the text: it must land before the b of the note, not
  // behind the label.
  await editor.press('x')
  expect(editor.marked()).toBe('a[^1]\n\n[^1]: x|b')
})

describe('links', () => {
  it('open their tools while their syntax is hidden', async () => {
    const editor = mount('first|\n\nsee [the page](https://a.b/c) and https://dd.ee/f')
    const seen = listen(editor)
    await userEvent.hover(find(editor, '.vn-link'))
    await userEvent.hover(find(editor, '.vn-auto-link-extension'))
    expect(seen()).toEqual(['link tools shown', 'link tools hidden'])
    // Offset 8 of "see [the page]" is behind "the", within the link, so its syntax is shown from
    // here on.
    editor.vorna.setCursor({ start: { offset: 8 }, path: [1, 'text'] })
    // Throws away what moving the caret announced, so that the next reading holds only what the
    // hover caused.
    seen()
    await userEvent.hover(find(editor, '.vn-link'))
    expect(seen()).not.toContain('link tools shown')
  })

  it('go to the host with Ctrl, and nowhere without', async () => {
    const editor = mount('|see [the page](https://a.b/c) and <https://d.e/f>')
    const seen = listen(editor)
    // The other events of a click, such as a changed selection, are left out. Since this reads
    // through the listener, it empties the list too.
    const clicks = () => seen().filter((name) => name.startsWith('link http'))
    await userEvent.click(find(editor, '.vn-auto-link'))
    expect(clicks()).toEqual([])
    await userEvent.click(find(editor, '.vn-auto-link'), { modifiers: ['Control'] })
    await userEvent.click(find(editor, '.vn-link'), { modifiers: ['Control'] })
    expect(clicks()).toEqual(['link https://d.e/f', 'link https://a.b/c'])
  })
})

describe('images', () => {
  async function mountImage(text = `|one ![p](${PICTURE}) two`) {
    const editor = mount(text)
    // The picture appears some time after mounting, so wait for its element before anything is
    // done to it.
    await expect.poll(() => editor.vorna.domNode.querySelector('.vn-inline-image img')).not.toBeNull()
    // A fixed size gives the mouse an area to hit that doesn't depend on the picture's own.
    find(editor, '.vn-inline-image img').style.cssText = 'width: 40px; height: 40px'
    return editor
  }

  it('are selected by a click, shown by Space and removed by Backspace', async () => {
    const editor = await mountImage()
    const { selection } = editor.vorna.editor
    const seen = listen(editor)
    await userEvent.click(find(editor, '.vn-inline-image img'))
    await nextFrame()
    // The order counts: the click first sets a selection in the text, and only then does the image
    // take over, followed by its toolbar and handles.
    expect(seen()).toEqual(['text selected', 'image selected', 'toolbar shown', 'handles shown'])
    expect(selection.type).toBe('image')
    await editor.press(' ')
    expect(seen()).toEqual(['preview data:image'])
    expect(selection.type).toBe('image')
    await editor.press('{Backspace}')
    expect(selection.type).toBe('text')
    // Only the image goes. The blanks on both sides stay, with the caret between them.
    expect(editor.marked()).toBe('one | two')
    expect(editor.disagreement()).toBeNull()
  })

  it('are left by the arrows', async () => {
    for (const [key, after] of [
      ['{ArrowLeft}', 'one |'],
      ['{ArrowDown}', 'one ![p]()| two'],
    ]) {
      // Each key gets an editor of its own, since the first arrow has already ended the image's
      // selection.
      const editor = await mountImage()
      await userEvent.click(find(editor, '.vn-inline-image img'))
      await editor.press(key ?? '')
      expect(editor.marked().replace(PICTURE, '')).toContain(after)
      expect(editor.vorna.editor.selection.type).toBe('text')
      // The hook runs only after the whole test, so the first editor has to be cleared away here,
      // before the second is mounted.
      unmountAll()
    }
  })

  it('take no keys from the rest of the document', async () => {
    const editor = mount(`# |first\n\none ![p](${PICTURE}) two`)
    await expect.poll(() => editor.vorna.domNode.querySelector('.vn-inline-image img')).not.toBeNull()
    const image = find(editor, '.vn-inline-image img')
    image.style.cssText = 'width: 40px; height: 40px'
    await userEvent.click(image)
    await editor.press('{Enter}')
    // Enter acts on the image alone: the heading, where the caret was before the click, is not
    // split, and two blanks remain where the image stood.
    expect(editor.markdown).toBe('# first\n\none  two\n')
  })

  // Each case has a change to make while the image is selected and the text expected after an x is
  // typed. With no change the x goes behind the image, with new content it goes to the start of
  // that content.
  it.each([
    ['the document gets the focus back', () => {}, 'first\n\none ![p]()x| two'],
    ['there is another document', ({ vorna }: TestEditor) => vorna.setContent('other'), 'x|other'],
  ])('give the keys back when %s', async (_name, change, after) => {
    const editor = await mountImage(`first|\n\none ![p](${PICTURE}) two`)
    await userEvent.click(find(editor, '.vn-inline-image img'))
    change(editor)
    editor.vorna.focus()
    await editor.press('x')
    expect(editor.marked().replace(PICTURE, '')).toBe(after)
  })

  it('come back with the caret where they were', async () => {
    const editor = await mountImage(`first|\n\none ![p](${PICTURE}) two`)
    await userEvent.click(find(editor, '.vn-inline-image img'))
    await editor.press('{Backspace}')
    editor.vorna.undo()
    // The undo brings back the image and puts the caret before it, not into the first paragraph
    // where it was at mounting.
    expect(editor.marked().replace(PICTURE, '')).toBe('first\n\none |![p]() two')
  })

  it('give way to the whole document when all is selected, and not to its first words', async () => {
    const editor = await mountImage(`first|\n\none ![p](${PICTURE}) two`)
    await userEvent.click(find(editor, '.vn-inline-image img'))
    // Without a caret the browser makes one at the start of what has the focus.
    editor.vorna.domNode.blur()
    editor.vorna.domNode.focus()
    editor.vorna.selectAll()
    await editor.press('x')
    // A caret left at the start would give "xfirst" and keep the image. Only when everything was
    // selected does the x stand alone.
    expect(editor.markdown).toBe('x\n')
  })

  it('keep the caret with them when they become a list', async () => {
    const editor = await mountImage(`first|\n\none ![p](${PICTURE}) two`)
    await userEvent.click(find(editor, '.vn-inline-image img'))
    // Without a caret the browser makes one at the start of what has the focus.
    editor.vorna.domNode.blur()
    editor.vorna.domNode.focus()
    editor.vorna.updateParagraph('ul-bullet')
    await editor.press('x')
    // The command must reach the paragraph of the image. Had it gone by the caret the browser
    // made, "first" would have become the list item.
    expect(editor.marked().replace(PICTURE, '')).toBe('first\n\n- one ![p]()x| two')
  })

  it('leave the caret behind them at a click beside the text', async () => {
    const editor = await mountImage(`first|\n\none ![p](${PICTURE}) two`)
    const beside = document.createElement('div')
    // Without its default the press moves neither focus nor selection, so the editor still gets
    // the x that follows.
    beside.addEventListener('mousedown', (event) => event.preventDefault())
    beside.textContent = 'beside'
    document.body.append(beside)
    await userEvent.click(find(editor, '.vn-inline-image img'))
    await userEvent.click(beside)
    await editor.press('x')
    // Taken out before the expectation, so that a failure there doesn't leave it in the page for
    // the next test.
    beside.remove()
    expect(editor.marked().replace(PICTURE, '')).toBe('first\n\none ![p]()x| two')
  })

  it('are let go by a click elsewhere', async () => {
    const editor = await mountImage()
    const shown = () => editor.vorna.domNode.querySelectorAll('.vn-inline-image-selected').length
    await userEvent.click(find(editor, '.vn-inline-image img'))
    expect(shown()).toBe(1)
    await userEvent.click(find(editor, '.vn-plain-text'))
    expect(editor.vorna.editor.selection.image).toBeNull()
    expect(shown()).toBe(0)
  })

  it('ask for a source while they have none', async () => {
    const editor = mount('|one ![]() two')
    const seen = listen(editor)
    await userEvent.click(find(editor, '.vn-empty-image'))
    expect(seen()).toContain('image selector')
    expect(editor.vorna.editor.selection.image).toBeNull()
  })
})

describe('a rectangle of cells', () => {
  // Its cells are drawn with the bar that marks the caret elsewhere, which is why these tests pass
  // another mark to the mount.
  const TABLE = '| a   | b   | c   |\n| --- | --- | --- |\n| d   | e   | f   |\n| g   | h   | i   |\n\nbelow\n'

  async function drag(editor: TestEditor, from: string, to: string) {
    const cells = [...editor.vorna.domNode.querySelectorAll<HTMLElement>('.vn-table-cell')]
    // Cells are found by their exact text, so a cell that was typed into needs its new name. A
    // name that no cell has falls back to the whole editor and doesn't throw.
    const cell = (text: string) => cells.find((element) => element.textContent === text) ?? editor.vorna.domNode
    // The first paragraph is the one under the table only if the document begins with the table.
    const target = to === 'below' ? editor.vorna.domNode.querySelectorAll<HTMLElement>('.vn-paragraph')[0] : cell(to)
    if (!target) throw new Error(`There is no ${to}`)
    await userEvent.dragAndDrop(cell(from), target)
    await nextFrame()
    // The number of selected cells is the measure: from d to f is one row of three, so 3.
    return editor.vorna.domNode.querySelectorAll('.vn-table-cell-selected').length
  }

  it('is drawn by dragging from one cell to another', async () => {
    const editor = mount(TABLE, { caret: '‸' })
    const { selection } = editor.vorna.editor
    expect(await drag(editor, 'd', 'f')).toBe(3)
    // Backwards, up and to the left: the corners h and d span two rows and two columns, which are
    // d, e, g and h.
    expect(await drag(editor, 'h', 'd')).toBe(4)
    expect(selection.type).toBe('table')
    const copied = selection.table.getStateForCopy()
    // The copy is a table of its own, in which the first selected row, d and e, serves as the
    // header.
    expect(copied && editor.vorna.editor.jsonState.getMarkdownFromState([copied])).toBe(
      '| d   | e   |\n| --- | --- |\n| g   | h   |\n',
    )
    expect(selection.table.emptySelectedCells()).toBe(true)
    // The second call finds the same cells already empty and reports that there was nothing to do.
    expect(selection.table.emptySelectedCells()).toBe(false)
    expect(editor.markdown).toContain('|     |     | f   |\n|     |     | i   |')
    expect(editor.disagreement()).toBeNull()
  })

  it('gives way to a caret that is put elsewhere, by an undo too', async () => {
    const editor = mount(TABLE, { caret: '‸' })
    const { vorna } = editor
    expect(await drag(editor, 'd', 'f')).toBe(3)
    await editor.press('{Backspace}')
    vorna.undo()
    await editor.press('x')
    // After the undo the x goes in before the d. Had the rectangle still held the keys, it would
    // not have been typed at the caret.
    expect(editor.marked()).toContain('| x‸d  | e   | f   |')
    // This drag starts at e because the first cell of the row now reads "xd".
    expect(await drag(editor, 'e', 'f')).toBe(2)
    // The table is block 0, so path 1 is the paragraph below it.
    vorna.setCursor({ start: { offset: 0 }, path: [1, 'text'] })
    await editor.press('y')
    expect(editor.marked()).toContain('y‸below')
  })

  it('is what commands mean, not the text where the caret was', async () => {
    const editor = mount(`first‸\n\n${TABLE}`, { caret: '‸' })
    let told: unknown
    editor.vorna.on('selection-change', (change) => {
      told = 'anchorBlock' in change && change.anchorBlock?.text
    })
    expect(await drag(editor, 'd', 'f')).toBe(3)
    // The block told to listeners is the cell where the drag began, not "first", where the caret
    // was.
    expect(told).toBe('d')
    await userEvent.hover(find(editor, '.vn-paragraph'))
    // While the rectangle stands the page has no selection of its own, and moving the mouse over a
    // paragraph must not bring one back.
    expect(document.getSelection()?.rangeCount).toBe(0)
    editor.vorna.format('strong')
    expect(editor.markdown).toContain('| **d** | **e** | **f** |')
    // Deleting the paragraph takes the whole table here, though only one row was selected, and
    // leaves the texts on both sides.
    editor.vorna.deleteParagraph()
    expect(editor.markdown).toBe('first\n\nbelow\n')
  })

  it('takes the keys from the text before the table, also after something else had the focus', async () => {
    const editor = mount(`first‸\n\n${TABLE}`, { caret: '‸' })
    expect(await drag(editor, 'd', 'f')).toBe(3)
    editor.vorna.blur(true, true)
    editor.vorna.focus()
    await editor.press('{Backspace}')
    // Backspace empties the three cells and leaves the t of "first" alone, although the caret was
    // behind it.
    expect(editor.markdown).toContain('first\n\n| a   | b   | c   |\n| --- | --- | --- |\n|     |     |     |')
  })

  it('ends outside the table, inside one cell, and with the next click', async () => {
    const editor = mount(TABLE, { caret: '‸' })
    expect(await drag(editor, 'd', 'below')).toBe(0)
    // Press and release in the same cell select text, not a rectangle of one.
    expect(await drag(editor, 'e', 'e')).toBe(0)
    expect(editor.vorna.editor.selection.type).toBe('text')
    // From a to e covers two columns of the header and of the row under it: header cells count
    // like the others.
    expect(await drag(editor, 'a', 'e')).toBe(4)
    await userEvent.click(page.getByText('below'))
    expect(editor.vorna.editor.selection.type).toBe('text')
  })
})
