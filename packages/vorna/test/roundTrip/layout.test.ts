/*
 * Checks that a document which is edited as blocks keeps the spacing, markers and indents of its
 * text wherever the edit did not reach. Most tests build a layout from a Markdown text and its
 * states, hand the states of the edited document to `after`, and compare the `text` of the result
 * character by character. `after` gives back a layout that can be edited again, so many tests
 * chain edits or undo them and expect the first text once more. Where the exact spacing is left
 * open, as with random documents, only the meaning of the two texts is compared.
 */
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { isEqual } from 'es-toolkit'
import { expect, test } from 'vitest'
import { Layout } from '../../src/state/layout/authorsText'
import type { IDialect } from '../../src/state/layout/parts'
import { MarkdownToState } from '../../src/state/markdownToState'
import { rewriteBlock } from '../../src/state/rewriteBlock'
import { ExportMarkdown } from '../../src/state/stateToMarkdown'
import type { IBlockState, IBulletListState } from '../../src/types'
import { random } from '../support/random'
import { read, settled, WHOLE_DIALECT, write } from './compare'
import { choices, randomMarkdown } from './generate'

/**
 * `after` takes blocks and not text, so a test can write the edited document as Markdown and let
 * this turn it into blocks. Blocks that no text would be read as are changed or built by hand in
 * the tests that need them.
 */
const states = (markdown: string) => read(markdown, WHOLE_DIALECT)
/**
 * What the writer makes of a document without knowing its layout. The random tests measure the
 * meaning of a layout's text against it.
 */
const rewrite = (markdown: string) => write(states(markdown))
/**
 * Tests that need another reader or writer, or one of the further options, spread this and replace
 * or add just that member.
 */
const dialect: IDialect = {
  read: (markdown) => new MarkdownToState(WHOLE_DIALECT).readSources(markdown),
  write,
}
/**
 * The text and the states have to describe the same document, which reading one from the other
 * ensures here. Tests whose states differ from what the text would be read as call `Layout.of`
 * themselves.
 */
const given = (markdown: string) => Layout.of(markdown, states(markdown), dialect)

/**
 * In JSON a line break is a backslash and an `n`, so the pattern drops the blanks at the start of
 * later lines within a text: `a`, a break and two blanks before `b` count the same as `a`, a break
 * and `b`. The indents of code lines are dropped as well, so a test that is about those has to
 * compare the text itself.
 */
const meaning = (markdown: string) => JSON.stringify(settled(states(markdown))).replace(/\\n +/g, '\\n')

/** Layouts that the writer does not know. */
const LAYOUTS = [
  '# Title\nText right under it\n***\nand under a break\n```js\ncode\n```\nword\n',
  '*   wide\n\n    word\n\n    *   deeper\n    *   word\n',
  ' * indented\n * word\n   ```\n   code\n\n   more\n   ```\n * last\n',
  '- a\n- word\n\n- an empty line somewhere\n- b\n',
  '-\ta tab\n\n\tword\n-\tb\n',
  '1.  one\n    - [ ]  word\n    - [x]  b\n2.  two\n',
  '>quoted\nlazily word\n>\n>- a\n>- b\n',
  '- lazily\nword goes on\n- b\n',
  'Text\n- a list right under it\n- word\n## Heading\n',
  '``` js\ncode word\n``` \n  <p>\n  indented\n  </p>\n\nlast\n',
  '[^1]: One word.\n[^2]: Two.\n\n[a]: /a\n\n[b]: /b\n',
  '-\n\n    code right after a list\n\nword\n',
  '---\nlayout: post\n---\nThe word right under what other programs take for front matter.\n',
  '#  Title  #\nA word\n## ##\n * [X] a\n * b\n',
  '#  A word ##  \n\n  b \n---\n',
  '  A word \n---\n',
  '- [X] word\n',
  '# Title\n\n\n\nSeveral empty lines\n\n\n- word\n\n\n\n- b\n',
  'A word.\n\n|a|b|\n|-|:-:|\n|`c||d`|text that no column shows|\ne | f\n',
  '|a|bcd|\n|-|-|\n|word|x|\n|y||\n',
  '# A\nb\n\n1. x\n1. word\n',
  '- [ ] ```js\n  word\n  ```\n- [x] # Heading\n',
  '[a]: x "C:\\tmp\\"\n\n[b]: word\n',
  '~~~js\nword\n~~~\n\n~~~~ {.a #b}\nc\n~~~~\n',
  '~~~word\na\n~~~\n~~~~ {.a #word}\nc\n~~~~\n',
  '[^2]:\n    Note word\n\nb[^2]\n',
  '$$\nword\n$$ {#eq-a}\n\n$$a word\n= 1 $$\n\n$\nx\n$\n',
  '2. a\n4. word\n\n10. b\n',
  '---\na: word\n...\n\nb\n',
  'A word\n\n***\n>>>\n',
  '> A word\n>\n',
  '>  a word\n>     b\nlazily\n',
  '|a|b|\n|-|-|\n|word|2|more|\n',
  '| a | b |\n|-|-|\n| c | 2 | word |\n',
  '| a word | b |\n|--------|---|\n| c      | d |\n',
  'a\n\n  |in|two|\n  |-|-|\n  |word|b| \n',
  '-\t[ ] a\n\t    b\n\n-\t[x] c\n\tword\nlazily\n===\n',
  '>|a|word|\n>|-|:-:|\n>|c||\n>\n>   - d\n>\te\n',
  '1)  > ~~~~~ js\n    > a\n    > ~~~~~\n    \n    [^1]:\n        - word\n\n2)  b\n',
  '- a | b\n  --|--\n  `c\\|d` | a word \n  e\n',
  '+    $$\n     word\n     \tb\n     $$\n\n     c\n',
  '> a\n\n>  `````js\n> word\n\n>b\n',
  '+    a\n+    > -\tb\n     >\t[^1]: word\n     >\n     >\t        c\n',
  'A word\n\n```js\ncode without an end, and a line of blanks\n \n',
]

// Each layout has to contain `word`. Only the first one is replaced, and a layout without it would
// pass without testing an edit.
test.each(LAYOUTS)('an edit leaves the layout alone: %j', (markdown) => {
  // The three replacements are longer by a letter, longer with a blank inside, and shorter, so the
  // edit also changes the width of table cells.
  for (const word of ['words', 'two words', 'w']) {
    const edited = markdown.replace('word', word)
    const text = given(markdown).after(states(edited))
    // Nothing is aligned anew: when `| a word | b |` becomes `| a words | b |`, the rule and the
    // row below it keep their old widths.
    expect(text.text).toBe(edited)
    expect(text.after(states(markdown)).text).toBe(markdown)
  }
})

