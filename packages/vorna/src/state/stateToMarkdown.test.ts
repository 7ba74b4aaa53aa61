/*
 * Writes small hand-built documents as Markdown and checks the result in one of two ways. Tables
 * of cases compare the text exactly, which pins markers, indents and empty lines. The other tests
 * read the text back with MarkdownToState and compare blocks, because there it matters only that
 * nothing turns into another block or swallows the one below. The builders at the top supply the
 * states, and each write gets a new writer, so no list flag or pending marker passes from one case
 * to the next.
 */
import { expect, test } from 'vitest'
import type { IBlockState, ListMarker, TableAlign } from '../types'
import { saysSame } from './layout/sameBlocks'
import { MarkdownToState } from './markdownToState'
import { ExportMarkdown, escapeText, stringWidth } from './stateToMarkdown'

/**
 * Left out, the indentation reaches the constructor as undefined and becomes 1. A string other
 * than "dfm", such as 'tab', also counts as 1, and numbers are held between 1 and 4.
 */
const write = (states: IBlockState[], listIndentation?: number | string) =>
  new ExportMarkdown({ listIndentation }).generate(states)

const paragraph = (text: string): IBlockState => ({ name: 'paragraph', text })
const a = paragraph('a')
const b = paragraph('b')
const empty = paragraph('')
/**
 * The dashes matter: behind a "-" marker they would melt into one break with it, and on the first
 * line they can open front matter. Both cases must come out as "***".
 */
const rule: IBlockState = { name: 'thematic-break', text: '---' }
/**
 * Gives no fenceLength, so a fence starts at three characters and grows only for the text or its
 * info string.
 */
const code = (text: string, lang = '', type: 'fenced' | 'indented' = 'fenced'): IBlockState => ({
  name: 'code-block',
  text,
  meta: { type, lang },
})
const items = (contents: IBlockState[][]) => contents.map((children) => ({ name: 'list-item' as const, children }))
/**
 * `loose` decides two things: the empty lines between items, and whether a list that follows text
 * inside an item gets one before it.
 */
const list = (marker: ListMarker, loose: boolean, ...contents: IBlockState[][]): IBlockState => ({
  name: 'bullet-list',
  meta: { marker, loose },
  children: items(contents),
})
const tight = (...contents: IBlockState[][]) => list('-', false, ...contents)
/**
 * Leaves out repeatsNumber, so the numbers count up from `start` until the writer's limit.
 */
const ordered = (start: number, delimiter: '.' | ')', ...contents: IBlockState[][]): IBlockState => ({
  name: 'order-list',
  meta: { start, delimiter, loose: false },
  children: items(contents),
})
const task = (checked: boolean, ...children: IBlockState[]): IBlockState => ({
  name: 'task-list',
  meta: { marker: '-', loose: false },
  children: [{ name: 'task-list-item', meta: { checked }, children }],
})
const footnote = (...children: IBlockState[]): IBlockState => ({
  name: 'footnote',
  meta: { identifier: '1' },
  children,
})
const quote = (...children: IBlockState[]): IBlockState => ({ name: 'block-quote', children })

/**
 * The level is written only when the text is empty, as "#" marks; otherwise the underline stands
 * as given.
 */
const underlined = (text: string): IBlockState => ({
  name: 'setext-heading',
  text,
  meta: { level: 1, underline: '===' },
})

test.each(['2.', '- a', '>', '#', '```', '***', '<div>', '[a]: b', '2.\nb'])(
  'keeps an underlined heading whose text would begin another block: %s',
  (text) => {
    const [first, ...rest] = new MarkdownToState().generate(write([underlined(text), a]))
    // The pattern finds the place before the first character that is no digit, so "2." is expected
    // as "2\." and "- a" as "\- a". The backslash stays in the text that is read back.
    expect(first).toMatchObject({ name: 'setext-heading', text: text.replace(/(?=[^\d])/, '\\') })
    // Unescaped, a text such as "```" would open a fence that takes in the underline and this
    // paragraph too.
    expect(rest).toEqual([a])
  },
)

