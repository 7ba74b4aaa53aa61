/*
 * Checks the HTML that Markdown becomes for a paste and for an exported page. The table of
 * clipboard cases compares whole outputs, in which formulas, emoji and code stay source. The
 * export cases look for what the typesetter and the highlighter draw, so these must be loaded
 * before rendering. Random emphasis goes through the editor's tokenizer as well as the converter,
 * and both results are reduced to a form that can be compared.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { choices } from '../../test/support/choices'
import { loadHighlighter } from '../code/highlighter'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { loadTypesetter } from '../inlineRenderer/typesetter'
import type { IInlineToken } from '../types'
import type { IDialectOptions } from './dialect/lexBlock'
import { getClipBoardHtml, getHighlightHtml } from './renderMarkdown'

// `getHighlightHtml` asks for the typesetter at the moment it is called, so loading has to be over
// before a case expects a drawn formula.
beforeAll(loadTypesetter)

const highlight = (markdown: string): string => [...getHighlightHtml(markdown)].join('')

// Options are spread over the defaults, so `{ math: undefined }` turns formulas off, while a case
// without options keeps the default.
test.each<[markdown: string, html: string, options?: IDialectOptions]>([
  ['x $$a$$ y', '<p>x <span class="inline-math">$a$</span> y</p>\n'],
  ['$a$5 and $b$.', '<p>$a$5 and <span class="inline-math">$b$</span>.</p>\n'],
  ['$$\na<b\n$$', '<pre class="multiple-math" data-math-style="">a&lt;b</pre>\n'],
  ['```math\nx\n```', '<pre class="multiple-math" data-math-style="gitlab">x</pre>\n'],
  ['$$\nx\n$$', '<p>$$\nx\n$$</p>\n', { math: undefined }],
  ['---\na: 1\n---\n\nb', '<pre class="front-matter" data-style="-" data-lang="yaml">\na: 1\n</pre>\n<p>b</p>\n'],
  ['---\na: 1\n---\n\nb', '<hr>\n<h2>a: 1</h2>\n<p>b</p>\n', { frontMatter: false }],
  // A tag that nothing closes is text, as in the editor; one that is closed further on is meant to reach there.
  ['a<b and c>d\n\n<b>e</b>', '<p>a&lt;b and c&gt;d</p>\n<p><b>e</b></p>\n'],
  ['**a <i>b** <!-- </i> -->', '<p><strong>a &lt;i&gt;b</strong> <!-- </i> --></p>\n'],
  ['<font color="red">a\n\nb</font> <b>c', '<p><font color="red">a</p>\n<p>b</font> &lt;b&gt;c</p>\n'],
  [
    '<video>\n\na\n\n</video>\n\n<video src="b" />\n\nc',
    '<video>\n<p>a</p>\n</video>\n<video src="b" />\n</video><p>c</p>\n',
  ],
  [
    'a <span id="b"/> c\n\n<template>\n\nd\n\n</template>\n\n<iframe>',
    '<p>a <span id="b"/></span> c</p>\n<template>\n</template><p>d</p>\n</template>\n&lt;iframe>',
  ],
  ['a <audio src="b" /> c, the <video> tag', '<p>a <audio src="b" /></audio> c, the &lt;video&gt; tag</p>\n'],
  [':smile: and :nothing:', '<p>:smile: and :nothing:</p>\n'],
  ['x^2^ ~1~ ~~no~~', '<p>x<sup>2</sup> <sub>1</sub> <del>no</del></p>\n'],
  ['H~2~O, ~5-~6 ~~no~~', '<p>H~2~O, ~5-~6 <del>no</del></p>\n', { superSubScript: false }],
  ['**漢字「“漢字”**漢字', '<p><strong>漢字「“漢字”</strong>漢字</p>\n'],
  ['漢字**漢字**漢字 a_b_c', '<p>漢字<strong>漢字</strong>漢字 a_b_c</p>\n'],
  [
    '{++*a*++}{>>AB: why<<}',
    '<p><ins class="critic" style="color: #8a4fd8"><em>a</em></ins><sup class="critic-author" style="color: #8a4fd8">AB</sup><span class="critic-note">[AB: why]</span></p>\n',
  ],
  [
    '{~~a~>b~~} {>>c<d<<}',
    '<p><del class="critic">a</del><ins class="critic">b</ins> <span class="critic-note">[c&lt;d]</span></p>\n',
  ],
  ['a[^1]\n\n[^1]: b\n\n[c]\n\n[c]: d', '<p>a[^1]</p>\n<p>[^1]: b</p>\n<p><a href="d">c</a></p>\n'],
  [
    '- a\n[^1]: b\n\n    c',
    '<ul>\n<li>a</li>\n</ul>\n<div class="footnote-block" data-identifier="1"><p>b</p>\n<p>c</p>\n</div>\n',
    { footnote: true },
  ],
])('copies %j as %j', (markdown, html, options) => {
  expect(getClipBoardHtml(markdown, options)).toBe(html)
})

/** As the editor shows it. */
const shown = (tokens: readonly IInlineToken[]): string =>
  tokens
    .map((token) => {
      // The converter's HTML has no backslash where a sign was escaped, so this token must vanish
      // for the two sides to match.
      if (token.type === 'backlash') return ''
      return token.type === 'em' || token.type === 'strong'
        ? `<${token.type}>${shown(token.children)}</${token.type}>`
        : token.raw
    })
    .join('')

