/*
 * Checks what pastes from other programs turn into, by running them through a mounted editor in a
 * browser. In the texts given to `mount`, `|` stands for the caret, and a pair of them for a
 * selection; `markdown` is then compared with the expected document, or `marked()` where the caret
 * matters too. Some tests leave out the editor and hand the page from `normalizePastedHTML`
 * straight to `HtmlToMarkdown`. Where a paste waits for a page title or for the clipboard, a stub
 * holds the answer back: the test starts the paste without awaiting it, types or moves the caret,
 * and only then lets the answer go.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { clipboardEvent, copy, paste } from '../../test/support/clipboard'
import { mount, unmountAll } from '../../test/support/editor'
import { random } from '../../test/support/random'
import { HtmlToMarkdown } from '../state/htmlToMarkdown'
import { pagePieces } from './pagePieces'
import { normalizePastedHTML } from './pastedHtml'

beforeEach(() => {
  // Pinned, so that the outcome does not hang on whether the machine that runs the tests has a
  // connection.
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(true)
})
// Both resets are needed: `restoreAllMocks` gives back the spied `onLine`, but a `fetch` put in
// place by `stubGlobal` would stay for the next test.
afterEach(() => {
  unmountAll()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/** As the programs write it, with the Markdown that is to come of it. */
const load = (files: Record<string, string>) =>
  Object.fromEntries(Object.entries(files).map(([path, text]) => [path.replace(/^.*\/|\.\w+$/g, ''), text]))
/**
 * Folder and extension fall away from the keys, so `../../test/clipboard/a.html` and `a.md` both
 * become `a`, which pairs a source with its result. The files are loaded eagerly because
 * `test.each` needs the names while the tests are being collected.
 */
const SOURCES = load(
  import.meta.glob<string>('../../test/clipboard/*.html', { query: '?raw', import: 'default', eager: true }),
)
/**
 * A source without a Markdown file of the same name finds `undefined` here, and its test fails.
 */
const EXPECTED = load(
  import.meta.glob<string>('../../test/clipboard/*.md', { query: '?raw', import: 'default', eager: true }),
)

test.each(Object.keys(SOURCES))('%s', async (name) => {
  const editor = mount('|')
  // The plain text differs from the HTML on purpose: a result that was taken from it would not
  // match.
  await paste(editor, { html: SOURCES[name], text: 'the same as plain text' })
  expect(editor.markdown).toBe(EXPECTED[name])
  expect(editor.disagreement()).toBeNull()
  // A single undo has to take back the whole paste, down to the one line break of an empty
  // document.
  editor.vorna.undo()
  expect(editor.markdown).toBe('\n')
})

test.each(Object.keys(SOURCES))('%s is the same when it is worked on in pieces', async (name) => {
  const page = await normalizePastedHTML(SOURCES[name] ?? '')
  const convert = (part: HTMLElement) => new HtmlToMarkdown().convert(part)
  // Converted from a copy, so that the page itself reaches `pagePieces` just as it was normalized,
  // whatever the converter does to its input.
  const whole = convert(page.cloneNode(true) as HTMLElement)
  // Pieces that give no Markdown are dropped before joining; otherwise they would leave extra
  // blank lines that the whole does not have.
  expect([...pagePieces(page, 1)].map(convert).filter(Boolean).join('\n\n')).toBe(whole)
})

// The caret is between the backticks, where a backslash before an asterisk would show as a
// character of the code.
test('in code and formulas, signs stand for themselves', async () => {
  const editor = mount('`a|` and $b$')
  await paste(editor, { html: '<p>2*3*4</p>', text: '2*3*4' })
  expect(editor.marked()).toBe('`a2*3*4|` and $b$')
})

// A Markdown link cannot reach across blocks, so the heading and the paragraph each get one with
// the same address. `More` stands outside the anchor and stays plain.
test('a link around blocks is one in each of them', async () => {
  const editor = mount('|')
  const html = '<a href="https://example.org/a"><div><h3>Bees</h3><p>and <b>honey</b></p></div></a><p>More</p>'
  await paste(editor, { html, text: 'Bees' })
  expect(editor.markdown).toBe('### [Bees](https://example.org/a)\n\n[and **honey**](https://example.org/a)\n\nMore\n')
})