// None of these begins a block here: "2.5" has no space after its dot, a tag with text behind it
// opens no HTML block, and a list that starts at 2 cannot interrupt a paragraph.
test.each(['**a**', '2.5 b', '<a name="x"></a> b', '[a](b)', '`a`', '$$', 'a\n2. b'])(
  'leaves the text of other underlined headings alone: %s',
  (text) => expect(write([underlined(text)])).toBe(`${text}\n===\n`),
)

// Nested lists show the arithmetic of the indent. With "dfm", "- " is 2 wide and gets 4 - 2 = 2
// more columns, "1. " gets 4 - 3 = 1, so both nest at column 4. The number 3 adds 3 - 1 = 2 and
// gives the same for "- ". Past the limit of 99 for "dfm", or of nine digits otherwise, every
// number is written as 1, so 98, 99, 100, 101 become 98, 99, 1, 1. A fence is one longer than the
// longest run that could close it: four backticks in the code need five around it.
test.each<[states: IBlockState[], markdown: string, listIndentation?: number | string]>([
  [[], ''],
  [[a, b], 'a\n\nb\n'],
  [[tight([a], [b])], '- a\n- b\n'],
  // The last line of a poem was deleted.
  [[paragraph('a\\\n'), paragraph('a\\\\\n')], 'a\n\n\na\\\\\n\n'],
  [[paragraph('\\\n'), a], '\\\n\n\na\n'],
  [[tight([paragraph('```a\nb')], [b])], '- \\```a\n  b\n- b\n'],
  [[quote(paragraph('```\na\n```\n~~~'))], '> \\```\n> a\n> \\```\n> \\~~~\n'],
  [[list('-', true, [a], [b])], '- a\n\n- b\n'],
  [[tight([a, tight([b])])], '- a\n  - b\n'],
  [[tight([a, tight([b])])], '- a\n    - b\n', 3],
  [[tight([a, tight([b])])], '- a\n    - b\n', 'dfm'],
  [[tight([a, tight([b])])], '- a\n  - b\n', 'tab'],
  [[ordered(1, '.', [a, tight([b])])], '1. a\n    - b\n', 'dfm'],
  [[ordered(98, ')', [a], [b], [a], [b])], '98) a\n99) b\n1) a\n1) b\n', 'dfm'],
  [[ordered(999_999_999, '.', [a], [b])], '999999999. a\n1. b\n'],
  [[task(true, a, b)], '- [x] a\n\n  b\n'],
  [[tight([], [empty])], '- \n- \n'],
  [[tight([a, tight([empty])])], '- a\n  * \n'],
  [[tight([a]), list('+', false, [b])], '- a\n+ b\n'],
  [[tight([a]), tight([b])], '- a\n\n- b\n'],
  [[quote(a, b)], '> a\n>\n> b\n'],
  [[quote(quote(a), tight([b]))], '> > a\n>\n> - b\n'],
  [[footnote(a, b)], '[^1]: a\n\n    b\n'],
  [[footnote(), a], '[^1]: \n\na\n'],
  [[tight([a, code('x')], [b])], '- a\n\n  ```\n  x\n  ```\n- b\n'],
  [[code('````', 'js')], '`````js\n````\n`````\n'],
  [[{ name: 'math-block', text: 'x', meta: { mathStyle: '' } }], '$$\nx\n$$\n'],
  // Only where others follow do dollars begin a formula.
  [[paragraph('$$'), { name: 'math-block', text: 'x', meta: { mathStyle: '' } }], '\\$$\n\n$$\nx\n$$\n'],
  [[a, paragraph('$$')], 'a\n\n$$\n'],
  [[{ name: 'math-block', text: 'x', meta: { mathStyle: 'gitlab' } }], '```math\nx\n```\n'],
  [[{ name: 'frontmatter', text: '"a": 1', meta: { lang: 'json', style: '{' } }, a], '{\n"a": 1\n}\n\na\n'],
  [[{ name: 'atx-heading', text: '#', meta: { level: 1 } }], '# \n'],
  [[{ name: 'atx-heading', text: 'a ## b', meta: { level: 2 } }], '## a ## b\n'],
  // Nothing may close a fence or turn it into inline code.
  [[{ name: 'diagram', text: '```\na', meta: { type: 'mermaid', lang: 'yaml' } }], '````mermaid\n```\na\n````\n'],
  [[code('~~~', 'a `b`')], '~~~~a `b`\n~~~\n~~~~\n'],
  // A break must not melt into the marker before it, nor open front matter.
  [[tight([rule, a])], '- ***\n\n  a\n'],
  [[rule, a, rule], '***\n\na\n\n---\n'],
  [[rule, a], '---\n\na\n'],
  [[task(false, code('x'))], '- [ ] \n\n  ```\n  x\n  ```\n'],
  [[tight([a, ordered(2, '.', [b])])], '- a\n\n  2. b\n'],
  [[tight([empty, tight([b])])], '- - b\n'],
  // With the indent of nested lists, "b" would stand outside of the item.
  [[tight([tight([a]), b])], '- - a\n\n  b\n', 4],
  [[tight([a]), code('x', '', 'indented')], '- a\n\n```\nx\n```\n'],
  [[footnote(a), code('x', '', 'indented')], '[^1]: a\n\n```\nx\n```\n'],
  [[{ name: 'html-block', text: '    <table>' }, a], '<table>\n\na\n'],
  [[a, code('x\n', '', 'indented')], 'a\n\n```\nx\n\n```\n'],
  [[a, code('x\n\ny', '', 'indented')], 'a\n\n    x\n    \n    y\n'],
  [[paragraph('[a]: /b'), paragraph('[c]: /d'), a], '[a]: /b\n[c]: /d\n\na\n'],
])('%j → %j', (states, markdown, listIndentation) => {
  expect(write(states, listIndentation)).toBe(markdown)
})

