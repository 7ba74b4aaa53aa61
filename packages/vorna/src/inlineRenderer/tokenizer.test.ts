/*
 * Pins down what tokenizer reads in a text. Most cases are rows of a source and its expected
 * outline, a short string made from the token tree; others look at single fields, search matches
 * or the visible text. The last two tests use random and very long texts and check only what holds
 * for any input: nothing is lost, and the places and parents of the random texts' tokens are
 * right.
 */
import { describe, expect, test } from 'vitest'
import { random, randomInlineText } from '../../test/support/random'
import type { IInlineToken } from '../types'
import { type ITokenizerSettings, tokenizer, tokensToPlainText } from './tokenizer'

/**
 * The new half of a critic substitution is in newChildren and not among these, so "{~~a~>b~~}" is
 * outlined as critic('a').
 */
const childrenOf = (token: IInlineToken) => ('children' in token ? (token.children ?? []) : [])

const sourceOf = (tokens: readonly IInlineToken[]) => tokens.map(({ raw }) => raw).join('')

/** Texts in quotes, other tokens by type with what they hold. */
function outline(tokens: readonly IInlineToken[]): string {
  return tokens
    .map((token) => {
      if (token.type === 'text') return `'${token.raw}'`
      const children = childrenOf(token)
      // A token without children shows its whole source, so "{++++}" becomes critic<{++++}>.
      return children.length > 0 ? `${token.type}(${outline(children)})` : `${token.type}<${token.raw}>`
    })
    .join(' ')
}

/**
 * The only label that is defined: "[foo]" is a reference, while "[bar]" stays text.
 */
const labels = new Map([['foo', 1]])
/**
 * The settings of a test come last and so replace these two. Without hasBeginRules false, a row
 * such as "***a***" would also be tried as the beginning of a block.
 */
const read = (text: string, settings: ITokenizerSettings = {}) =>
  outline(tokenizer(text, { hasBeginRules: false, labels, ...settings }))

describe('emphasis', () => {
  // A construct that begins inside an emphasis and ends behind it wins. In "*a `b* c`" the
  // emphasis would go from 0 to 6, but the code goes from 3 to 9, so the first star is text. In
  // "*a [b* c]" the brackets are no link and the emphasis stands. A run of stars may be shared:
  // the four in "**a *b****c*" close em, then strong, and the last one opens a new em. Underscores
  // inside a word do nothing, unlike stars.
  test.each([
    ['**word**', "strong('word')"],
    ['***a***', "strong(em('a'))"],
    ['***a***b', "strong(em('a')) 'b'"],
    ['**a***b*', "strong('a') em('b')"],
    ['*a***b**', "em('a') strong('b')"],
    ['**a *b****c*', "strong('a ' em('b')) em('c')"],
    ['a**b**c', "'a' strong('b') 'c'"],
    ['a__b__c', "'a__b__c'"],
    ['snake_case_name', "'snake_case_name'"],
    ['_a_b _a_ b', "'_a_b ' em('a') ' b'"],
    ['中文**强调**中文', "'中文' strong('强调') '中文'"],
    ['他说**“你好”**吗', "'他说' strong('“你好”') '吗'"],
    // Punctuation of a later Unicode version is none here.
    ['a*\u{2e43}b*', "'a' em('\u{2e43}b')"],
    ['\\*a* b*', "backlash<\\> '*a* b*'"],
    ['**a\\\\**', "strong('a' backlash<\\> '\\')"],
    ['~~a~~', "del('a')"],
    ['*a `b* c`', "'*a ' inline_code<`b* c`>"],
    ['*a `b` c*', "em('a ' inline_code<`b`> ' c')"],
    ['*a [b* c]', "em('a [b') ' c]'"],
    ['**[a](https://b.cd/e)**.', "strong(link('a')) '.'"],
    ['**a `*` b**', "strong('a ' inline_code<`*`> ' b')"],
    ['*a [b](c* d)', "'*a ' link('b')"],
    ['*a {++b* c++}', "'*a ' critic('b* c')"],
  ])('%s', (text, expected) => expect(read(text)).toBe(expected))
})

