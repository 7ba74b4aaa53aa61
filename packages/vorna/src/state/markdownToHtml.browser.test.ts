/*
 * Exports small Markdown texts and inspects the outcome, mostly as parsed elements and not as a
 * string. A text goes through MarkdownToHtml with the default options and the overrides of its
 * case, and the body that comes back is searched for headings, notes, links and drawings. Whole
 * pages come from generate, which puts the same article between head and styles. Widths are
 * measured in a frame of the live document, since a parsed document has no layout.
 */
import { expect, test } from 'vitest'
import { VORNA_DEFAULT_OPTIONS } from '../config'
import type { Vorna } from '../vorna'
import { MarkdownToHtml } from './markdownToHtml'
import { FACE_TO_DATA_URI } from './mathFonts'

/**
 * The exporter itself reads nothing but the options; it also hands this object on to the drawings,
 * so a diagram that needs more of the editor needs more here.
 */
const engine = (options: Partial<Vorna['options']>) => ({ options: { ...VORNA_DEFAULT_OPTIONS, ...options } }) as Vorna
const render = async (markdown: string, options = {}) => {
  const html = await new MarkdownToHtml(markdown, engine(options)).renderHtml()
  return new DOMParser().parseFromString(html, 'text/html').body
}

test('gives headings the anchors of their texts, each once', async () => {
  expect(await new MarkdownToHtml('# Hi\n\ntext').renderHtml()).toBe(
    '<article class="markdown-body"><h1 id="hi">Hi</h1>\n<p>text</p>\n</article>',
  )
  const body = await render('# a\n\n# a\n\n# a-1\n\n# 漢字\n\n# Use **bold**')
  // The second a becomes a-1, so the real a-1 finds its name taken and becomes a-1-1. A heading
  // whose slug comes out empty falls back to the word heading.
  expect([...body.querySelectorAll('h1')].map(({ id }) => id)).toEqual(['a', 'a-1', 'a-1-1', 'heading', 'use-bold'])
})

test('numbers footnotes as the text refers to them', async () => {
  const body = await render('b[^b] a[^a] b[^b] `[^a]` [^c]\n\n[^a]: A.\n\n[^b]: <div>x</div>\n\n    B.\n[^d]: D', {
    footnote: true,
  })
  // Numbers follow the first reference, not the order of the notes: b is 1 and a is 2. A name in
  // code, or one without a note, stays text.
  expect(body.querySelector('p')?.textContent).toBe('b1 a2 b1 [^a] [^c]')
  const notes = [...body.querySelectorAll('.footnotes li')]
  // Nothing refers to d, so it comes last and has no arrow back.
  expect(notes.map((note) => [note.id, note.textContent?.trim().replace(/\s+/g, ' ')])).toEqual([
    ['fn-1', 'xB. ↩'],
    ['fn-2', 'A. ↩'],
    ['fn-3', 'D'],
  ])
  expect(notes[1]?.querySelector('p a')?.getAttribute('href')).toBe('#fnref-2')
  // The name b has two notes here, which sends the text through withSeparateNotes first; the
  // second reference then gets its own number, 2. The note a, referred to only from within B,
  // becomes 3.
  const nested = await render('b[^b] \\[^a]\n\n[^b]: B[^a]\n\n[^a]: A\n\nc[^b]\n\n[^b]: Other', { footnote: true })
  // Each note shows twice because both its li and the p inside it match.
  expect([...nested.querySelectorAll('p, li')].map((text) => text.textContent?.trim())).toEqual([
    'b1 [^a]',
    'c2',
    'B3 ↩',
    'B3 ↩',
    'Other ↩',
    'Other ↩',
    'A ↩',
    'A ↩',
  ])
  // Nobody sees the words for a picture.
  const picture = await render('![b [^b]](b.png)\n\n[^b]: B', { footnote: true })
  expect(picture.querySelector('img')?.alt).toBe('b')
  expect(picture.querySelector('img + sup')?.textContent).toBe('1')
})