// A marker counts toward a break: "- --" has three dashes in one line and would be one, while "--
// a" holds other text and stays. Three nested empty items have the same trouble, so the last
// marker becomes a star.
test.each([
  [[tight([paragraph('--')])], '- \\--\n'],
  [[tight([paragraph('-- a')])], '- -- a\n'],
  [[paragraph('****')], '\\****\n'],
  [[paragraph(' ~~~~a')], '\\~~~~a\n'],
  [[tight([tight([tight([empty])])])], '- - * \n'],
])('%j is no break', (states, markdown) => {
  expect(write(states)).toBe(markdown)
  // Reading the expected text back shows that the expectation itself is sound, not just that the
  // writer matches it.
  const [first] = new MarkdownToState().generate(markdown)
  expect(first?.name).toBe(states[0]?.name)
})

// An unclosed fence or comment runs on to the end of a document, so without an escape it would
// take the next paragraph with it.
test.each(['```', '```js', '~~~ text', 'a\n```js', '```\na\n```\n~~~', '<!--', '<!-- to do', 'a\n<!-- b\nc'])(
  'a half-typed %s leaves the next paragraph alone',
  (text) => {
    const rest: IBlockState = { name: 'paragraph', text: 'rest' }
    const written = new ExportMarkdown().generate([{ name: 'paragraph', text }, rest])
    // Only the last block is compared; how the half-typed text itself is divided is left open.
    expect(new MarkdownToState().generate(written).at(-1)).toEqual(rest)
  },
)