// The second text of a case serves twice: its blocks are the edit, and its characters are what has
// to come out. A new block takes its columns from its neighbours: beside `*   a` an item gets
// three blanks behind its marker too, and a list inside of it begins four blanks in, where the `a`
// stands.
test.each([
  ['an item', '# A\n*   a\n*   b\n', '# A\n*   a\n*   new\n*   b\n'],
  ['a first item', '# A\n\n  * a\n  * b\n', '# A\n\n  * new\n  * a\n  * b\n'],
  ['a first nested item', '- a\n    - b\n', '- a\n    - new\n    - b\n'],
  [
    'a first item two lists further in',
    '- a\n    - b\n\n        - c\n    - d\n',
    '- a\n    - b\n\n        - new\n        - c\n    - d\n',
  ],
  [
    'a line of blanks in code',
    '- a\n    - b\n\n      ```\n      c\n          d\n      ```\n',
    '- a\n    - b\n\n      ```\n      c\n          d\n          \n      ```\n',
  ],
  ['a first quoted item', '> a\n>   * b\n', '> a\n>   * new\n>   * b\n'],
  ['a nested item', '*   a\n*   b\n', '*   a\n    *   new\n*   b\n'],
  ['an item between close ones', '- a\n- b\n\n- c\n', '- a\n- new\n- b\n\n- c\n'],
  ['an item above close ones', '- a\n- b\n\n- c\n', '- new\n- a\n- b\n\n- c\n'],
  ['an item below close ones', '- a\n\n- b\n- c\n', '- a\n\n- b\n- c\n- new\n'],
  ['an item above a heading that touches the list', '- a\n## B\n', '- a\n- new\n## B\n'],
  ['a paragraph above a heading that touches the text', 'a\n## B\n', 'a\n\nnew\n## B\n'],
  ['a paragraph between two that touch', '# A\nb\n', '# A\n\nnew\n\nb\n'],
  ['a paragraph behind code without an end', '# A\n```\nb\n', '# A\n```\nb\n```\n\nnew\n'],
  [
    'a paragraph behind quoted code without an end',
    '> a\n\n>  ~~~~ js \n> b\n\nc\n',
    '> a\n\n>  ~~~~ js \n> b\n>  ~~~~\n>\n> new\n\nc\n',
  ],
  ['a paragraph under front matter', '---\na: b\n---\nc\n', '---\na: b\n---\n\nnew\n\nc\n'],
  ['a paragraph in an item above a heading', '*   a\n\n# B\n', '*   a\n\n    new\n\n# B\n'],
  ['a paragraph in an item of tabs', '- a\n\t- b\n\t- c\n- d\n', '- a\n\t- b\n\n\t  new\n\t- c\n- d\n'],
  ['a nested item among tabs', '- a\n\t- b\n- c\n', '- a\n\t- b\n- c\n\t- new\n'],
  ['a paragraph above a note on a line of its own', 'a\n\n[^1]:\n    b\n', 'a\n\nnew\n\n[^1]:\n    b\n'],
  ['an item below one that stands further out', '  - a\n  - b\n- c\n', '  - a\n  - b\n- c\n- new\n'],
  ['a nested item in a close quote', '>- a\n>- b\n', '>- a\n>   - new\n>- b\n'],
  ['an item behind a tab in two quotes', '> >\t- a\n', '> >\t- a\n> >\t- new\n'],
  ['a paragraph in an item', ' 1. a\n 2. b\n', ' 1. a\n\n    new\n 2. b\n'],
  [
    'a paragraph in an item of tabs that stands in another one',
    '2. -  a\n   -\tb\n\n    c\n',
    '2. -  a\n   -\tb\n\n        new\n\n    c\n',
  ],
])('%s is added in the same columns', (_name, markdown, edited) => {
  expect(given(markdown).after(states(edited)).text).toBe(edited)
})

// Here blocks change their kind, their depth or their number, and only what has to move may move.
// When `99. a` goes, the item `100.` becomes `99.`, whose text fits before the next tab stop, so
// its second paragraph needs one tab where it had two. In the case with `3)` and `4)`, an item
// that comes out of the nested list becomes `4)`, and the one behind it is counted on to `5)`.
test.each([
  ['a lazy line of a quote begins a paragraph', '> > a\n> b\n\n1. c\n3. d\n', '> > a\n> >\n> > b\n\n1. c\n3. d\n'],
  ['a paragraph comes above a quote without blanks', '>a\nb\n', 'new\n\n>a\nb\n'],
  ['an item with a number of its own is indented', '1. a\n3. b\n7. c\n', '1. a\n3. b\n   1. c\n'],
  ['text in a wide item is quoted', '-   a\n\n    b\n\n-   c\n', '-   a\n\n    > b\n\n-   c\n'],
  ['an item goes from among some with the same number', '1. a\n2. b\n1. c\n1. d\n', '1. a\n2. b\n1. d\n'],
  ['the first item becomes text', '1. a\n2. b\n\n   c\n', 'a\n\n1. b\n\n   c\n'],
  ['two paragraphs of an item are joined', '* a\n* b\n\n  c\n\n* d\n', '* a\n* bc\n\n* d\n'],
  ['a quoted heading becomes text', '> # A\n> b\n> # C\n> d\n', '> A\n>\n> b\n> # C\n> d\n'],
  ['text below code becomes code', '*  a\n\n```\nb\n\nc\n```\n\nd\n', '*  a\n\n```\nb\n\nc\n```\n\n```\nd\n```\n'],
  [
    'an item loses its text',
    '- a\n    - x\n- b\n\t- c\n\t\t- d\n- e\n    - f\n',
    '- a\n    - x\n- - c\n\t  - d\n- e\n    - f\n',
  ],
  ['a wide item comes into the one above', '*   a\n*   b\n\n    c\n*   d\n', '*   a\n    *   b\n\n        c\n*   d\n'],
  [
    'a table comes into a nested item',
    '1.  a\n    -   b\n2.  c\n',
    '1.  a\n    -   b\n\n        | d   |\n        | --- |\n        | e   |\n2.  c\n',
  ],
  ['text above a lazy line becomes a heading', '* a\nlazy\n* b\nlazy\n', '* # a\n\n  lazy\n* b\nlazy\n'],
  ['an item among lazy lines goes further in', '* a\nlazy\n* b\n* c\nlazy\n', '* a\nlazy\n  * b\n* c\nlazy\n'],
  ['an indented item is quoted', ' 1.  a\n 2.  b\n     c\n 3.  d\n', ' 1.  a\n 2.  > b\n     > c\n 3.  d\n'],
  [
    'an item comes out of a list of tabs with all below it',
    '3)\ta\n\t*\tb\n\t*\tc\n\t\t+\td\n\t\te\n4)\tf\n',
    '3)\ta\n4)\tb\n\t*\tc\n\t\t+\td\n\t\te\n5)\tf\n',
  ],
  ['a list comes above one that is indented', '# A\n\n  * a\n  * b\n', '# A\n\n  - c\n\n  * a\n  * b\n'],
  [
    'code in a wide item gets a line above an empty one',
    '*   a\n\n    ```\n    b c\n\n    d\n    ```\n*   e\n',
    '*   a\n\n    ```\n    b\n    c\n\n    d\n    ```\n*   e\n',
  ],
  [
    'an item of tabs with code comes out of its list',
    '-\ta\n\n\t1.\tb\n\t2.\tc\n\n\t\t        d\n-\te\n',
    '-\ta\n\n\t1.\tb\n-\tc\n\n\t        d\n-\te\n',
  ],
  ['two lists in other columns become one', ' *  a\n\nb\n\n*    c\n', ' *  a\n\n*    c\n'],
  ['two quotes become one', '> a\n\n>b c\n>\n>- \td\n>\te\n', '> ab c\n>\n>- \td\n>\te\n'],
  [
    'the text below a close list of tabs comes into its last item',
    '*\ta\n\t1)\tb\n*\td e f\n\n`g`\n',
    '*\ta\n\t1)\tb\n*\td\n\n\t`g`\n',
  ],
  ['a number before a tab gets shorter', '99. a\n100. \tb\n\n\t\tc\n101.    d\n', '99. b\n\n\tc\n100.    d\n'],
  ['a list below a wide item comes below a narrow one', '- a\n-  b\n\n  + # c #\n', '- ab\n\n+ # c #\n'],
  [
    'code moves further in below an item of tabs',
    '1)\ta\n\tb\n2) ~~~ js \n       c\n   ~~~\n',
    '1)\ta\n\tb\n2) ~~~ js \n           c\n   ~~~\n',
  ],
  ['a nested item becomes code with a tab', '1. + |a|\n     |-|\n   + b\n', '1. + |a|\n     |-|\n   +     \tb\n'],
  ['an item of tabs loses its text', '- a\n\t- b\n\t\t- c\n\n1.\td\n', '- - b\n\t  - c\n\n1.\td\n'],
])('%s, and all around it keeps its layout', (_name, markdown, edited) => {
  // As the edit is read from the expected text, a new case must be written so that this text is
  // read as the blocks that are meant.
  expect(given(markdown).after(states(edited)).text).toBe(edited)
})

