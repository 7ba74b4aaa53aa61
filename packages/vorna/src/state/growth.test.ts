import { expect, test } from 'vitest'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { MarkdownToState } from './markdownToState'
import { ExportMarkdown } from './stateToMarkdown'

/** Each again and again: what opens and is never closed, what closes everywhere, what can be read in two ways. */
const PIECES = [
  ...[
    '[a](',
    '[a](<b',
    '[foo][',
    '![a](',
    '[ ',
    '[a] ',
    '[[a]',
    '\\',
    '\\* ',
    '(',
    '<a ',
    '<b>',
    '<br>',
    '<b></i>',
    '<!-- a ',
  ],
  ...[
    '*a ',
    'a* ',
    '*a* ',
    '_a ',
    '__a ',
    '*a**b',
    '*a **b ',
    '***a ',
    '*a _b ',
    '~~a ',
    '~a ',
    '^a',
    '`a ',
    '``a ',
    '$a ',
    ':a ',
  ],
  ...[
    '{++a ',
    '{~~a ',
    '{~~a~>b ',
    'a@',
    'a_',
    'https://a.bc/(',
    '&a ',
    'a [b](c) *d* `e` ~~f~~ $g$ <b>h</b> ![i](j) ',
  ],
  ...[
    'a\n',
    '- a\n',
    '- a\nb\n',
    '- > a\n',
    '* a\n*\n',
    '* * *\n',
    '> a\nb\n',
    '> a\n\n',
    '> a\n> > b\n',
    '1. a\n\n',
    'a\n===\n',
  ],
  ...[
    '| a ',
    '| a |\n|---|\n',
    '```\n',
    '~~~\n```\n',
    '$$\n',
    '$$\na\n\n',
    '[^1]: a\n',
    '[a]: b "c\n',
    '<div>\n',
    '<!--\n',
    '---\na\n\n',
  ],
]
const nested = (open: string, close: string) => (size: number) => {
  const count = size / (open.length + close.length)
  return `${open.repeat(count)}x${close.repeat(count)}`
}
const SHAPES: Array<[string, (size: number) => string]> = [
  ...PIECES.map((piece): [string, (size: number) => string] => [piece, (size) => piece.repeat(size / piece.length)]),
  ...['[ ]', '[ ](b)', '**a  a**', '<b> </b>', '~~a  a~~', '* *'].map((pair): [string, (size: number) => string] => {
    const [open = '', close = ''] = pair.split(/ +/)
    return [`${open}x${close}`, nested(open, close)]
  }),
]

const labels = new Map([['foo', 1]])
function readAndWrite(text: string) {
  tokenizer(text, { labels, options: { superSubScript: true, footnote: true } })
  new ExportMarkdown().generate(new MarkdownToState({ footnote: true }).generate(text))
}

function timeOf(text: string, times = 1): number {
  const start = performance.now()
  for (let time = 0; time < times; time++) readAndWrite(text)
  return performance.now() - start
}

const SIZE = 4000
const TIMES = 16

/**
 * The same amount of text in many pieces and in one: both take about as long, so that a busy machine slows them alike.
 * It can still hit one try, but not the same side of each.
 */
function growsWithItsLength(shape: (size: number) => string): boolean {
  const [short, long] = [shape(SIZE), shape(SIZE * TIMES)]
  return [1, 2, 3, 4, 5, 6, 7, 8].some(() => timeOf(long) < Math.max(timeOf(short, TIMES), TIMES) * 5)
}

test('no shape of text takes time that grows faster than its length', () => {
  expect(SHAPES.filter(([, shape]) => !growsWithItsLength(shape)).map(([name]) => name)).toEqual([])
}, 120_000)