// Each function sets the text in a different place, since the same characters can be harmless in
// one and a marker in another: "[x] c" matters only at the start of an item. The second item, b,
// shows that the list goes on afterwards.
test.each<[string, (state: IBlockState) => IBlockState]>([
  ['a document', (state) => state],
  ['an item', (state) => tight([state], [b])],
  ['the second paragraph of an item', (state) => tight([a, state], [b])],
  ['a task', (state) => task(false, state)],
  ['a numbered item in a quote', (state) => quote(a, ordered(3, ')', [state]))],
])('in %s a text that looks like another block stays a text', (_, around) => {
  const looks = ['-', '--', '- c', '2. c', '#', '> c', '***', '===', '```', '~~~js', '<div', '<pre>', '<!-- c', '[x] c']
  // Each look is tried alone and as a second line. There "===" could underline a heading, and
  // dashes below "c |" could make it the head of a table. That gives 14 + 14 + 2 = 30 texts for
  // each place.
  for (const text of [...looks, ...looks.map((look) => `c |\n${look}`), 'c | d\n--|--', 'c\n*']) {
    const states = [around(paragraph(text)), a]
    const markdown = write(states)
    // An escaped text comes back with its backslash, so toEqual would fail here. The Markdown is
    // passed along as the message of a failure.
    expect(saysSame(new MarkdownToState().generate(markdown), states), markdown).toBe(true)
  }
})

// The backslash that the writer adds to "a | b" must be gone after reading, while those that were
// typed in the formula and the code must still be there.
test.each(['$\\|v\\|$', '`a\\|b`', 'a\\\\|b `|`', 'a | b'])('%s in a cell comes back as it was typed', (text) => {
  const row = {
    name: 'table.row' as const,
    children: [{ name: 'table.cell' as const, text, meta: { align: 'none' as const } }],
  }
  const table: IBlockState = { name: 'table', children: [row, row] }
  expect(new MarkdownToState().generate(write([table]))).toEqual([table])
})

test('aligns the columns of a table by their width on screen', () => {
  // Alignment sits on each cell, so both rows repeat that of their column.
  const row = (...cells: Array<[text: string, align: TableAlign]>) => ({
    name: 'table.row' as const,
    children: cells.map(([text, align]) => ({ name: 'table.cell' as const, text, meta: { align } })),
  })
  const table: IBlockState = {
    name: 'table',
    children: [
      row(['a', 'left'], ['漢字', 'center'], ['c', 'none']),
      row(['1', 'left'], ['\u00a0', 'center'], ['x|y', 'none']),
    ],
  }
  // A Chinese character takes two columns, so the second column is four wide. The first is padded
  // to three although its cells hold one character, and the last is four wide because the
  // backslash in "x\|y" counts.
  expect(write([table])).toBe('| a   | 漢字 | c    |\n|:--- |:----:| ---- |\n| 1   | \u00a0    | x\\|y |\n')
  // The accent and the zero-width space add nothing: 1 for the letter, 2 for the tree and 2 for
  // the Chinese character make 5.
  expect(stringWidth('e\u0301🌲漢\u200b')).toBe(5)
})

test('escapes the pipes that are not escaped yet', () => {
  // What counts is whether the number of backslashes before a pipe is odd. One escapes the pipe,
  // which is left alone; two are an escaped backslash, so the pipe is still bare and gets a third.
  expect(escapeText('a|b \\| \\\\|')).toBe('a\\|b \\| \\\\\\|')
})

test('a comment ends where its writer has put the mark, and is text while that is to come', () => {
  const opener = paragraph('<!-- a')
  const arrow = paragraph('Berlin --> Paris')
  // An escaped opener means that the writer took it for text, so a missing backslash stands for a
  // comment.
  const isOpen = (...below: IBlockState[]) => !write([opener, ...below]).startsWith('\\<!-- a')
  // A mark at the very end of a paragraph closes the comment even with other blocks between.
  expect(isOpen(b, tight([a]), paragraph('c -->'))).toBe(true)
  expect(isOpen(paragraph('c --> d'))).toBe(true)
  // With a block between, an arrow in the middle of a sentence does not count as the closing mark.
  expect(isOpen(b, arrow)).toBe(false)
  // This mark closes the comment in its own block and cannot serve the opener above.
  expect(isOpen({ name: 'html-block', text: '<!-- b -->' })).toBe(false)
})