// The second text is the whole code after the edit. Both need a line break at their end, because
// the closing fence is put right behind them.
test.each([
  ['a\nb\n', 'xa\nb\n'],
  ['a\nb\n', 'a\nx b\n'],
  ['a\nb\n', 'ab\n'],
  ['a\nb\n', 'a\nx\nb\n'],
  ['a\nb\n', 'a\nb\nx\n'],
  ['a\nb\n', 'a\n  x\n\n    y\nb\n'],
  ['a\nb\n', 'a\n\nb\n'],
  ['a\nb\n', 'a\n'],
  ['a\nb\n', 'b\n'],
  ['a\n  b\n', 'a\nb\n'],
  ['a\n  b\n', 'a\n  xb\n'],
])('code that stands further in than it must stays there with all its lines: %j, %j', (code, edited) => {
  // The text of `* c` begins two blanks in, but the fence stands four in, so two blanks before
  // each code line belong to the fence and not to the code. The pattern matches only before a
  // character, which leaves empty lines without blanks.
  const text = (code: string) => `* c\n\n    ~~~ js\n${code.replace(/^(?=.)/gm, '    ')}    ~~~\n* d\n`
  expect(given(text(code)).after(states(text(edited))).text).toBe(text(edited))
})

test.each(['xa\nb', 'ax\nb', 'a\nxb', 'a\nbx', 'x\na\nb', 'a\nx\nb', 'a\nb\nx', 'b', 'a'])(
  'empty lines around code stay where they are not shown: %j',
  (edited) => {
    // With this option, empty lines at the edges of code are missing from the states, so an edit
    // cannot say anything about them, and only the layout can bring them back.
    const reader = new MarkdownToState({ ...WHOLE_DIALECT, trimUnnecessaryCodeBlockEmptyLines: true })
    // Two empty lines stand above the code and one below it. The numbers differ so that a mix-up
    // of the two edges would show.
    const text = (code: string) => `- c\n\n  \`\`\`\n\n\n  ${code.replaceAll('\n', '\n  ')}\n\n  \`\`\`\n`
    const before = text('a\nb')
    // The states and the layout's own reading come from the same reader, so both are made under
    // the same option.
    const layout = Layout.of(before, reader.generate(before), { ...dialect, read: (text) => reader.readSources(text) })
    expect(layout.after(reader.generate(text(edited))).text).toBe(text(edited))
  },
)

test.each([
  ['> a\n', '> ', 'block-quote'],
  ['- a\n', '  ', 'bullet-list'],
])('an empty paragraph at the end of %j takes words, and goes without a trace', (markdown, lead, name) => {
  const blank: IBlockState = { name: 'paragraph', text: '' }
  // Puts blocks at the end of the quote, or at the end of each item of the list. A list is passed
  // through to its items, since a paragraph cannot stand right in it.
  const inside = (...more: IBlockState[]) => {
    const add = (block: IBlockState): IBlockState => {
      // Tables have children too, but those are rows, and a paragraph among them would be no valid
      // state.
      if (!('children' in block) || block.name === 'table') return block
      const children =
        block.name === name && name === 'bullet-list' ? block.children.map(add) : [...block.children, ...more]
      return { ...block, children } as IBlockState
    }
    return states(markdown).map(add)
  }
  // The empty paragraph is in the states of this step and must leave nothing for the next ones.
  // Both edits below start from this layout: one writes `b` under the container, the other writes
  // it in place of the empty paragraph.
  const left = given(markdown).after(inside(blank))
  expect(left.after([...states(markdown), { name: 'paragraph', text: 'b' }]).text).toBe(`${markdown}\nb\n`)
  const written = left.after(inside({ name: 'paragraph', text: 'b' })).text
  // In the quote the line between the paragraphs is `>` without a blank behind it; in the list the
  // lead is nothing but blanks, so that line is empty.
  expect(written).toBe(`${markdown}${lead.trimEnd()}\n${lead}b\n`)
})

// The two blanks before `b` are part of the paragraph's text here, so they have to be written
// although a reader would skip them.
test('code that becomes text keeps its indents', () => {
  const text: IBlockState[] = ['a', '  b'].map((text) => ({ name: 'paragraph', text }))
  expect(given('```\na\n\n  b\n```\n').after(text).text).toBe('a\n\n  b\n')
})

// Behind `+`, a blank and a tab, the text stands four columns in, so the rule with its two blanks
// is outside of the list. If the new item had its content only two columns in, the same rule would
// fall into it.
test('a rule below a list stays out of it when the list has less room behind its markers', () => {
  const [list, ...others] = states('+ \tx\n\n\n      y\n    \n  ---\n')
  const item = { name: 'list-item', children: states('    y\n') }
  const edited = [Object.assign({}, list, { children: [item] }), ...others] as IBlockState[]
  // The edited blocks are put together by hand, so they are settled directly instead of being read
  // from a text. Only the meaning counts, as the columns of the new item are left open.
  expect(meaning(given('+ \tx\n\n\n      y\n    \n  ---\n').after(edited).text)).toBe(JSON.stringify(settled(edited)))
})

test('words in an empty note stand apart from its label', () => {
  const edited = states('a[^1]\n\n[^1]: word\n')
  expect(given('a[^1]\n\n[^1]:\n').after(edited).text).toBe('a[^1]\n\n[^1]: word\n')
})

