import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { finishOfficeFile } from '../../src/main/conversion/officeFile'
import {
  hasPandoc,
  locatePandoc,
  pandocMarkdownToFile,
  pandocToMarkdown,
  pandocWriteDefaultReferenceDocx,
  promptForPandoc,
  verifyPandocBinary,
} from '../../src/main/conversion/pandoc'
import { markSharedNotes, pandocFilter } from '../../src/main/conversion/pandocFilter'
import { registerDocumentHandlers } from '../../src/main/documents'
import { isDangerousExecutableFile } from '../../src/main/documents/dangerousFiles'
import { log } from '../../src/main/logger'
import { registerFsHandlers } from '../../src/main/services/files'
import { OpenFiles } from '../../src/main/watcher'
import { answers, application, asked, done, type FakeWin, forget, openWindow, receive, requests } from './fakeDesktop'

vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))

log.transports.console.level = false
vi.spyOn(console, 'error').mockImplementation(() => {})
registerDocumentHandlers()
registerFsHandlers()

let folder: string
let win: FakeWin
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'actions-'))
  win = openWindow()
  forget()
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const at = (name: string): string => join(folder, name)
const file = (name: string, text = name): string => {
  writeFileSync(at(name), text)
  return at(name)
}
/** A program that stands in for pandoc. */
const script = (body: string, name = 'pandoc.sh'): string => {
  const path = file(name, `#!/bin/sh\n${body}\n`)
  chmodSync(path, 0o755)
  return path
}

describe('renaming and moving', () => {
  const rename = (from: string, to: string) =>
    receive(win, 'ov::rename', { id: 'ov-1', pathname: at(from), newPathname: at(to) })

  it('gives the name that was asked for, with an extension', async () => {
    file('a.md')
    await rename('a.md', 'a.md')
    await rename('a.md', 'b')
    expect(existsSync(at('a.md'))).toBe(false)
    expect(readFileSync(at('b.md'), 'utf8')).toBe('a.md')
    expect(requests).toEqual([['recent', at('b.md')]])
    expect(win.sent).toEqual([['ov::set-pathname', { id: 'ov-1', pathname: at('b.md'), filename: 'b.md' }]])
  })

  it('replaces a file only when told to, and a folder never', async () => {
    for (const name of ['a.md', 'b.md']) file(name)
    mkdirSync(at('folder.md'))
    await rename('a.md', 'b.md')
    await rename('a.md', 'folder.md')
    expect(asked.map(({ options }) => 'message' in options && options.message)).toEqual(['File exists b.md'])
    expect(win.sent).toMatchObject([
      ['ov::show-notification', { message: `&quot;${at('folder.md')}&quot; is a folder.` }],
    ])
    expect(readFileSync(at('b.md'), 'utf8')).toBe('b.md')
    answers.message.push(0)
    await rename('a.md', 'b.md')
    expect(readFileSync(at('b.md'), 'utf8')).toBe('a.md')
  })

  it('takes the saves along that were under way', async () => {
    const pathname = file('a.md')
    const files = new OpenFiles(win)
    files.add(pathname)
    const options = { encoding: { encoding: 'utf8', isBom: false }, lineEnding: 'lf', adjustLineEndingOnSave: false }
    const save = (text: string, path = pathname) =>
      receive(win, 'ov::response-file-save', 'ov-1', 'a.md', path, text, options, '')
    answers.save.push(at('b'))
    const moving = receive(win, 'ov::response-file-move-to', { id: 'ov-1', pathname })
    await Promise.all([save('first'), moving, save('second').then(() => save('third'))])
    await save('last')
    expect(existsSync(pathname)).toBe(false)
    expect(readFileSync(at('b.md'), 'utf8')).toBe('last')

    // The side bar's tree moves whole folders, too.
    const inTree = (from: string, to: string) => receive(win, 'ov::fs::move', at(from), at(to))
    const old = at('b.md')
    await Promise.all([save('more', old), inTree('b.md', 'new/a.md'), save('most', old)])
    expect(existsSync(old)).toBe(false)
    expect(readFileSync(at('new/a.md'), 'utf8')).toBe('most')
    await Promise.all([save('all', at('new/a.md')), inTree('new', 'newer')])
    expect(readFileSync(at('newer/a.md'), 'utf8')).toBe('all')
    expect(files.paths).toEqual([at('newer/a.md')])
    files.close()
  })
})