// Each case holds its name, the HTML, the plain text beside it and the Markdown of the whole
// document. Some results follow from how Markdown reads: in `1. a`, `5) b`, `1. c` the changed
// delimiter begins a new list, since `5.` after `1.` would count as 2. The first rule before `a:
// b` is written `***`, because `---` at the top would open front matter. A typed `[x]` gets a
// backslash, while a real checkbox becomes a task.
test.each([
  [
    'notes of Word in a document without notes',
    '<p class=MsoNormal>Bees<a style="mso-footnote-id:ftn1" href="#_ftn1" name="_ftnref1"><span class=MsoFootnoteReference>[1]</span></a> fly.</p><div style="mso-element:footnote-list"><div style="mso-element:footnote" id=ftn1><p class=MsoFootnoteText><a href="file:///C:/clip.htm#_ftnref1" name="_ftn1"><span class=MsoFootnoteReference>[1]</span></a> Mostly.</p></div></div>',
    'Bees',
    'Bees[1] fly.\n\n[1] Mostly.\n',
  ],
  [
    'a gallery of pictures that were not loaded yet',
    '<div><img src="data:image/gif;base64,R0lGOD" data-src="https://a.bc/1.png"><noscript><img src="https://a.bc/1.png"></noscript> <img srcset="https://a.bc/2.png 1x, https://a.bc/3.png 2x"></div>',
    ' ',
    '![](https://a.bc/1.png) ![](https://a.bc/3.png)\n',
  ],
  [
    'spans that are shown below each other',
    '<p><span style="display: block">One</span><span style="display: flex">Two</span></p><h2><span style="display:block">A</span><span>B</span></h2>',
    'One',
    'One\n\nTwo\n\n## A B\n',
  ],
  [
    'a table that only lays out the page',
    '<table><tr><td><h2>Head</h2><table><tr><td><p>a</p><p>b</p></td></tr></table></td></tr></table>',
    'Head',
    '## Head\n\na\n\nb\n',
  ],
  [
    'a booking, laid out in tables',
    '<table><tr><td><h1>Flight</h1><p>Dear Ann,</p><p>thank you.</p></td></tr><tr><td><table><tr><td>Departs</td><td>10:30</td></tr><tr><td>Arrives</td><td>13:00</td></tr></table></td></tr><tr><td>Seat</td><td>12A</td></tr></table>',
    'Flight',
    '# Flight\n\nDear Ann,\n\nthank you.\n\n| Departs | 10:30 |\n| ------- | ----- |\n| Arrives | 13:00 |\n\nSeat 12A\n',
  ],
  [
    'a table in a cell of another one',
    '<table><tr><th>a</th><th>b</th></tr><tr><td>c</td><td><table><tr><td>1</td><td>2</td></tr><tr><td>3</td><td>4</td></tr></table></td></tr></table>',
    'a',
    '| a   | b          |\n| --- | ---------- |\n| c   | 1 2<br>3 4 |\n',
  ],
  ['numbers that begin anew', '<ol><li>a</li><li value="5">b</li></ol><ol><li>c</li></ol>', 'a', '1. a\n5) b\n1. c\n'],
  ['a bold line with its line break', '<p><b><br>a<br></b>b <u><u>c</u></u></p>', 'a', '**a**  \nb <u>c</u>\n'],
  [
    'a heading like the language below it',
    '<h5>JS</h5><pre><code class="language-js">a</code></pre>',
    'JS',
    '##### JS\n\n```js\na\n```\n',
  ],
  ['a link in code', '<p><code>Set&lt;<a href="https://a.bc/d">Bee</a>&gt;</code></p>', 'Set', '`Set<Bee>`\n'],
  ['lines that look like front matter', '<hr><p>a: b</p><hr><p>c</p>', 'a: b', '***\n\na: b\n\n---\n\nc\n'],
  [
    'pictures that a word processor has put into files',
    '<p><img src="file:///tmp/a%20b/1.png" alt="Bee"><img src="file://far/2.png" alt="Fly"></p>',
    ' ',
    '![Bee](/tmp/a%20b/1.png)Fly\n',
  ],
  [
    'arrows and Greek letters of Word',
    '<p class=MsoNormal>à <span style="mso-char-type:symbol;mso-symbol-font-family:Wingdings">à &#61514;</span> <span style="mso-char-type:symbol;mso-symbol-font-family:Symbol">b</span></p>',
    'x',
    'à → ☺ β\n',
  ],
  [
    'a box that is written in an item',
    '<ul><li>[x] a</li><li><input type=checkbox>b</li></ul>',
    'a',
    '- \\[x] a\n- [ ] b\n',
  ],
])('%s', async (_name, html, text, markdown) => {
  const editor = mount('|')
  await paste(editor, { html, text })
  expect(editor.markdown).toBe(markdown)
})