// The new text `[x]` would look like a box at the start of its paragraph, so it gets a backslash.
// The capital `[X]` above it and the two blanks behind `[ ]` are the author's and stay.
test('a task keeps its own box when what is written below it needs a backslash', () => {
  const markdown = '*   [X] a\n\n    - word\n*   [ ]  b\n'
  const next = states(markdown).map((state) => rewriteBlock(state, (text) => text.replace('word', '[x]')))
  expect(given(markdown).after(next).text).toBe(markdown.replace('word', '\\[x]'))
})

test('what looks like the box of a task in an item of a wide list is none, and the others stay as wide', () => {
  // The text is replaced in the finished states, because reading `+    [x]` could make a task of
  // the item, and the test needs an ordinary item whose words only look like a box.
  const list = JSON.parse(JSON.stringify(states('+    a\n+    b\n')).replace('"b"', '"[x]"'))
  expect(given('+    a\n+    b\n').after(list).text).toBe('+    a\n+    \\[x]\n')
})

test('an item that loses the words of its first line leaves those around it alone', () => {
  const before = given('3)\ta\n\tb\n 4) c\n6)\td\n')
  // The rewritten text begins with a line break, as if the words before it had been deleted. The
  // last item is `5)` in the text that gives the edit, yet `6)` is expected: a list state has a
  // start but no number for each item, so the author's number stays.
  const edited = states('3) x\n4) c\n5) d\n').map((list) => rewriteBlock(list, (text) => (text === 'x' ? '\nb' : text)))
  expect(before.after(edited).text).toBe('3)\tb\n 4) c\n6)\td\n')
})

// The `$$` under `a` is plain text as long as nothing ends it. The new formula brings two more
// such lines, and the first of them could end what the old one opens, with the heading swallowed
// in between.
test('dollars of a formula that is new end none that begins above the heading before it', () => {
  const edited = [...states('a\n$$\n# B\n'), ...states('$$\n\n$$\n')]
  expect(given('a\n$$\n# B\n').after(edited).text).toBe('a\n$$\n\n# B\n\n$$\n\n$$\n')
})

// The same danger with an underlined heading, whose text cannot be parted from the line below it
// by an empty one. A backslash before the dollars is expected instead.
test('dollars above an underlined heading open no formula that a new one would end', () => {
  const heading = states('a\nb\n===\n').map((state) => rewriteBlock(state, () => '$$\nb'))
  const { text } = given('a\nb\n===\n').after([...heading, ...states('$$\n\n$$\n')])
  expect(text).toBe('\\$$\nb\n===\n\n$$\n\n$$\n')
})

test('a list that is cut in two keeps its columns in both parts', () => {
  const edited = '  *  a\n\nnew\n\n  *  b\n  *  c\n'
  expect(given('  *  a\n  *  b\n  *  c\n').after(states(edited)).text).toBe(edited)
})

// Only the `loose` flag of the outer list changes. Empty lines come between its items, while the
// nested `* c` stays right under `b`, because the inner list keeps a flag of its own.
test('a list is made loose and close again in its own columns', () => {
  const [close, loose] = ['*   a\n*   b\n    * c\n*   d\n', '*   a\n\n*   b\n    * c\n\n*   d\n']
  const [list] = states(close) as IBulletListState[]
  const spaced: IBlockState = { ...list!, meta: { ...list!.meta, loose: true } }
  expect(given(close).after([spaced]).text).toBe(loose)
  expect(given(loose).after([list!]).text).toBe(close)
})

// The two empty lines above the last `b` belong behind the second half after the cut, and the new
// gap between the halves gets one.
test('a paragraph that is cut in two keeps the empty lines below it', () => {
  expect(given('one two\n\n\nb\n').after(states('one\n\nxtwo\n\nb\n')).text).toBe('one\n\nxtwo\n\n\nb\n')
})

test.each([
  ['# Title\n\nmoved\n\n', '| a | b |\n|---|:-:|\n| c | d |\n\n', 'end\n'],
  ['#  Title\n\n', '|a|bcd|\n|-|-|\n|e|f|\n\n', '*   wide\n*   list\n\n', '~~~js\ncode\n~~~\n'],
  ['*   one\n', '*   two\n', '*   - three\n', '*   four\n'],
  [
    '|a|b|\n|-|-|\n|c|d|\n\n',
    '| e | f |\n|---|---|\n| g | h |\n\n',
    '~~~\ni\n~~~\n\n',
    '```\nj\n```\n\n',
    '~~~\nk\n~~~\n',
  ],
])('what is moved keeps its form, and so does what it passes: %j', (...blocks) => {
  for (const from of blocks.keys()) {
    for (const to of blocks.keys()) {
      // `to` counts in the list from which the block is already gone: with three blocks, moving
      // from 0 to 2 puts the first one last. Each pair of places is tried, also those where
      // nothing moves.
      const moved = blocks.toSpliced(from, 1).toSpliced(to, 0, blocks[from]!)
      // Each part loses its line ends and one empty line is put between them, so that a part that
      // stood last can move up without touching the next one.
      const [before, after] = [blocks, moved].map((parts) => `${parts.map((part) => part.trimEnd()).join('\n\n')}\n`)
      expect(given(before!).after(states(after!)).text).toBe(after)
    }
  }
})

