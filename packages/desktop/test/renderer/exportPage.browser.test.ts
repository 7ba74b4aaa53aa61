/*
 * Turns Markdown and stored settings into export pages, style sheets and print containers, and
 * checks them in a real browser. Settings become options through optionsOf, build makes a parsed
 * page of them, and tests that need sizes or colours put that page into the live document, a frame
 * or a MarkdownPrint container. The folder, the user data path and localStorage are shared by the
 * tests and set back after each one. Styles, frames and containers put into the window are taken
 * out by the tests themselves, or they would colour later measurements.
 */
import './fakeBridge'
import { afterEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createApp } from 'vue'
import { FACE_TO_DATA_URI } from '../../../vorna/src/state/mathFonts'
import { bus, type ExportOptions } from '../../src/renderer/src/bus'
import {
  escapeNames,
  resolveLocalImageSrc,
  resolveLocalLinkHref,
} from '../../src/renderer/src/components/editorView/export/addresses'
import { getCssForOptions } from '../../src/renderer/src/components/editorView/export/exportStyles'
import { MarkdownPrint } from '../../src/renderer/src/components/editorView/export/markdownPrint'
import { exportStyledHTML } from '../../src/renderer/src/components/editorView/export/styledPage'
import ExportSettingDialog from '../../src/renderer/src/components/exportSettings/exportSettingDialog.vue'
import { loadExportSettings } from '../../src/renderer/src/components/exportSettings/persistence'
import { exportSettings, toExportOptions } from '../../src/renderer/src/components/exportSettings/settings'
import { themeLabel } from '../../src/renderer/src/components/exportSettings/userThemes'
import { i18n } from '../../src/renderer/src/i18n'
import { fileUtils } from '../../src/renderer/src/services/bridge'

/**
 * Partial settings are filled up by exportSettings first, so a test names just what it changes.
 * The flag handed on beside the type is true for "pdf" alone.
 */
const optionsOf = (stored = {}, type: ExportOptions['type'] = 'pdf') =>
  toExportOptions(type, type === 'pdf', exportSettings(stored))

/**
 * The parsed page has no layout and runs no scripts: structure can be read from it, sizes cannot.
 * Its direction is right to left throughout, which makes text that must run the other way stand
 * out.
 */
async function build(markdown: string, stored = {}): Promise<Document> {
  const options = { ...optionsOf(stored), title: '', extraCss: '', dir: 'rtl' }
  return new DOMParser().parseFromString(await exportStyledHTML(undefined, markdown, options), 'text/html')
}

afterEach(() => {
  globalThis.DIRNAME = ''
  Object.assign(globalThis.orvella, { userDataPath: undefined })
  localStorage.clear()
})