// An item is written as level, marker and text. In the first case level 2 is the outermost so far
// and goes to the margin, and `b.` counts as 2. The later item of level 1 cannot go further out,
// so it becomes `3)`: with a dot it would join the list above and be counted as 4.
test.each([
  ['from the middle of a level', ['2 b. x', '2 c. y', '3 i. z', '1 3. w'], '2. x\n3. y\n   1. z\n3) w\n'],
  ['with Roman numbers', ['1 iv. x', '1 v. y', '2 (a) z'], '4. x\n5. y\n   1. z\n'],
  ['with bullets', ['2 o x', '2 o y', '1 · z'], '- x\n- y\n- z\n'],
])('a list of Word, %s', async (_name, items, markdown) => {
  const write = (item: string) => {
    // Only three parts are taken, so the text of an item has to be one word; further ones would be
    // lost.
    const [level, marker, text] = item.split(' ')
    return `<p class=MsoListParagraph style='mso-list:l0 level${level} lfo1'><span style='mso-list:Ignore'>${marker}<span>&nbsp; </span></span>${text}</p>`
  }
  const editor = mount('|')
  await paste(editor, { html: items.map(write).join('\n'), text: 'x' })
  expect(editor.markdown).toBe(markdown)
})

// Where the expected text is `null`, the content is not compared: the paste has to come to an end
// and leave nothing behind that runs.
describe('hostile', () => {
  test.each([
    ['a script', '<script>window.hacked = 1</script><p>a</p>', 'a'],
    ['a handler', '<img src="x" onerror="window.hacked = 1"><p onclick="window.hacked = 1">a</p>', '![](x)\n\na'],
    ['a script address', '<a href="javascript:window.hacked = 1">a</a>', 'a'],
    ['a frame', '<iframe srcdoc="<script>top.hacked = 1</script>"></iframe><p>a</p>', 'a'],
    ['a drawing', '<svg><script>window.hacked = 1</script><a href="javascript:window.hacked = 1">a</a></svg>', 'a'],
    ['a wide cell', '<table><tr><td colspan="1000000000">a</td></tr></table>', null],
    ['many wide cells', `<table>${'<tr><td colspan="1000">a</td></tr>'.repeat(2000)}</table>`, null],
    ['deep elements', `${'<div>'.repeat(100_000)}a${'</div>'.repeat(100_000)}`, 'a'],
    ['many links', '<p><a href="https://example.org/c">https://example.org/c</a></p>'.repeat(3000), null],
  ])('%s does nothing', async (_name, html, expected) => {
    // Links that show their own address can ask for titles. The rejected request keeps the test
    // off the network, and the paste must finish in spite of it.
    vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')))
    const editor = mount('|')
    await paste(editor, { html, text: 'a' })
    if (expected !== null) expect(editor.marked()).toBe(`${expected}|`)
    // Handlers such as `onerror` run only after a load has failed, so a check right after the
    // paste would come too early to notice them.
    await new Promise((resolve) => setTimeout(resolve, 50))
    expect('hacked' in window).toBe(false)
    expect(editor.vorna.domNode.querySelector('[onerror], [onclick], [href^="javascript"]')).toBeNull()
  })
})

