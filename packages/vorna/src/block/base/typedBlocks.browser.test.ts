/*
 * Presses keys in a mounted editor and checks which blocks the typed Markdown turns into and where
 * the caret ends up. Tables of rows give a starting text, the keys and the expected text, with a
 * mark for the caret; the tests written out in full also look at the block state or step through
 * undo and redo. The expected text is the Markdown that the editor gives back, so it can hold
 * blank lines and backslashes that nobody typed.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { testKeys } from '../../../test/support/cases'
import { mount, pageOf, unmountAll } from '../../../test/support/editor'

// The tests below mount editors without taking them down themselves. The hook runs after a failed
// test too, so no editor is left over for the next one.
afterEach(unmountAll)

describe('typed text becomes the block that it spells', () => {
  // In the keys, `[[` types a single `[`, and `{Shift>}` holds the key until `{/Shift}`.
  // Conversion happens key by key, which explains `- - -`: the first `- ` opens a list, the second
  // a list inside its item, and the last dash stays text, written as `\-` so that it is not read
  // back as an empty item. In `# |a`, stepping left and typing `#` makes the marker `##`; its
  // level 2 differs from the heading's level 1, so the heading is rebuilt.
  testKeys([
    ['|', '# a', '# a|'],
    ['|', '### a', '### a|'],
    ['|', '#a', '#a|'],
    ['# |a', '{ArrowLeft}#', '##| a'],
    ['#| a', '{Delete}', '#|a'],
    ['#|# a|', '(', '#(|# a|)'],
    ['|', '- a', '- a|'],
    ['|', '* a', '* a|'],
    ['|', '+ a', '+ a|'],
    ['|', '3) a', '3) a|'],
    ['|', '- 1. a', '- 1. a|'],
    ['|', '> a', '> a|'],
    ['|', '> - # a', '> - # a|'],
    ['|', '- [[ ] a', '- [ ] a|'],
    ['|', '- [[x] a', '- [x] a|'],
    ['|', '1. [[x] a', '1. [x] a|'],
    ['|', '[[x] a', '[x] a|'],
    ['|', '---', '---|'],
    ['|', '***', '***|'],
    ['|', '- - -', '- - \\-|'],
    ['|', 'a{Shift>}{Enter}{/Shift}---', 'a|\n---'],
    ['|', 'a{Shift>}{Enter}{/Shift}===', 'a|\n==='],
    ['|', 'a{Shift>}{Enter}{/Shift}- b', 'a\n\n- b|'],
    ['|', 'a{Shift>}{Enter}{/Shift}# b', 'a\n\n# b|'],
    ['|', 'a{Shift>}{Enter}{/Shift}> b', 'a\n\n> b|'],
    ['---|', 'a', '---a|'],
    ['|# a', '> {End}', '> # a|'],
    ['|# a', '- {End}', '- # a|'],
    ['a|\n===', '{Home}> ', '> |a\n> ==='],
    // Below a list of the same kind the item joins it.
    ['- a\n\n|b', '- ', '- a\n\n- |b'],
    ['- a\n- b\n\n|c', '- ', '- a\n- b\n- |c'],
    ['|b\n\n- a', '- ', '- |b\n\n- a'],
    ['- a\n\n|b', '* ', '- a\n* |b'],
  ])

  // Markdown takes a list's start from its first item and counts on from there, so `1. a\n1. b`
  // reads as 1 and 2, and the typed `1. c` becomes 3 just as below `1. a\n2. b`. With `)` the
  // delimiter differs from that of the list above, so the typed 1 stays.
  test.each([
    ['1. a\n2. b', '1. c', '3. c|'],
    ['1. a\n1. b', '1. c', '3. c|'],
    ['1. a\n2. b', '1) c', '1) c|'],
  ])('below %j and an empty line, %j shows the number that readers of the file will see', async (list, keys, after) => {
    const editor = mount(`${list}|`)
    // The first Enter makes a new item, the second leaves the list from it, and the third leaves
    // an empty paragraph in between. The new list is thus no direct neighbor of the old one and
    // does not join it; the number has to be carried over instead.
    await editor.press(`{Enter}{Enter}{Enter}${keys}`)
    expect(editor.marked()).toBe(`${list}\n\n\n\n${after}`)
  })

  // Lines of a paragraph that only look like markers stay as they are while others are written.
  testKeys([
    ['in|\n1986. Then', 'x', 'inx|\n1986. Then'],
    ['in\n1986. Then|', 'x', 'in\n1986. Thenx|'],
    ['in\n1986. Then|', '{Shift>}{Enter}{/Shift}- a', 'in\n1986. Then\n\n- a|'],
    ['a|', '{Shift>}{Enter}{/Shift}14. b', 'a\n\n14. b|'],
    ['words|\n--- Ada', 'x', 'wordsx|\n--- Ada'],
    ['a\n1. \n1. \nb|', 'x', 'a\n1. \n1. \nbx|'],
    ['a|\n14. b\n--- c\n===', 'x', 'ax|\n14. b\n--- c\n==='],
    // An underline has no other words in its line.
    ['===  ==\na|\n===  ==\n--- c', 'x', '===  ==\nax|\n===  ==\n--- c'],
  ])

  // Whole lines of Markdown, though Enter has made their beginnings already.
  testKeys([
    ['|', '- a{Enter}  - b{Enter}  - c{Enter}- d', '- a\n\n  - b\n\n  - c\n\n- d|'],
    ['|', '- a{Enter}    - b{Enter}    - c{Enter}- d', '- a\n\n  - b\n\n  - c\n\n- d|'],
    ['|', '1. a{Enter}   - b{Enter}2. c', '1. a\n\n   - b\n\n2. c|'],
    ['|', '- [[ ] a{Enter}  - [[ ] b{Enter}c', '- [ ] a\n\n  - [ ] b\n\n  - [ ] c|'],
    ['|', '- [[ ] a{Enter}  - [[ ] b{Enter}- [[ ] c{Enter}{Enter}d', '- [ ] a\n\n  - [ ] b\n\n- [ ] c\n\nd|'],
    ['|', '1. a{Enter}   ```sh{Enter}   b{Enter}   ```{Enter}2. c', '1. a\n\n   ```sh\n   b\n   ```\n\n2. c|'],
    [
      '|',
      '- a{Enter}  - b{Enter}  ```{Enter}  c{Enter}    d{Enter}  ```{Enter}{Enter}e',
      '- a\n\n  - b\n\n  ```\n  c\n    d\n  ```\n\ne|',
    ],
    [
      '|',
      '- a{Enter}  - b{Enter}    ```{Enter}    c{Enter}    ```{Enter}- d',
      '- a\n\n  - b\n\n    ```\n    c\n    ```\n\n- d|',
    ],
    ['|', '- [[ ] a{Enter}- b{Enter}- [[x] c', '- [ ] a\n\n- b\n\n- [x] c|'],
    ['|', '1. a{Enter}   - [[ ] b{Enter}2. c', '1. a\n\n   - [ ] b\n\n2. c|'],
    ['|', '- [[ ] a{Enter}  1. b{Enter}- [[ ] c', '- [ ] a\n\n  1. b\n\n- [ ] c|'],
    ['|', '```{Enter}  a{Enter}  ```{Enter}b', '```\n  a\n```\n\nb|'],
    ['|', '  - a{Enter}  - b{Enter}    - c{Enter}  - d', '- a\n\n- b\n\n  - c\n\n- d|'],
    ['|', '- a{Enter}{Tab}- b{Enter}- c{Enter}{Tab}- d{Enter}{Tab}- e', '- a\n\n  - b\n\n- c\n\n  - d\n\n  - e|'],
    ['|', '1. a{Enter}{Tab}- b{Enter}2. c', '1. a\n\n   - b\n\n2. c|'],
    ['|', '1. a{Enter}   - b{Enter}{Enter}2. c', '1. a\n\n   - b\n\n2. c|'],
    ['|', '1. a{Enter}2. b{Enter}{Enter}2. c', '1. a\n\n2. b\n\n3. c|'],
    ['|', '- a{Enter}  b{Enter}- c{Enter}{Enter}  d', '- a\n  b\n\n- c\n\n  d|'],
    ['|', '- a (b{Enter}  "c d") e', '- a (b\n  "c d") e|'],
    ['|', 'Notes of today{Enter}==={Enter}a', 'Notes of today\n===\n\na|'],
    ['|', 'Title{Enter}====={Enter}a{Enter}Part{Enter}-----{Enter}b', 'Title\n=====\n\na\n\nPart\n-----\n\nb|'],
    ['|', 'a{Enter}-----{Enter}b', 'a\n\n-----\n\nb|'],
    ['Part\n\n-----|', '{Enter}b', 'Part\n\n-----\n\nb|'],
    ['|', '- a{Enter}{Enter}   # b{Enter}  c', '- a\n\n  # b\n\n  c|'],
    // Words without the blanks of the list above stand outside.
    ['|', '- a{Enter}  - b{Enter}{Enter}c d', '- a\n\n  - b\n\nc d|'],
    ['|', '- a{Enter}  - b{Enter}{Enter}  c d', '- a\n\n  - b\n\n  c d|'],
    ['- a\n  - b|', '{Enter}{Enter}c d', '- a\n\n  - b\n\n  c d|'],
    ['- a\n\n   b|', '{Enter}c', '- a\n\n   b\n\n  c|'],
    // A heading or a break parts a text, wherever Enter has begun its line.
    ['|', '- a{Enter}  - b{Enter}{Enter}## c{Enter}d', '- a\n\n  - b\n\n## c\n\nd|'],
    ['- a\n  - b|', '{Enter}# c', '- a\n  - b\n\n# c|'],
    ['- a|\n- b', '{Enter}---', '- a\n\n---|\n\n- b'],
    ['- a| b\n- c', '{Enter}---', '- a\n- ---| b\n- c'],
    ['- a|', '{Enter}#c', '- a\n- #c|'],
    ['- a|', '{Enter}{Backspace}# c', '- a\n\n  # c|'],
    ['|', '> a{Enter}>> b', '> a\n>\n> > b|'],
    ['|', '>> a{Enter}>> b', '> > a\n> >\n> > b|'],
    ['|', '> - a{Enter}> ## b', '> - a\n>\n> ## b|'],
    ['|', '> - a{Enter}>{Enter}> b', '> - a\n>\n> b|'],
    ['|', '> a{Enter}> > b', '> a\n>\n> > b|'],
    ['|', '---{Enter}title: a{Enter}tags: b{Enter}---{Enter}c', '---\ntitle: a\ntags: b\n---\n\nc|'],
    ['- a\n  - b|', '{Enter}- c', '- a\n  - b\n  - c|'],
    ['- a\n- b\n\nc|', '{Enter}- d{Enter}e', '- a\n- b\n\nc\n\n- d\n- e|'],
  ])
  // The caret mark is `^` here because `|` parts the cells. A `|` that finds no further column
  // stays in the cell as text and is written `\|`: under two columns, `| c | d | e |` ends up as
  // `c` and `d \| e`.
  testKeys(
    [
      [
        '^',
        '| a | b |{Enter}| --- | :-: |{Enter}| c | d |{Enter}| e | f |{Enter}{Enter}g',
        '| a   | b   |\n| --- |:---:|\n| c   | d   |\n| e   | f   |\n\ng^',
      ],
      [
        '^',
        '| a | b |{Enter}|---|---|{Enter}| c | d | e |{Enter}| f | g |{Enter}{Enter}h',
        '| a   | b      |\n| --- | ------ |\n| c   | d \\| e |\n| f   | g      |\n\nh^',
      ],
      ['^', '|{Enter}|{Enter}a', '|\n\n|\n\na^'],
      ['^', 'a | b{Enter}--- | ---{Enter}c | d{ArrowDown}e', '| a   | b   |\n| --- | --- |\n| c   | d   |\n\ne^'],
      ['^', 'a | b{Enter}--- | ---{Enter}c | d{Enter}{Enter}e', '| a   | b   |\n| --- | --- |\n| c   | d   |\n\ne^'],
      [
        '| a   | b   |\n| --- | --- |\n| ^    |     |',
        'c | d{Enter}',
        '| a      | b   |\n| ------ | --- |\n| c \\| d |     |\n\n^',
      ],
    ],
    { caret: '^' },
  )

  // Tab is for the eye: it makes no code of what is typed behind it, and hides no marker.
  testKeys([
    ['a|', '{Enter}{Tab}b{Enter}c', 'a\n\nb\n\nc|'],
    ['|ab', '{Tab}{End}cd', 'abcd|'],
    ['a|', '{Enter}{Tab}- b', 'a\n\n- b|'],
    ['|', '*{Tab}a', '* a|'],
    ['|', 'a *{Shift>}{Enter}{/Shift}b', 'a *\nb|'],
    ['a|b', '{Enter}    ', 'a\n\n    |b'],
  ])

  // Enter has made the marker already; those who type it too mean the same one.
  testKeys([
    ['|', '- a{Enter}- b{Enter}- c', '- a\n\n- b\n\n- c|'],
    ['1. a|b', '{Enter}2. ', '1. a\n2. |b'],
    // Dates keep their numbers.
    ['|', '5. a{Enter}12. b{Enter}24. c', '5. a\n\n12\\. b\n\n24\\. c|'],
    ['|', '5. a{Shift>}{Enter}{/Shift}12. b', '5. a\n   12. b|'],
    ['- [ ] a|', '{Enter}- [[x] b', '- [ ] a\n- [x] b|'],
    ['> a|', '{Enter}> b', '> a\n>\n> b|'],
    ['> a|', '{Enter}>{Enter}> b', '> a\n>\n> b|'],
    ['> - a|', '{Enter}> - b', '> - a\n> - b|'],
    ['> 1. a|', '{Enter}> 2. b', '> 1. a\n> 2. b|'],
    ['- a|', '{Enter}* b', '- a\n* b|'],
    ['- a\n- |', '- b', '- a\n- - b|'],
  ])

  // In the second case the quotes stand in the second line: the depth check looks at the markers
  // of each line, and one line that is too deep is enough to stop the conversion.
  test.each(['', '<div>\n'])(
    'not thousands of quotes in each other, which could not be read again: %j',
    async (before) => {
      const text = `${before}${'>'.repeat(2000)} a`
      const editor = mount(`|${text}`)
      // The two keys leave the text as it was but make the editor check it for spelled blocks.
      // Without the depth check the conversion would go on wrapping the text in one quote after
      // another, since it repeats until nothing is spelled any more.
      await editor.press('b{Backspace}')
      expect(editor.marked()).toBe(`|${text}`)
    },
  )

  // Nobody has typed them: the document opened as plain text, or bullets of another program were replaced.
  test.each([
    '> a\n> b|',
    '> a|\n> - b\n> c',
    '- a\n  - b\n- c|',
    '1. a\n2. b|\n3. c',
    '# a\n# b|',
    '# a\n- b|\n> c\n1. d\ne',
    'a|\n* * *\n* * *',
    'a\n---\nb|\n---',
    `a|${'\n- a'.repeat(5000)}`,
  ])('several blocks in a text become what they are in a document: %.40j', async (text) => {
    // The mark is cut out and its index kept as the caret's offset: `> a\n> b|` gives 7, with `>
    // a\n> b` before it and nothing after.
    const caret = text.indexOf('|')
    const [before, after] = [text.slice(0, caret), text.slice(caret + 1)]
    // This deep quote makes the document open as plain text, so the lines of the case stay
    // together in one paragraph instead of being parsed on mounting. The empty line keeps them
    // apart from the quote itself.
    const held = `${'>'.repeat(1200)} a\n\n`
    const editor = mount(held + before + after)
    // The whole case is the text of the last content, so the offset within the case is also the
    // offset within that content.
    pageOf(editor).lastContentInDescendant()?.setCursor(caret, caret, true)
    await editor.press('x')
    editor.vorna.flush()
    const { jsonState } = editor.vorna.editor
    // The parser's own reading of the same text is the expected value, so the case with 5000 items
    // needs no result written by hand. `slice(1)` drops the deep quote in front.
    expect(editor.vorna.getState().slice(1)).toEqual(jsonState.markdownToState(`${before}x${after}`))
    // Just the caret's line is compared, since blank lines may be written differently around it:
    // for `> a\n> b|` it is `> bx|`.
    expect(editor.marked()).toContain(`${before.split('\n').at(-1)}x|`)
    // One undo has to take back both the typed `x` and the conversion that it set off.
    editor.vorna.undo()
    expect(editor.markdown).toBe(`${held}${before}${after}\n`)
  })

  // What was put in for text that never came does not go to the next line.
  testKeys([
    ['|', 'sad :({Enter}b', 'sad :(\n\nb|'],
    ['|', '5 EUR *{Enter}b', '5 EUR *\n\nb|'],
    ['|', 'a (b{Enter}"c{Enter}d', 'a (b)\n\n"c"\n\nd|'],
    ['f(|)', '{Enter}', 'f(\n\n|)'],
    ['|', '**{Enter}b', '**\n\nb|'],
  ])

  // Behind a box a marker is text, unless it is just typed.
  testKeys([
    ['- [x] # a|', 'b', '- [x] # ab|'],
    ['- [x] - ab|c', '{Backspace}', '- [x] - a|c'],
    ['- [x] |a', '# ', '- [x] \n\n  # |a'],
  ])

  // Breaking a line can spell a block too, with the caret in what follows it.
  testKeys([
    ['a |- b', '{Shift>}{Enter}{/Shift}', 'a\n\n- |b'],
    ['#|a', '{Shift>}{Enter}{/Shift}', '# \n\n|a'],
  ])

  // `<div>` would open an HTML block when read again, even at the start of a second line, so where
  // the text remains a paragraph it gets a backslash. `<b>` with words behind it opens none and
  // needs no escape.
  test.each([
    ['<div>a</div> **b**', 'html-block', '<div>a</div> **b**'],
    ['<!-- a --> **b**', 'html-block', '<!-- a --> **b**'],
    ['<div>a', 'paragraph', '\\<div>a'],
    ['a{Shift>}{Enter}{/Shift}<div>b', 'paragraph', 'a\n\\<div>b'],
    ['<b>a</b> **b**', 'paragraph', '<b>a</b> **b**'],
    // It may go on below.
    ['<!-- a', 'paragraph', '<!-- a'],
  ])('%s is shown as it is read once its writer has left it', async (keys, name, text) => {
    const editor = mount()
    await editor.press(`${keys}{Enter}c`)
    // The array must match in length, so this also checks that there are exactly two blocks;
    // properties not named here are ignored.
    expect(editor.vorna.getState()).toMatchObject([{ name, text }, { text: 'c' }])
    const { markdown } = editor
    // Twenty is more than the steps these keys can need, so the test does not depend on how keys
    // are grouped in the history. Reaching the empty document and then the same Markdown again
    // shows that the conversion is recorded both ways.
    for (let count = 0; count < 20; count++) editor.vorna.undo()
    expect(editor.markdown).toBe('\n')
    for (let count = 0; count < 20; count++) editor.vorna.redo()
    expect(editor.markdown).toBe(markdown)
  })

  test('an item in the middle becomes a task, with all that it holds', async () => {
    const editor = mount('- a\n- |b\n  - c\n- d')
    // The keys type `[x] `. The list is split into three around the item, and the item's nested
    // list has to move into the new task along with its text.
    await editor.press('[[x] ')
    expect(editor.marked()).toBe('- a\n- [x] |b\n  - c\n- d')
    expect(editor.disagreement()).toBeNull()
  })

  test('four blanks make code', async () => {
    const editor = mount('|a')
    // After the fourth blank the caret is still within the blanks, so the text becomes code: the
    // blanks are cut from it, leaving `a`, and come back when Markdown is written. With the caret
    // further on, as after Tab, they would make no code.
    await editor.press('    ')
    expect(editor.markdown).toBe('    a\n')
    expect(editor.vorna.getState()).toMatchObject([{ name: 'code-block', text: 'a', meta: { type: 'indented' } }])
  })

  test('one undo takes the conversion back', async () => {
    const editor = mount()
    await editor.press('- ')
    expect(editor.vorna.getState()).toMatchObject([{ name: 'bullet-list' }])
    editor.vorna.undo()
    // The space and the conversion are one step, so the dash remains, as a paragraph. It is
    // written with a backslash because a lone dash would be read as an empty item.
    expect(editor.marked()).toBe('\\-|')
    expect(editor.vorna.getState()).toMatchObject([{ name: 'paragraph' }])
    editor.vorna.redo()
    expect(editor.vorna.getState()).toMatchObject([{ name: 'bullet-list' }])
  })
})
