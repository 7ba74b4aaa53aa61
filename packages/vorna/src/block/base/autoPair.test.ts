/*
 * Checks `pairInput` by replaying key presses on short strings in which "|" marks the caret. The
 * helper first makes the plain edit that a page would make, then hands over the text before and
 * after it, and carries the returned text, caret and pairs into the next key. Those pairs are the
 * only memory between keys: they tell a partner that was put in from one that the writer typed.
 * Where a selection or a very long text matters, `pairInput` is called directly with a single
 * input.
 */
import { describe, expect, it } from 'vitest'
import { type ITypedPair, pairInput } from './autoPair'

/**
 * The base for all the tests, over which a case lays its own switches. With `superSubScript` off,
 * a single "~" loses its partner as soon as anything but another "~" follows.
 */
const options = { autoPairBracket: true, autoPairQuote: true, autoPairMarkdownSyntax: true, superSubScript: false }

interface ISetting extends Partial<typeof options> {
  isFormat?: boolean
  isLiteral?: boolean
}

/** Types into a text with the caret at "|", as the page and the pairing together would. */
function type(start: string, keys: string, { isFormat = true, isLiteral = false, ...switches }: ISetting = {}) {
  // The start text needs its "|", and only the first one is taken out.
  let caret = start.indexOf('|')
  let text = start.replace('|', '')
  let pairs: readonly ITypedPair[] = []
  // Each key has to be one UTF-16 unit, because the caret moves by one and `pairInput` takes
  // longer data for a replacement or a drop.
  for (const key of keys) {
    const old = text
    const from = caret
    let inputType = 'insertText'
    // "⌫" stands for Backspace and "⌦" for Delete. There must be a character on that side of the
    // caret for them to take.
    if (key === '⌫') {
      inputType = 'deleteContentBackward'
      text = text.slice(0, caret - 1) + text.slice(caret)
      caret--
    } else if (key === '⌦') {
      inputType = 'deleteContentForward'
      text = text.slice(0, caret) + text.slice(caret + 1)
    } else {
      text = text.slice(0, caret) + key + text.slice(caret)
      caret++
    }
    const data = inputType === 'insertText' ? key : null
    // `from` and `to` are both the old caret, so this helper never acts on a selection.
    const input = { old, from, to: from, text, caret, inputType, data, pairs }
    const paired = pairInput(input, { options: { ...options, ...switches }, isFormat, isLiteral })
    // An element that shows another text than the one that is kept must be rendered.
    if (paired.text !== text) expect(paired.needRender).toBe(true)
    ;({ text, caret, pairs } = paired)
  }
  return `${text.slice(0, caret)}|${text.slice(caret)}`
}