// The three equal headings differ only in what is above them: one empty line, none, and two. Bold
// is put on the letter of each heading at once, so no heading is left unchanged to tell them
// apart.
test('equal headings that are changed and changed back stay as near to the text above as each of them was', () => {
  const markdown = '# a\n\n## b\nc\n## b\nd\n\n\n## b\n'
  const bold = markdown.replace(/(?<=# )\w/g, '**$&**')
  const edited = given(markdown).after(states(bold))
  expect(edited.text).toBe(bold)
  expect(edited.after(states(markdown)).text).toBe(markdown)
})

test('one of several equal headings is changed, and the others stay as near to the text above', () => {
  const markdown = '# a\n## b\nc\n\n## b\nd\n\n# e\n## b\nf\n\n## b\n'
  // Each round starts from the same text and turns a single `## b` into `## xb`. The first and the
  // third of these headings touch the text above, the second and the fourth do not, so taking one
  // for another would move an empty line.
  for (const { index } of markdown.matchAll(/b$/gm)) {
    const edited = `${markdown.slice(0, index)}x${markdown.slice(index)}`
    expect(given(markdown).after(states(edited)).text).toBe(edited)
  }
})

test('a row that is moved keeps its widths', () => {
  const rows = ['| Name | b |', '|---|--:|', '| c | dd |', '| e | f |']
  // Numbers of the rows in their new order. Row 1 is the rule and stays second in each of them,
  // because a table needs it right below its first row; the other three change places, also with
  // the names.
  for (const order of [
    [3, 1, 0, 2],
    [0, 1, 3, 2],
    [2, 1, 0, 3],
  ]) {
    const [before, after] = [rows, order.map((row) => rows[row])].map((lines) => `${lines.join('\n')}\n`)
    expect(given(before!).after(states(after!)).text).toBe(after)
  }
})

test('a definition that is broken off leaves the others alone, and undone, all of them', () => {
  const [before, after] = ['[1]: https://a.b', '[1]: https\n://a.b'].map((text) => `${text}\n[2]: /b\n[3]: /c\n`) as [
    string,
    string,
  ]
  // The state keeps its kind and only its text is cut, as happens while somebody is typing.
  const broken = states(before).map((state, index) => (index === 0 ? { ...state, text: '[1]: https\n://a.b' } : state))
  const edited = given(before).after(broken as IBlockState[])
  // `://a.b` is no title, so the second line is read as a paragraph, and a definition cannot
  // interrupt a paragraph. Without the empty line, `[2]` and `[3]` would become more text of it.
  expect(edited.text).toBe(after.replace('[2]', '\n[2]'))
  expect(edited.after(states(before)).text).toBe(before)
})

// The new row takes the form of its neighbours, also where they have no pipes at their sides. In
// the last case its first cell is empty, so it needs a pipe in front: a line of blanks, a pipe and
// `d` would be read as having `d` in the first cell.
test.each([
  ['| Name | b |\n|---|---|\n', '| c | d |\n', '| e | f |\n'],
  ['| Name | b     |\n|:-----|:-----:|\n', '| c    | d     |\n', '| e    |  f    |\n'],
  ['Name|b\n-|-\n', 'c|d\n', 'e|f\n'],
  ['Name | Value\n-----|------\n', '|     | d\n', 'e | f\n'],
])('a new row goes with the others, and leaves them alone: %j', (head, row, last) => {
  expect(given(head + last).after(states(head + row + last)).text).toBe(head + row + last)
  expect(given(head + last).after(states(head + last + row)).text).toBe(head + last + row)
})

// The rule stays the second line. The old names become a row of the body, and the new row takes
// their place above the rule.
test('a row comes above the names of a table', () => {
  const [names, rule, row] = ['|a|b|', '|-|:-:|', '|c|d|']
  const edited = `|e|f|\n${rule}\n${names}\n${row}\n`
  expect(given(`${names}\n${rule}\n${row}\n`).after(states(edited)).text).toBe(edited)
})

// First comes a row of empty cells, then words in it together with a new alignment. Neither may
// bring in padding: the rule becomes `|:-:|` and the cell `|new|`.
test('what is written into a tight table stays as tight', () => {
  const rows = given('|a|b|\n|-|-|\n|c|d|\n').after(states('|a|b|\n|-|-|\n| | |\n|c|d|\n'))
  const filled = '|a|b|\n|-|:-:|\n|new| |\n|c|d|\n'
  expect(rows.after(states(filled)).text).toBe(filled)
})

test.each([
  [
    ['|one|b|', '|-|:-:|', '|c|long|', '|e||'],
    ['|b|one|', '|:-:|-|', '|long|c|', '||e|'],
  ],
  [
    ['|one|b|', '|-|-|', '|c|long|'],
    ['|one| |b|', '|-|-|-|', '|c| |long|'],
  ],
  [
    ['| one | b   |', '| --- | --- |', '| c   | d |'],
    ['| b   |', '| --- |', '| d |'],
  ],
])('a column comes, goes and moves with the widths of its table, which stands where it did: %j', (rows, changed) => {
  // The table stands four blanks in, where the text of `1.  a` begins. When its columns change, it
  // must neither leave the item nor move within it.
  const table = (rows: string[]) => `1.  a\n\n    ${rows.join('\n    ')}\n`
  expect(given(table(rows)).after(states(table(changed))).text).toBe(table(changed))
})

test('a list that has to be laid out anew leaves the quote below it alone', () => {
  const quote = '\n>d\n>\n>- e\n'
  // This text has gone through the writer, so the spacing `>d` cannot be expected from it. When
  // the result contains the quote in that form, it comes from the first text.
  const edited = rewrite(`1) a\n\n1) b\n\n   <div\n\n   - c\n${quote}`)
  expect(given(`1) a\n1) b\n    - c\n${quote}`).after(states(edited)).text).toContain(quote)
})

test.each([
  ['a\n', '> a\n'],
  ['> a\n', '> 1. a\n'],
])('what becomes quoted below a list leaves the table below it alone: %j, %j', (text, quoted) => {
  const around = (text: string) => `- b\n\n${text}\n| c | d |\n|---|---|\n| e | f |\n`
  expect(given(around(text)).after(states(around(quoted))).text).toBe(around(quoted))
})

test('a line break in an item leaves the items around it alone', () => {
  const before = given('1. a\n   - b\n\n2. one two\n   - c\n')
  // The edited text has empty lines above both nested lists. The result takes over only the one
  // that parts `one` from `two`; `- b` and `- c` stay right under the text above them, as the
  // author had them.
  const after = before.after(states('1. a\n\n   - b\n\n2. one\n\n   two\n\n   - c\n'))
  expect(after.text).toBe('1. a\n   - b\n\n2. one\n\n   two\n   - c\n')
})

// When `a` and `b` are joined, the one empty line between them goes, and the two below `b` stay.
// The gap behind the joined text is that of its second half.
test.each([
  ['a\n\nb\n\n\nc\n', 'ab\n\n\nc\n'],
  ['# A\nb\n\nc\n## D\n', '# A\nbc\n## D\n'],
])('what follows two lines that are joined stays as near to them: %j', (markdown, edited) => {
  expect(given(markdown).after(states(edited)).text).toBe(edited)
})

// The new gap lies between the two halves, and the old one, be it three empty lines or none, stays
// behind the second half.
test.each([
  ['- one two\n\n\n\n# A\n', '- one\n- two\n\n\n\n# A\n'],
  ['> one two\n> - a\n', '> one\n>\n> two\n> - a\n'],
  ['one two\n# A\n', 'one\n\ntwo\n# A\n'],
])('what follows a line that is cut in two stays as near to it: %j', (markdown, edited) => {
  expect(given(markdown).after(states(edited)).text).toBe(edited)
})

// The gap parted two lists, and within one close list it would part items. In the last case `1.`
// also gives way to `*`, so the nested item moves from three blanks to two, where the text now
// begins.
test.each([
  ['- a\n- b\n\n1. c\n2. d\n', '1. a\n2. b\n3. c\n4. d\n'],
  ['- a\n- b\n\n1. c\n2. d\n', '- a\n- b\n- c\n- d\n'],
  ['1. a\n   - b\n\n* c\n', '* a\n  - b\n* c\n'],
])('the empty line between two lists goes when they become one: %j', (markdown, edited) => {
  expect(given(markdown).after(states(edited)).text).toBe(edited)
})

test('an empty line stays between two lists of which one gets or loses an item where they meet', () => {
  const [steps, notes] = ['1. a\n2. b\n', '- c\n- d\n']
  // All four edits start from this one layout, so `after` must not change the layout that it is
  // called on.
  const before = given(`${steps}\n${notes}`)
  for (const edited of [`${steps}3. e\n\n${notes}`, `1. a\n\n${notes}`, `${steps}\n- e\n${notes}`, `${steps}\n- d\n`])
    expect(before.after(states(edited)).text).toBe(edited)
})

test('where one of many edits does not fit the layout, those far from it keep theirs', () => {
  // Touching lines and a wide marker make each repetition differ from what the writer would
  // choose, so one that was laid out anew would show.
  const text = (word: string, times: number) => `Text ${word}\n***\n*   a\n\n    b\n\n`.repeat(times)
  const before = given(`- a\n\t- b\n\t\t- c\n\n${text('one', 40)}`)
  const after = before.after(states(`- - b\n    - c\n\n${text('two', 40)}`))
  // The list at the start changes its nesting, and each of the 40 repetitions changes a word. 35
  // of them in a row have to come out untouched, which leaves up to five near the list that may be
  // written anew.
  expect(after.text).toContain(text('two', 35).trimEnd())
})

test('an empty paragraph leaves nothing in the text, whatever else has changed', () => {
  const empty = { name: 'paragraph', text: '' } as const
  // Four empty paragraphs stand before, between and behind the others. None of them may show in
  // the text, nor add a gap when they are gone in the next edit.
  const text = given('one\n\n-  two\n').after([empty, ...states('one'), empty, ...states('- two'), empty, empty])
  expect(text.text).toBe('one\n\n-  two\n')
  expect(text.after(states('one\n\n- two\n- three\n')).text).toBe('one\n\n-  two\n-  three\n')
})

test('a new quote or item keeps no lines for an empty paragraph that has stood in it', () => {
  const blank = { name: 'paragraph', text: '' } as const
  for (const markdown of ['> a\n', '- a\n', '> - a\n']) {
    // Goes down through first children to the innermost container and puts the empty paragraph
    // there: for `> - a` that is the item, not the quote. Other children on the way down are
    // dropped, which does no harm here, as each container has just one.
    const withBlank = (state: IBlockState): IBlockState =>
      'children' in state && state.children[0] && 'children' in state.children[0]
        ? Object.assign({}, state, { children: [withBlank(state.children[0])] })
        : Object.assign({}, state, { children: [...('children' in state ? state.children : []), blank] })
    const layout = given('').after(states(markdown).map(withBlank))
    expect(layout.text).toBe(markdown)
    expect(layout.after(states(`${markdown}\nb\n`)).text).toBe(`${markdown}\nb\n`)
  }
})

test('the last block can go from below a list that has to be laid out anew', () => {
  // An item whose first line is empty ends at the next empty line, so the code stands below the
  // list and not in it. Four of its six blanks make it code, and the other two belong to its text,
  // as the second form shows.
  const [list, written] = ['-\n\n      code\n', '-\n\n```\n  code\n```\n']
  expect(given(`${list}\n***\n`).after(states(written)).text).toBe(written)
})

test.each([
  ['> ```a\n\n> ````\n', '> ```a\n> \n> ```\n>\n> new\n\n> ````\n> \n> ````\n'],
  [
    '> a\n>\n>  ~~~~~ js\n\n> ~~~~~~\n\nb\n',
    '> a\n>\n> `````js\n> \n> `````\n\n> new\n>\n> ``````\n> \n> ``````\n\nb\n',
  ],
])('text below code that nothing ends stays out of it: %j', (markdown, edited) => {
  // Code without a closing fence ends with its quote, so a paragraph added there needs a fence
  // above it. How long that fence is may differ from the edited text, hence only the meaning is
  // compared.
  expect(meaning(given(markdown).after(states(edited)).text)).toBe(meaning(edited))
})

// With `ownsLists` the lists follow the writer even before an edit: `* c` goes from four blanks to
// three, one for the marker and two for the indentation. What is no list keeps its layout, so `b`
// still touches the heading.
test('lists can be left to the writer', () => {
  const markdown = '# A\nb\n\n* a\n    * c\n'
  expect(
    Layout.of(markdown, states(markdown), {
      ...dialect,
      write: (some) => write(some, { listIndentation: 2 }),
      ownsLists: true,
    }).text,
  ).toBe('# A\nb\n\n* a\n   * c\n')
})

test('a layout never changes what is said', () => {
  const failures: string[] = []
  for (let seed = 1; seed <= 600; seed++) {
    // An empty line at the end belongs to code that nothing closes.
    const markdown = `${randomMarkdown(choices(random(seed))).trimEnd()}\n`
    // The seeds from 10,001 on never meet those from 1 to 600, so the second document comes from
    // other numbers than the first.
    const other = `${randomMarkdown(choices(random(seed + 10_000))).trimEnd()}\n`
    const text = given(markdown)
    // Checked twice: a layout without an edit, and one whose whole document is replaced by
    // another. In both the writer's own text says what is meant.
    if (meaning(text.text) !== meaning(rewrite(markdown))) failures.push(markdown)
    if (meaning(text.after(states(other)).text) !== meaning(rewrite(other))) failures.push(`${markdown}→\n${other}`)
  }
  // Sorted by length, so that a failure shows the shortest case. With no failures the first entry
  // is `undefined`.
  expect(failures.sort((a, b) => a.length - b.length)[0]).toBeUndefined()
})

test.each(['# B\n[b]: /b\n', '```js\nnew\n```\n\n[b]: /b\n'])(
  'what touched touches again when %j has gone from between',
  (added) => {
    const markdown = 'x\n\n[a]: /a\n[b]: /b\n[c]: /c\n'
    // `[b]` now has a new block above it, and then the edit is undone. The three definitions have
    // to touch as before, without an empty line left over from the time between.
    const text = given(markdown).after(states(markdown.replace('[b]: /b\n', added)))
    expect(text.after(states(markdown)).text).toBe(markdown)
  },
)

test('a new item has room for words behind its marker', () => {
  const [list] = structuredClone(states('-   a\n-   b\n')) as IBulletListState[]
  // The words are taken out of a finished item, which gives an item with an empty paragraph in it.
  // The three blanks behind its marker are expected to stay, so that words typed there begin in
  // the same column as `a`.
  Object.assign(list!.children[1]!.children[0]!, { text: '' })
  expect(given('-   a\n').after([list!]).text).toBe('-   a\n-   \n')
})

test('words typed into an empty item leave no empty line below it', () => {
  const text = given('a\n\n- b\n').after(states('a\n\n- b\n- \n'))
  expect(text.after(states('a\n\n- b\n- c\n')).text).toBe('a\n\n- b\n- c\n')
})

test('not after many edits of a list either', () => {
  const failures: string[] = []
  for (let seed = 1; seed <= 150; seed++) {
    const { number, of } = choices(random(seed))
    // Up to three blanks are allowed before a marker without making it code. Together with two
    // markers and two gaps, the six items can form several lists with uneven columns.
    const indent = () => ' '.repeat(number(4))
    const items = Array.from(
      { length: 6 },
      (_, index) => `${indent()}${of(['-', '-', '*'])}${of([' ', '   '])}a${index}`,
    )
    let text = given(`Text\n\n${items.join('\n')}\n`)
    // These blocks are changed in place by each edit, so a copy of them goes to the layout.
    // Otherwise the states that it was given before would change behind its back.
    const document = states(text.text)
    let shown: IBlockState[] = []
    for (let edit = 0; edit < 12; edit++) {
      // Collected again for each edit, because an edit can add a list or remove one together with
      // the item around it.
      const lists = allLists(document)
      const list = of(lists)
      // The number makes the text of each new item unique within a run. An item is removed only
      // from a list that has more than one, so no list is ever left empty.
      const item = { name: 'list-item' as const, children: [{ name: 'paragraph' as const, text: `b${edit}` }] }
      if (list.children.length > 1 && number(3) === 0) list.children.splice(number(list.children.length), 1)
      else if (number(3) > 0) list.children.splice(number(list.children.length + 1), 0, item)
      else of(list.children).children.push({ ...list, children: [item] })
      const written = write(document)
      const before = text.text
      // What an edit does not touch is shared.
      shown = structuredClone(document).map((state) => shown.find((known) => isEqual(known, state)) ?? state)
      // Each edit builds on the layout that the last one left, so a small slip can grow over
      // twelve edits. The meaning is therefore checked after each of them and not just at the end.
      text = text.after(shown)
      if (meaning(text.text) !== meaning(written)) failures.push(`${before}→\n${text.text}`)
    }
  }
  expect(failures.sort((a, b) => a.length - b.length)[0]).toBeUndefined()
})

/**
 * Outer lists come before the ones inside of them. The lists are the document's own objects and
 * not copies, which the caller relies on when it changes their children.
 */
function allLists(blocks: readonly IBlockState[]): IBulletListState[] {
  return blocks.flatMap((block) => {
    if (!('children' in block)) return []
    return block.name === 'bullet-list' ? [block, ...allLists(block.children)] : allLists(block.children)
  })
}

test('one word of a real document', () => {
  const file = fileURLToPath(new URL('../../../../node_modules/prismjs/CHANGELOG.md', import.meta.url))
  // With Windows line ends, each line would end in a character that the comparison would count as
  // a difference.
  const markdown = readFileSync(file, 'utf8').replaceAll('\r\n', '\n')
  const before = given(markdown)
  const edited = markdown.replace('Fixed ', 'Mended ')
  const changed = before.after(states(edited)).text.split('\n')
  // Lines are compared by their place, so a line that was added or lost would shift those below it
  // and give far more than one difference.
  expect(before.text.split('\n').filter((line, index) => line !== changed[index])).toHaveLength(1)
})

test('what is undone comes back as it was, byte for byte', () => {
  for (const markdown of LAYOUTS) {
    const before = Layout.of(markdown, states(markdown), dialect)
    // The first edit empties the document, so nothing in the states can bring the author's spacing
    // back, and the layout itself has to remember it.
    const edits = [
      [],
      states('new'),
      states('---\n\n- a\n\n  b\n'),
      ...LAYOUTS.filter((other) => other !== markdown).map(states),
    ]
    let text = before
    // On the way to each edit, the blocks of the first text appear behind it in reverse order and
    // go again. Meeting them in a wrong place must not spoil what is remembered of their right
    // one.
    for (const edit of edits) text = text.after([...edit, ...states(markdown).toReversed()]).after(edit)
    expect(text.after(states(markdown)).text).toBe(markdown)
  }
})

test('a rule at the start begins no front matter, however far away the next one is', () => {
  const markdown = `---\n${'text\n\n'.repeat(50)}`
  // The rule is read as `***` and gets its `---` afterwards, so its state is that of a rule.
  // Written with dashes as it stands, it could close a front matter that the first line opens,
  // with fifty paragraphs inside.
  const edited = [
    ...states(markdown),
    ...states('***\n').map((state) => ({ ...state, text: '---' }) as IBlockState),
    ...states('a'),
  ]
  expect(meaning(given(markdown).after(edited).text)).toBe(JSON.stringify(settled(edited)))
})

test('a rule that comes to the start, with another one below, leaves the others alone', () => {
  const rest = '    a\n\n---\n\n| b |\n|-|\n'
  const [code, rule, table] = states(rest) as [IBlockState, IBlockState, IBlockState]
  // `slice(7)` cuts the code and the empty line off `rest`, so the first text holds the code, two
  // rules and the table. The edit moves one rule to the top, where it is written as `***`: with
  // dashes, it and the other rule would enclose the code like front matter.
  expect(given(`    a\n\n---\n\n${rest.slice(7)}`).after([rule, code, rule, table]).text).toBe(`***\n\n${rest}`)
})

test.each([
  ['three line ends', 'a\n\n\n', 'ab\n\n\n'],
  ['no line end', 'a', 'ab'],
  ['a last line of blanks', 'a\n   ', 'ab\n   '],
])('the end of a document stays: %s', (_name, markdown, edited) => {
  // The blocks say nothing about how the file ends, so the edited text has to get its last line
  // ends, or the lack of one, from the layout.
  expect(given(markdown).after(states('ab')).text).toBe(edited)
  expect(given(markdown).after(states('ab')).after(states('a')).text).toBe(markdown)
})

test('a new document ends with a line end, and an emptied one is empty', () => {
  expect(given('').after(states('ab')).text).toBe('ab\n')
  expect(given('a\n\n\n').after(states('')).text).toBe('')
})

test.each(['<p align="center">c</p>', '<center>*c*</center> d', '<br>', '<Box width="3" />', '<!-- c -->'])(
  'HTML that somebody types from its beginning to its end stays as it was typed: %s',
  (text) => {
    // The text stands in a paragraph, as it does while it is typed, and yet no backslash may be
    // put before it. An opening such as `<pre>` alone is another matter, which the next test
    // covers.
    const typed: IBlockState[] = [...states('a'), { name: 'paragraph', text }, ...states('b')]
    expect(given('a\n\nx\n\nb\n').after(typed).text).toBe(`a\n\n${text}\n\nb\n`)
  },
)

test.each([
  '<script> tags are blocked.',
  '<style>',
  '<pre>',
  '<textarea>',
  '<?php',
  '<!DOCTYPE',
  '<!-- todo',
  '<div>',
  '```',
  '# no heading',
  '12. May',
  '| a |\n|---|',
  '  \n    a line that was the second one',
  '    28)',
])('a text that only looks like another block hides nothing and stays one: %j', (text) => {
  const around = (text: string): IBlockState[] => [...states('a'), { name: 'paragraph', text }, ...states('b\n\n# C\n')]
  // In the first text the new paragraph takes the place of `x`, in the second it comes in between
  // two others.
  for (const markdown of ['a\n\nx\n\nb\n# C\n', 'a\n\nb\n# C\n']) {
    const layout = given(markdown).after(around(text))
    // An opening that was left as it is could swallow `b` and the heading. Four blocks of these
    // kinds show that it did not.
    expect(states(layout.text).map(({ name }) => name)).toEqual(['paragraph', 'paragraph', 'paragraph', 'atx-heading'])
    expect(layout.text).toContain('\n\nb\n# C\n')
    // Whatever was added to keep the text a paragraph has to go together with that text.
    expect(layout.after(around('x')).text).toBe('a\n\nx\n\nb\n# C\n')
  }
})

test('the backslash that says so goes with the looks', () => {
  const paragraph = (text: string): IBlockState[] => [{ name: 'paragraph', text }]
  const { text } = given('').after(paragraph('~~~~'))
  expect(text).toBe('\\~~~~\n')
  // The text has the backslash and the state does not, so the layout has to know that the
  // backslash is no part of the words.
  const opened = Layout.of(text, paragraph('~~~~'), dialect)
  // `~~s~~` opens no code and needs no backslash, while five tildes still would and keep theirs.
  expect(opened.after(paragraph('~~s~~')).text).toBe('~~s~~\n')
  expect(opened.after(paragraph('~~~~~')).text).toBe('\\~~~~~\n')
})

// Without the backslash, the first `$$` would pair with the one that opens the formula, and `a`,
// `b` and `c` would end up inside.
test('dollars that are just being typed do not reach a formula far below', () => {
  const markdown = 'a\n\nb\n\nc\n\n$$\nx\n$$\n\nd\n'
  const layout = given(markdown).after([{ name: 'paragraph', text: '$$' }, ...states(markdown)])
  expect(layout.text).toBe(`\\$$\n\n${markdown}`)
})

// The backslash makes the line plain text, and plain text right under `> a` would continue the
// quoted paragraph. So an empty line has to come with it.
test('dollars below a quote stay out of it when a formula comes below them', () => {
  const layout = given('> a\n$$\n').after([...states('> a\n$$\n'), ...states('$$\nx\n$$\n')])
  expect(layout.text).toBe('> a\n\n\\$$\n\n$$\nx\n$$\n')
})

test('a break that comes first in an item leaves the list as wide as it was', () => {
  const edited = '-   a\n-   ___\n\n    b\n'
  // `-   ---` is nothing but dashes and would be read as a rule instead of an item. The state
  // keeps its dashes, and the text has to use underscores.
  const typed: IBlockState[] = JSON.parse(JSON.stringify(states(edited)).replace('___', '---'))
  expect(given('-   a\n-   b\n').after(typed).text).toBe(edited)
})

test('HTML that is just being typed leaves all around it as it was', () => {
  const edited = [...states('one\n\n| xa |\n| - |\n'), { name: 'html-block', text: 'y<p>two</p>' } as const]
  const layout = given('one\n\n| a |\n| - |\n\n<p>two</p>\n').after(edited)
  expect(layout.text).toBe('one\n\n| xa |\n| - |\n\ny<p>two</p>\n')
})

test('HTML that nothing ends gets an end only when something comes below it', () => {
  const writer = new ExportMarkdown()
  const layout = Layout.of('a\n\n<pre>\nb\n', states('a\n\n<pre>\nb\n'), {
    ...dialect,
    hide: (some) => writer.hide(some),
  })
  // An unclosed `<pre>` runs to the end of the document and would take in what is written below
  // it. An empty paragraph writes nothing, so it gives no reason yet for a `</pre>`.
  const withBelow = (text: string) => layout.after([...states('a\n\n<pre>\nb\n'), { name: 'paragraph', text }])
  expect(withBelow('').text).toBe('a\n\n<pre>\nb\n')
  expect(withBelow('c').text).toBe('a\n\n<pre>\nb\n</pre>\n\nc\n')
})

test('a source of HTML that becomes text says so itself, and hides nothing', () => {
  const writer = new ExportMarkdown()
  const quote: IBlockState = { name: 'block-quote', children: [{ name: 'html-block', text: 'a <!-- b\n\nc -->' }] }
  const { text } = Layout.of('', states(''), { ...dialect, hide: (some) => writer.hide(some), ownsLists: true }).after([
    quote,
  ])
  expect(text).toBe('> a <!-- b\n>\n> c -->\n')
})

test('what comes into an empty item of a list with wide markers leaves the other items alone', () => {
  const [list] = structuredClone(states('- a\n- b\n')) as IBulletListState[]
  Object.assign(list!.children[1]!.children[0]!, { text: '' })
  const next = given('-   a\n').after([list!]).after(states('- a\n- b\n  - c\n'))
  // The nested item gets the three blanks of the outer list behind its marker and begins four
  // columns in, although the edit was read from a list with single blanks.
  expect(next.text).toBe('-   a\n-   b\n    -   c\n')
})

test.each(['', 'call '])('a task that was written while it waited for a word ends with that word: "%s"', (waiting) => {
  // The words are put into the finished states, because reading would drop the blank at the end of
  // `call `, and this blank is what the test is about.
  const tasks = (words: string): IBlockState[] =>
    JSON.parse(JSON.stringify(states('a\n\n- [ ] b\n')).replace('"b"', JSON.stringify(words)))
  const layout = given('a\n').after(tasks(waiting))
  expect(layout.after(tasks('call Ann')).text).toBe('a\n\n- [ ] call Ann\n')
})

test('indented code right after a list stays code, also beside HTML that nothing says', () => {
  const [list] = states('- a\n- b\n')
  // Below `- b`, a line with four blanks is a paragraph of that item, as its text begins only two
  // blanks in. The code therefore has to be written with fences.
  const code: IBlockState = { name: 'code-block', text: 'c', meta: { type: 'indented', lang: '' } }
  const html: IBlockState = { name: 'html-block', text: '<div>\n\n</div>' }
  const layout = given('- a\n- b\n\nc\n').after([list!, code, html])
  expect(layout.text).toBe('- a\n- b\n\n```\nc\n```\n\n<div>\n\n</div>\n')
})

test('code that nothing closed ends above what is written behind it, one block after another', () => {
  const markdown = 'a\n\n```mjs\nx\n'
  const code: IBlockState = { name: 'code-block', text: '', meta: { type: 'fenced', lang: '' } }
  const [formula] = states('$$\ny\n$$\n')
  const withCode = given(markdown).after([...states(markdown), code])
  // The open code gets a closing fence as soon as a block stands below it. The next edit then has
  // to leave the empty code and the formula as two blocks.
  expect(withCode.text).toBe('a\n\n```mjs\nx\n```\n\n```\n\n```\n')
  expect(states(withCode.after([...states(markdown), code, formula!]).text)).toEqual([
    ...states(markdown),
    code,
    formula,
  ])
})

// In front of a digit a backslash would be shown as it is, since it only hides punctuation. So
// `12.` gets it before the dot, and the others before their only character.
test.each([
  ['-', '\\-'],
  ['>', '\\>'],
  ['12.', '12\\.'],
  ['#', '\\#'],
])('a paragraph of an item that is no more than %j stays one', (text, written) => {
  const [list] = structuredClone(states('*   a\n\n    b\n*   c\n')) as IBulletListState[]
  Object.assign(list!.children[0]!.children[1]!, { text })
  expect(given('*   a\n\n    b\n*   c\n').after([list!]).text).toBe(`*   a\n\n    ${written}\n*   c\n`)
})