/** The texts with the formats around them. Which of two is the outer one makes no difference. */
function formatsOf(html: string): string[] {
  // A stack of the tags around the current piece. The names are sorted in a copy, so that `pop`
  // still removes the innermost: `<strong><em>a</em></strong>` and the reverse nesting both give
  // "em,strong: a".
  const open: string[] = []
  return html.split(/(?=<)|(?<=>)/).flatMap((piece) => {
    const [, end, name = ''] = /^<(\/?)(\w+)>$/.exec(piece) ?? []
    if (name) end ? open.pop() : open.push(name)
    return name ? [] : [`${open.toSorted()}: ${piece}`]
  })
}

test('emphasis is what the editor shows, whatever the marks', () => {
  const { below, pick } = choices(14)
  const pieces = ['a', 'b c', ' ', ', ', '字', '*', '**', '**', '*', '_', '\\*']
  const texts = Array.from({ length: 3000 }, () => Array.from({ length: 3 + below(8) }, () => pick(pieces)).join(''))
  // The x and y keep a random text from starting with a list marker or an indent, which the
  // converter would read as a block and the inline tokenizer would not.
  for (const text of ['**a *b*c**', '*a **b**c*', '\\*a\\**b c* d', '*a\\**', ...texts.map((text) => `x${text}y`)]) {
    // Nobody writes four of them, and they can be shared out in many ways.
    if (/\*{4}/.test(text)) continue
    const editor = `<p>${shown(tokenizer(text, { hasBeginRules: false }))}</p>\n`
    expect(formatsOf(getClipBoardHtml(text)), text).toEqual(formatsOf(editor))
  }
})

test('highlights code, draws formulas and shows emoji in exported pages', async () => {
  await loadHighlighter()
  // Silenced and recorded at once: the diagram returns before a grammar is looked up and `js` has
  // one, so `nonsense` alone may warn.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const html = highlight(
    ':smile: :nothing: $$x$$\n\n```js\nlet a = "<b>"\n```\n\n```mermaid\na-->b\n```\n\n```nonsense\n<i>\n```\n\n$$\n\\bad{\n$$',
  )
  expect(html).toContain('<p>😄 :nothing: <span class="katex-display">')
  expect(html).toContain('<pre><code class="language-js"><span class="token keyword">let</span>')
  expect(html).not.toContain('<b>')
  expect(html).toContain('<pre><code class="language-mermaid">a--&gt;b\n</code></pre>')
  expect(html).toContain('<pre><code class="language-nonsense">&lt;i&gt;\n</code></pre>')
  // KaTeX marks a formula it cannot parse with this class instead of throwing, so one bad formula
  // does not end the export.
  expect(html).toContain('katex-error')
  expect(warn.mock.calls).toEqual([['Unable to find grammar for "nonsense".']])
  warn.mockRestore()
})

test('draws the formulas that the editor draws, and no prices', () => {
  const shown = ['($x_1$)', '"$y$"; $z$, x$a$-$b$ and $$d$$.', '漢$c$字'].join('\n\n')
  // The label of a drawn formula holds its source, so the matches list in document order what was
  // taken for a formula.
  const texts = [...highlight(shown).matchAll(/aria-label="(.*?)"/g)].map(([, tex]) => tex)
  expect(texts).toEqual(['x_1', 'y', 'z', 'a', 'b', 'd', 'c'])
  expect(highlight('It costs 5 $ or 10 $, $5 to $6.\n\n\\$7$')).toBe(
    '<p>It costs 5 $ or 10 $, $5 to $6.</p>\n<p>$7$</p>\n',
  )
})

test.each(['_a_b ', '[a](b ', '{++ ', '$a ', ' ~a ', '`a ', ':a '])(
  'a long paragraph of «%s», which nothing closes, is read to its end',
  (opening) => {
    // Length is the point: `_a_b ` repeated makes 100,000 characters, and a rule that searched to
    // the end from each opening would do quadratic work and run into the time limit.
    expect(getClipBoardHtml(opening.repeat(20_000))).toMatch(/^<p>.*<\/p>\n$/s)
  },
)