// A Markdown comment that begins inside a paragraph cannot pass an empty line, so the writer
// closes it at the end of its block and opens another for what follows. List items each get a
// comment of their own, as their markers must stay outside. An arrow within hidden code becomes
// "--&gt;", or it would end the comment early. A mark in inline code, or an opener that nothing
// closes, changes nothing.
test.each<[states: IBlockState[], markdown: string]>([
  [[paragraph('a <!-- b'), paragraph('c --> d')], 'a <!-- b -->\n\n<!-- c --> d\n'],
  [
    [paragraph('a <!-- b'), code('x'), a, paragraph('c -->'), b],
    'a <!-- b -->\n\n<!--\n```\nx\n```\n\na\n\nc -->\n\nb\n',
  ],
  [[paragraph('<!--'), code('a --> b'), paragraph('-->')], '<!--\n\n```\na --&gt; b\n```\n\n-->\n'],
  [
    [tight([paragraph('<!-- a'), b], [b, code('x')], [paragraph('c -->'), b])],
    '- <!-- a\n  \n  b\n  -->\n- <!-- b\n  \n  ```\n  x\n  ```\n  -->\n- <!-- c -->\n\n  b\n',
  ],
  [[tight([paragraph('a <!-- b')]), paragraph('c -->')], '- a <!-- b -->\n\n<!-- c -->\n'],
  [[task(false, paragraph('<!-- b')), paragraph('c -->')], '- [ ] <!-- b -->\n\n<!-- c -->\n'],
  [
    [paragraph('<!-- a'), paragraph('<!-- b -->'), code('c'), paragraph('-->'), a],
    '<!-- a -->\n\n<!-- b -->\n\n<!--\n```\nc\n```\n\n-->\n\na\n',
  ],
  [
    [{ name: 'atx-heading', text: '# a <!-- b', meta: { level: 1 } }, paragraph('c -->')],
    '# a <!-- b -->\n\n<!-- c -->\n',
  ],
  [[paragraph('a `<!--` b'), paragraph('c -->')], 'a `<!--` b\n\nc -->\n'],
  [[paragraph('a <!-- b'), b], 'a <!-- b\n\nb\n'],
])('what a comment hides stays hidden, wherever its marks stand: %j', (states, markdown) => {
  expect(write(states)).toBe(markdown)
})

test('marks that a file shows as text hide nothing when something else is edited', () => {
  const text = 'A mark: <!-- it opens\n\nand --> closes\n'
  // Paragraphs of this shape built by hand get marks added, as in the table above. These come from
  // the reader, which found text in them, and adding b must leave them exactly as they were.
  expect(write([...new MarkdownToState().generate(text), b])).toBe(`${text}\nb\n`)
})

// What is still open gets its end: "</pre>", "-->" or a closing fence. Otherwise it would run past
// the empty line and take in the paragraph below. HTML that is already closed stays as it is.
test.each([
  ['<pre>\na\n</pr', '<pre>\na\n</pr\n</pre>'],
  ['<!-- a --', '<!-- a --\n-->'],
  ['a\n<!-- c', 'a\n\n<!-- c\n-->'],
  ['<pre>\na\n</pre>', '<pre>\na\n</pre>'],
  ['<div>\n\n</div>', '<div>\n\n</div>'],
  ['<div>\n\n```\na\n</div>', '<div>\n\n```\na\n</div>\n```'],
  ['- a\n\nb -->', '- a\n\nb -->'],
])(
  'HTML that somebody is typing in is written as what it is read as, and hides nothing that follows: %j',
  (text, written) => {
    // Every text is held as one HTML block, even where it reads as a list or as a paragraph and a
    // comment, so the writer has to go by its reading and not by the block's name.
    const states: IBlockState[] = [
      { name: 'html-block', text },
      { name: 'paragraph', text: 'b' },
    ]
    expect(new ExportMarkdown().generate(states)).toBe(`${written}\n\nb\n`)
  },
)
