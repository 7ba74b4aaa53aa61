/*
 * Pins down how Markdown text becomes block states, by comparing the trees that MarkdownToState
 * gives with expected ones. Small builders write out the common states, so that a case shows only
 * what matters to it. One long table covers single constructs under the default options; the tests
 * after it turn to lists, tables, footnotes and the switches. Inline Markdown stays in the texts
 * as written, apart from escaped pipes in table cells, so expected texts hold raw marks.
 */
import { expect, test } from 'vitest'
import type { IBlockState } from '../types'
import { type IMarkdownToStateOptions, MarkdownToState } from './markdownToState'

/**
 * Without options the defaults apply: math, GitLab's math fences and front matter are on,
 * footnotes are off.
 */
const read = (markdown: string, options?: Partial<IMarkdownToStateOptions>) =>
  new MarkdownToState(options).generate(markdown)
const paragraph = (text: string): IBlockState => ({ name: 'paragraph', text })
const item = (...children: IBlockState[]) => ({ name: 'list-item' as const, children })
/**
 * The marker is fixed, so this fits only lists written with a dash. Each inner array holds the
 * blocks of one item.
 */
const bullets = (loose: boolean, ...items: IBlockState[][]): IBlockState => ({
  name: 'bullet-list',
  meta: { marker: '-', loose },
  children: items.map((children) => item(...children)),
})
/**
 * Edges belong in the meta only where the formula is not written in the plain way, with each pair
 * of dollars alone on its line; then they keep the exact characters around the text, line ends
 * included.
 */
const formula = (text: string, edges: { opening?: string; closing?: string } = {}): IBlockState => ({
  name: 'math-block',
  text,
  meta: { mathStyle: '', ...edges },
})
const frontMatter = (text: string): IBlockState => ({
  name: 'frontmatter',
  text,
  meta: { lang: 'yaml', style: '-' },
})
/**
 * The first row is the header. Cells get the align none, so a table with colons in its delimiter
 * row needs its states written out.
 */
const table = (...rows: string[][]): IBlockState => ({
  name: 'table',
  children: rows.map((cells) => ({
    name: 'table.row',
    children: cells.map((text) => ({ name: 'table.cell', text, meta: { align: 'none' } })),
  })),
})
/**
 * A length is expected only for fences of more than three marks; codeState leaves it out at three.
 */
const code = (text: string, lang = '', fenceLength?: number): IBlockState => ({
  name: 'code-block',
  text,
  meta: fenceLength ? { type: 'fenced', lang, fenceLength } : { type: 'fenced', lang },
})