describe('links, images and addresses', () => {
  // Code beats the bracket of a link, and of two nested links the inner one counts, though an
  // image may stand in a link. Round brackets are counted in pairs, so "[a](b(c)) d)" ends at the
  // second closing one. A bare address leaves out the full stop, comma or bracket behind it and an
  // entity such as "&copy;". It may follow "+" or a Chinese character, but not a Latin letter.
  test.each([
    ['[a](b) (c)', "link('a') ' (c)'"],
    ['[a](b(c)) d)', "link('a') ' d)'"],
    ['[a `b](c) d`', "'[a ' inline_code<`b](c) d`>"],
    ['![a] (b) and [c](d)', "'![a] (b) and ' link('c')"],
    ['[a \\[b](c)', "link('a ' backlash<\\> '[b')"],
    ['[a\\](b](c)', "link('a' backlash<\\> '](b')"],
    ['**a@b.cd**', 'strong(auto_link_extension<a@b.cd>)'],
    ['[foo] [bar]', "reference_link('foo') ' [bar]'"],
    ['[a][FOO]', "reference_link('a')"],
    ['![foo]', 'reference_image<![foo]>'],
    ['[a](\nhttps://a.bc) (b)', "link('a') ' (b)'"],
    ['![a\nb](c.png) d', "image<![a\nb](c.png)> ' d'"],
    ['![bar]', "'![bar]'"],
    ['<https://a.b>', 'auto_link<<https://a.b>>'],
    ['see https://a.bc/d. ', "'see ' auto_link_extension<https://a.bc/d> '. '"],
    ['(https://a.bc/d)', "'(' auto_link_extension<https://a.bc/d> ')'"],
    ['https://a.bc/d&copy;', 'auto_link_extension<https://a.bc/d> html_escape<&copy;>'],
    ['xhttps://a.bc/d', "'xhttps://a.bc/d'"],
    ['a\nhttps://a.bc/d', "'a' soft_line_break<\n> auto_link_extension<https://a.bc/d>"],
    ['HTTPS://a.bc/d', "'HTTPS://a.bc/d'"],
    ['www.a.b.cd', 'auto_link_extension<www.a.b.cd>'],
    [
      'https://a.bc/d, "https://a.bc/d"',
      "auto_link_extension<https://a.bc/d> ', \"' auto_link_extension<https://a.bc/d> '\"'",
    ],
    [
      'git+https://a.bc [https://a.bc/d]',
      "'git+' auto_link_extension<https://a.bc> ' [' auto_link_extension<https://a.bc/d> ']'",
    ],
    ['访问https://a.bc/d。', "'访问' auto_link_extension<https://a.bc/d> '。'"],
    ['~~https://a.bc~~ [https://a.bc](d)', "del(auto_link_extension<https://a.bc>) ' ' link('https://a.bc')"],
    ['[a](b\n"c") ![a](b\n\'c\')', "link('a') ' ' image<![a](b\n'c')>"],
    ['[`a[b[c]]`][foo] [[a]][foo]', "reference_link(inline_code<`a[b[c]]`>) ' ' reference_link('[a]')"],
    ['[a [b](c) d](e)', "'[a ' link('b') ' d](e)'"],
    ['[![a](b)](c)', 'link(image<![a](b)>)'],
    ['见:https://a.bc', "'见:' auto_link_extension<https://a.bc>"],
    [
      '见 https://a.bc/d，和 https://a.bc/d的',
      "'见 ' auto_link_extension<https://a.bc/d> '，和 ' auto_link_extension<https://a.bc/d> '的'",
    ],
    ['https://a.bc/编辑器/b', 'auto_link_extension<https://a.bc/编辑器/b>'],
    ['debug@2.6.9', "'debug@2.6.9'"],
    ['me@a.bc', 'auto_link_extension<me@a.bc>'],
  ])('%s', (text, expected) => expect(read(text)).toBe(expected))

  // Empty quotes are no title and stay in the destination.
  test.each([
    ['[a](/b "c")', { href: '/b', title: 'c' }],
    ["[a](/b 'c d')", { href: '/b', title: 'c d' }],
    ['[a](/b (c))', { href: '/b', title: 'c' }],
    ['[a](/b "")', { href: '/b ""', title: '' }],
  ])('the destination of %s', (text, expected) => expect(tokenizer(text)[0]).toMatchObject(expected))
})

