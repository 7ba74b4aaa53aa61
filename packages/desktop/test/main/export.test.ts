/*
 * Sends export requests from a fake window through the registered handler and reads back the files
 * that come out. The fake desktop takes the answers to its dialogs from queues, so answers have to
 * be pushed before the request and in the order of the questions; what was asked and what was sent
 * to the window is kept for checking. Some tests put a shell script in pandoc's place to see its
 * arguments and input, others run the installed pandoc and are skipped where it cannot be started.
 * Folder and window are new for each test.
 */
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { unzipSync } from 'fflate'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { LINK_SCHEMES } from 'vorna/config'
import { addresses } from '../../../runtime/src/localAddresses'
import type { PushChannels } from '../../src/common/channels'
import type { ExportRequest } from '../../src/common/records'
import { registerExportHandlers } from '../../src/main/conversion/export'
import { log } from '../../src/main/logger'
import { answers, asked, type FakeWin, forget, openWindow, receive, runtime } from './fakeDesktop'

// The fake runtime is the same object that the tests import, so a spy on its printPage also
// reaches the exporter.
vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))

log.transports.console.level = false
// Once for the whole file: the handler has to be there before the first request is received.
registerExportHandlers()

let folder: string
let win: FakeWin
const at = (name: string) => join(folder, name)
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'export-'))
  win = openWindow()
  forget()
})
// Undoing the stubbed variable matters as much as removing the folder: otherwise later tests would
// look for pandoc at a script that is gone.
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/**
 * The defaults make a small but complete request. Fields of the argument are spread last and win,
 * so a test names only what it is about.
 */
const send = (request: Partial<ExportRequest>) =>
  receive(win, 'ov::response-export', {
    ...{ type: 'pdf', title: '', content: '<head></head>text', filename: '', pathname: '' },
    ...{ pageOptions: {}, referenceDocx: '', linkSchemes: LINK_SCHEMES, ...request },
  })

/** Writes what it was given, arguments first, to the file behind "-o" if there is one. */
function installPandoc(body = 'cat'): void {
  const script = at('pandoc')
  // The arguments are saved in a variable first, because the loop shifts them away. On reaching
  // -o, exec sends all further output of the script to that file, so its first line holds the
  // arguments. The default body then copies standard input, which is the Markdown that the
  // exporter passed on.
  writeFileSync(
    script,
    `#!/bin/sh\nall="$*"\nwhile [ $# -gt 0 ]; do [ "$1" = -o ] && exec > "$2"; shift; done\necho "$all"\n${body}\n`,
  )
  chmodSync(script, 0o755)
  vi.stubEnv('ORVELLA_PANDOC', script)
}

it('prints on the chosen paper, and tells success once the file is there', async () => {
  answers.save.push(at('a'))
  await send({ title: 'Q1: a/b?', pageOptions: { pageSize: 'custom', pageSizeWidth: 216, pageSizeHeight: 279 } })
  // The title loses the characters that a file name cannot hold everywhere: "Q1: a/b?" becomes "Q1
  // ab". The chosen path has no extension and gets one, while b.PDF below stays as it is, since
  // case does not count.
  expect(asked).toMatchObject([{ options: { defaultPath: join(tmpdir(), 'documents/Q1 ab.pdf') } }])
  expect(readFileSync(at('a.pdf'), 'utf8')).toContain('@page{size:216mm 279mm;}')
  expect(win.sent).toEqual([['ov::export-success', { type: 'pdf', filePath: at('a.pdf') }]])

  answers.save.push(at('b.PDF'))
  await send({ pathname: at('notes.markdown'), pageOptions: { pageSize: 'A4', isLandscape: true } })
  expect(asked[1]).toMatchObject({ options: { defaultPath: at('notes.markdown.pdf') } })
  // Landscape swaps the sides of A4, 210 by 297 millimetres, to 297 by 210. The rule can be found
  // in the file because the fake print gives back the page that it was handed.
  expect(readFileSync(at('b.PDF'), 'utf8')).toContain('@page{size:297mm 210mm;}')
})

it('never takes the place of the document itself', async () => {
  installPandoc()
  writeFileSync(at('letter.md'), 'mine')
  answers.save.push(at('letter.md'))
  await send({ type: 'docx', content: 'text', pathname: at('letter.md') })
  expect(readFileSync(at('letter.md'), 'utf8')).toBe('mine')
  expect(win.sent).toMatchObject([['ov::show-notification', { title: 'Export failure', type: 'error' }]])
})