describe('addresses', () => {
  const respond = (title: string, type = 'text/html; charset=utf-8') => {
    // A new response for each call, since a body can be read only once. The space and the line
    // break around the title must not show up in the link.
    const answer = () => new Response(`<title> ${title}\n </title>`, { headers: { 'content-type': type } })
    const fetched = vi.fn(async (_address: string) => answer())
    vi.stubGlobal('fetch', fetched)
    return fetched
  }
  const address = 'https://example.org/c?d=1&e=2'

  // The entities are decoded to `Bees & <b>honey</b>`. As that is text and no markup, each tag
  // gets a backslash before its `<` when it is written.
  test('take the title of their page as text', async () => {
    respond('Bees &amp; &lt;b&gt;honey&lt;/b&gt;')
    const editor = mount('see |')
    await paste(editor, { text: address })
    expect(editor.marked()).toBe(`see [Bees & \\<b>honey\\</b>](${address})|`)
  })

  // The body does hold a title, but its content type is not HTML, so the title does not count.
  test('stay addresses without one', async () => {
    respond('x', 'application/pdf')
    const editor = mount('see |')
    await paste(editor, { text: address })
    expect(editor.marked()).toBe(`see ${address}|`)
  })

  test('are left as they are when they were copied here', async () => {
    const fetched = respond('x')
    const editor = mount(`|${address}|`)
    await paste(editor, copy(editor))
    expect(editor.marked()).toBe(`${address}|`)
    expect(fetched).not.toHaveBeenCalled()
  })

  test('are not asked for without a path, or when they are not alone', async () => {
    const fetched = respond('x')
    const editor = mount('|')
    await paste(editor, { text: 'https://example.org' })
    await paste(editor, { text: ` ${address} and more` })
    expect(fetched).not.toHaveBeenCalled()
  })

  // The page has an empty title, so the address itself is what the link shows. Right behind the
  // letter in `x|` a bare address would not be read as a link and needs brackets; after a space it
  // can stand alone.
  test('remain links where the plain text would be none', async () => {
    respond('')
    const html = `<a href="${address}">${address}</a>`.replaceAll('&e', '&amp;e')
    for (const [before, after] of [
      ['x|', `x[${address}](${address})|`],
      ['x |', `x ${address}|`],
    ] as const) {
      const editor = mount(before)
      await paste(editor, { text: address, html })
      expect(editor.marked()).toBe(after)
    }
  })

  test('stand where they were pasted when the caret has left', async () => {
    let answer: (response: Response) => void = () => {}
    // `answer` takes over the resolver, so the request stays open until the test calls it.
    const response = new Promise<Response>((resolve) => {
      answer = resolve
    })
    vi.stubGlobal('fetch', () => response)
    const editor = mount('a|\n\nb')
    const pasted = paste(editor, { text: address })
    // The caret goes to the start of `b` while the title is still awaited. The address must land
    // behind `a` all the same, and the caret must not be pulled back to it.
    editor.vorna.editor.scrollPage?.lastContentInDescendant()?.setCursor(0, 0)
    answer(new Response(''))
    await pasted
    expect(editor.marked()).toBe(`a${address}\n\n|b`)
  })
})

// ` and` is typed while the request is open. It has to end up behind the address that took the
// place of `word`, with the caret still after it.
test('an address over a selected word leaves alone what is typed meanwhile', async () => {
  let answer: (response: Response) => void = () => {}
  vi.stubGlobal('fetch', () => new Promise<Response>((resolve) => (answer = resolve)))
  const editor = mount('see |word| here')
  const pasted = paste(editor, { text: 'https://example.org/c' })
  await editor.press(' and')
  answer(new Response(''))
  await pasted
  expect(editor.marked()).toBe('see https://example.org/c and| here')
})

// These follow the choices of `placeCode`. One line within other text becomes a code span, and
// alone it becomes a fenced block. `# a` stays code, because only headings from the second level
// on count as a sign of Markdown; `## a` does, so there the plain text is read as a document.
describe('code that is all of the paste', () => {
  const pre = (code: string) => `<meta charset='utf-8'><pre><code>${code}</code></pre>`
  test.each([
    ['a word, among others', 'run |now', pre('npm test'), 'npm test', 'run `npm test`|now'],
    ['a word, alone', '|', pre('npm test'), 'npm test', '```\nnpm test|\n```'],
    ['lines', '|', pre('# a\n  b'), '# a\n  b', '```\n# a\n  b|\n```'],
    ['the source of a document', '|', pre('## a\n- b'), '## a\n- b', '## a\n\n- b|'],
  ])('%s', async (_name, target, html, text, expected) => {
    const editor = mount(target)
    await paste(editor, { html, text })
    expect(editor.marked()).toBe(expected)
  })

  test.each([
    ['typescript', '```typescript\na: *b*\nc|\n```'],
    ['markdown', 'a: *b*\nc|'],
  ])('from an editor that says it is %s', async (mode, expected) => {
    const editor = mount('|')
    const style = 'font-family: monospace; white-space: pre;'
    const event = clipboardEvent('paste', {
      html: `<div style="${style}"><div>a: <b>*b*</b></div><div>c</div></div>`,
      text: 'a: *b*\nc',
    })
    // `readEditorLanguage` looks at `mode` alone. With `typescript` it names the fence; with
    // `markdown` the text is taken as the document it is, without the bold that the HTML puts
    // around `*b*`.
    event.clipboardData?.setData('vscode-editor-data', JSON.stringify({ version: 1, mode }))
    await editor.vorna.editor.clipboard.pasteHandler(event)
    expect(editor.marked()).toBe(expected)
  })
})

