/*
 * Mounts Markdown in which | marks the caret, presses keys and compares what comes out, mostly
 * with footnotes on. The cases cover the border between a note and its neighbours, and text in or
 * beside an HTML comment. Where a test also asks for a disagreement, it has to be null after the
 * keys.
 */
import { afterEach, expect, test } from 'vitest'
import { mount, unmountAll } from '../../../test/support/editor'

afterEach(unmountAll)

// Each row is text, keys and expected text. Delete behind "Main.[^1]" only carries the caret to
// the note's first word, but Backspace in the note's own second paragraph does join: "One." and
// "Text" become "One.|Text". In the keys, [[ types a single bracket.
test.each([
  ['Main.[^1]|\n\n[^1]: The note.', '{Delete}', 'Main.[^1]\n\n[^1]: |The note.'],
  ['- a[^1]|\n\n[^1]: One.', '{Delete}', '- a[^1]\n\n[^1]: |One.'],
  ['Main.[^1]\n\n[^1]: |The note.', '{Backspace}', 'Main.[^1]|\n\n[^1]: The note.'],
  ['a[^1][^2]\n\n[^1]: One.|\n\n[^2]: Two.', '{Delete}', 'a[^1][^2]\n\n[^1]: One.\n\n[^2]: |Two.'],
  ['a[^1][^2]\n\n[^1]: One.\n\n[^2]: |Two.', '{Backspace}', 'a[^1][^2]\n\n[^1]: One.|\n\n[^2]: Two.'],
  ['a[^1]\n\n[^1]: One.\n\n|Text', '{Backspace}', 'a[^1]\n\n[^1]: One.|\n\nText'],
  ['a[^1]\n\n[^1]: One.\n\n    |Text', '{Backspace}', 'a[^1]\n\n[^1]: One.|Text'],
  // What is typed so far in is the note's, as in a file.
  ['a[^1]\n\n[^1]: One.|', '{Enter}{Enter}    Two.{Enter}Three.', 'a[^1]\n\n[^1]: One.\n\n    Two.\n\n    Three.|'],
  // Nobody wants it in a list because Enter has just made an item.
  ['a[^1]\n\n- b\n  - c|', '{Enter}[[^1]: One.', 'a[^1]\n\n- b\n  - c\n\n[^1]: One.|'],
  ['a[^1]\n\n1. b|', '{Enter}[[^1] is a note', 'a[^1]\n\n1. b\n2. [^1] is a note|'],
])('a note keeps its label: %j %s', async (text, keys, expected) => {
  const editor = mount(text, { footnote: true })
  await editor.press(keys)
  expect(editor.marked()).toBe(expected)
  expect(editor.disagreement()).toBeNull()
})

test('an empty note from a file takes what is typed into it', async () => {
  const editor = mount('a[^1]|\n\n[^1]:', { footnote: true })
  await editor.press('{ArrowDown}One.')
  expect(editor.marked()).toBe('a[^1]\n\n[^1]: One.|')
  expect(editor.disagreement()).toBeNull()
})

// What stood behind the caret goes over to the new note: " More." and the paragraph "Last." end up
// under [^2].
test('a label that is typed behind Enter in a note begins the next note', async () => {
  const editor = mount('a[^1][^2]\n\n[^1]: One.| More.\n\n    Last.', { footnote: true })
  await editor.press('{Enter}[[^2]: Two.')
  expect(editor.marked()).toBe('a[^1][^2]\n\n[^1]: One.\n\n[^2]: Two.| More.\n\n    Last.')
  expect(editor.disagreement()).toBeNull()
  // One undo is checked for agreement alone, not for the text it gives.
  editor.vorna.undo()
  expect(editor.disagreement()).toBeNull()
})

// Backspace and Delete at this border move the caret and leave both blocks as they are.
test('a paragraph is not pulled into a hidden comment', async () => {
  const editor = mount('|', { footnote: true })
  await editor.press('<!-- c -->{Enter}Text **b**{Home}{Backspace}')
  expect(editor.marked()).toBe('<!-- c -->|\n\nText **b**')
  await editor.press('{Delete}')
  expect(editor.marked()).toBe('<!-- c -->\n\n|Text **b**')
})

// Only the Markdown is compared here, not the caret. Five steps left from the end of "<!-- a b
// -->" stop before "b", so Enter parts the comment there. An opening mark without a closing one is
// saved with a backslash, and the blocks after it keep their form.
test.each([
  ['|Text **b**\n\nSecond', '<!-- {Control>}{End}{/Control} -->', '<!-- Text **b**\n\nSecond -->'],
  ['|', '<!-- a b -->{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{Enter}', '<!-- a \n\nb -->'],
  ['|a\n\nb\n\n> c', '<!-- ', '\\<!-- a\n\nb\n\n> c'],
])('what stands between the marks of a comment stays inside: %j %s', async (text, keys, expected) => {
  const editor = mount(text)
  await editor.press(keys)
  expect(editor.markdown).toBe(`${expected}\n`)
})