describe('other constructs', () => {
  // The outline of "&toString;" must be text: objects inherit a property of that name, so a lookup
  // that does not ask for own names would find one. "&#0;" is still an entity, for which
  // characterOf gives U+FFFD. A run of backticks closes only with one of equal length, so "``a` b"
  // holds no code.
  test.each([
    ['**09**:44:14 :100:', "strong('09') ':44:14 ' emoji<:100:>"],
    [':smile: a:smile: **:smile:**', "emoji<:smile:> ' a:smile: ' strong(emoji<:smile:>)"],
    ['$x$ $5 and $6', "inline_math<$x$> ' $5 and $6'"],
    ['$n$th $PATH:$HOME/bin', "inline_math<$n$> 'th $PATH:$HOME/bin'"],
    ['a^2^ H~2~O', "'a' super_sub_script<^2^> ' H' super_sub_script<~2~> 'O'"],
    ['\x24{a} or \x24{b}', "'\x24{a} or \x24{b}'"],
    ['$a in `b` or `$c`', "'$a in ' inline_code<`b`> ' or ' inline_code<`$c`>"],
    ["$\\text{`a'}$ $\\text{`b'}$", "inline_math<$\\text{`a'}$> ' ' inline_math<$\\text{`b'}$>"],
    ['\\^a \\"b\\"', "backlash<\\> '^a ' backlash<\\> '\"b' backlash<\\> '\"'"],
    ['&amp; &Rarr; &nothing; &toString;', "html_escape<&amp;> ' ' html_escape<&Rarr;> ' &nothing; &toString;'"],
    ['a  \nb\nc', "'a' hard_line_break<  \n> 'b' soft_line_break<\n> 'c'"],
    ['a\n', "'a' soft_line_break<\n>"],
    ['a\\\nb', "'a' hard_line_break<\\\n> 'b'"],
    ['&#8209; &#x3D; &#0;', "html_escape<&#8209;> ' ' html_escape<&#x3D;> ' ' html_escape<&#0;>"],
    ['` ``` ` ``b` ``', "inline_code<` ``` `> ' ' inline_code<``b` ``>"],
    ['``a` b', "'``a` b'"],
    ['a ## ', "'a' tail_header< ##> ' '"],
    ['{++++}', 'critic<{++++}>'],
    ['{~~a~>b~~}', "critic('a')"],
    ['{>>**a**<<}', 'critic<{>>**a**<<}>'],
  ])('%s', (text, expected) => expect(read(text)).toBe(expected))

  // The colon is what makes "[^1]" at the start a label; without it the same characters are a
  // reference.
  test('footnote references, but not the label of a note', () => {
    const options = { footnote: true }
    expect(read('a[^1]', { options })).toBe("'a' footnote_identifier<[^1]>")
    expect(read('[^1] a', { options })).toBe("footnote_identifier<[^1]> ' a'")
    expect(read('[^1]: a', { options })).toBe("'[^1]: a'")
    expect(read('a[^1]')).toBe("'a[^1]'")
    // Options that do not name superSubScript leave it off, while the row "a^2^ H~2~O" above, read
    // with no options at all, has it on.
    expect(read('a^2^', { options })).toBe("'a^2^'")
  })
})