test('the source of a table is one, that of a paragraph is an HTML block', async () => {
  const editor = mount('|')
  await paste(editor, { text: '<table><tr><td>a</td></tr><tr><td>b</td></tr></table>' })
  expect(editor.markdown).toBe('| a   |\n| --- |\n| b   |\n')
  const other = mount('old')
  // Selects all three characters of `old`, so that the pasted source replaces the whole paragraph.
  other.vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(0, 3, true)
  await paste(other, { text: '<p>a b</p>' })
  expect(other.vorna.getState()).toEqual([{ name: 'html-block', text: '<p>a b</p>' }])
  const plain = mount('x|')
  // Called before `clipboardText` is set, this adds nothing: in the end the source stands there
  // once.
  await plain.vorna.editor.clipboard.pasteAsPlainText()
  plain.vorna.options.clipboardText = () => '<p>a b</p>'
  await plain.vorna.pasteAsPlainText()
  expect(plain.marked()).toBe('x<p>a b</p>|')
})

// With initials, the paste and what was typed have to form one suggestion with one comment, not
// two.
test.each([
  [null, 'one PASTED xyz!| two'],
  ['AB', 'one{++ PASTED xyz!|++}{>>AB<<} two'],
])(
  'plain text comes where it was asked for, before what is typed meanwhile (suggesting: %s)',
  async (initials, expected) => {
    const editor = mount('one| two')
    editor.vorna.setSuggestMode(initials)
    let answer = (_text: string) => {}
    editor.vorna.options.clipboardText = () =>
      new Promise((resolve) => {
        answer = resolve
      })
    const pasted = editor.vorna.pasteAsPlainText()
    await editor.press('xyz')
    answer(' PASTED ')
    await pasted
    // Shows where the caret is after the late paste: behind `xyz`, not behind `PASTED`.
    await editor.press('!')
    expect(editor.marked()).toBe(expected)
  },
)

test('cells of mere text give the same as those that are converted one by one', async () => {
  // A fixed seed gives the same tables on every run, so that a failure can be repeated.
  const next = random(7)
  const pick = (pieces: readonly string[]) => pieces[Math.floor(next() * pieces.length)]
  const texts = ['', 'a', '1.50', ' a  b ', 'a|b', 'a\\|b', '**c**', '&nbsp;', '&lt;b&gt;', '\n a\n', 'a\tb', '`x|y`']
  const toMarkdown = async (html: string) => new HtmlToMarkdown().convert(await normalizePastedHTML(html))
  for (let round = 0; round < 60; round++) {
    const columns = 1 + Math.floor(next() * 3)
    const line = (name: string) =>
      Array.from(
        { length: columns },
        () => `<${name}${pick(['', ' align="right"', ' class="x"'])}>${pick(texts)}</${name}>`,
      )
    // `Array.from` drops the fraction of a length: 2 + 0.9 * 3 = 4.7 makes four rows.
    const rows = Array.from({ length: 2 + next() * 3 }, () => `<tr height="20">${line('td').join('')}</tr>`)
    const header = pick(['', `<thead><tr>${line('th').join('')}</tr></thead>`])
    const table = (end: string) => `<p>before</p><table><col>${header}${rows.join('\n')}${end}</table>after`
    const last = (text: string) => table(`<tr>${'<td></td>'.repeat(columns - 1)}<td>${text}</td></tr>`)
    // The two tables differ only in the `span` around `end`, which keeps the second from being one
    // of mere text. Both ways of writing a table must therefore agree on the random cells before
    // it.
    expect(await toMarkdown(last('end'))).toBe(await toMarkdown(last('<span>end</span>')))
  }
})

