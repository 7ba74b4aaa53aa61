/*
 * Puts long documents, big tables and long code through copy, cut, paste, delete and undo, and
 * expects the exact text back. Two tests share one generated document that has been through the
 * parser and the exporter once, so that it can be compared character by character. The tests of
 * code also watch the parts into which its lines are divided: what is far from the window gets
 * neither layout nor colours until it is scrolled to. As that happens some time later, they poll
 * for it before they go on.
 */
import { afterEach, expect, test } from 'vitest'
import { generateText } from '../../test/page/generateText'
import { copy, paste } from '../../test/support/clipboard'
import { mount, unmountAll } from '../../test/support/editor'
import { loadLanguage } from '../code/languages'
import { MarkdownToState } from '../state/markdownToState'
import { ExportMarkdown } from '../state/stateToMarkdown'

afterEach(unmountAll)

/** As the engine writes it. */
const TEXT = new ExportMarkdown().generate(new MarkdownToState().generate(generateText(1_000_000)))

test('a long document is copied, deleted, pasted and taken back whole', async () => {
  const editor = mount(TEXT, { caret: '‸' })
  const { vorna } = editor
  // One call can stop at the block that holds the caret; the second one reaches the whole
  // document.
  vorna.selectAll()
  vorna.selectAll()
  const copied = copy(editor)
  expect(copied.text).toBe(TEXT)
  await editor.press('{Delete}')
  // A document never runs out of blocks here: one empty paragraph is left to hold the caret.
  expect(vorna.getState()).toEqual([{ name: 'paragraph', text: '' }])
  await paste(editor, copied)
  expect(editor.markdown).toBe(TEXT)
  expect(editor.disagreement()).toBeNull()
  // The first undo takes back the paste and leaves the empty paragraph, the second takes back the
  // deletion. The third finds nothing more to undo and must change nothing.
  for (const expected of ['\n', TEXT, TEXT]) {
    vorna.undo()
    expect(editor.markdown).toBe(expected)
  }
  expect(editor.disagreement()).toBeNull()
}, 60_000)

test('most of it too, from the middle of one block to that of another', async () => {
  const editor = mount(TEXT, { caret: '‸' })
  const { selection, scrollPage } = editor.vorna.editor
  // One end of a selection. It throws when there is no text, so that the test cannot go on with
  // half a selection.
  const end = (block: ReturnType<NonNullable<typeof scrollPage>['lastContentInDescendant']>, offset: number) => {
    if (!block) throw new Error('There is no text')
    return { block, offset, path: block.path }
  }
  selection.setSelection(
    end(scrollPage?.find(1)?.firstContentInDescendant() ?? null, 4),
    end(scrollPage?.lastContentInDescendant() ?? null, 4),
  )
  const cut = copy(editor, 'cut')
  // The cut joins what is left of the first and the last block. The paste at that place has to
  // part them again to give the same text.
  expect(editor.markdown.length).toBeLessThan(5000)
  expect(editor.disagreement()).toBeNull()
  await paste(editor, cut)
  expect(editor.markdown).toBe(TEXT)
  editor.vorna.undo()
  editor.vorna.undo()
  expect(editor.markdown).toBe(TEXT)
  expect(editor.disagreement()).toBeNull()
}, 60_000)

test('hundreds of rows go into a table, and out of it again', async () => {
  const editor = mount('| a | b |\n| --- | ---: |\n| c | d‸ |\n| e | f |', { caret: '‸' })
  const before = editor.markdown
  const rows = Array.from({ length: 300 }, (_, row) => [`${row}`, `Item ${row}`])
  // The paste begins at `d`, in the second column, so its two columns need a third one. Its first
  // two rows fill the rows of `c` and `e`, and 298 more are added.
  await paste(editor, { text: rows.map((cells) => cells.join('\t')).join('\n') })
  const after = editor.markdown.split('\n')
  expect(after.slice(0, 4).map((line) => line.replace(/ +/g, ' ').replace(/-+/g, '-'))).toEqual([
    '| a | b | |',
    '| - | -:| - |',
    '| c | 0 | Item 0 |',
    '| e | 1 | Item 1 |',
  ])
  // Head, delimiter row and 300 rows make 302 lines; the line end after the last row adds an empty
  // string when split.
  expect(after.length).toBe(303)
  // The caret stands behind the last pasted cell, whose text is 8 characters long.
  expect(editor.vorna.getSelection()?.anchor).toMatchObject({ offset: 8, block: { text: 'Item 299' } })
  expect(editor.disagreement()).toBeNull()
  await editor.press('!')
  expect(editor.markdown).toContain('Item 299!')
  for (let step = 0; step < 2; step++) editor.vorna.undo()
  expect(editor.markdown).toBe(before)
  expect(editor.disagreement()).toBeNull()
})