test('draws diagrams, and marks those that cannot be drawn', async () => {
  const body = await render(
    '```mermaid\ngraph TD; a-->b\n```\n\n```mermaid\nnonsense\n```\n\n```vega-lite\n{\n```\n\n```flowchart\nst=>start: go:>javascript:alert(1)\ne=>end\nst->e\n```',
  )
  // A source that fails leaves its box without an svg and does not stop the diagrams after it.
  expect(
    [...body.querySelectorAll('div.mermaid, div.vega-lite, div.flowchart')].map((box) => !!box.querySelector('svg')),
  ).toEqual([true, false, false, true])
  expect(body.querySelectorAll('div.mermaid')[1]?.textContent).toBe('< Invalid Diagram >')
  expect(body.querySelector('.flowchart marker path')).not.toBeNull()
  expect(body.innerHTML).not.toContain('javascript:')
  // Drawing must leave no helper elements behind in the live document.
  expect(document.querySelector('.vn-render-container, .vn-diagram-stage')).toBeNull()
})

test('a wide drawing fits the page, and a message about a picture keeps its words', async () => {
  const message = `${'wide '.repeat(60)}<img src="https://nowhere.invalid/a.png">`
  const frame = document.body.appendChild(document.createElement('iframe'))
  // Assigning the page and listening for its load happen without an await between them, so the
  // event cannot be missed.
  frame.srcdoc = await new MarkdownToHtml(`\`\`\`sequence\nAda->Bob: ${message}\n\`\`\``).generate()
  await new Promise((done) => frame.addEventListener('load', done))
  const drawing = frame.contentDocument?.querySelector('.sequence > svg')
  expect(drawing?.textContent).toContain(message)
  expect(drawing?.clientWidth).toBe(drawing?.parentElement?.clientWidth)
  frame.remove()
})

test('lets nothing run, and keeps what places a picture', async () => {
  const body = await render(
    '<img src="x" onerror="window.ran = 1" data-align="center" data-b="c">\n\n[a](javascript:1) [b](file:///c) [c](x2:d) [d](e2.md)\n\n<script>window.ran = 1</script>',
  )
  expect(body.querySelector('img')?.outerHTML).toBe('<img src="x" data-align="center">')
  // A null means that the link is still there but has lost its href.
  expect([...body.querySelectorAll('a')].map((link) => link.getAttribute('href'))).toEqual([
    null,
    'file:///c',
    null,
    'e2.md',
  ])
  expect(Reflect.has(window, 'ran')).toBe(false)
})

test('keeps what follows a tag that nobody ends, which is text within words as in the editor', async () => {
  // Left open, several of these make an HTML parser swallow what follows: plaintext, script and
  // textarea, for example, turn it into their own text.
  for (const name of ['b', 'details', 'h1', 'noscript', 'plaintext', 'script', 'select', 'template', 'textarea']) {
    const inWords = await render(`The <${name}> element.\n\nNext **text** <${name}>in</${name}>.`)
    const [first, next] = inWords.querySelectorAll('.markdown-body > p')
    expect(first?.textContent).toBe(`The <${name}> element.`)
    expect(next?.querySelector('strong')?.textContent).toBe('text')
    const asBlock = await render(`<div>\n<${name} x>\n</div>\n\nNext **text**.`)
    expect(asBlock.querySelector('p > strong')?.textContent).toBe('text')
  }
  const whole = '<font color="red">a<br>b <a name="c"></a>\n\nd</font> <svg><path d="M0,0"/></svg>'
  // Tags that are closed, even past an empty line, stay tags, so none of them shows in the text.
  expect((await render(whole)).textContent?.trim()).toBe('ab \nd')
  expect((await render('a <a name="b"> c<p>d')).textContent?.trim()).toBe('a  cd')
})

test('builds a page that needs no other file', async () => {
  const page = await new MarkdownToHtml('$x$').generate({
    title: 'a < b',
    extraCSS: 'p { color: red } </style><b>',
    dir: 'rtl',
  })
  expect(page).toMatch(/^<!DOCTYPE html>\n<html lang="en" dir="rtl">\n<head>\n/)
  expect(page).toContain('<title>a &lt; b</title>')
  // The closing tag inside extraCSS is written with a backslash, so the rules cannot end their
  // element and spill into the page.
  expect(page).not.toContain('</style><b>')
  expect(Object.keys(FACE_TO_DATA_URI)).toHaveLength(20)
  expect(page.match(/@font-face/g)).toHaveLength(20)
  // With the g flag, match gives null when nothing is found: every url in the page holds its data
  // itself.
  expect(page.match(/url\((?!["']?data:)/g)).toBeNull()
  const linked = await new MarkdownToHtml('').generate({ inlineStyles: false, dir: 'ltr' })
  // Only rtl and auto are written out, so ltr leaves the html element without a dir.
  expect(linked).toContain('<html lang="en">')
  expect(linked.match(/<link rel="stylesheet"/g)).toHaveLength(3)
})
