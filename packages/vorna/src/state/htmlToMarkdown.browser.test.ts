/*
 * Checks the conversion of HTML to Markdown in a real page, from three sides. A table of short
 * samples pins the exact text for single elements and styles. A round trip sends one rich document
 * through the clipboard's HTML and back. The last cases feed in very deep or very large input and
 * look only at the number of lines.
 */
import { expect, test } from 'vitest'
import { normalizePastedHTML } from '../clipboard/pastedHtml'
import { HtmlToMarkdown } from './htmlToMarkdown'
import { MarkdownToState } from './markdownToState'
import { getClipBoardHtml } from './renderMarkdown'

const convert = (html: string) => new HtmlToMarkdown().generate(html)

// Each pair is the HTML and the exact Markdown for it, compared as strings, so blank lines and the
// indents of nested items count too.
test.each([
  ['<p>a\nb</p>', 'a\nb'],
  ['<p><code>a\nb</code></p>', '`a b`'],
  ["<b style='font-weight:normal'>x</b>", 'x'],
  ["<b style='font-weight:normal;font-style:italic'>x</b>", '*x*'],
  ["<i style='font-style:normal;font-weight:bold'>x</i>", '**x**'],
  ["<span style='font-weight:700;font-style:italic'>x</span>", '***x***'],
  ["<strong>a <span style='font-weight:700;font-style:italic'>x</span></strong>", '**a *x***'],
  ['<h1>a</h1>', '# a'],
  ['<h1>a\nb</h1>', 'a\nb\n='],
  ['<h3>a\nb</h3>', '### ab'],
  ['<ol start="3"><li>a</li><li>b</li></ol>', '3. a\n4. b'],
  ['<ul><li>a<ol start="3"><li>b</li></ol></li></ul>', '- a\n\n  3. b'],
  ['<ol start="?"><li>a</li></ol><ol start="-2"><li>b</li></ol>', '1. a\n\n0) b'],
  ['<ul><li>a<ul><li>b</li></ul></li><li>c</li></ul>', '- a\n  - b\n- c'],
  [
    '<ul><li><input type="checkbox" checked> \n a</li><li><p><input type="checkbox"> b</p></li></ul>',
    '- [x] a\n- [ ] b',
  ],
  ['<u>x</u> <mark>x</mark> <sub>x</sub> <kbd>x</kbd>', '<u>x</u> <mark>x</mark> <sub>x</sub> <kbd>x</kbd>'],
  // A star beside a star, and one that a letter follows: each is read as what it was.
  ['<i>a</i><b><a href="b">c</a></b>d', '<em>a</em><strong>[c](b)</strong>d'],
  ['<b><a href="a">a</a></b><b><a href="b">b</a></b>c', '<strong>[a](a)[b](b)</strong>c'],
  ['<pre>a\n&nbsp;&nbsp;b</pre>', '```\na\n  b\n```'],
  ['a<pre class="multiple-math">x\n&lt;y</pre>b', 'a\n\n$$\nx\n<y\n$$\n\nb'],
  ['<p>a *b* # c</p>', 'a \\*b* # c'],
  ['a<span>&nbsp;</span>b', 'a\u00a0b'],
  ['<del>a</del> <s>b</s> <strike>c</strike>', '~~a~~ ~~b~~ ~~c~~'],
  [
    '<pre><code class="language-js"><span>let a</span>\n<span>  b\n\tc</span></code></pre>',
    '```js\nlet a\n  b\n\tc\n```',
  ],
  ['<pre>a\n  b</pre>', '```\na\n  b\n```'],
  [
    '<table><thead><tr><th>a</th><th align="right">b</th></tr></thead><tbody><tr><td>x|y</td><td><p>1</p><p>2</p></td></tr></tbody></table>',
    '| a | b |\n| --- | --: |\n| x\\|y | 1<br/>2 |',
  ],
  [
    '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td></td></tr></table>',
    '|  |  |\n| --- | --- |\n| a | b |\n| c |  |',
  ],
])('%s', (html, markdown) => {
  expect(convert(html)).toBe(markdown)
})

/** Every kind of block and mark that the clipboard's HTML can carry. */
const DOCUMENT = `# Title

Text with **bold**, *italic*, \`code\`, ~~struck~~, [a link](https://a.bc/d "t") and ![a picture](a.png).
A second line, $x^2$ and 漢字**漢字**漢字.

- one
  - two

    more
- three

1. a
2. b

- [ ] open
- [x] done

> quoted
>
> \`\`\`js
> let a = '<b>' // &amp;
>
> 	b()
> \`\`\`

$$
a < b
$$

| a   | b    |
|:--- | ---- |
| 1   | x\\|y |

---

<u>under</u> and H<sub>2</sub>O
`

// The HTML goes through `normalizePastedHTML` first, as a paste needs it, and `convert` then takes
// the parsed page instead of a string.
test('what is copied as HTML is pasted as the same Markdown', async () => {
  const pasted = new HtmlToMarkdown().convert(await normalizePastedHTML(getClipBoardHtml(DOCUMENT)))
  const read = (markdown: string) => new MarkdownToState().generate(markdown)
  // The states are compared, not the texts, since Markdown has several spellings for one thing:
  // the delimiter `:---` of the sample is written back as `:--`.
  expect(read(pasted)).toEqual(read(DOCUMENT))
})

// The third value is the number of lines expected. Nesting without end has to shrink to one line,
// without exhausting the stack. The spreadsheet has 1000 rows without a header, so the rules add
// an empty header and the delimiters: 1002 lines.
test.each([
  ['elements in elements', `${'<div>'.repeat(100_000)}a`, 1],
  ['lists in lists', `${'<ul><li>'.repeat(300)}a`, 1],
  ['a spreadsheet', `<table>${`<tr>${'<td>a</td>'.repeat(20)}</tr>`.repeat(1000)}</table>`, 1002],
])('takes %s', (_name, html, lines) => {
  expect(convert(html).split('\n')).toHaveLength(lines)
})