test('thousands of lines go into code, and only those near the window are laid out', async () => {
  // Without the grammar there would be no `.token` to wait for further down.
  await loadLanguage('javascript')
  const lines = Array.from({ length: 6000 }, (_, index) => `const v${index} = ${index}`).join('\n')
  const editor = mount('```js\na^\n```', { caret: '^' })
  const { vorna } = editor
  const parts = () => [...vorna.domNode.querySelectorAll('.vn-code-lines')]
  // Asks a child, because `checkVisibility` looks at whether an ancestor skips its contents, and
  // the part itself is the one that may skip them.
  const isLaidOut = (part: Element) => part.firstElementChild?.checkVisibility({ contentVisibilityAuto: true }) ?? false
  await paste(editor, { text: lines })
  expect(editor.markdown).toBe(`\`\`\`js\na${lines}\n\`\`\`\n`)
  expect(editor.disagreement()).toBeNull()

  vorna.selectAll()
  // More than 200 parts for 6000 lines means fewer than 30 lines in a part on average.
  await expect.poll(() => parts().length).toBeGreaterThan(200)
  expect(copy(editor).text).toBe(`a${lines}`)
  const middle = parts()[120]
  expect(middle?.querySelector('.token')).toBeNull()
  middle?.scrollIntoView()
  await expect.poll(() => middle && isLaidOut(middle) && middle.querySelector('.token') !== null).toBe(true)
  // Selecting and copying all the code must not have coloured it all: the parts with tokens stay
  // few, though one in the middle has been visited.
  expect(parts().filter((part) => part.querySelector('.token')).length).toBeLessThan(60)

  await editor.press('{Delete}')
  expect(editor.markdown).toBe('```js\n\n```\n')
  vorna.undo()
  expect(editor.disagreement()).toBeNull()
  vorna.undo()
  expect(editor.markdown).toBe('```js\na\n```\n')
  // The deletion was undone first and the paste after it, so one redo brings back the paste alone.
  vorna.redo()
  expect(editor.markdown).toBe(`\`\`\`js\na${lines}\n\`\`\`\n`)
  expect(editor.disagreement()).toBeNull()
})

test('keys work at a caret in code that has been scrolled far away', async () => {
  const lines = Array.from({ length: 6000 }, (_, index) => `v${index}`)
  const editor = mount(`\`\`\`\n${lines.join('\n')}\n\`\`\``)
  const { vorna } = editor
  // The first content of the block is not the code; the one after it is.
  const content = vorna.editor.scrollPage?.firstContentInDescendant()?.nextContentInContext()
  const parts = [...vorna.domNode.querySelectorAll('.vn-code-lines')]
  const isFar = (part?: Element | null) => part?.classList.contains('vn-far-lines') === true
  await expect.poll(() => isFar(parts[150]) && isFar(parts[100])).toBe(true)

  // Of a part the first line: what is deleted or passed there belongs to the one before it.
  const at = (parts[120]?.textContent ?? '').split('\n')[0] ?? ''
  const index = lines.indexOf(at)
  // The lines before it with their breaks, and one more break. For `v2` that is `v0\nv1`, 5
  // characters, plus 1, so the caret stands at 6, right before it.
  const offset = lines.slice(0, index).join('\n').length + 1
  content?.setCursor(offset, offset)
  parts[120]?.scrollIntoView()
  await expect.poll(() => isFar(parts[119])).toBe(false)
  // Back to the top, so that the caret is left in a part that is far again. The key may only be
  // pressed once that has happened.
  parts[0]?.scrollIntoView()
  await expect.poll(() => isFar(parts[130])).toBe(true)
  await editor.press('{Backspace}')
  // Backspace at the start of a line joins it to the one before: `v1` and `v2` would become
  // `v1v2`.
  lines.splice(index - 1, 2, `${lines[index - 1]}${at}`)
  expect(editor.markdown).toBe(`\`\`\`\n${lines.join('\n')}\n\`\`\`\n`)
  expect(editor.disagreement()).toBeNull()
})