describe('typed pairs', () => {
  // The start text brings no recorded pairs, so markers already in it count as the writer's own.
  // Of the dollar cases, "$HOME" drops its partner at the "M", the third capital in a row; "$AB$"
  // still has it after two and steps over it; "$x" keeps it.
  it.each([
    ['|', '(', '(|)'],
    ['|word', '(', '(|word'],
    ['(|)', ')', '()|'],
    ['(see|)', ' (a) b', '(see (a) b|)'],
    ['it|', "'", "it'|"],
    ['say |', "'", "say '|'"],
    ['`code`|', "'s", "`code`'s|"],
    ['the |', '"*" sign', 'the "*" sign|'],
    ['2|', '**3', '2**3|'],
    ['f(x)|', '*2', 'f(x)*2|'],
    ['**5|**', ' * 3', '**5 * 3|**'],
    ['|', 'https://a.b/_c', 'https://a.b/_c|'],
    ['(this)|', "'s", "(this)'s|"],
    ['**|**', "'", "**'|**"],
    ['~~**gone**~|~', 'x', '~~**gone**~x|~'],
    ['**gone!*|*', '.', '**gone!*.|*'],
    ['so **|', "'", "so **'|'"],
    ['\\|', '*', '\\*|'],
    ['|', '`', '`|'],
    ['|', '```', '```|'],
    ['|', '* ', '* |'],
    ['|', '$$', '$$|'],
    ['|', '$HOME', '$HOME|'],
    ['|', '$AB$', '$AB$|'],
    ['|', '$x', '$x|$'],
    ['|', '***', '***|'],
    ['|word', '*', '*|word'],
    ['|*word*', '*', '*|*word*'],
    ['**word|', '**', '**word**|'],
    ['"word| here', '"', '"word"| here'],
  ])('%s with %s gives %s', (start, keys, expected) => expect(type(start, keys)).toBe(expected))

  // The caret must end up last, so a partner left over would show behind it. In "3 * 4" the first
  // star gets a partner, and the space typed next takes it out again.
  it.each([
    '**bold**',
    '*slanted*',
    '***both***',
    '~~gone~~',
    '__bold__',
    '_slanted_',
    '`code`',
    '$x$',
    'in $]0,1[$ and $[0,1[$',
    '**bold!**',
    '**bold *slanted***',
    'a **bold** and a *slanted* word',
    '*slanted **both** slanted*',
    '[a (b) "c"]',
    "the dogs' 'own' bowl",
    "in the '90s, or '9 to 5'",
    "'Tis 's avonds: get 'em, rock 'n' roll",
    // Characters that only look like markers.
    '3 * 4 * 5 = 60 and 2 ** 3 = 8',
    'from $5 to $10, or 5 $ each',
    '~/notes and ~5 km',
    'see (*) and 5" pipes',
    'ls *.md **/*.txt, _.map and $.ajax, *...so he thought*',
    'all `*.md` and `__init__` files',
    "п'ять об'єктів, Ağrı'da",
    '**重要**です',
    '![a (b)](x.png) and [c](d)',
    "fn f<'a>(x: &'a str)",
    'see "$HOME" now',
    '*args, **kwargs.',
    '**__:** dropped',
    '**a *b _c_* d** e_f',
  ])('typed key by key, %s stands as typed', (text) => expect(type('|', text)).toBe(`${text}|`))

  it('pairs markers only in formatted text, outside code and math', () => {
    // The same key in the same place, with one condition changed each time. Brackets do not depend
    // on the format, so "(" still gets its partner.
    expect(type('|', '*', { isFormat: false })).toBe('*|')
    expect(type('|', '*', { isLiteral: true })).toBe('*|')
    expect(type('|', '(', { isFormat: false })).toBe('(|)')
  })

  it('follows the options', () => {
    expect(type('|', '(', { autoPairBracket: false })).toBe('(|')
    expect(type('|', '"', { autoPairQuote: false })).toBe('"|')
    expect(type('|', '*', { autoPairMarkdownSyntax: false })).toBe('*|')
  })
})

it('takes no longer than a moment in a long run of markers', () => {
  // One call with the whole run already there, since typing it key by key would measure 80,000
  // calls. Only the length comes back, which is enough to tell whether a partner was added.
  const type = (head: string, typed: string, tail = '') => {
    const input = {
      old: head + tail,
      from: head.length,
      to: head.length,
      inputType: 'insertText',
      data: typed,
      pairs: [],
    }
    const context = { options, isFormat: true, isLiteral: false }
    return pairInput({ ...input, text: head + typed + tail, caret: head.length + 1 }, context).text.length
  }
  const start = process.cpuUsage()
  expect(type('~'.repeat(80_000), 'x')).toBe(80_001)
  // 80,000 characters, the typed bracket and its partner. The run does not end in "]", so this is
  // no image source and "(" pairs as usual.
  expect(type('!['.repeat(40_000), '(')).toBe(80_002)
  // Of work, in microseconds: other programs can take any time between.
  expect(process.cpuUsage(start).user).toBeLessThan(1_000_000)
}, 60_000)

describe('deleted pairs', () => {
  // "(⌫" leaves nothing because typing recorded the pair, while the same "(|)" given as a start
  // text loses one character only.
  it.each([
    ['|', '(⌫', '|'],
    ['|', '(⌦', '|'],
    ['|', '(a⌫⌫', '|'],
    ['|', '(a⌫b⌫"⌫⌫', '|'],
    // Nobody put these in but the writer.
    ['(|)', '⌫', '|)'],
    ['(|)', '⌦', '(|'],
    ['_|_init__', '⌫', '|_init__'],
    ['~~|~', '⌫', '~|~'],
  ])('%s with %s gives %s', (start, keys, expected) => expect(type(start, keys)).toBe(expected))

  it('leaves the partner of a deleted selection alone', () => {
    const input = { inputType: 'deleteContentBackward', data: null, caret: 0, pairs: [{ start: 0, end: 1 }] }
    const context = { options, isFormat: true, isLiteral: false }
    expect(pairInput({ ...input, old: '(a)', from: 0, to: 2, text: ')' }, context).text).toBe(')')
    // Just one character goes here too, as with Backspace, but it was selected. The pair starts at
    // 0, which is not before `from`, so it is dropped before the deletion is looked at.
    expect(pairInput({ ...input, old: '()', from: 0, to: 1, text: ')' }, context).text).toBe(')')
  })
})