describe('an exported page', () => {
  it('lists its headings in the place that asks for them, each with a link that arrives', async () => {
    const headings = '# Top\n\n## **Same** [a](b)\n\n## Same a\n\n### 日本 `<i>` $x^2$\n\n> ## quoted\n'
    // Headings of all sorts come after the marks: two with the same text, one with markup, code
    // and a formula, and one in a quotation, which the contents leave out.
    const page = await build(`\`\`\`\n[TOC]\n\`\`\`\n\n\`[TOC]\`\n\n[toc]\n\n[TOC]\n\n${headings}`, {
      tocTitle: 'Inhalt',
    })
    const links = [...page.querySelectorAll<HTMLAnchorElement>('.toc-container a')]
    expect(links.map(({ textContent }) => textContent)).toEqual(['Top', 'Same a', 'Same a', '日本 <i> x2'])
    const targets = links.map((link) => page.getElementById(link.getAttribute('href')?.slice(1) ?? ''))
    // Elements are compared in order, not just texts. If both headings "Same a" had one id,
    // getElementById would return the first for both links and the lists would differ.
    expect(targets).toEqual([...page.querySelectorAll(':is(h1, h2, h3):not(blockquote *)')])
    expect(page.querySelector('.toc-title')?.textContent).toBe('Inhalt')
    // Three marks stay text: the one in the code block, the one in code within a line, and the
    // last. The small "[toc]" before it has already become the contents, and a page gets one.
    expect(page.body.textContent?.match(/\[TOC\]/g)).toHaveLength(3)

    const withoutTop = await build(`[TOC]\n\n${headings}`, { tocIncludeTopHeading: false })
    expect(withoutTop.querySelectorAll('.toc-container a')).toHaveLength(3)
    // With the top heading left out nothing remains to be listed, and then there is no container
    // either, instead of an empty box with a title.
    expect((await build('[TOC]\n\n# Top', { tocIncludeTopHeading: false })).querySelector('.toc-container')).toBeNull()
  })

  it('numbers the contents as it numbers the headings', async () => {
    const page = await build('[TOC]\n\n# Top\n\n## A\n\n### B\n\n### C\n\n> ## quoted\n\n## D\n\n### E\n', {
      autoNumberingHeadings: true,
    })
    const texts = [...page.querySelectorAll('.toc-container a')].map(({ textContent }) => textContent)
    // The quoted heading is not listed but still takes number 2, so D is 3. The contents therefore
    // have to take their numbers from the headings, not count their own entries. Top gets no
    // number.
    expect(texts).toEqual(['Top', '1. A', '1.1. B', '1.2. C', '3. D', '3.1. E'])
  })

  it('has links that arrive, whoever wrote their anchors', async () => {
    const page = await build(
      '[a](#über-uns) [b](#%C3%BCber-uns) [c](#ber-uns) [c](#Über-Uns) [d](#gone)\n\n## Über uns\n',
    )
    const links = [...page.querySelectorAll('p a')].map((link) => link.getAttribute('href'))
    // The heading's id is "ber-uns". The first four links spell it with the umlaut,
    // percent-encoded, as the id itself and with capitals, and all are rewritten to that id.
    // "#gone" has no target and stays as written.
    expect(links).toEqual([...Array(4).fill('#ber-uns'), '#gone'])
    // "toString" is a name that every plain object inherits, so a lookup table for anchors must
    // not mistake it for an entry of its own. "#ID" has to find "id" although the case differs.
    const named = await build('[a](#toString) [b](#ID)\n\n<a name="toString"></a>\n\n<p id="id">a</p>')
    for (const link of named.querySelectorAll('a[href]'))
      expect(
        named.querySelector(`[name="${link.getAttribute('href')?.slice(1)}"], ${link.getAttribute('href')}`),
      ).not.toBeNull()
  })

  it('has nothing that lies over the rest of it', async () => {
    const cover = 'position: fixed !important; inset: 0'
    // In the second style "\6f" is the CSS escape for the letter o, so the property is "position"
    // to the browser though a search of the text would miss it.
    const page = await build(
      `<p style="${cover}">a</p>\n\n<b style="p\\6fsition: absolute">b</b>\n\n| <i style="${cover}">c</i> |\n|---|\n\n<div style="position: relative"><p style="position: absolute">d</p></div>`,
    )
    const places = Array.from(page.querySelectorAll<HTMLElement>('article [style]'), ({ style }) => style.position)
    // In document order: paragraph, bold text and table cell lose their position. The last
    // paragraph may keep "absolute", because the box around it is "relative" and it is placed
    // within that.
    expect(places).toEqual(['', '', '', 'relative', 'absolute'])
  })

  it('has header and footer around the whole text, and runs nothing of a stranger', async () => {
    const attack = '<script>x()</script><img src=x.png onerror="x()"><a href="javascript:x()">a</a>'
    // In a replacement string "$&" and "$'" stand for the match and the text behind it. A page put
    // together with such strings would repeat parts of itself here, so both the text and the
    // header carry these signs.
    const page = await build(`text $& $'\n\n${attack}\n`, {
      ...{ headerType: 2, headerTextLeft: `<b>$&</b>${attack}`, headerTextRight: 'right' },
      ...{ footerType: 1, footerTextCenter: 'foot', headerFooterCustomize: true },
    })
    expect(page.documentElement.dir).toBe('rtl')
    expect(page.querySelectorAll('body article.markdown-body')).toHaveLength(1)
    expect(page.querySelector('.page-container .main-container')?.textContent).toContain("text $& $'")
    expect(page.querySelector('thead.page-header.styled')?.textContent).toMatch(/^\$&.*right$/s)
    expect(page.querySelector('.page-header .header-content-right')?.textContent).toBe('right')
    expect(page.querySelector('.page-footer.single.styled .footer-content')?.textContent).toBe('foot')
    // The same markup is in the text and in the header, so this holds for both ways into the page.
    expect(page.querySelector('script, [onerror], [href^="javascript"]')).toBeNull()
  })

  it.each([
    ['./a.png', 'file:///d%20x/50%25 %231/a.png'],
    ['../b%20c.png?v=2', 'file:///d%20x/b%20c.png?v=2'],
    ['a#1.png', 'file:///d%20x/50%25 %231/a%231.png'],
    ['/tmp/ü.png', 'file:///tmp/ü.png'],
    ['/api/image?id=1', '/api/image?id=1'],
    ['https://x.org/a.png', 'https://x.org/a.png'],
    ['data:image/png;base64,AA', 'data:image/png;base64,AA'],
  ])('finds the picture %s', (src, expected) => {
    // The folder's name has a space, a percent sign and a "#", each with a meaning of its own in
    // an address. For "a#1.png" the "#" of folder and file must both become "%23", or the path
    // would end there; the "?v=2" of another picture stays a query.
    globalThis.DIRNAME = '/d x/50% #1'
    // Both sides pass through URL, so a space and "%20" count as equal and just real differences
    // fail.
    expect(new URL(resolveLocalImageSrc(src), 'file:///').href).toBe(new URL(expected, 'file:///').href)
  })

  it('keeps links to places in it, and finds files', () => {
    globalThis.DIRNAME = '/docs'
    // In a link "#part" leads to a place in the file and stays as it is, whereas the "#" in a
    // picture's address is part of its name.
    const hrefs = ['#a', 'https://x.org', 'mailto:a@b.c', './f.pdf', 'n.md#part', 'C:\\x.md', '/x']
    expect(hrefs.map((href) => resolveLocalLinkHref(href))).toEqual([
      ...['#a', 'https://x.org', 'mailto:a@b.c', 'file:///docs/f.pdf', 'file:///docs/n.md#part'],
      ...['file://C:\\x.md', 'file:///x'],
    ])
  })
})