it('prints the contents with the numbers of the pages that the first print tells', async () => {
  // Object 1 is the root of the page tree, with page 7 and then the subtree 4, which holds 5 and
  // 6. The order of the pages is therefore 7, 5, 6, and neither object numbers nor the order of
  // the destinations tell it. In a PDF name, #25 is a percent sign, so the second destination
  // reads %C3%BCber, which is "über" on object 5 and so page 2.
  const objects = [
    '<</Type /Pages\n/Kids [7 0 R 4 0 R]>>',
    '<</Type /Catalog\n/Pages 1 0 R\n/Dests 3 0 R>>',
    '<</two-1 [6 0 R /XYZ 0 774 0]\n/#25C3#25BCber [5 0 R /XYZ 0 9.5 0]\n/one [7 0 R /XYZ 0 9.5 0]>>',
    '<</Type /Pages\n/Kids [5 0 R 6 0 R]\n/Parent 1 0 R>>',
  ]
  const pdf = Buffer.from(`%PDF-1.4\n${objects.map((text, index) => `${index + 1} 0 obj\n${text}\nendobj\n`).join('')}`)
  // Only the first print returns this PDF. The second one falls back to the fake, whose output
  // holds the page with the numbers filled in.
  vi.spyOn(runtime, 'printPage').mockResolvedValueOnce(pdf)
  answers.save.push(at('a.pdf'))
  const entry = (id: string) => `<a class="toc-h1" href="#${id}">A</a><span class="dots"></span>`
  await send({ content: `<head></head>${['one', 'über', 'two-1'].map(entry).join('')}` })
  const numbers = [...readFileSync(at('a.pdf'), 'utf8').matchAll(/toc-page">(\d*)</g)].map(([, number]) => number)
  expect(numbers).toEqual(['1', '2', '3'])
})

it('asks before it replaces a file that the dialog did not ask about', async () => {
  writeFileSync(at('a.html'), 'old')
  answers.save.push(at('a'), at('a'))
  // The dialog returned "a" and the exporter made it a.html, a name that nobody was asked about.
  // Answer 1 keeps the old file without any notice, answer 0 replaces it.
  answers.message.push(1, 0)
  await send({ type: 'styledHtml', content: 'new' })
  expect([readFileSync(at('a.html'), 'utf8'), win.sent]).toEqual(['old', []])
  await send({ type: 'styledHtml', content: 'new' })
  expect(readFileSync(at('a.html'), 'utf8')).toBe('new')
})

it('leaves the old file whole and says why when something fails', async () => {
  // The script fails only after it has written its arguments to the file behind -o, so an old
  // document stays whole only if pandoc's output does not go straight to it. The message is shown
  // as HTML, hence the escaped angle brackets.
  installPandoc('echo "no room <here>" >&2; exit 1')
  vi.spyOn(runtime, 'printPage').mockRejectedValueOnce(new Error('no browser'))
  mkdirSync(at('folder.html'))
  const failing: Array<[Partial<ExportRequest>, string, reason: string]> = [
    [{ type: 'docx' }, 'a.docx', 'no room &lt;here&gt;'],
    [{ type: 'docx', content: '' }, 'a.docx', 'No markdown content found.'],
    [{ type: 'pdf' }, 'a.pdf', 'no browser'],
    [{ type: 'styledHtml', content: '' }, 'a.html', 'No HTML content found.'],
    [{ type: 'styledHtml' }, 'folder.html', 'is not a file'],
  ]
  for (const [request, name, reason] of failing) {
    // The last case has a directory at its path, and there is no old text to put there.
    if (name.startsWith('a.')) writeFileSync(at(name), 'old')
    answers.save.push(at(name))
    win.sent.length = 0
    await send(request)
    const message = expect.stringContaining(reason)
    expect(win.sent).toEqual([['ov::show-notification', { title: 'Export failure', type: 'error', message }]])
    if (name.startsWith('a.')) expect(readFileSync(at(name), 'utf8')).toBe('old')
  }
  // The exact list also shows that no half-written or temporary file stays behind.
  expect(readdirSync(folder).sort()).toEqual(['a.docx', 'a.html', 'a.pdf', 'folder.html', 'pandoc'])
})

it('asks what becomes of review marks before it asks for a path', async () => {
  installPandoc()
  const review = { marks: 3, tracked: 'tracked text', clean: 'clean text' }
  // Each row holds the format, the index of the button pressed, the text that must be written and
  // the number of buttons. Word files can carry tracked changes and so offer one choice more:
  // index 0 means tracked for docx but clean for rtf. The last button ends the export.
  const cases = [
    ['docx', 0, 'tracked text', 3],
    ['docx', 1, 'clean text', 3],
    ['rtf', 0, 'clean text', 2],
    ['docx', 2, '', 3],
    ['epub', 1, '', 2],
  ] as const
  for (const [type, answer, written, buttons] of cases) {
    forget()
    answers.message.push(answer)
    answers.save.push(at(`x.${type}`))
    await send({ type, review, content: 'marked' })
    const [question, ...others] = asked
    expect(question?.kind === 'message' && question.options.buttons).toHaveLength(buttons)
    // Whoever backs out is not asked for a path at all, so the message stays the only question.
    expect(others).toHaveLength(written ? 1 : 0)
    if (written) expect(readFileSync(at(`x.${type}`), 'utf8')).toContain(written)
  }
})

it('gives pandoc the table of contents to make and the styles', async () => {
  installPandoc()
  writeFileSync(at('style.docx'), '')
  answers.save.push(at('x.docx'), at('y.docx'))
  // Only the first marker outside a code block turns into --toc. Its line is taken out together
  // with its line break, which leaves three line breaks in a row; the marker in the fence and the
  // second real one stay text.
  const content = '# One\n\n```\n[TOC]\n```\n\n[toc]\n\n[TOC]\n'
  await send({ type: 'docx', content, pathname: at('n.md'), referenceDocx: at('style.docx') })
  const written = readFileSync(at('x.docx'), 'utf8')
  for (const argument of ['--toc', `--reference-doc=${at('style.docx')}`]) expect(written).toContain(argument)
  expect(written).toContain('# One\n\n```\n[TOC]\n```\n\n\n[TOC]\n')
  expect(win.sent).toMatchObject([['ov::export-success', { type: 'docx' }]])

  win.sent.length = 0
  // With its style file missing, the export stops with a warning before the dialog opens. The one
  // entry in asked belongs to the first export, and the second path in the queue stays unused.
  await send({ type: 'docx', referenceDocx: at('gone.docx') })
  expect(win.sent).toMatchObject([['ov::show-notification', { title: 'Export warning', time: 10_000 }]])
  expect(asked).toHaveLength(1)
})

const MONTHS = ['January', 'February', 'March', 'April', 'May', 'June', 'July', 'August', 'September', 'October']
/**
 * One line of a pipe table. Ten month names side by side make a table that needs smaller type.
 */
const row = (cells: string[]) => `| ${cells.join(' | ')} |\n`

/** In lists, a number stays the number that the text speaks of. */
it.skipIf(spawnSync('pandoc', ['--version']).error)('gives pandoc the text as it is shown', async () => {
  const cases: Array<[markdown: string, latex: string]> = [
    ['1) a\n2) b', '\\def\\labelenumi{\\arabic{enumi})}'],
    ['- x\n  1. a\n     1. b', '\\def\\labelenumii{\\arabic{enumii}.}'],
    ['a. b\nc', 'a. b\\\\\nc'],
    ['~5-~6 [One] @a ^[b]', '\\textasciitilde5-\\textasciitilde6 {[}One{]} @a \\^{}{[}b{]}'],
    ['<u>a <sub>b</sub></u> c', 'line{a \\textsubscript{b}} c'],
    ['a\\\nb', 'a\\\\\nb'],
    // The window shows them, too.
    ['a \\<your-name> <x-y>b</x-y> <small>c', 'a \\textless your-name\\textgreater{} b c'],
    ['<b class="x">a</b> <a href="/b">c</a><a name="d"></a>', '\\textbf{a} \\href{/b}{c}\\protect\\hypertarget{d}{}{}'],
    ['<h2 align="center">A</h2>\n\n<ul><li>b</li></ul>', '\\subsection{A}\\label{a}}\n\n\\begin{itemize}'],
    ['<dl><dt id="a"><code>c</code></dt><dd>d</dd></dl>', '\\protect\\hypertarget{a}{}{}\\texttt{c}'],
    ['[b]: c d\n\n[e][f]\n\n[f]: /g "h"', '{[}b{]}: c d\n\n\\href{/g}{e}'],
    ['```\n[b]: c d\n```', '\n[b]: c d\n'],
    ['<pre>\nb  <i>c</i>\n</pre>', 'b  c\n\\end{verbatim}'],
    // Links lead to a heading by its words.
    ['# B c[^1]\n\n[^1]: d', '\\label{b-c}'],
    ['# B[^1] {#e}\n\n[^1]: d', '\\label{e}'],
    ['# B[^1] c\n\n# B c\n\n[^1]: d', '\\label{b-c-1}'],
    ['<table><tr><td>a <b>b</b></td><td>c</td></tr></table>', 'a \\textbf{b} & c'],
    [row(MONTHS) + row(MONTHS.map(() => '--')), '\\scriptsize'],
    ['| a |\n| --- |\n| `b \\| c` $d \\| \\\\\\|e$ |', '\\texttt{b\\ \\textbar{}\\ c} \\(d | \\|e\\)'],
    // What would read files of whoever typesets it is text.
    ...['\\input{/b}', '\\begin{input}{/b}', '\\begin{\\empty input}{/b}', '\\csname a\\endcsname', '^^5cinput /b'].map(
      (formula): [string, string] => [`a $${formula}$`, 'a \\texttt{'],
    ),
    [
      '$\\begin{aligned} \\mathopen{}a &\\to b \\end{aligned}$',
      '\\(\\begin{aligned} \\mathopen{}a &\\to b \\end{aligned}\\)',
    ],
  ]
  // The heading in front puts each sample into the body of a document, where a line such as "[b]:
  // c d" cannot be taken for something at its very beginning.
  for (const [markdown, latex] of cases) {
    answers.save.push(at('x.tex'))
    await send({ type: 'latex', content: `# One\n\n${markdown}\n`, footnote: true })
    expect(readFileSync(at('x.tex'), 'utf8')).toContain(latex)
  }
  // A bare bar would end the cell in a wiki table, so it has to become a character reference, in
  // code as well.
  answers.save.push(at('x.wiki'))
  await send({ type: 'mediawiki', content: '| a |\n| --- |\n| b \\| `c \\| <d` |\n' })
  expect(readFileSync(at('x.wiki'), 'utf8')).toContain('b &#124; <code>c &#124; &lt;d</code>')
})

it.skipIf(spawnSync('pandoc', ['--version']).error)(
  'exports neither what acts nor files that are no pictures',
  async () => {
    writeFileSync(at('key'), 'SECRET')
    // The words in capitals are traces: ACTS and SECRET mark what must not arrive, the others the
    // visible text that has to stay when its surroundings are dropped.
    const content = [
      ...['```{=mediawiki}\nCODE\n```', '`INLINE`{=mediawiki}', '![PICTURE](key)', '[LINK](javascript:a())'],
      ...[
        '<script>ACTS</script>',
        '<kbd onclick="ACTS">KEY</kbd> <span onclick="ACTS">SPAN</span>',
        '# HEAD {onclick=ACTS}',
      ],
      ...['<img src="key" onerror="ACTS">', '<a href="java&#115;cript:ACTS">TAG</a>', '[DATA](<data:text/html,ACTS>)'],
      '[STARTED](ms-word:ACTS) [MAIL](mailto:a@b.c)',
      '<b style="position: fixed; color: ACTS">STYLE</b>',
    ].join('\n\n')
    answers.save.push(at('x.wiki'), at('x.rtf'))
    await send({ type: 'mediawiki', content, pathname: at('n.md') })
    const wiki = readFileSync(at('x.wiki'), 'utf8')
    expect(wiki).not.toMatch(/ACTS|javascript|SECRET/)
    // Matching every run of three or more capitals gives the full list in order, so a lost word
    // shows up just as a surplus one would.
    expect(wiki.match(/[A-Z]{3,}/g)).toEqual([
      'CODE',
      'INLINE',
      'PICTURE',
      'LINK',
      'KEY',
      'SPAN',
      'HEAD',
      'TAG',
      'DATA',
      'STARTED',
      'MAIL',
      'STYLE',
    ])
    // A raw block addressed to the output format arrives as code to read and not as markup of that
    // format.
    expect(wiki).toContain('<code>INLINE</code>')
    expect(wiki).toContain('[mailto:a@b.c MAIL]')
    await send({ type: 'rtf', content, pathname: at('n.md') })
    // RTF stores the bytes of pictures as hexadecimal digits, so a plain search for the word would
    // miss an embedded file.
    expect(readFileSync(at('x.rtf'), 'utf8')).not.toContain(Buffer.from('SECRET').toString('hex'))
    answers.save.push(at('x.tex'))
    await send({
      type: 'latex',
      content: '$\\href{javascript:a()}{x}$ $\\href{https://x.org}{y}$',
      pathname: at('n.md'),
    })
    // Links inside formulas follow the same list of schemes: of the two, only the https one is
    // still a link.
    expect(readFileSync(at('x.tex'), 'utf8').match(/\\href\{\w+/g)).toEqual(['\\href{https'])
  },
)

/** 4000 by 100 pixels. */
const WIDE_PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAD6AAAABkAQAAAAC6NfLkAAAAR0lEQVR42u3BMQEAAADCoPVPbQZ/oAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAOAzw7QAAXVBgigAAAAASUVORK5CYII='
it.skipIf(spawnSync('pandoc', ['--version']).error)('fits pictures and tables to the sheet', async () => {
  writeFileSync(at('wide.png'), Buffer.from(WIDE_PICTURE, 'base64'))
  // Pandoc can take the widths of columns from the dashes. Here 2 against 300 would leave the
  // first column less than one hundredth of the line, too little for "1000"; the share checked
  // below has to exceed 0.05.
  const table = `| Nr | Name |\n| -- | ${'-'.repeat(300)} |\n| 1000 | ${'long '.repeat(60)} |\n`
  const content = `# One\n\n[toc]\n\n${table}\n![](wide.png)\n\n## Two\n`
  answers.save.push(at('x.rtf'), at('x.tex'))
  await send({ type: 'rtf', content, pathname: at('n.md') })
  const rtf = readFileSync(at('x.rtf'), 'utf8')
  const [width] = /(?<=\\picwgoal)\d+/.exec(rtf) ?? []
  // RTF measures in twips, 1440 to the inch, so the picture of 4000 pixels is brought down to six
  // inches.
  expect(Number(width)).toBe(6 * 1440)
  // Two headings with one link and one bookmark each make four. The contents have to stand where
  // the marker is, below the first heading.
  expect(rtf.match(/HYPERLINK \\\\l "(one|two)"|bkmkstart (one|two)/g)).toHaveLength(4)
  expect(rtf.indexOf('One')).toBeLessThan(rtf.indexOf('HYPERLINK'))

  await send({ type: 'latex', content, pathname: at('n.md') })
  const [share] = /(?<=real\{)[\d.]+/.exec(readFileSync(at('x.tex'), 'utf8')) ?? []
  expect(Number(share)).toBeGreaterThan(0.05)
})

it.skipIf(spawnSync('pandoc', ['--version']).error)(
  'puts formulas of their own into the middle of the line',
  async () => {
    answers.save.push(at('x.rtf'))
    await send({ type: 'rtf', content: 'text $a$\n\n$$\nb\n$$\n' })
    // Splitting at the start of each paragraph gives the header, the line of text and the formula.
    // \qc centres a paragraph, so only the last may have it.
    const [, text, formula] = readFileSync(at('x.rtf'), 'utf8').split('{\\pard ')
    expect([text, formula]).toEqual([expect.not.stringContaining('\\qc'), expect.stringContaining('\\qc ')])
  },
)

/**
 * Holds the first error of the two, or undefined when both tools start, which is how skipIf
 * decides.
 */
const lacksUnzip = spawnSync('pandoc', ['--version']).error ?? spawnSync('unzip', ['-v']).error
it.skipIf(lacksUnzip)('gives nested lists of OpenDocument files a form of their own', async () => {
  answers.save.push(at('x.odt'))
  await send({ type: 'odt', content: '1. a\n\n   ```\n   code\n   ```\n2. b\n   1. c\n' })
  const text = `${spawnSync('unzip', ['-p', at('x.odt'), 'content.xml']).stdout}`
  // Finds the style of the paragraph with the nested "c" by its text, as the name is generated.
  // That style then has to refer to Text_20_body, where _20_ stands for a space.
  const [, style] = /style-name="(\w+)">c</.exec(text) ?? []
  expect(text).toMatch(new RegExp(`style:name="${style}"[^>]*="Text_20_body"`))
})

it.skipIf(lacksUnzip)('writes Word files with contents and repeated notes whose lists can be read again', async () => {
  answers.save.push(at('x.docx'))
  await send({ type: 'docx', content: '[toc]\n\n# One\n\na[^1] b[^1]\n\n- c\n- d\n\n[^1]: e\n', footnote: true })
  // Pandoc reads its own file back. The items have to follow each other without a blank line, even
  // though contents and a note used twice come before them.
  expect(`${spawnSync('pandoc', [at('x.docx'), '-t', 'plain']).stdout}`).toMatch(/^- +c\n- +d$/m)
})

it.skipIf(lacksUnzip)(
  'keeps readings apart from their words, numbers beside formulas, and the direction of the text',
  async () => {
    // The text begins in Hebrew, so the direction "auto" has to come out as right to left.
    const content = 'שלום <ruby>漢字<rp>(</rp><rt>かんじ</rt><rp>)</rp></ruby>\n\n$$\nx \\tag{7}\n$$\n'
    const read = (name: string, part: string) => `${spawnSync('unzip', ['-p', at(name), part]).stdout}`
    answers.save.push(at('x.docx'), at('x.odt'), at('x.tex'))
    for (const type of ['docx', 'odt', 'latex'] as const) await send({ type, content, textDirection: 'auto' })
    const word = read('x.docx', 'word/document.xml')
    // With all tags removed, the reading must follow its word in brackets rather than run into it.
    // The number of the formula, given by \tag, has to be there as text too.
    expect(word.replace(/<[^>]*>/g, '')).toContain('漢字(かんじ)')
    expect(word).toContain('<w:bidi />')
    expect(word).toContain('(7)')
    // Where all others take it from, and not in code.
    expect(read('x.odt', 'styles.xml')).toMatch(/"Standard"[^<>]*><[^<>]*writing-mode="rl-tb" fo:text-align="right"/)
    // Code is written from left to right whatever the direction of the text, so its style has to
    // override what it would inherit.
    expect(read('x.odt', 'styles.xml')).toMatch(/"Preformatted_20_Text"[^<>]*>\s*<[^<>]*writing-mode="lr-tb"/)
  },
)

/**
 * Nothing but the signature of a PNG, as the test of pictures that are no files reads it back.
 * That is enough where only the place of a picture matters.
 */
const PICTURE = 'data:image/png;base64,iVBORw0KGgo='
it.skipIf(lacksUnzip)('gives word processors what pandoc knows only the names of', async () => {
  const table = row(MONTHS) + row(MONTHS.map(() => '--')) + row(MONTHS.map(() => '12.50'))
  const content = `[toc]\n\nA <mark>word</mark>[^1]\n\n${table}\n<div style="page-break-after: always"></div>\n\n# Two\n\n[^1]: ![](${PICTURE})\n`
  const read = (name: string, part: string) => `${spawnSync('unzip', ['-p', at(name), part]).stdout}`
  answers.save.push(at('x.docx'), at('x.odt'), at('x.rtf'))
  for (const type of ['docx', 'odt', 'rtf'] as const) await send({ type, content, footnote: true })

  // A part of a Word file looks up its pictures in its own list of relations. One inside a note
  // therefore has to be listed for the footnotes, not for the main text.
  const picture = /r:embed="(\w+)"/.exec(read('x.docx', 'word/footnotes.xml'))?.[1]
  expect(read('x.docx', 'word/_rels/footnotes.xml.rels')).toMatch(new RegExp(`/image" Id="${picture}" Target="media/`))
  const body = read('x.docx', 'word/document.xml')
  // The page break of the document becomes a property of the heading after it, so no empty
  // paragraph is needed for it.
  expect(body).toMatch(/<w:pStyle w:val="Heading1" \/><w:pageBreakBefore \/>/)
  expect(body).toMatch(/<w:hyperlink w:anchor="two"><w:r><w:t[^>]*>Two<.*<w:fldChar w:fldCharType="end" \/>/s)
  // The name of the table style holds a size that the exporter worked out, so it is read from the
  // cell first. The patterns below stop at the end of a style, so a size or colour from the next
  // style cannot satisfy them.
  const [, small] = /w:val="(Table\d+pt)".*?>January</.exec(body) ?? []
  const styles = read('x.docx', 'word/styles.xml')
  expect(styles).toMatch(new RegExp(`w:styleId="${small}">(?:(?!</w:style>).)*<w:sz `))
  expect(styles).toMatch(/w:styleId="Marked">(?:(?!<\/w:style>).)*FFFF00/)

  const names = [...read('x.odt', 'content.xml').matchAll(/"(Marked|PageBreak|Table\d+pt)"/g)].map(([, name]) => name)
  // Three different names have to be in use, and each must also be defined, because a style that
  // is only referred to changes nothing.
  expect(new Set(names).size).toBe(3)
  for (const name of names) expect(read('x.odt', 'styles.xml')).toContain(`style:name="${name}"`)

  const rtf = readFileSync(at('x.rtf'), 'utf8')
  // The highlight names its colour by number, so yellow has to be the last entry of the colour
  // table and the marked word has to point to it.
  expect(rtf).toMatch(/\\red255\\green255\\blue0;\}/)
  expect(rtf).toMatch(/\{\\highlight3 word\}.*\\trgaph40.*\\fs\d+ January.*\\page\{/s)
})

it.skipIf(spawnSync('pandoc', ['--version']).error)('gives each book a title', async () => {
  const titles = []
  for (const [title, content] of [
    ['One', '# One'],
    ['', 'text'],
    ['One', '---\ntitle: Own\n---\n\n# One'],
  ]) {
    answers.save.push(at('x.epub'))
    await send({ type: 'epub', title, content })
    // Pandoc prints the book as a standalone document, whose front matter shows the title that was
    // stored.
    titles.push(/^title: (.*)/m.exec(`${spawnSync('pandoc', ['-st', 'markdown', at('x.epub')]).stdout}`)?.[1])
  }
  // Without a title the name of the file serves, here x. A title in the document's own front
  // matter wins over the one in the request.
  expect(titles).toEqual(['One', 'x', 'Own'])
})

it.skipIf(lacksUnzip)('writes books that name each place once, and nothing that lies beside the document', async () => {
  const content = 'a [b](b.md) [c](#x) [d](http://d.e)\n\n<div>\n<body><a href="f.md">f</a></body>\n</div>\n\n## x\n'
  answers.save.push(at('x.epub'))
  await send({ type: 'epub', title: 'x', content })
  const chapter = `${spawnSync('unzip', ['-p', at('x.epub'), 'EPUB/text/ch001.xhtml']).stdout}`
  const links = Array.from(chapter.matchAll(/<a\s[^<>]*href="([^"]*)"/g), ([, address]) => address)
  // Links to b.md and f.md would lead nowhere from inside a book. They lose their address, but the
  // last check finds their words still in place.
  expect(links).toEqual(['ch001.xhtml#x', 'http://d.e'])
  expect(chapter.match(/ id="x"/g)).toHaveLength(1)
  // The document brings a body element of its own, which must not end up inside the one of the
  // chapter.
  expect(chapter.match(/<body/g)).toHaveLength(1)
  expect(chapter).toMatch(/<body[\s\S]*>x<[\s\S]*\bb\b[\s\S]*f[\s\S]*>x</)
})

it.skipIf(lacksUnzip)('writes books in which every tag has its partner, whatever the document has', async () => {
  const content =
    '<p align="center" style="color: red" valign="top">a <BR> b</br>\n\n<TABLE><tr><td>c<td>d</tr></table>\n\n<i>e <font color="red">f\n\ng</font>\n\n</p>\n\n<math><mi>j</mi></math>\n\n<hr>\n\n## h\n\n<details open>\n\n<summary>s&#12;</summary>\n\n## i\n\n</details>\n\n### j\n'
  answers.save.push(at('x.epub'))
  await send({ type: 'epub', content })
  const chapter = `${spawnSync('unzip', ['-p', at('x.epub'), 'EPUB/text/ch001.xhtml']).stdout}`
  // A stack of open elements: each closing tag has to match the latest one opened, and tags that
  // close themselves are not pushed. An empty stack at the end means that everything was closed.
  const open: string[] = []
  for (const [, end, tag = '', empty] of chapter.matchAll(/<(\/?)(\w+)[^<>]*?(\/?)>/g)) {
    if (end) expect(open.pop()).toBe(tag)
    else if (!empty) open.push(tag)
  }
  expect(open).toEqual([])
  // Attributes that XHTML no longer has turn into style rules and are put before the style that
  // was there, so that the latter wins in a conflict.
  expect(chapter).toMatch(/<p style="text-align: center; vertical-align: top; color: red">/)
  // The form feed comes from the reference in the summary; XML 1.0 does not allow that character
  // in any form.
  expect(chapter).not.toMatch(/<(?:math|mi)\b|\f/)
  expect(chapter).toContain('<details open="open">')
  // The letters a to g are the text between the broken tags, and none may be lost in the repair.
  expect(chapter.replace(/<[^>]*>/g, '').match(/\b[a-g]\b/g)).toHaveLength(7)
})

/** The page draws what a browser would know. */
function drawPictures(type = 'image/svg+xml', size: object = { width: 96 }): string[] {
  // Filled while an export runs, so a test reads it after awaiting the export. It hides the list
  // of dialogs imported under the same name.
  const asked: string[] = []
  const send = win.send.bind(win)
  // Stands in for the page: requests to draw are answered under the id they came with, everything
  // else goes on to the real fake. An address of another type gets null, which is how a picture
  // that cannot be drawn is reported.
  win.send = (channel, ...args) => {
    if (channel !== 'ov::draw-picture') return send(channel, ...args)
    const [{ id, address }] = args as PushChannels['ov::draw-picture']
    asked.push(address)
    const isDrawn = address.startsWith(`data:${type}`)
    const picture = isDrawn ? { address: `data:image/png;base64,${WIDE_PICTURE}`, ...size } : null
    void receive(win, 'ov::picture-drawn', { id, picture })
  }
  return asked
}

it.skipIf(spawnSync('pandoc', ['--version']).error)('gives formats that show few pictures others', async () => {
  const asked = drawPictures()
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="96" height="9"/>'
  writeFileSync(at('ä b.svg'), svg)
  writeFileSync(at('odd.webp'), 'RIFF    WEBP odd')
  // The added space makes this a different picture from the file, so it is drawn on its own.
  const inData = `data:image/svg+xml;base64,${Buffer.from(`${svg} `).toString('base64')}`
  const content = `![](ä%20b.svg) ![](${inData}) <img src="ä b.svg" width="48"> ![](odd.webp) ![](gone.png)\n`
  answers.save.push(at('x.rtf'), at('x.tex'), at('x.epub'))
  await send({ type: 'rtf', content, pathname: at('n.md') })
  // Three drawings for five pictures: the SVG file is used twice but drawn once, and the missing
  // file is not sent to the page at all.
  expect(asked).toHaveLength(3)
  const widths = [...readFileSync(at('x.rtf'), 'utf8').matchAll(/(?<=\\picwgoal)\d+/g)].map(Number)
  // 96 pixels are one inch or 1440 twips. The picture with a width of 48 gets half of that,
  // although it shares its drawing with the first.
  expect(widths).toEqual([1440, 1440, 720])
  expect(JSON.stringify(win.sent)).toContain('"File not found: gone.png<br>Load image failed: odd.webp"')

  await send({ type: 'latex', content, pathname: at('n.md') })
  const latex = readFileSync(at('x.tex'), 'utf8')
  expect(latex.match(/\{x-pictures\/\w+\.png\}/g)).toHaveLength(3)
  await send({ type: 'epub', content, pathname: at('n.md') })
  // LaTeX and the book together add only three more drawings.
  expect(asked).toHaveLength(6)
})

it.skipIf(spawnSync('pandoc', ['--version']).error)('gives pictures of formulas to a format without any', async () => {
  const asked = drawPictures('application/x-tex', { width: 48, depth: 4 })
  answers.save.push(at('x.rtf'))
  await send({ type: 'rtf', content: '$x^2$ $\\frac a b$\n\n$$\n\\sqrt x\n$$\n' })
  // The simple power is missing from the list because RTF can show it as raised text. Formulas on
  // lines of their own are drawn in display style.
  expect(asked.map(decodeURIComponent).sort()).toEqual([
    'data:application/x-tex,\\displaystyle \n\\sqrt x\n',
    'data:application/x-tex,\\frac a b',
  ])
  const rtf = readFileSync(at('x.rtf'), 'utf8')
  // \dn lowers its content by half points. A depth of 4 pixels is 3 points and so 6 of them, which
  // puts the formula on the line of the text; 0 stands for no lowering.
  expect(rtf.match(/\{\\dn[06] \{\\pict/g)).toHaveLength(2)
  expect(rtf).not.toContain('$')
})

it.skipIf(spawnSync('pandoc', ['--version']).error)('brings along the pictures that are no files', async () => {
  drawPictures()
  // Quotes, a backslash, an indented line and a letter outside ASCII: the diagram has to be found
  // again by its source even inside a quotation, where each line has a prefix.
  const source = 'a "b"\\n\n  ü'
  mkdirSync(at('notes'))
  writeFileSync(at('notes/ä b.png'), 'GIF89a\x01\0\x01\0 beside')
  writeFileSync(at('notes/scan'), 'GIF89a\x01\0\x01\0 of no type')
  const request: Partial<ExportRequest> = {
    content: `> \`\`\`mermaid\n${source.replace(/^/gm, '> ')}\n> \`\`\`\n\n\`\`\`mermaid\nfaulty\n\`\`\`\n\n![](${PICTURE}) ![](ä%20b.png) ![](scan) [^1]`,
    pathname: at('notes/n.md'),
    diagrams: [{ type: 'mermaid', source: `${source}\n`, address: PICTURE, width: 40, leftOut: [] }],
  }
  answers.save.push(at('x y.tex'), at('notes/x.tex'), at('x.odt'))
  await send({ ...request, type: 'latex' })
  const pictures = [...readFileSync(at('x y.tex'), 'utf8').matchAll(/\\includegraphics.*?\{(.+?)\}/g)].map(
    ([, path]) => path,
  )
  // Compares the contents in the order of the document. The diagram comes first, and the faulty
  // one, for which no drawing was sent, adds no picture.
  expect(pictures.map((path) => readFileSync(at(`${path}`), 'latin1'))).toEqual([
    '\x89PNG\r\n\x1a\n',
    '\x89PNG\r\n\x1a\n',
    'GIF89a\x01\0\x01\0 beside',
    'GIF89a\x01\0\x01\0 of no type',
  ])
  await send({ ...request, type: 'latex' })
  // Next to the document, its pictures are named where they lie. The diagram and the picture in
  // the text have the same bytes and share the one file that is written.
  expect(readFileSync(at('notes/x.tex'), 'utf8')).toContain('{ä b.png}')
  expect(readdirSync(at('notes/x-pictures'))).toHaveLength(1)
  await send({ ...request, type: 'odt' })
  // OpenDocument files hold their pictures inside, so the export leaves no folder of its own
  // beside x.odt.
  expect(readdirSync(folder).sort()).toEqual(['notes', 'x y-pictures', 'x y.tex', 'x.odt'])
})

it.skipIf(spawnSync('pandoc', ['--version']).error)(
  'fetches a picture of the web once, and none that the format only names',
  async () => {
    let requests = 0
    const server = createServer((_, response) => {
      requests += 1
      response.setHeader('Content-Type', 'image/png').end(Buffer.from(WIDE_PICTURE, 'base64'))
    }).listen(0, '127.0.0.1')
    // With port 0 the system picks a free one, which is known only once the server is listening.
    await once(server, 'listening')
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.png`
    const counts: Record<string, number> = {}
    // The exporter does not fetch from addresses of this machine, so the test server has to pass
    // for a public one. The spy is restored below, as the last test depends on the real answer.
    const asPublic = vi.spyOn(addresses, 'isLocal').mockReturnValue(false)
    for (const type of ['docx', 'epub', 'latex', 'mediawiki'] as const) {
      requests = 0
      answers.save.push(at(`web.${type}`))
      await send({ type, content: `![a](${address})\n`, pathname: at('n.md') })
      counts[type] = requests
    }
    server.close()
    asPublic.mockRestore()
    // The wiki format only refers to a picture by its address, so nothing is requested for it.
    expect(counts).toEqual({ docx: 1, epub: 1, latex: 1, mediawiki: 0 })
  },
)

it.skipIf(spawnSync('pandoc', ['--version']).error)('makes notes only where the editor does', async () => {
  for (const footnote of [true, false]) {
    answers.save.push(at('x.tex'))
    await send({ type: 'latex', content: 'a[^1]\n\n[^1]: b\n', footnote })
    // With notes switched off, the same text has to go through without becoming a footnote.
    expect(readFileSync(at('x.tex'), 'utf8').includes('a\\footnote{b}')).toBe(footnote)
  }
  // Nobody sees the words for a picture.
  answers.save.push(at('x.tex'))
  // A note inside the description of a picture is moved behind the picture, where its mark can be
  // seen.
  await send({ type: 'latex', content: `![a[^1]](${PICTURE})\n\n[^1]: b\n`, footnote: true })
  expect(readFileSync(at('x.tex'), 'utf8')).toMatch(/\\includegraphics[^\n]*\}\\footnote\{b\}/)
})

/** Whatever names a file or a page, in every way that a document knows. */
const waysToName = (address: string): string[] => [
  `![a](${address})`,
  `![b][r]\n\n[r]: ${address}`,
  `c[^n]\n\n[^n]: ![](${address})`,
  `<IMG SRC="${address}">`,
  `<img/src=${address}>`,
  `<table><tr><td><IMG SRC="${address}"></td></tr></table>`,
  `<TABLE><tr><td>![](${address})</td></tr></TABLE>`,
  `<table><tr><td>a <IFRAME SRC="${address}"></IFRAME></td></tr></table>`,
  `| a |\n| - |\n| ![](${address}) <img alt=">" src='${address}'> |`,
  `<video src="${address}" poster="${address}"><source src="${address}"></video>`,
  `text <AUDIO SRC="${address}"></AUDIO> <input type="image" src="${address}">`,
  `<picture><source srcset="${address}"><img srcset="${address} 2x" src="${address}"></picture>`,
  `<svg><image href="${address}"/><image xlink:href="${address}"/><use href="${address}#a"/></svg>`,
  `<object data="${address}"></object><embed src="${address}"><iframe src="${address}"></iframe>`,
  `<div style="background:url(${address})">d</div><p style="background:u\\72l(${address})">e</p>`,
  `<style>@import "${address}"; p { background: url(${address}) }</style><link rel="stylesheet" href="${address}">`,
  `[f](a.png){src=${address} poster=${address}} ![](real.png){srcset=${address}}`,
  `::: {data-background=${address}}\ng\n:::`,
  `\`\`\`{=html}\n<img src="${address}">\n\`\`\``,
  `$\\includegraphics{${address}}$`,
]
/**
 * Fields of the front matter. Pandoc itself takes some of them, such as css, bibliography and
 * cover-image, for paths to read, while others hold text that may contain pictures.
 */
const DATA_OF_BOOKS = [
  ...['css', 'stylesheet', 'cover-image', 'epub-cover-image', 'bibliography', 'csl', 'reference-doc', 'template'],
  ...[
    'header-includes',
    'include-before',
    'include-after',
    'epub-fonts',
    'epub-metadata',
    'title',
    'abstract',
    'rights',
  ],
]
/**
 * Gives each field the address in several forms at once: bare, as a Markdown picture and as an
 * HTML tag, along with a value that has no quotes.
 */
const front = (address: string): string =>
  `---\n${DATA_OF_BOOKS.map((name) => `${name}: ['${address}', '![](${address})', '<img src="${address}">', x.css]\n`).join('')}---\n\n`

it.skipIf(lacksUnzip)('lets no file and no page of this machine go along with the document of a stranger', async () => {
  // Each request that reaches the server leaves its path here. The answer also contains the marker
  // word, so a fetched page would show up in the exported file as well.
  const heard: string[] = []
  const server = createServer(({ url = '' }, response) => {
    heard.push(url)
    response.setHeader('Content-Type', 'image/svg+xml').end('<svg xmlns="http://www.w3.org/2000/svg">SECRET</svg>')
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  mkdirSync(at('home'))
  mkdirSync(at('notes'))
  writeFileSync(at('home/key'), 'SECRET <svg >')
  writeFileSync(at('home/mail.html'), '<!doctype html><p>SECRET</p><svg ></svg>')
  // The link lies beside the document and is named like a picture, but leads to a file outside its
  // folder.
  symlinkSync(at('home/key'), at('notes/link.png'))
  // Opening a named pipe for reading waits until someone writes to it, so an exporter that simply
  // read it would hang.
  spawnSync('mkfifo', [at('home/pipe.png')])
  writeFileSync(at('notes/endless.svg'), '<svg xmlns="http://www.w3.org/2000/svg">endless</svg>')
  writeFileSync(at('notes/real.png'), Buffer.from(WIDE_PICTURE, 'base64'))
  const places = [
    ...[
      at('home/key'),
      `file://${at('home/mail.html')}`,
      '../home/key',
      'link.png',
      'endless.svg',
      '/dev/zero',
      at('home/pipe.png'),
    ],
    ...[`http://127.0.0.1:${port}/a`, `HTTP://localhost:${port}/b.png`, `//127.0.0.1:${port}/c`],
  ]
  // Ten places in twenty ways make two hundred snippets, followed by the one real picture.
  const content = `${front(at('home/key'))}${places.flatMap(waysToName).join('\n\n')}\n\n![](real.png)\n`
  drawPictures()
  const found: Record<string, string[]> = {}
  for (const type of ['docx', 'odt', 'epub', 'rtf', 'latex', 'mediawiki'] as const) {
    win.sent.length = 0
    answers.save.push(at(`x.${type}`))
    await send({ type, content, pathname: at('notes/n.md'), footnote: true })
    // Leaving things out must not make the export fail: the last message still reports success.
    expect(win.sent.at(-1)?.[0]).toBe('ov::export-success')
    for (const name of ['/dev/zero', 'endless.svg']) expect(JSON.stringify(win.sent)).toContain(`failed: ${name}`)
    const file = readFileSync(at(`x.${type}`))
    // Word, OpenDocument and EPUB files are ZIP archives, which begin with PK. Their parts are
    // compressed, so a search finds text only after unpacking.
    const parts = file.toString('latin1', 0, 2) === 'PK' ? Object.values(unzipSync(file)).map(Buffer.from) : [file]
    const pictures = readdirSync(folder).includes('x-pictures') ? readdirSync(at('x-pictures')) : []
    const all = [...parts, ...pictures.map((name) => readFileSync(at(`x-pictures/${name}`)))]
    // The long number is the marker word in hexadecimal, the form in which RTF would hold an
    // embedded file. Pictures written beside the export are searched too.
    found[type] = all.flatMap((part) => part.toString('latin1').match(/SECRET|534543524554|<video|onclick/gi) ?? [])
  }
  server.close()
  expect(heard).toEqual([])
  // Comparing all formats at once shows in a failure which of them let something through.
  expect(found).toEqual({ docx: [], odt: [], epub: [], rtf: [], latex: [], mediawiki: [] })
})
