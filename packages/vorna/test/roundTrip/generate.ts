/** Documents that nobody writes: every kind of block in every other, with tabs, wide characters and odd indents. */
import type { IBlockState, IListItemState } from '../../src/types'

/**
 * Both generators draw their chances through this alone, so the same row of numbers gives the same
 * document again, and a seed that fails can be run once more.
 */
export interface IChoice {
  /** From 0 to below the limit. */
  number(limit: number): number
  of<T>(values: readonly T[]): T
}

/**
 * `next` has to give numbers from 0 to below 1: with a limit of 4, 0.74 becomes 2, while a full 1
 * would become 4, one past the end. `of` needs a list with something in it, since the `!` only
 * hides the `undefined` that an empty one would give.
 */
export function choices(next: () => number): IChoice {
  const number = (limit: number) => Math.floor(next() * limit)
  return { number, of: (values) => values[number(values.length)]! }
}

const TEXTS = [
  'a',
  'b c',
  'foo',
  '**bold**',
  '`x`',
  '漢字',
  '　全角',
  '👩‍👩‍👧 x',
  'é',
  '[l](u)',
  '<b>i</b>',
  'x|y',
  'a\\',
]
/** Harmless after the first line of a paragraph or behind a marker, where they are no blocks. */
const MARKERS = ['*', '#', '1.', '[ ] t', '$', '===', '---', '+ p', '> q', '~~~', '- x']
/**
 * Some of these lines look like fences. One of them ends a block of code early when it has the
 * same character as the opening mark and is at least as long, and what follows it is then read as
 * Markdown.
 */
const CODE = ['', 'x = 1', '\tt', '  i', '```', '~~~~', '- a', '    ', '> q', '# h', '\\']

/**
 * `isPlain` leaves out what the reference renderer reads in a way of its own: blocks right under each other, lines
 * outside of their container, cells beyond the last column, tabs in indents, indented code and code without a
 * closing fence.
 */