describe('a link', () => {
  const follow = (href: string, dirname = folder) =>
    receive(win, 'ov::format-link-click', { data: { href, text: '' }, dirname })

  it.each([
    ['<./My Link.md>', 'My Link.md'],
    ['My%20Link.md', 'My Link.md'],
    ['My%20Link.md#second-part', 'My Link.md', 'second-part'],
    ['100%25.md', '100%.md'],
  ])('%s opens the document %s', async (href, name, ...anchor) => {
    file(name)
    await follow(href)
    expect(requests).toEqual([['tab', at(name), ...anchor]])
  })

  it('leaves the name of the folder as it is', async () => {
    mkdirSync(at('50%20'))
    file('50%20/a.md')
    await follow('a.md', at('50%20'))
    expect(requests).toEqual([['tab', at('50%20/a.md')]])
  })

  it('opens web pages and files elsewhere, asks before programs, and ignores the rest', async () => {
    file('photo.png')
    file('update.vbs')
    script('', 'tool')
    for (const href of ['https://example.org/a?b#c', 'http://[::1]:80/', 'photo.png', 'ftp://example.org', 'bad%zz'])
      await follow(href)
    expect(done).toEqual([
      ['openExternal', 'https://example.org/a?b#c'],
      ['openExternal', 'http://[::1]:80/'],
      ['openPath', at('photo.png')],
    ])
    done.length = 0
    answers.message.push(0, 0, 1)
    for (const href of ['update.vbs', 'tool', 'tool']) await follow(href)
    expect(done).toEqual([['openPath', at('tool')]])
    done.length = 0
    symlinkSync(at('update.vbs'), at('report.pdf'))
    for (const href of ['update.vbs/', 'update.vbs/.', '<update.vbs//>', 'report.pdf']) await follow(href)
    expect(done).toEqual([])
    chmodSync(file('starter.directory', '[Desktop Entry]\nExec=tool\n'), 0o755)
    await follow('starter.directory')
    expect(done).toEqual([])
    await follow('My Link.md')
    for (const href of ['mailto:ada@example.org', 'gone.md']) await follow(href)
    expect(done).toContainEqual(['openExternal', 'mailto:ada@example.org'])
    expect(win.sent).toMatchObject([
      ['ov::show-notification', { title: 'Links cannot contain spaces' }],
      ['ov::show-notification', { title: 'File not found', message: at('gone.md') }],
    ])
  })
})

it('opens no device and no pipe, and shows what turns the name of a program around', async () => {
  symlinkSync('/dev/zero', at('zero.md'))
  execFileSync('mkfifo', [at('pipe.png')])
  const follow = (href: string) => receive(win, 'ov::format-link-click', { data: { href, text: '' }, dirname: folder })
  for (const href of ['zero.md', 'pipe.png', '/dev/zero']) await follow(href)
  expect(done).toEqual([])
  expect(win.sent).toMatchObject(
    [at('zero.md'), at('pipe.png'), '/dev/zero'].map((message) => ['ov::show-notification', { message }]),
  )
  file('photo\u202Egnp.vbs')
  await follow('photo%E2%80%AEgnp.vbs')
  expect(asked.map(({ options }) => 'detail' in options && options.detail)).toEqual([
    expect.stringContaining('photo\uFFFDgnp.vbs'),
  ])
})

it('knows names that can run code', () => {
  const names = [
    'update.js.',
    'payload.bat  ',
    'Foo.app',
    'App.AppImage',
    'launch.desktop',
    'C:\\x\\Update.JS',
    'a.url',
    'b.pyw',
    'c.terminal',
    ...['a.pkg', 'a.dmg', 'a.xll', 'a.msix', 'a.appinstaller', 'a.iso', 'a.rb', 'a.pl', 'a.deb', 'a.flatpakref'],
  ]
  const harmless = ['note.md.', 'photo.png ', 'Makefile', 'readme.txt', 'index.html', '']
  expect([...names, ...harmless].filter(isDangerousExecutableFile)).toEqual(names)
})

/** One white dot. */
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGP4DwABAQEANl9ngAAAAABJRU5ErkJggg==',
  'base64',
)

it('says so when nothing of what was dropped can be opened', async () => {
  await receive(win, 'ov::window::drop', [file('a.zip'), file('b.md')])
  await receive(win, 'ov::window::drop', [])
  expect(win.sent).toEqual([])
  await receive(win, 'ov::window::drop', [file('a.zip'), file('b & c.csv')])
  const toast = {
    title: 'Cannot open tab',
    type: 'error',
    message: '"a.zip" is not a Markdown document.<br>"b &amp; c.csv" is not a Markdown document.',
  }
  expect(win.sent).toEqual([['ov::show-notification', toast]])
})