it('tells other programs which "#" is a letter', () => {
  const markdown = '# a\n\n![#](a#1.png) [b](#b.png) `![](c#1.png)` ![](https://x.org/#d.png)\n'
  // Two names change: "a#1.png" becomes "a%231.png" and "#b.png" becomes "%23b.png". The heading's
  // mark, the picture's description, the code and the remote address keep their "#".
  expect(escapeNames(markdown, true)).toBe(markdown.replace('a#1', 'a%231').replace('(#b', '(%23b'))
})

it('styles paper and screen as the options have it', async () => {
  const changed = { fontSettingsOverwrite: true, fontFamily: 'My "Font"', theme: 'academic', pageMarginTop: 33 }
  const sheet = new CSSStyleSheet()
  // The browser's own parser reads the sheet. If the quotes in the font's name were not escaped,
  // they would end the string early and the rules that follow would not come out as expected.
  sheet.replaceSync(await getCssForOptions(optionsOf(changed)))
  const [family, print] = sheet.cssRules
  expect(family?.cssText).toMatch(/^\.hf-container \{ font-family: "My \\"Font\\"", "Open Sans"/)
  expect(print).toBeInstanceOf(CSSMediaRule)
  expect(sheet.cssRules).toHaveLength(2)
  // 33 is the changed top margin, 15 stands for both sides, and 20 is the bottom: the browser
  // shortens four values to three when left and right are equal.
  expect(print?.cssText).toContain('margin: 33mm 15mm 20mm')
  // The user's font wins over the theme's.
  expect(print?.cssText.lastIndexOf('My ')).toBeGreaterThan(print?.cssText.lastIndexOf('Georgia') ?? 0)
  expect(await getCssForOptions(optionsOf({}, 'styledHtml'))).not.toContain('@media print')
})

it.each([
  ['an open comment', 'h1 { color: red } /* "'],
  ['open blocks', '@media all { h1 { content: "}"; color: red'],
  ['a brace too many', 'h2 { color: blue } } h1 { color: red }'],
])('keeps the rules of and around a theme with %s', async (_name, css) => {
  // A theme of the user's own is read through fileUtils, which here returns the broken text for
  // whichever file is asked for.
  Object.assign(globalThis.orvella, { userDataPath: '/data' })
  Object.assign(fileUtils, { isFile: async () => true, readFile: async () => css })
  const style = document.body.appendChild(document.createElement('style'))
  const options = optionsOf({ theme: 'own.css', fontSettingsOverwrite: true, fontSize: 31 }, 'styledHtml')
  style.textContent = await getCssForOptions(options)
  const article = document.body.appendChild(document.createElement('div'))
  article.className = 'markdown-body'
  article.innerHTML = '<h1>a</h1>'
  // The size comes from the options and not from the theme, so it is lost if an open comment or
  // block swallows what follows. The red below comes from the theme itself. In the third case a
  // plain style sheet would take the stray brace as part of the next selector and drop the h1
  // rule.
  expect(getComputedStyle(article).fontSize).toBe('31px')
  expect(getComputedStyle(article.firstElementChild!).color).toBe('rgb(255, 0, 0)')
  style.remove()
  article.remove()
})

describe('on paper', () => {
  // Takes the whole way to paper: the page with its print styles is written out as HTML and given
  // to the printer, which lays it out in this window. Callers measure in the container and then
  // call end, or it stays for the next test.
  const print = async (markdown: string) => {
    const printer = new MarkdownPrint()
    const page = await build(markdown)
    const style = page.head.appendChild(page.createElement('style'))
    style.textContent = await getCssForOptions(optionsOf({}, 'print'))
    await printer.renderMarkdown(page.documentElement.outerHTML, 'ltr')
    const paper = printer.container!
    // A style with a medium must name print, since the container sits in the window that runs the
    // tests.
    for (const { media } of paper.querySelectorAll('style')) if (media) expect(media).toBe('print')
    return { paper, end: () => printer.clearup() }
  }

  it('only what is too wide gets smaller', async () => {
    // Three hundred characters that may not wrap are wider than any sheet in use here, so this
    // table has to shrink. The small table and the paragraph must keep an empty zoom, which means
    // they were not touched.
    const wide = `<table><tr><td style="white-space:nowrap"><b>${'wide '.repeat(60)}</b><svg></svg></td></tr></table>`
    const { paper, end } = await print(`text\n\n| a | b |\n| - | - |\n| 1 | 2 |\n\n${wide}\n`)
    const [narrow, shrunk] = paper.querySelectorAll('table')
    expect(Number(shrunk?.style.zoom)).toBeLessThan(0.6)
    expect([narrow?.style.zoom, paper.querySelector('p')?.style.zoom]).toEqual(['', ''])
    end()
  })

  it('crowded tables break addresses and long words, and neither numbers nor short words', async () => {
    const cells = [
      '12,345.00',
      '2026-12-31',
      'Measurement',
      `https://example.org/${'long'.repeat(40)}`,
      'Responsibilities',
    ]
    // Five texts three times over make fifteen columns, too many for each to have the width it
    // would like.
    const row = (texts: string[]) => `| ${[...texts, ...texts, ...texts].join(' | ')} |\n`
    const { paper, end } = await print(row(cells) + row(cells.map(() => '-')) + row(cells))
    const table = paper.querySelector('table')!
    const pen = document.createElement('canvas').getContext('2d')!
    pen.font = '16px system-ui'
    const widths = Array.from(table.querySelectorAll('col'), ({ width }) => Number(width))
    // A column without a width counts as 0 and so as having no room.
    const hasRoom = cells.map((text, at) => (widths[at] ?? 0) > pen.measureText(text).width)
    // The number and the date must fit on one line and the address of 180 characters must not. The
    // two words are left open, as either result will do.
    expect(hasRoom).toEqual([true, true, expect.anything(), false, expect.anything()])
    // Breaking the address keeps the table readable; shrinking it until the address fits would
    // push the zoom far down. An unset zoom reads as 0 and fails too.
    expect(Number(table.style.zoom)).toBeGreaterThan(0.3)
    end()
  })
})

it('runs from left to right where the document does not: in formulas, code and drawings, and from header to header', async () => {
  const drawing = '<svg width="200" height="20"><text x="9" y="15">label</text></svg>'
  const texts = `$a+b$ \`c {\`\n\n\`\`\`\nd {\n\`\`\`\n\n${drawing}\n`
  const page = await build(texts, { headerType: 2, headerTextLeft: 'left', headerTextRight: 'right' })
  const frame = document.body.appendChild(document.createElement('iframe'))
  frame.width = '800'
  frame.srcdoc = page.documentElement.outerHTML
  // Loading ends in a later task, so a listener added after srcdoc still hears it.
  await new Promise((done) => frame.addEventListener('load', done, { once: true }))
  const paper = frame.contentDocument ?? document
  // Gives the box of a text within the first match of the selector. The text has to lie in a
  // single text node, as the walk stops at the first node that contains it and the range covers
  // just those letters.
  const placeOf = (selector: string, text: string): DOMRect => {
    const walker = paper.createTreeWalker(paper.querySelector(selector) ?? paper, NodeFilter.SHOW_TEXT)
    while (walker.nextNode() && !walker.currentNode.textContent?.includes(text));
    const range = paper.createRange()
    const start = walker.currentNode.textContent?.indexOf(text) ?? 0
    range.setStart(walker.currentNode, start)
    range.setEnd(walker.currentNode, start + text.length)
    return range.getBoundingClientRect()
  }
  for (const [selector, first, last] of [
    ['.katex-html', 'a', 'b'],
    ['p code', 'c', '{'],
    ['pre', 'd', '{'],
    ['.page-header', 'left', 'right'],
  ] as const)
    expect(placeOf(selector, first).left, selector).toBeLessThan(placeOf(selector, last).left)
  const box = paper.querySelector('p svg')?.getBoundingClientRect()
  // Text in a drawing starts at x and runs in the direction it inherits. From right to left the
  // label would reach out from x = 9 past the left edge of its box. A missing box counts as
  // infinity and fails.
  expect(placeOf('p svg', 'label').left).toBeGreaterThan(box?.left ?? Number.POSITIVE_INFINITY)
  frame.remove()
})

it('has room for the numbers of notes: paper would cut off their first digits', async () => {
  const page = await build('<section class="footnotes"><ol start="10"><li>ten</li></ol></section>')
  const paper = document.body.appendChild(document.createElement('div'))
  paper.innerHTML = [...page.querySelectorAll('style, article')].map(({ outerHTML }) => outerHTML).join('')
  const { fontSize, fontFamily, paddingInlineStart } = getComputedStyle(paper.querySelector('ol')!)
  const pen = document.createElement('canvas').getContext('2d')!
  pen.font = `${fontSize} ${fontFamily}`
  // The number stands in the list's padding, so that must be wider than "10. " in the list's own
  // font. A start at 10 gives two digits, where a narrower padding might do for one.
  expect(Number.parseFloat(paddingInlineStart)).toBeGreaterThan(pen.measureText('10. ').width)
  paper.remove()
})

it('ends with the last line between header and footer: the space below it could take a sheet of its own', async () => {
  const page = await build('- one\n\n- two\n', { headerType: 1, headerTextCenter: 'head' })
  const paper = document.body.appendChild(document.createElement('div'))
  const styles = [...page.querySelectorAll('style')].map(({ outerHTML }) => outerHTML)
  // The article's own padding is set to 0 after the page's styles, so that what is left below the
  // last line comes from the margins of list and paragraph.
  paper.innerHTML = `${styles.join('')}<style>.markdown-body { padding: 0 }</style>${page.body.innerHTML}`
  const [cell, line] = ['.page-container td', 'li:last-child p'].map((part) => paper.querySelector(part))
  const left = Number(cell?.getBoundingClientRect().bottom) - Number(line?.getBoundingClientRect().bottom)
  // Comes before the check, so that a failure does not leave the page's styles in the window.
  paper.remove()
  expect(left).toBeLessThan(2)
})

it('exports with Enter as soon as the options come up', async () => {
  const exported: string[] = []
  const listen = ({ type }: ExportOptions) => exported.push(type)
  bus.on('export', listen)
  const app = createApp(ExportSettingDialog).use(i18n)
  app.mount(document.body.appendChild(document.createElement('div')))
  bus.emit('showExportDialog', 'pdf')
  // The button has the focus once the dialog is up, and Enter presses it. Without this wait the
  // key could go to whatever had the focus before.
  await expect.poll(() => document.activeElement?.textContent?.trim()).toBe('Export...')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => exported).toEqual(['pdf'])

  bus.emit('showExportDialog', 'pdf')
  await userEvent.click(document.querySelector('#tab-page') as Element)
  const names = [...document.querySelectorAll('#pane-page fieldset input')].map((field) => field.ariaLabel)
  expect(names).toEqual(['Top', 'Bottom', 'Left', 'Right'])
  // Emptying the top margin and leaving the field must store 20, not an empty value.
  await userEvent.clear(document.querySelector('#pane-page fieldset input') as Element)
  await userEvent.keyboard('{Tab}')
  expect(loadExportSettings()).toMatchObject({ pageMarginTop: 20 })
  bus.off('export', listen)
  app.unmount()
})