export function randomMarkdown({ number, of }: IChoice, isPlain = false): string {
  const texts = () => Array.from({ length: 1 + number(3) }, () => of(TEXTS)).join(' ')
  const hanging = () => of(isPlain ? ['', ' '] : ['', '', ' ', '      ', '\t'])
  const paragraph = () => {
    // One later line in four is a marker. The four blanks before it keep it from opening a block,
    // as indented code cannot interrupt a paragraph; without them `# a` would end the paragraph as
    // a heading.
    const lines = Array.from({ length: number(3) }, () =>
      number(4) ? `${hanging()}${texts()}` : `    ${of(MARKERS)} ${of(TEXTS)}`,
    )
    return [of(TEXTS), ...lines].join(of(['\n', '\n', '  \n', '\\\n']))
  }
  const codeLines = isPlain ? CODE.filter((line) => !/[`~]/.test(line)) : CODE
  const code = () => Array.from({ length: number(4) }, () => of(codeLines)).join('\n')
  const fence = () => {
    const mark = of(['```', '~~~', '`````', '~~~~~'])
    // The closing fence is one character longer than the opening one, which CommonMark allows:
    // three backticks are closed by four.
    return `${isPlain ? '' : of(['', ' '])}${mark}${of(['', 'js', ' js x=1', 'math', 'mermaid', 'a\\*b'])}\n${code()}\n${mark}${mark[0]}`
  }
  // Outside of the plain mode an empty line gets its prefix only one time in four. In a quote,
  // `a`, an empty line and `b` mostly become `> a`, a bare line and `> b`, which are two quotes,
  // while a list item goes on behind such a line.
  const shifted = (text: string, first: string, later: string) =>
    text
      .split('\n')
      .map((line, index) => (index === 0 ? first + line : line || isPlain || number(4) === 0 ? later + line : ''))
      .join('\n')

  const quote = (depth: number) => shifted(blocks(depth + 1), '> ', isPlain ? '> ' : of(['> ', '> ', '>']))
  const list = (depth: number) => {
    const isTask = number(4) === 0
    // From 99 on, the second item is `100.`, so the texts of two items in one list stand in
    // different columns, and each item takes its indent from the length of its own marker.
    const start = of([0, 1, 1, 7, 99])
    const mark = of(['-', '*', '+', '.', ')'])
    const items = Array.from({ length: 1 + number(3) }, (_, index) => {
      const marker = '.)'.includes(mark) ? `${start + index}${mark}` : mark
      // Four blanks are the widest gap that still counts as room behind the marker. With five, the
      // text would become indented code.
      const gap = of(isPlain ? [1, 1, 2] : [1, 1, 1, 2, 4])
      const box = isTask && number(4) ? of(['[ ] ', '[x] ', '[X] ']) : ''
      const text = number(8) === 0 ? '' : box + (box || number(2) ? paragraph() : blocks(depth + 1))
      const usesTab = !isPlain && number(8) === 0
      return shifted(
        text,
        marker + (usesTab ? '\t' : ' '.repeat(gap)),
        usesTab ? '\t' : ' '.repeat(marker.length + gap),
      )
    })
    return items.join(of(['\n', '\n\n']))
  }

  // The order counts: deep down, `blocks` takes only the first eight entries, which hold no table,
  // note, quote or list. Kinds that stand here more than once are drawn that much more often.
  const kinds: Array<(depth: number) => string> = [
    paragraph,
    paragraph,
    () => `${'#'.repeat(1 + number(6))}${of([' ', '  ', '\t'])}${texts()}${of(['', '', ' #', '#'])}`,
    () => `${texts()}\n${of(['===', '---', '  -  '])}`,
    () => of(['***', '---', '___', '- - -']),
    fence,
    () => of(['<div>\n*a*\n</div>', '<!-- c\n\nd -->', '<img src="a">', '<pre>\n  x\n\n\ty\n</pre>']),
    // In a container, the line below a definition can be one that only the definition keeps from being a block.
    (depth) => (depth > 0 ? '[r]: /u\n' : `${of(['[r]: /u', '[r]: /u\n[s]: <v> "t"', '[r]: /u\n  "t"'])}\n`),
    () =>
      `| ${of(TEXTS)} | a |\n|${of(['---', ':-', '-:', ':-:'])}|---|${of(['', '\n| x\\|y | |', isPlain ? '\n| a |' : '\n| a |\n| b | c | d |'])}`,
    () => of(['[^n]: note', '[^n]: note\n\n    more', '[^n]:\n    - a\n    - b', '[^n]: note\n\n        code']),
    quote,
    quote,
    list,
    list,
    list,
  ]
  if (!isPlain)
    kinds.push(
      () => of(['    code', '\tcode\n\n\n    \ty', '     code\n      z  ']),
      () => of(['$$\nx\n$$\n', '$$\na\n\n\tb\n$$\n']),
    )

  // Depth 4 is the last level, since the kinds drawn there hold no blocks of their own, and that
  // ends the recursion. One separator is drawn for the whole group; a single line break puts its
  // blocks right under each other.
  const blocks = (depth: number): string =>
    Array.from({ length: 1 + number(depth > 0 ? 3 : 5) }, () => of(depth > 3 ? kinds.slice(0, 8) : kinds)(depth)).join(
      isPlain ? '\n\n' : of(['\n\n', '\n\n', '\n', '\n\n\n', '\n  \n']),
    )
  return blocks(0) + of(['\n', '', '\n\n'])
}

/** States as they stand in the middle of editing: empty blocks, lists next to lists, code of nothing but lines. */
export function randomStates({ number, of }: IChoice): IBlockState[] {
  const text = () => of(['a', 'z', 'b c', '漢字', '**x**', 'foo\nbar', 'x  \ny', '', '`|`'])
  const code = () =>
    of(['x', '', 'a\n\nb', '\n', 'a\n', '\na', '```', '````\n```', '~~~', '\tx', '  x', '$$', '---\n\n'])
  const some = <T>(most: number, make: () => T) => Array.from({ length: 1 + number(most) }, make)
  const items = (depth: number): IListItemState[] => some(3, () => ({ name: 'list-item', children: blocks(depth + 1) }))
  const marker = () => of(['-', '*', '+'] as const)

  const leaves: Array<() => IBlockState> = [
    () => ({ name: 'paragraph', text: text() }),
    () => ({ name: 'paragraph', text: text() }),
    () => {
      // Drawn once for both places, so that a level of 3 comes with `### a`. Two draws could
      // contradict each other.
      const level = 1 + number(6)
      return { name: 'atx-heading', text: `${'#'.repeat(level)} ${of(['a', 'b c', ''])}`, meta: { level } }
    },
    () => ({ name: 'setext-heading', text: of(['a', 'x\ny']), meta: { level: 2, underline: of(['---', '-']) } }),
    () => ({ name: 'thematic-break', text: of(['---', '***', '___', '- - -']) }),
    () => ({ name: 'code-block', text: code(), meta: { type: 'fenced', lang: of(['', 'js', 'a `b`']) } }),
    () => ({ name: 'code-block', text: code(), meta: { type: 'indented', lang: '' } }),
    () => ({ name: 'html-block', text: of(['<div>x</div>', '<!-- a\n\nb -->', '<p>\nq\n</p>']) }),
    () => ({
      name: 'math-block',
      text: of(['x', '', 'a\n$$\nb', 'x\\']),
      meta: { mathStyle: of(['', 'gitlab'] as const) },
    }),
    () => ({ name: 'diagram', text: code(), meta: { type: 'mermaid', lang: 'yaml' } }),
    () => {
      // The columns are drawn once for the table, so that its rows have the same number of cells
      // and one alignment in each column.
      const aligns = some(3, () => of(['none', 'left', 'right', 'center'] as const))
      const row = () => ({
        name: 'table.row' as const,
        children: aligns.map((align) => ({
          name: 'table.cell' as const,
          text: of(['a', '', 'x|y', '漢字', 'a\\\\|b', '\u00a0']),
          meta: { align },
        })),
      })
      return { name: 'table', children: some(3, row) }
    },
  ]
  const containers: Array<(depth: number) => IBlockState> = [
    (depth) => ({ name: 'block-quote', children: blocks(depth + 1) }),
    (depth) => ({ name: 'footnote', meta: { identifier: 'n' }, children: number(5) ? blocks(depth + 1) : [] }),
    (depth) => ({ name: 'bullet-list', meta: { marker: marker(), loose: number(2) > 0 }, children: items(depth) }),
    (depth) => ({
      name: 'order-list',
      meta: { start: of([1, 1, 0, 99]), delimiter: of(['.', ')'] as const), loose: number(2) > 0 },
      children: items(depth),
    }),
    (depth) => ({
      name: 'task-list',
      meta: { marker: marker(), loose: number(2) > 0 },
      children: some(3, () => ({
        name: 'task-list-item',
        meta: { checked: number(2) > 0 },
        children: blocks(depth + 1),
      })),
    }),
  ]
  const blocks = (depth: number): IBlockState[] =>
    some(depth > 0 ? 3 : 4, () => (depth > 3 || number(5) < 3 ? of(leaves)() : of(containers)(depth)))
  return blocks(0)
}