describe('the beginning of a block', () => {
  test.each([
    ['## a', "header<## > 'a'"],
    ['#a', "'#a'"],
    ['***', 'hr<***>'],
    ['* * *', "'* * *'"],
    ['```js', 'code_fence<```js>'],
    ['$$', 'multiple_math<$$>'],
    ['[a]: b', 'reference_definition<[a]: b>'],
    ['[a]: <my b.png> "c"', 'reference_definition<[a]: <my b.png> "c">'],
    ['[a\\]: b', "'[a' backlash<\\> ']: b'"],
  ])('%s', (text, expected) => expect(read(text, { hasBeginRules: true })).toBe(expected))

  // The marker is the sign that opens the title, and it is empty both for a title without quotes
  // and for none. No settings are passed, so this also needs the begin rules to be on by default.
  test.each([
    ['[a]: b "c"', 'c', '"'],
    ["[a]: b 'c'", 'c', "'"],
    ['[a]: b (c)', 'c', '('],
    ['[a]: b/ c', 'c', ''],
    ['[a]: b', '', ''],
  ])('the title of %s', (text, title, titleMarker) => {
    expect(tokenizer(text)[0]).toMatchObject({ label: 'a', href: expect.stringContaining('b'), title, titleMarker })
  })
})

test('search matches go to every token that they overlap', () => {
  // Offsets count from the start of the whole text. The match covers "**def**" exactly: "abc" ends
  // at 3, and touching is not overlapping, so it gets none. The inner "def" stands at 5 to 8 and
  // gets the match cut to that.
  const highlights = [{ start: 3, end: 10, active: true }]
  const [before, strong] = tokenizer('abc**def**{~~a~>b~~}', { highlights })
  expect(before?.highlights).toBeUndefined()
  expect(strong?.highlights).toEqual(highlights)
  expect(strong && childrenOf(strong)[0]?.highlights).toEqual([{ start: 5, end: 8, active: true }])

  // Offset 6 is the "b", which only newChildren holds.
  const [mark] = tokenizer('{~~a~>b~~}', { highlights: [{ start: 6, end: 7, active: false }] })
  expect(mark?.type === 'critic' && mark.newChildren?.[0]?.highlights).toHaveLength(1)
})

test('the visible text', () => {
  // Both halves of a substitution are kept side by side, a comment leaves nothing, an entity gives
  // its character and the line break a blank.
  const text = 'plain *em* `code` [link](b) {~~old~>new~~}{>>AB<<} &amp;\nend'
  expect(tokensToPlainText(tokenizer(text))).toBe('plain em code link oldnew & end')
})

test('any text comes back whole, and every token knows its place', () => {
  const check = (text: string, tokens: readonly IInlineToken[]) => {
    for (const token of tokens) {
      const { start, end } = token.range
      // Ranges of nested tokens count from the start of the whole text too, which is why the same
      // text is passed down. The parent must be the very list that is walked, not an equal one.
      if (text.slice(start, end) !== token.raw || token.parent !== tokens) throw new Error(`${token.type} in ${text}`)
      check(text, childrenOf(token))
      // These are a list of their own, which childrenOf does not reach.
      if (token.type === 'critic') check(text, token.newChildren ?? [])
    }
  }
  for (let seed = 0; seed < 5000; seed++) {
    const text = randomInlineText(random(seed))
    const tokens = tokenizer(text, { labels, options: { superSubScript: true, footnote: true } })
    // This finds gaps and overlaps between the outermost tokens, which looking at each token alone
    // would miss.
    expect(sourceOf(tokens)).toBe(text)
    check(text, tokens)
  }
})

// Pieces such as "[a](" open something thousands of times and never close it. If each opening
// looked through all of the rest again, the time would grow with the square of the length.
test.each(['_a_b ', '_a _b ', '**a ', '***', '[', '[a](', '<b>', '`a', '  \n', '#'])(
  'a long paragraph of «%s» is read to its end',
  (piece) => {
    // Four characters are repeated 5000 times. For three, repeat drops the fraction of 6666.67,
    // which leaves 19,998 characters between the stars.
    const text = `*${piece.repeat(20_000 / piece.length)}*`
    expect(sourceOf(tokenizer(text, { labels }))).toBe(text)
  },
)