it('starts from what was chosen last, whatever is stored', () => {
  // Broken JSON, an empty text and JSON that is no object of settings all lead to the defaults
  // instead of an error.
  for (const text of ['{not json', '', '4', 'null', '[]']) {
    localStorage.setItem('export-settings', text)
    expect(exportSettings(loadExportSettings())).toEqual(exportSettings({}))
  }
  localStorage.setItem('export-settings', '{"pageSize":"A3","fontSize":18,"pageMarginTop":"x","other":1}')
  const settings = exportSettings(loadExportSettings())
  // Each value is judged alone: "x" is no margin and falls back, "other" is unknown and
  // disappears, while the page size and the font size beside them survive.
  expect(settings).toEqual({ ...exportSettings({}), pageSize: 'A3', fontSize: 18 })
  expect(Object.keys(settings)).toHaveLength(29)
  const options = toExportOptions('pdf', true, settings)
  expect(options).toMatchObject({ theme: null, pageSize: 'A3' })
  // The size of 18 is kept in the settings but does not reach the options, as nothing stored here
  // sets fontSettingsOverwrite.
  for (const absent of ['fontSize', 'header', 'footer', 'headerFooterStyled', 'htmlTitle'])
    expect(options).not.toHaveProperty(absent)
})

it.each([
  ['/* My Theme */', 'My Theme '],
  ['/** Name: more */', 'Name'],
  [' /* late */', 'f.css'],
  ['a{}', 'f.css'],
])('names the theme %s', (css, label) => expect(themeLabel(css, 'f.css')).toBe(label))