// Many cases stand beside a near miss. Dollars alone on their lines make a formula, but a space
// before the opening ones, words after the closing ones or an empty line before the end leave
// paragraphs. Likewise the info string math makes a formula, while math block stays code. In the
// table with pipes, the header has two cells, so the surplus of the row c goes into its last cell,
// giving d|e | f|.
test.each<[markdown: string, states: IBlockState[]]>([
  ['', [paragraph('')]],
  ['\n \n', [paragraph('')]],
  ['> ', [{ name: 'block-quote', children: [paragraph('')] }]],
  ['- ', [bullets(false, [paragraph('')])]],
  ['#', [{ name: 'atx-heading', text: '# ', meta: { level: 1 } }]],
  ['##  a b  ##', [{ name: 'atx-heading', text: '## a b', meta: { level: 2 } }]],
  // What is left ends like a closing sequence, so it needs one.
  ['## a ## ##', [{ name: 'atx-heading', text: '## a ## #', meta: { level: 2 } }]],
  ['a\n b\n=====', [{ name: 'setext-heading', text: 'a\n b', meta: { level: 1, underline: '=====' } }]],
  [' - - -\n', [{ name: 'thematic-break', text: ' - - -' }]],
  ['- a\n  b', [bullets(false, [paragraph('a\nb')])]],
  ['[a]: /b "c"\n[a]: /d\n', [paragraph('[a]: /b "c"'), paragraph('[a]: /d')]],
  ['<img src="a">', [paragraph('<img src="a">')]],
  ['<img src="a"><br>\n', [paragraph('<img src="a"><br>')]],
  ['<div>\n a\n</div>\n\n', [{ name: 'html-block', text: '<div>\n a\n</div>' }]],
  ['````js {1}\na\n````', [code('a', 'js {1}', 4)]],
  // One line that is empty, and backslashes that belong to the info string.
  ['```a\\*b\na\n\n```', [code('a\n', 'a\\*b')]],
  ['```math\nx\n```', [{ name: 'math-block', text: 'x', meta: { mathStyle: 'gitlab' } }]],
  ['```math block\nx\n```', [code('x', 'math block')]],
  ['$$\nx\n$$ \n', [{ name: 'math-block', text: 'x', meta: { mathStyle: '' } }]],
  [' $$\nx\n$$', [paragraph(' $$\nx\n$$')]],
  ['$$\nx\n$$ {#eq-a}\n\nb', [formula('x', { closing: '\n$$ {#eq-a}' }), paragraph('b')]],
  [
    'a\n$$E = mc^2\n= 1 $$\n\nb\n\n$$\ny\n$$',
    [paragraph('a'), formula('E = mc^2\n= 1', { opening: '$$', closing: ' $$' }), paragraph('b'), formula('y')],
  ],
  ['$\nx\n$', [formula('x', { opening: '$\n', closing: '\n$' })]],
  ['$$\nx\n$$ where x is\n\n$$\ny\n$$', [paragraph('$$\nx\n$$ where x is'), formula('y')]],
  [
    '$$\nx\n\n## b\n\n$$\ny\n$$',
    [paragraph('$$\nx'), { name: 'atx-heading', text: '## b', meta: { level: 2 } }, formula('y')],
  ],
  ['</details\n\nb', [{ name: 'html-block', text: '</details' }, paragraph('b')]],
  ['a\n</details', [paragraph('a'), { name: 'html-block', text: '</details' }]],
  ['[a\\\n\nb]: /c', [paragraph('[a\\'), paragraph('b]: /c')]],
  ['$$ a\n\nb $$', [paragraph('$$ a'), paragraph('b $$')]],
  [
    '|a|b|\n|-|-|\n|c|d|e \\| f||\n|`g\\\\\\|h`|$\\|v\\|$|',
    [table(['a', 'b'], ['c', 'd|e | f|'], ['`g\\|h`', '$|v|$'])],
  ],
  // A formula ends the paragraph above, which is no heading then.
  [
    'a\n$$\nx\n$$\n---',
    [
      paragraph('a'),
      { name: 'math-block', text: 'x', meta: { mathStyle: '' } },
      { name: 'thematic-break', text: '---' },
    ],
  ],
  ['```vega-lite more\n{}\n```', [{ name: 'diagram', text: '{}', meta: { type: 'vega-lite', lang: 'json' } }]],
  ['    a\n\n    b\n', [{ name: 'code-block', text: 'a\n\nb', meta: { type: 'indented', lang: '' } }]],
  ['---\n\n  a: 1\n---\n', [{ name: 'frontmatter', text: '  a: 1', meta: { lang: 'yaml', style: '-' } }]],
  ['{\n"a": 1\n}\n\nb', [{ name: 'frontmatter', text: '"a": 1', meta: { lang: 'json', style: '{' } }, paragraph('b')]],
  [
    '---\na: 1\n...\n\nb\n\n---\n\nc',
    [frontMatter('a: 1'), paragraph('b'), { name: 'thematic-break', text: '---' }, paragraph('c')],
  ],
  [
    '---\na: "1"\nb:\n- c\n---\nb\n\n---\n\nd',
    [frontMatter('a: "1"\nb:\n- c'), paragraph('b'), { name: 'thematic-break', text: '---' }, paragraph('d')],
  ],
  // The next line of dashes is chapters away.
  [
    '---\na\n---\nb\n\nc\n---\n\nd',
    [
      { name: 'thematic-break', text: '---' },
      { name: 'setext-heading', text: 'a', meta: { level: 2, underline: '---' } },
      paragraph('b'),
      { name: 'setext-heading', text: 'c', meta: { level: 2, underline: '---' } },
      paragraph('d'),
    ],
  ],
  ['---\na: 1\n---', [frontMatter('a: 1')]],
  // Each tab of code in an item is the user's own.
  ['- a\n\n  ```\n  \tb\n\t\tc\n  ```', [bullets(true, [paragraph('a'), code('\tb\n  \tc')])]],
  ['> - ```\n>   \tb\n>   ```', [{ name: 'block-quote', children: [bullets(false, [code('\tb')])] }]],
])('%j', (markdown, states) => {
  expect(read(markdown)).toEqual(states)
})

test('keeps the number and the delimiter of an ordered list, and task markers as text', () => {
  // The start 0 must survive although it is falsy, which is why the code asks for its type. The
  // items count 0 and 1; had both the same number, the meta would also hold repeatsNumber.
  expect(read('0. [ ]  a\n1. b')).toEqual([
    {
      name: 'order-list',
      meta: { start: 0, delimiter: '.', loose: false },
      children: [item(paragraph('[ ]  a')), item(paragraph('b'))],
    },
  ])
  expect(read('7) a')).toMatchObject([{ meta: { start: 7, delimiter: ')' } }])
})

