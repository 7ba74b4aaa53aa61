/** Another program writes the document that somebody edits. */
import { afterEach, expect, it } from 'vitest'
import { choices } from '../../test/support/choices'
import { mount, nextFrame, pageOf, type TestEditor, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/**
 * The change is applied to the markdown as it is at the call, so edits made just before are
 * already in what the others send.
 */
const follow = ({ vorna }: TestEditor, change: (markdown: string) => string) =>
  vorna.followContent(change(vorna.getMarkdown()))

it('undo takes back the own words and leaves theirs, and redo brings the own ones again', async () => {
  const editor = mount('one|\n\ntwo\n\n- a\n- b')
  await editor.press('x')
  // The block put in front moves the edited paragraph from place 0 to 1, so the undo step and the
  // caret have to move along.
  follow(editor, (text) => `new 😀\n\n${text.replace('two', 'two theirs').replace('- b', '- b\n- c')}`)
  expect(editor.marked()).toBe('new 😀\n\nonex|\n\ntwo theirs\n\n- a\n- b\n- c')
  editor.vorna.undo()
  expect(editor.marked()).toBe('new 😀\n\none|\n\ntwo theirs\n\n- a\n- b\n- c')
  // Between undo and redo the front block goes again: the step waiting for redo has to find its
  // paragraph back at place 0.
  follow(editor, (text) => text.replace('new 😀\n\n', ''))
  editor.vorna.redo()
  expect(editor.marked()).toBe('onex|\n\ntwo theirs\n\n- a\n- b\n- c')
  expect(editor.disagreement()).toBeNull()
})

// Each undo has to work around words that came later. In the first case Enter leaves "two" in a
// second paragraph, which grows to "two theirs" before the undo joins it on again. In the third,
// "a" has replaced the four selected characters "## o", and the undo brings those back.
it.each([
  ['one| two\n\nx', '{Enter}', 'one two theirs\n\nx'],
  ['- one| two\n- x', '{Enter}', '- one two theirs\n- x'],
  ['|## one two\n\nx', '{Shift>}{ArrowRight}{ArrowRight}{ArrowRight}{ArrowRight}{/Shift}a', '## one two theirs\n\nx'],
])('%s: what others have written into an own paragraph outlives it', async (text, keys, left) => {
  const editor = mount(text)
  await editor.press(keys)
  follow(editor, (text) => text.replace('two', 'two theirs'))
  editor.vorna.undo()
  expect(editor.markdown.trim()).toBe(left)
  expect(editor.disagreement()).toBeNull()
})

// Markdown has no sign for an empty paragraph or a trailing blank, so the text that comes in lacks
// both. Taking it over whole would drop them and the caret's place.
it('a paragraph that was just begun and a blank behind a word stay', async () => {
  const editor = mount('one|\n\ntwo')
  await editor.press('{Enter}')
  follow(editor, (text) => text.replace('two', 'three'))
  await editor.press('x ')
  follow(editor, (text) => text.replace('three', 'four'))
  await editor.press('y')
  expect(editor.marked()).toBe('one\n\nx y|\n\nfour')
})

it('what the author has laid out in an own way is there once after a change of others', async () => {
  const given = 'one|\n\n- a\n  ```\n  b\n  ```\n- c\n  ```\n  d\n  ```\n\nx\n\n    code\n\nend\n'
  const editor = mount(given)
  const theirs = editor.vorna.getText().replace('one\n', 'one\n\n* new\n').replace('end', 'their end')
  editor.vorna.followContent(theirs)
  expect(editor.vorna.getText()).toBe(theirs)
  // Compared with a fresh editor on the same text: a block that was inserted twice or read
  // differently would show here.
  expect(editor.vorna.getState()).toEqual(mount(theirs).vorna.getState())
  editor.vorna.undo()
  // The editor has no step of its own, so undo must not take back what the others wrote.
  expect(editor.vorna.getText()).toBe(theirs)
})

it.each([
  ['- one|\n- two', '{Shift>}{Enter}{Enter}{/Shift}', '- one\n\n  x|\n\n- theirs two'],
  ['one|\n\n    two', '{Enter}', 'one\n\nx|\n\n    theirs two'],
  ['    two|', '{Enter}', '    theirs two\n    x|'],
  ['- one|\n- two', '{Enter}{Enter}', '- one\n\nx|\n\n- theirs two'],
])('%s: what others write beside a line that was just begun comes in', async (text, keys, after) => {
  const editor = mount(text)
  await editor.press(keys)
  follow(editor, (text) => text.replace('two', 'theirs two'))
  // Typed only after the change came in, which shows that the caret still stands in the begun
  // line.
  await editor.press('x')
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
})

it('the first visible line stays where it is, and the caret at its words', async () => {
  const lines = Array.from({ length: 300 }, (_, index) => `Line ${index}`)
  const editor = mount(`here|\n\n${lines.join('\n\n')}`)
  const { domNode } = editor.vorna
  domNode.scrollTop = 4000
  await nextFrame()
  await nextFrame()
  // Finds the first drawn content that starts at or below the upper edge of the scrolled
  // container, with its position on the screen.
  const topOf = () => {
    const { top } = domNode.getBoundingClientRect()
    const text = pageOf(editor)
      .drawnContents()
      .find((content) => content.domNode.getBoundingClientRect().top >= top)
    return { text: text?.text, place: text?.domNode.getBoundingClientRect().top ?? 0 }
  }
  const before = topOf()
  follow(editor, (text) => `above\n\n${text.replace('Line 20\n', 'Line 20\n\nmore\n\nand more\n')}`)
  await nextFrame()
  await nextFrame()
  // The text is compared first, because equal positions of two different lines would prove
  // nothing.
  expect(topOf().text).toBe(before.text)
  expect(Math.abs(topOf().place - before.place)).toBeLessThan(2)
  expect(editor.marked()).toContain('above\n\nhere|\n')
})

it('an own item goes only while others have left the list something', async () => {
  const editor = mount('x\n\n- a|')
  await editor.press('{Enter}b')
  follow(editor, (text) => text.replace('- a\n', ''))
  // Once "a" is gone, "b" is the list's only item, and taking it back would leave a list without
  // any. Tree and state have to agree even then, and typing must still arrive.
  for (let times = 0; times < 3; times++) editor.vorna.undo()
  expect(editor.disagreement()).toBeNull()
  await editor.press('c')
  expect(editor.markdown).toContain('c')
})

it('the focus stays in another field, and comes back to the same words', async () => {
  const editor = mount('one\n\ntw|o')
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  follow(editor, (text) => `new\n\n${text}`)
  expect(document.activeElement).toBe(field)
  field.remove()
  // The new first block has moved the paragraph, so the kept caret must be found by its block and
  // not by its old path.
  editor.vorna.focus()
  await editor.press('x')
  expect(editor.marked()).toBe('new\n\none\n\ntwx|o')
})

// The seed fixes the row of choices, so a failing run can be repeated with its number.
it.each([1, 2, 3, 4])('whatever both do, nobody loses the words of the other (%i)', (seed) => {
  const { below, pick } = choices(seed)
  const editor = mount('one\n\n- a\n- b\n\n> quoted\n\n| a | b |\n| - | - |\n| c | d |\n\ntwo')
  const { vorna } = editor
  const theirs: string[] = []
  // Step numbers make each word unique, so a lost or doubled one shows in the list of matches.
  const wordsOf = (kind: string) => editor.markdown.match(new RegExp(`${kind}\\d+`, 'g')) ?? []
  for (let step = 0; step < 120; step++) {
    const action = below(5)
    // Of five equally numbered choices one is undo, one redo, two an own edit and one a change of
    // others.
    if (action === 0) vorna.undo()
    else if (action === 1) vorna.redo()
    else if (action < 4) {
      const content = pick(pageOf(editor).drawnContents())
      content.text += ` own${step}`
      content.update()
      // Without the flush the edit could still wait when the next action comes, and the cutoff
      // keeps it from sharing an undo step with the following one.
      vorna.flush()
      vorna.editor.history.cutoff()
    } else {
      const word = `theirs${step}`
      theirs.push(word)
      follow(editor, (text) => {
        const blocks = text.split('\n\n')
        const place = below(blocks.length)
        // A block that does not end in a word character, such as the table with its closing bar,
        // gets the word as a new block in front of it, as appended text would change its syntax.
        if (below(2) === 0 || !/\w$/.test(blocks[place] ?? '')) blocks.splice(place, 0, word)
        else blocks[place] += ` ${word}`
        return blocks.join('\n\n')
      })
    }
    expect(editor.disagreement()).toBeNull()
    // Sorted, since the words land at random places; equality rules out doubles as well as losses.
    expect(wordsOf('theirs').sort()).toEqual([...theirs].sort())
  }
  const { history } = vorna.editor
  const own = wordsOf('own')
  // Redoing first puts all remaining steps on the undo side, so the next loop takes back every own
  // word.
  while (history.canRedo) history.redo()
  while (history.canUndo) history.undo()
  expect(wordsOf('own')).toEqual([])
  while (history.canRedo) history.redo()
  // Only contained, not equal: the full redo also returns own words that were undone when the list
  // was taken.
  expect(wordsOf('own')).toEqual(expect.arrayContaining(own))
  expect(wordsOf('theirs').sort()).toEqual([...theirs].sort())
})