it('puts up one page to be printed, which the window does not show, and takes it away', async () => {
  const printer = new MarkdownPrint()
  const html =
    '<html><head><title>t</title><style>body{color:red}</style></head><body><img src="no.png">text</body></html>'
  await printer.renderMarkdown(html, 'rtl')
  // Rendering again without clearing up in between must replace the first page, or both would be
  // printed.
  await printer.renderMarkdown(html, 'ltr')
  expect(document.querySelectorAll('article.print-container')).toHaveLength(1)
  // The page's style colours its body red; the window's body must not take that on.
  expect(getComputedStyle(document.body).color).not.toBe('rgb(255, 0, 0)')
  printer.clearup()
  expect(document.querySelector('article.print-container')).toBeNull()
})

it('prints formulas with their fonts, which no text of the window has asked for', async () => {
  const printer = new MarkdownPrint()
  const font = FACE_TO_DATA_URI['KaTeX_Main|normal|normal']
  const html = `<style>@font-face{font-family:"On paper";src:url(${font})} p{font-family:"On paper"}</style><p>text</p>`
  await printer.renderMarkdown(html, 'ltr')
  // Browsers fetch a font when text on show needs it, and this family is declared nowhere but in
  // the printed page. The status right after the wait shows that renderMarkdown itself had the
  // font loaded before it finished.
  expect([...document.fonts].filter(({ family }) => family.includes('On paper')).map(({ status }) => status)).toEqual([
    'loaded',
  ])
  printer.clearup()
})