test('the empty line between tasks and plain items loosens neither list', () => {
  // The empty line falls between the task list and the plain list, so it lies inside neither.
  expect(read('- [ ] a\n- [x] b\n\n- c\n- d')).toMatchObject([{ meta: { loose: false } }, { meta: { loose: false } }])
  // Here it parts c from d, two items of the same list, and so only the second list is loose.
  expect(read('- [ ] a\n- [x] b\n- c\n\n- d')).toMatchObject([{ meta: { loose: false } }, { meta: { loose: true } }])
})

test('splits a list of plain and task items into lists of one kind', () => {
  const states = read('- a\n- [X] b\n  c\n- [ ]\n- d')
  // A new list begins where the kind changes: four items give three lists, as the two tasks in the
  // middle stay together.
  expect(states.map(({ name }) => name)).toEqual(['bullet-list', 'task-list', 'bullet-list'])
  // A capital X counts as checked, and a box with nothing after it still holds an empty paragraph.
  expect(states[1]).toMatchObject({
    children: [
      { meta: { checked: true }, children: [{ text: 'b\nc' }] },
      { meta: { checked: false }, children: [{ text: '' }] },
    ],
  })
})

test('gives every row of a table as many cells as its header', () => {
  // The row with one cell is filled up with an empty one. The row with three keeps its surplus in
  // the last cell, where the escaped pipe loses its backslash: x|y | 3.
  expect(read('| a | b |\n|:-:|---|\n| 1 |\n| 1 | x\\|y | 3 |')).toMatchObject([
    {
      children: [
        {
          children: [
            { text: 'a', meta: { align: 'center' } },
            { text: 'b', meta: { align: 'none' } },
          ],
        },
        { children: [{ text: '1' }, { text: '' }] },
        { children: [{ text: '1' }, { text: 'x|y | 3' }] },
      ],
    },
  ])
})

test('reads footnotes only when they are on', () => {
  const markdown = '[^a]: one\nmore\n[^b]:\n    - x\n\n      y\n\nend'
  // The line more has no indent but still continues the paragraph of the first note. The list
  // belongs to the second note by its indent, and the empty line between x and y makes it loose.
  // The line end comes after an empty line without an indent, so it stands outside.
  expect(read(markdown, { footnote: true })).toEqual([
    { name: 'footnote', meta: { identifier: 'a' }, children: [paragraph('one\nmore')] },
    { name: 'footnote', meta: { identifier: 'b' }, children: [bullets(true, [paragraph('x'), paragraph('y')])] },
    paragraph('end'),
  ])
  // An empty note gets an empty paragraph, so that the caret has a place.
  expect(read('[^a]: ', { footnote: true })).toMatchObject([{ children: [paragraph('')] }])
  expect(read('[^a]: one two')).toEqual([paragraph('[^a]: one two')])
})

test('follows its other switches', () => {
  expect(read('$$\nx\n$$', { math: false })).toEqual([paragraph('$$\nx\n$$')])
  // Either switch alone is enough to keep a math fence as ordinary code: this one, or GitLab
  // compatibility on the next line.
  expect(read('```math\nx\n```', { math: false })).toEqual([code('x', 'math')])
  expect(read('```math\nx\n```', { isGitlabCompatibilityEnabled: false })).toEqual([code('x', 'math')])
  // Without front matter these are a thematic break, a paragraph and another thematic break.
  expect(read('---\na\n\n---\n', { frontMatter: false })).toHaveLength(3)
  expect(read('```\n\n\na\n\n\n```', { trimUnnecessaryCodeBlockEmptyLines: true })).toEqual([code('a')])
})

// In CommonMark neither an empty item nor a list that starts at 2 can interrupt a paragraph, so
// below a note both could pass for more of its text.
test.each(['- ', '2. b'])('an item below a footnote without an indent is none of its text: %j', (item) => {
  // The lengths of the arrays must match too, so an extra block fails. What the item gives when
  // read alone is the measure here.
  expect(read(`[^a]: one\n${item}\n`, { footnote: true })).toMatchObject([
    { children: [paragraph('one')] },
    ...read(item),
  ])
})

// These mix nesting with lines that lack an indent or a quote mark, where it is hardest to tell
// which block a line belongs to.
test.each(['- a\n\n  -\nb', '- a\n  - b\n  -\nc', '> > a\n> [^b]: c', '> > a\n> $$\n> b\n> $$'])(
  'reads %j as it does below a formula and a note',
  (markdown) => {
    // Hides the outer read, since the note in the prefix and in one of the samples needs footnotes
    // on.
    const read = (text: string) => new MarkdownToState({ footnote: true }).generate(text)
    // The prefix gives exactly two blocks, a formula and a note; slice drops them, and the rest
    // must equal the sample read alone.
    expect(read(`$$\nx\n$$\n\n[^x]: y\n\n${markdown}`).slice(2)).toEqual(read(markdown))
  },
)