describe('pandoc', () => {
  it('imports the first foreign file that is dropped, and says why it could not', async () => {
    vi.stubEnv('ORVELLA_PANDOC', script('printf "%s|" "$@"'))
    const paths = [file('a.md'), at('folder'), file('b.docx'), file('c.md')]
    mkdirSync(at('folder'))
    await receive(win, 'ov::window::drop', paths)
    expect(requests).toEqual([
      ['tab', at('a.md')],
      ['folder', at('folder')],
      ['text', expect.stringContaining(`+RTS|-M1g|-RTS|--sandbox|-s|${at('b.docx')}|-t|markdown-smart`)],
    ])
    requests.length = 0
    const refusal = 'case "$*" in *--lua-filter*) echo "Lua filters are not supported." >&2; exit 1;; esac'
    vi.stubEnv('ORVELLA_PANDOC', script(`${refusal}; echo text`))
    await receive(win, 'ov::window::drop', [at('b.docx')])
    expect(requests.pop()).toEqual(['text', 'text\n'])
    vi.stubEnv('ORVELLA_PANDOC', script('echo half; echo "no such format" >&2; exit 21'))
    await receive(win, 'ov::window::drop', [at('b.docx')])
    expect(requests).toEqual([])
    const toast = { title: 'Import warning', type: 'error', message: 'no such format' }
    expect(win.sent).toEqual([['ov::show-notification', toast]])
  })

  it.runIf(hasPandoc())('imports a document as it would have been written here', async () => {
    const picture = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs='
    const paragraph = `A “long” paragraph — ${'with many words … '.repeat(10)}![dot](${picture}) and H<sub>2</sub>O.`
    const text = ['# Report', paragraph, '$$\na + b = c\n$$', '-   one\n-   two'].join('\n\n')
    const source = text.replace(/<.?sub>/g, '~')
    await pandocMarkdownToFile(source, 'docx', at('report.docx'), { extraArgs: ['-f', 'markdown-smart'] })
    await receive(win, 'ov::window::drop', [at('report.docx')])
    expect(requests.pop()).toEqual(['text', `${text}\n`])

    const head = '<tr><th>Name</th><th>Bars</th></tr>'
    file('page.html', `<table>${head}<tr><td><p>Pear</p><p>tea</p></td><td><code>a|b</code></td></tr></table>`)
    await receive(win, 'ov::window::drop', [at('page.html')])
    const table = '| Name        | Bars   |\n|-------------|--------|\n| Pear<br>tea | `a\\|b` |\n'
    expect(requests.pop()).toEqual(['text', table])
  })

  it.runIf(hasPandoc())('imports the notes, tasks and broken lines of a page', async () => {
    const reference = '<sup class="footnote-ref"><a href="#fn-1" id="fnref-1">1</a></sup>'
    const back = '<a href="#fnref-1" class="footnote-backref">↩</a>'
    const notes = (id: string) =>
      `<section class="footnotes"><ol><li id="${id}"><p>Note ${back}</p></li></ol></section>`
    const tasks = '<ul><li><input type="checkbox" checked> x</li><li><input disabled type="checkbox">\ny</li></ul>'
    file('page.html', `<p>a${reference}<br>b</p>${tasks}${notes('fn-1')}${notes('unused')}`)
    await receive(win, 'ov::window::drop', [at('page.html')])
    const text = 'a[^1]  \nb\n\n-   [x] x\n-   [ ] y\n\n1.  Note [↩](#fnref-1)\n\n[^1]: Note\n'
    expect(requests.pop()).toEqual(['text', text])

    file('page.html', '<dl><dt>a</dt><dd>b</dd><p>c</p></dl><p>d <textarea>e <f></textarea> g <textarea> </textarea>')
    await receive(win, 'ov::window::drop', [at('page.html')])
    expect(requests.pop()).toEqual(['text', 'a  \nb\n\nc\n\nd\n\n    e <f>\n\ng\n'])

    const rows = ['<th>a</th><th rowspan="2">b</th>', '<td>c</td><td>d</td>', '<td>e</td>']
    file('page.html', `<table><tr>${rows.join('</tr><tr>')}</tr></table>`)
    await receive(win, 'ov::window::drop', [at('page.html')])
    expect(requests.pop()?.[1]).toMatch(/\| a +\| b +\| +\|\n.*\n\| c +\| +\| d +\|\n\| e +\|/)
  })

  describe.runIf(hasPandoc())('brings back from', () => {
    const table = '| a   |  b  |   c |\n|-----|:---:|----:|\n| 1   |  2  |   3 |\n'
    it.each<[type: string, what: string, source: string, text?: string]>([
      ['docx', 'columns', table],
      ['odt', 'columns', table],
      ['odt', 'formulas', 'inline $a + b$ here\n'],
      ['odt', 'sections', '<div id="columns">\n\none\n\ntwo\n\n</div>\n\nthree\n', 'one\n\ntwo\n\nthree\n'],
      ['epub', 'notes', 'one[^1] two[^2]\n\n[^1]: first *note*\n\n[^2]: second\n'],
    ])('%s its %s', async (type, _, source, text = source) => {
      await pandocMarkdownToFile(source, type, at(`back.${type}`))
      await receive(win, 'ov::window::drop', [at(`back.${type}`)])
      // Books begin with a date.
      expect(String(requests.pop()?.[1]).slice(-text.length)).toBe(text)
    })
  })

  async function exportWord(text: string, path: string, format: 'docx' | 'odt' = 'docx'): Promise<void> {
    writeFileSync(
      at('filter.lua'),
      pandocFilter({ format, title: '', wanted: folder, sharesNotes: true, linkSchemes: ['http', 'https'] }),
    )
    await pandocMarkdownToFile(markSharedNotes(text), format, path, { extraArgs: ['--lua-filter', at('filter.lua')] })
    writeFileSync(path, finishOfficeFile(format, readFileSync(path)))
  }

  it.runIf(hasPandoc())('reads code, formulas and tables of lists back from its own OpenDocument', async () => {
    const text =
      '``` js\na = 1\n```\n\n``` py\nb\n```\n\nin $[0,1)$ and $\\hat{x} \\leq 2$\n\n1.  a\n2.  b\n\n| c   | d   |\n|-----|-----|\n| e   | f   |\n\n3.  g\n'
    await exportWord(text.replace(/\n(\|.*)/g, '\n    $1'), at('own.odt'), 'odt')
    await receive(win, 'ov::window::drop', [at('own.odt')])
    expect(requests.pop()?.[1]).toBe(text)
  })

  it.runIf(hasPandoc())('reads code, also at the start of an item to which another program gives no sign', async () => {
    const code = "-   ```\n    it's *a*\n    ```\n"
    file('page.html', "<ul><li><pre>it's *a*</pre></li></ul>")
    await receive(win, 'ov::window::drop', [at('page.html')])
    expect(requests.pop()?.[1]).toBe(code)

    const text = `${code}\nand \`b\`\n`
    await pandocMarkdownToFile(text, 'odt', at('other.odt'), { extraArgs: ['-f', 'gfm'] })
    const parts = unzipSync(readFileSync(at('other.odt')))
    const content = strFromU8(parts['content.xml'] ?? new Uint8Array())
      .replaceAll('text:list-item', 'text:list-header')
      .replaceAll("it's", 'it&apos;s')
      .replaceAll('Preformatted_20_Text', 'Source_20_Code')
      .replaceAll('Source_Text', 'Source_5f_Text')
    writeFileSync(at('other.odt'), zipSync({ ...parts, 'content.xml': strToU8(content) }))
    await receive(win, 'ov::window::drop', [at('other.odt')])
    expect(requests.pop()?.[1]).toBe(text)
  })

  it.runIf(hasPandoc())('reads a formula with an open bracket back from Word', async () => {
    await exportWord('$$\nx = \\begin{cases} 1 \\\\ 2 \\end{cases} \\tag{3}\n$$\n', at('cases.docx'))
    await receive(win, 'ov::window::drop', [at('cases.docx')])
    expect(requests.pop()?.[1]).toMatch(/^\$\$\nx = \\left\\\{ [\s\S]*\\right\.(?:\\ )? \\tag\{3\}\n\$\$\n$/)
  })

  it.runIf(hasPandoc())('reads code that Word has a style of its own for', async () => {
    await pandocMarkdownToFile('```\nif\n  a\n```\n', 'docx', at('plain.docx'))
    const parts = unzipSync(readFileSync(at('plain.docx')))
    const styles = strFromU8(parts['word/styles.xml'] ?? new Uint8Array()).replace(
      '"Source Code"',
      '"HTML Preformatted"',
    )
    writeFileSync(at('word.docx'), zipSync({ ...parts, 'word/styles.xml': strToU8(styles) }))
    await receive(win, 'ov::window::drop', [at('word.docx')])
    expect(requests.pop()?.[1]).toBe('    if\n      a\n')
  })

  it.runIf(hasPandoc())(
    'reads the languages of code and the lines between scenes back from its own exports',
    async () => {
      const text = '```js\na = 1\n\nb\n```\n\n```\nplain\n```\n\n------------\n\nEnd\n'
      await exportWord(text, at('own.docx'))
      await receive(win, 'ov::window::drop', [at('own.docx')])
      expect(String(requests.pop()?.[1]).replace(/-{12,}/, '------------')).toBe(text)
    },
  )

  it.runIf(hasPandoc())('reads items of several paragraphs and marked words back from a Word document', async () => {
    const code = '    ```js\n    a\n    ```\n\n    ```\n    b\n    ```\n\n'
    const nested = '    1.  one\n\n        more\n\n    2.  two\n\n    > quoted\n\n'
    const text = `-   a\n\n    **more**\n\n${code}${nested}-   <mark>b **c**</mark> d\n\n1.  e\n2.  f\n`
    await exportWord(text, at('items.docx'))
    await receive(win, 'ov::window::drop', [at('items.docx')])
    expect(requests.pop()?.[1]).toBe(text)

    // As another program saves it.
    const parts = unzipSync(readFileSync(at('items.docx')))
    const numbering = strFromU8(parts['word/numbering.xml'] ?? new Uint8Array()).replaceAll('val=" "', 'val="\uF020"')
    writeFileSync(at('saved.docx'), zipSync({ ...parts, 'word/numbering.xml': strToU8(numbering) }))
    await receive(win, 'ov::window::drop', [at('saved.docx')])
    expect(requests.pop()?.[1]).toBe(text)
  })

  it.runIf(hasPandoc())('reads the titles of links and the keys back from a Word document', async () => {
    const text =
      '[a **b**](https://a.org "It\'s <a> & b") [c](#d "e") <kbd>Ctrl</kbd>+<kbd>C</kbd> <mark>F</mark>\n\n# d\n'
    await exportWord(text, at('keys.docx'))
    const parts = unzipSync(readFileSync(at('keys.docx')))
    expect(strFromU8(parts['word/document.xml'] ?? new Uint8Array())).not.toContain('_title_')
    await receive(win, 'ov::window::drop', [at('keys.docx')])
    expect(requests.pop()?.[1]).toBe(text)
  })

  it.runIf(hasPandoc())('writes a suggested link as Word reads it', async () => {
    await exportWord('a [b [c](http://d.e "t") f]{.insertion author="AB"} g\n', at('links.docx'))
    await receive(win, 'ov::window::drop', [at('links.docx')])
    expect(requests.pop()?.[1]).toBe('a b [c](http://d.e "t") f g\n')
  })

  it.runIf(hasPandoc())('tells the sign of a note from the words that lead to it', async () => {
    const signs = ['12', '[a]', '†', '**', 'iv', 'XII', '3b']
    const words = ['Ada', 'us', 'für', 'mix', 'ill', 'all', '注释', 'Li']
    const links = [...signs, ...words].map((sign) => `<a href="#x">${sign}</a>`).join(' ')
    file('signs.html', `<p>${links}</p><section class="footnotes"><ol><li id="x"><p>X</p></li></ol></section>`)
    await receive(win, 'ov::window::drop', [at('signs.html')])
    const [line = ''] = String(requests.pop()?.[1]).split('\n')
    expect(line).toBe([...signs.map(() => '[^1]'), ...words.map((word) => `${word}[^1]`)].join(' '))
  })

  it.runIf(hasPandoc())('reads the words around a line between scenes, and those that were code once', async () => {
    await pandocMarkdownToFile('One\n\nTwo\n', 'docx', at('words.docx'))
    const parts = unzipSync(readFileSync(at('words.docx')))
    const line = '<w:r><w:pict><v:rect style="width:0" o:hr="t"/></w:pict></w:r>'
    const body = strFromU8(parts['word/document.xml'] ?? new Uint8Array())
      .replace(/<w:r>(?=<w:t[^>]*>One)/, `${line}<w:r><w:rPr><w:b/></w:rPr>`)
      .replace(
        /<w:r>(?=<w:t[^>]*>Two)/,
        '<w:bookmarkStart w:id="9" w:name="_code_1_6a73"/><w:bookmarkEnd w:id="9"/><w:r>',
      )
    writeFileSync(at('words.docx'), zipSync({ ...parts, 'word/document.xml': strToU8(body) }))
    await receive(win, 'ov::window::drop', [at('words.docx')])
    expect(String(requests.pop()?.[1]).replace(/-{3,}/, '---')).toBe('---\n\n**One**\n\nTwo\n')
  })

  it.runIf(hasPandoc())('writes a note of a page once, however often it is cited', async () => {
    const cite = (note: string) => `<sup><a href="#${note}">1</a></sup>`
    const notes = '<section class="footnotes"><ol><li id="x"><p>X</p></li><li id="y"><p>Y</p></li></ol></section>'
    const table = `<table><tr><td>c${cite('x')}</td></tr></table>`
    file(
      'cited.html',
      `<p>a${cite('x')} b${cite('y')}</p>${table}<p><b>d${cite('y')}</b> <a href="#x">as said</a></p>${notes}`,
    )
    await receive(win, 'ov::window::drop', [at('cited.html')])
    const references = String(requests.pop()?.[1]).match(/\w\[\^\d\]|\[\^\d\]: \w/g)
    expect(references).toEqual(['a[^1]', 'b[^2]', 'c[^1]', 'd[^2]', 'd[^1]', '[^1]: X', '[^2]: Y'])
  })

  it.runIf(hasPandoc())(
    'loses nothing that a page has beside the items of its lists, and writes the words of a table once',
    async () => {
      const list = '<ul>\n<p>one</p><li>two</li><pre>three</pre><ul><li>four</li></ul><li>five</li></ul>'
      file('lists.html', `${list}<table><caption>six</caption><tr><td>${list}</td><td>ü</td></tr></table>`)
      await receive(win, 'ov::window::drop', [at('lists.html')])
      const text = String(requests.pop()?.[1])
      expect(text).toMatch(/^- {3}one\n\n- {3}two\n\n {8}three\n\n {4}- {3}four\n\n- {3}five\n/)
      expect(text.match(/one|two|three|four|five|six|ü/g)?.join(' ')).toBe(
        'one two three four five one two three four five ü six',
      )
    },
  )

  it.runIf(hasPandoc())('reads code that LaTeX shows in colours', async () => {
    const code = "$ if [ -f \\$HOME/a_b ]; then echo '<~^|>' # `x` {%&}\n\nfi $x"
    await pandocMarkdownToFile(`\`\`\`bash\n${code}\n\`\`\`\n`, 'latex', at('code.tex'))
    expect(readFileSync(at('code.tex'), 'utf8')).toContain('Tok{')
    await receive(win, 'ov::window::drop', [at('code.tex')])
    expect(requests.pop()?.[1]).toBe(`${code.replace(/^(?=.)/gm, '    ')}\n`)
  })

  it.runIf(hasPandoc())('leaves out no sign of LaTeX, nor what stands in a box', async () => {
    const table = '\\begin{tabular}{l}\na \\textbar\\\\\nb\n\\end{tabular}'
    const words = '\\newcommand{\\th}{-th} ü 5\\th{} \\texteuro{} \\texttt{a\\textbar b} \\makebox[3cm][c]{words}'
    file('signs.tex', `${words}\n\n\\resizebox{3cm}{!}{${table}}\n`)
    await receive(win, 'ov::window::drop', [at('signs.tex')])
    expect(requests.pop()?.[1]).toBe('ü 5-th € `a|b` words\n\n|      |\n|:-----|\n| a \\| |\n| b    |\n')
  })

  it.runIf(hasPandoc())('reads neither the words above a table nor its head twice', async () => {
    const table = '|   a |\n|----:|\n|   1 |\n\nWords\n'
    for (const [name, type] of [
      ['table.docx', 'docx'],
      ['table.tex', 'latex'],
    ] as const) {
      await pandocMarkdownToFile(table.replace('Words', ': Words'), type, at(name))
      await receive(win, 'ov::window::drop', [at(name)])
      expect(requests.pop()?.[1]).toBe(table)
    }
  })

  it.runIf(hasPandoc())('loses neither the first row of a table without a head nor any sign in code', async () => {
    file('plain.tex', '\\begin{tabular}{ll}\na & b \\\\\nc & d \\\\\n\\end{tabular}\n')
    await receive(win, 'ov::window::drop', [at('plain.tex')])
    expect(requests.pop()?.[1]).toMatch(/\| a +\| b +\|\n\| c +\| d +\|\n$/)
    file('signs.rst', '::\n\n  a\u0001b\n')
    await receive(win, 'ov::window::drop', [at('signs.rst')])
    expect(requests.pop()?.[1]).toBe('    a\u0001b\n')
  })

  it.runIf(hasPandoc())('reads formulas, lines and front matter of pages', async () => {
    const drawn = '<span class="katex-html" aria-hidden="true">x2</span>'
    const math = '<math><semantics><mi>y</mi><annotation encoding="application/x-tex">y</annotation></semantics></math>'
    const formulas = [
      `<p>a\n<span class="katex" role="math" aria-label="x^2">${drawn}</span></p>`,
      `<p>b <span class="katex"><span class="katex-mathml">${math}</span>${drawn}</span></p>`,
      '<p>c <span class="math inline">a_1</span> \\(d\\) <code>\\(e\\)</code></p>',
      '<p>d <span class="math">if \\(f\\) holds</span></p>',
      `<span class="katex-display"><span class="katex" role="math" aria-label="\\frac a b">${drawn}</span></span>`,
    ]
    const style = '<style>.markdown-body p,\nli {\n  white-space: pre-wrap;\n}</style>'
    file('page.html', `${style}<pre class="front-matter">\ntitle: T\n</pre>${formulas.join('')}`)
    await receive(win, 'ov::window::drop', [at('page.html')])
    const text =
      '---\ntitle: T\n---\n\na  \n$x^2$\n\nb $y$\n\nc $a_1$ $d$ `\\(e\\)`\n\nd if $f$ holds\n\n$$\n\\frac a b\n$$\n'
    expect(requests.pop()?.[1]).toBe(text)
  })

  it.runIf(hasPandoc())(
    'writes a note once that is cited twice, and equal notes as often as they are there',
    async () => {
      const text = 'a[^x] b[^y] c[^x] d[^z]\n\n[^x]: Ibid. 1\n\n[^y]: Ibid.\n\n[^z]: Ibid.\n'
      await exportWord(text, at('notes.docx'))
      const parts = unzipSync(readFileSync(at('notes.docx')))
      const notes = strFromU8(parts['word/footnotes.xml'] ?? new Uint8Array())
      expect(notes.match(/Ibid\./g)).toHaveLength(3)
      expect(notes).not.toMatch(/[\uFDD0\uFDD1]/)
      const body = strFromU8(parts['word/document.xml'] ?? new Uint8Array())
      expect(body.match(/<w:footnoteReference /g)).toHaveLength(3)
      expect(body).toMatch(/NOTEREF _note_0 .*<w:t>1<\/w:t>/)
      await receive(win, 'ov::window::drop', [at('notes.docx')])
      const back = 'a[^1] b[^2] c[^1] d[^3]\n\n[^1]: Ibid. 1\n\n[^2]: Ibid.\n\n[^3]: Ibid.\n'
      expect(requests.pop()?.[1]).toBe(back)
    },
  )

  it.runIf(hasPandoc())('imports pictures beside a page, and code in tables that only HTML can hold', async () => {
    mkdirSync(at('50% dönè à'))
    file(
      '50% dönè à/page.html',
      '<img src="a%20dot.png"><table><tr><td><code>a|b</code><ul><li>c</li></ul></td></tr></table>',
    )
    await receive(win, 'ov::window::drop', [at('50% dönè à/page.html')])
    const [, markdown] = requests.pop() ?? []
    expect(markdown).toContain(`![](${folder}/50%25%20dönè%20à/a%20dot.png)`)
    expect(markdown).toContain('<code>a|b</code>')
    expect(markdown).not.toContain('width')
  })

  it.runIf(hasPandoc())('reads code, lists in cells and the widths of pictures in an OpenDocument', async () => {
    writeFileSync(at('dot.png'), PNG)
    const cells = '+---+-----+\n| a | b   |\n+===+=====+\n| c | - d |\n|   | - e |\n+---+-----+\n'
    const code = '```\nif a:\n    b\n\n  c\n```\n'
    const options = { resourcePath: folder }
    await pandocMarkdownToFile(`${code}\n${cells}\n![](dot.png){width=2in}\n`, 'odt', at('text.odt'), options)
    await receive(win, 'ov::window::drop', [at('text.odt')])
    const markdown = String(requests.pop()?.[1])
    expect(markdown).toMatch(/^ {4}if a:\n {8}b\n\s*\n {6}c\n/)
    expect(markdown).toMatch(/\| c +\| \\?- d<br>\\?- e \|/)
    expect(markdown).toMatch(/<img alt="" src="data:[^"]*" width="192" \/>/)
  })

  it.runIf(hasPandoc())('imports photos as files when the text would become too long', async () => {
    application.dataCenter.getItem = () => at('my pictures')
    writeFileSync(at('photo.png'), Buffer.concat([PNG, randomBytes(9_000_000)]))
    await pandocMarkdownToFile('![](photo.png)', 'docx', at('album.docx'), { resourcePath: folder })
    await receive(win, 'ov::window::drop', [at('album.docx')])
    const [, markdown] = requests.pop() ?? []
    // Pandoc gives one a size that it cannot measure.
    const [, address = ''] = /^<img alt="" src="([^"]+)" width="\d+" \/>\n$/.exec(String(markdown)) ?? []
    expect(readFileSync(decodeURI(address)).equals(readFileSync(at('photo.png')))).toBe(true)
  })

  it.runIf(hasPandoc())('fills no disk with the pictures of a small file', async () => {
    application.dataCenter.getItem = () => at('my pictures')
    writeFileSync(at('photo.png'), Buffer.concat([PNG, Buffer.alloc(60_000_000)]))
    await pandocMarkdownToFile('![](photo.png)', 'docx', at('bomb.docx'), { resourcePath: folder })
    await receive(win, 'ov::window::drop', [at('bomb.docx')])
    expect(win.sent.at(-1)).toMatchObject(['ov::show-notification', { type: 'error' }])
    expect(existsSync(at('my pictures'))).toBe(false)
  })

  it.runIf(hasPandoc())('brings no other file into a document, nor what a server of this machine says', async () => {
    const heard: string[] = []
    const server = createServer(({ url = '' }, response) => {
      heard.push(url)
      response.end('secret')
    })
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    const { port } = server.address() as AddressInfo
    file('secret.txt', 'secret')
    file('a.rst', `Text\n\n.. include:: ${at('secret.txt')}\n\n.. csv-table::\n   :url: http://127.0.0.1:${port}/rst\n`)
    file('a.org', `Text\n#+INCLUDE: "${at('secret.txt')}"\n`)
    file('a.html', `<p>Text</p><iframe src="${at('secret.txt')}"></iframe><iframe src="http://127.0.0.1:${port}/html">`)
    for (const name of ['a.rst', 'a.org', 'a.html']) await receive(win, 'ov::window::drop', [at(name)])
    expect(JSON.stringify([requests, win.sent])).not.toMatch(/\bsecret\b(?!\.txt)/)
    server.close()
    expect(heard).toEqual([])
  })

  it('works without the options that an old one does not know', async () => {
    const refuse = 'case "$*" in *--sandbox*) echo "Unknown option --sandbox." >&2; exit 6;; esac'
    vi.stubEnv('ORVELLA_PANDOC', script(`${refuse}; printf "%s|" "$@"`))
    expect(await pandocToMarkdown('a')).toBe('+RTS|-M1g|-RTS|-s|a|')
  })

  it('does not outlive the application', async () => {
    vi.stubEnv('ORVELLA_PANDOC', script('exec sleep 60'))
    const before = process.listeners('exit')
    const added = () => process.listeners('exit').filter((listener) => !before.includes(listener))
    const ended = expect(pandocToMarkdown('a')).rejects.toThrow('SIGTERM')
    for (const end of added()) end(0)
    await ended
    expect(added()).toEqual([])
  })

  it('is looked for in four places', async () => {
    vi.stubEnv('PATH', folder)
    const say = (name: string) => script(`echo ${name}`, name)
    expect(hasPandoc()).toBe(false)
    say('pandoc')
    expect(await pandocToMarkdown('a')).toBe('pandoc\n')
    application.preferences.getItem = () => at('configured')
    expect(await pandocToMarkdown('a')).toBe('pandoc\n')
    say('configured')
    expect(await pandocToMarkdown('a')).toBe('configured\n')
    vi.stubEnv('ORVELLA_PANDOC', say('named'))
    expect(await pandocToMarkdown('a')).toBe('named\n')
    expect(hasPandoc()).toBe(true)
    application.preferences.getItem = () => ''
  })

  it('writes files, or fails with its own words', async () => {
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the shell reads it
    vi.stubEnv('ORVELLA_PANDOC', script('{ pwd; printf "%s\\n" "$@"; cat; } > "${10}"'))
    await pandocMarkdownToFile('# Text', 'docx', at('out'), {
      resourcePath: folder,
      extraArgs: ['--reference-doc=r'],
    })
    const args = [
      '+RTS',
      '-M4g',
      '-RTS',
      '-s',
      '-f',
      'markdown',
      '-t',
      'docx',
      '-o',
      at('out'),
      `--resource-path=${folder}`,
    ]
    expect(readFileSync(at('out'), 'utf8')).toBe([folder, ...args, '--reference-doc=r', '# Text'].join('\n'))
    vi.stubEnv('ORVELLA_PANDOC', script('exit 3'))
    const long = 'x'.repeat(1_000_000)
    await expect(pandocMarkdownToFile(long, 'docx', at('out'))).rejects.toThrow('Pandoc exited with code 3')

    writeFileSync(at('r.docx'), 'old')
    await expect(pandocWriteDefaultReferenceDocx(at('r.docx'))).rejects.toThrow('Pandoc exited with code 3')
    expect(readFileSync(at('r.docx'), 'utf8')).toBe('old')
    vi.stubEnv('ORVELLA_PANDOC', script('printf "\\377\\000PK"'))
    await pandocWriteDefaultReferenceDocx(at('r.docx'))
    expect(readFileSync(at('r.docx')).toString('hex')).toBe('ff00504b')
  })

  it('is recognised by its answer', async () => {
    expect(await verifyPandocBinary(script('echo pandoc 3.10.1'))).toBe(true)
    for (const body of ['echo GNU bash', 'echo pandoc 3; exit 1'])
      expect(await verifyPandocBinary(script(body))).toBe(false)
    expect(await verifyPandocBinary(at('nothing'))).toBe(false)

    answers.open.push([script('echo other')], [script('echo pandoc.exe 3', 'right')])
    expect(await locatePandoc(win)).toBeNull()
    expect(await locatePandoc(win)).toBe(at('right'))
    expect(requests).toEqual([['pandocPath', at('right')]])
  })

  it.runIf(process.platform === 'linux')('can be had by a command', async () => {
    answers.message.push(0)
    await promptForPandoc(win, 'export')
    const buttons = ['Copy Install Command', 'Locate Pandoc…', 'Download Page', 'Cancel']
    const message = 'Pandoc is needed for Word and RTF export'
    expect(asked).toMatchObject([{ options: { buttons, message, defaultId: 0, cancelId: 3 } }])
    expect(done).toEqual([['writeText', 'sudo apt install pandoc']])
  })
})