// So many nodes, spread into the arguments of one call, can overflow the stack. At five characters
// for each `a<br>` the source has over 650,000, more than `LONG_PAGE`, so it also takes the way
// through pieces. The last break only ends the line and goes, hence one less than `many`.
test('any number of pieces can stand side by side', async () => {
  const many = 130_000
  const page = await normalizePastedHTML(`<p class="MsoTitle">${'a<br>'.repeat(many)}</p>`)
  expect(page.querySelectorAll('h1 > br')).toHaveLength(many - 1)
})

/**
 * The same text and note in four notations, which must all give the same Markdown. In each, the
 * mark leads to the note and a link in the note leads back, which is how `mendNotes` tells a note
 * from an ordinary target. In the one from Word, the path before `#_ftnref1` is cut off, and the
 * `div` around both paragraphs is taken as the note.
 */
const NOTE_SOURCES = {
  Word: '<p class=MsoNormal>Bees<a style="mso-footnote-id:ftn1" href="#_ftn1" name="_ftnref1"><span class=MsoFootnoteReference>[1]</span></a> fly.</p><div style="mso-element:footnote-list"><br clear=all><hr align=left size=1 width="33%"><div style="mso-element:footnote" id=ftn1><p class=MsoFootnoteText><a href="file:///C:/clip.htm#_ftnref1" name="_ftn1"><span class=MsoFootnoteReference>[1]</span></a> Mostly.</p><p>At noon.</p></div></div>',
  LibreOffice:
    '<p>Bees<a class="sdfootnoteanc" name="sdfootnote1anc" href="#sdfootnote1sym"><sup>1</sup></a> fly.</p><div id="sdfootnote1"><p><a class="sdfootnotesym" name="sdfootnote1sym" href="#sdfootnote1anc">1</a>Mostly.</p><p>At noon.</p></div>',
  'a page':
    '<p>Bees<sup><a href="#user-content-fn-1" id="user-content-fnref-1">1</a></sup> fly.</p><section><ol><li id="user-content-fn-1"><p>Mostly. <a href="#user-content-fnref-1">↩</a></p><p>At noon.</p></li></ol></section>',
  'a document on the web':
    '<p>Bees<sup><a href="#ftnt1" id="ftnt_ref1">[1]</a></sup> fly.</p><hr><div><p><a href="#ftnt_ref1" id="ftnt1">[1]</a><span>&nbsp;Mostly.</span></p><p>At noon.</p></div>',
}
// The document already has a note `1`, so the pasted one becomes `1-2`, in its mark and its
// definition alike. `At noon.` is indented by four spaces, without which it would no longer belong
// to the note.
test.each(Object.entries(NOTE_SOURCES))('notes of %s stay notes, beside those that are there', async (_, html) => {
  const editor = mount('More[^1]|\n\n[^1]: Here.', { footnote: true })
  await paste(editor, { html, text: 'Bees1 fly.' })
  expect(editor.markdown).toBe('More[^1]Bees[^1-2] fly.\n\n[^1-2]: Mostly.\n\n    At noon.\n\n[^1]: Here.\n')
  expect(editor.disagreement()).toBeNull()
})

test('notes that notes refer to stay notes', async () => {
  const mark = (from: number, to: number) => `<sup><a id="from-${from}" href="#to-${to}">${to}</a></sup>`
  const note = (id: number, text: string) => `<li id="to-${id}"><p>${text} <a href="#from-${id}">↩</a></p></li>`
  // Note 1 refers to note 2, and note 2 to note 1 again. That last link leads to an element
  // already known as a note, so `leadsBackToMark` turns it down as a way back and it stays a mark.
  // The arrows lead to marks and are removed.
  const notes = note(1, `One${mark(2, 2)}`) + note(2, `two${mark(3, 1)}`)
  const editor = mount('|', { footnote: true })
  await paste(editor, { html: `<p>Bees${mark(1, 1)}</p><ol>${notes}</ol>`, text: 'Bees1' })
  expect(editor.markdown).toBe('Bees[^1]\n\n[^1]: One[^2]\n\n[^2]: two[^1]\n')
})
