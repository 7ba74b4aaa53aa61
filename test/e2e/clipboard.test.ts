/** Real clipboard events in the running window, with what other programs put there. */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication } from './application'

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
/**
 * The tests compare this text character for character, so the table is already padded as the
 * editor writes it and no newline follows the picture, since `markdown` trims the end.
 */
const DOCUMENT = `# Title

Some **bold** text.

- one
- two

| a   | b   |
| --- | --- |
| c   | d   |

![](cat.png)`

const root = mkdtempSync(join(tmpdir(), 'folivane-clipboard-'))
/**
 * `start` sets these two and all tests share them: one application runs through the tests in
 * order, keeping its undo history, clipboard and preferences, until a retry replaces it.
 */
let folder: string
let application: Application
/**
 * Gives each page a title that must not turn up in a pasted link; the HTML test points its link
 * here.
 */
const server = createServer((_request, response) =>
  response.writeHead(200, { 'content-type': 'text/html' }).end('<title>All about bees</title>'),
)

/**
 * Each start gets its own notes folder, so that pictures stored by a failed try are not counted in
 * the next one. The files must be there before the launch, which opens `notes.md` with its
 * relative link to `cat.png`. No `userData` is passed, so preferences start afresh as well.
 */
async function start(): Promise<void> {
  folder = mkdtempSync(join(root, 'notes-'))
  writeFileSync(join(folder, 'cat.png'), PICTURE)
  writeFileSync(join(folder, 'notes.md'), DOCUMENT)
  application = await startApplication({ args: [join(folder, 'notes.md')] })
  // `startApplication` returns as soon as a window exists, but keys go to whatever has the focus.
  // Errors from a page that is still loading just lead to another try.
  await application.until(() => application.evaluate('document.activeElement?.matches("[contenteditable]")'))
  // The machine may have no network, but it has itself.
  await application.evaluate('Object.defineProperty(navigator, "onLine", { value: true })')
}

beforeAll(async () => {
  // Port 0 lets the system pick a free one; the HTML test reads it back from `server.address()`.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  await start()
})
afterAll(async () => {
  // The application has to end before its notes folder is removed from under it.
  await endApplications()
  server.close()
  await removeFolder(root)
})

const press = async (...keys: string[]) => {
  for (const each of keys) await application.press(each)
}
const clipboard = () =>
  application.evaluate<Record<string, string>>(`navigator.clipboard.read().then(async ([item]) =>
    Object.fromEntries(await Promise.all(item.types.map(async (type) => [type, await (await item.getType(type)).text()]))))`)
/**
 * `JSON.stringify` turns the contents into a literal within the expression, so quotes and line
 * breaks arrive unharmed.
 */
const offer = (contents: Record<string, string>) =>
  application.evaluate(`navigator.clipboard.write([new ClipboardItem(Object.fromEntries(
    Object.entries(${JSON.stringify(contents)}).map(([type, text]) => [type, new Blob([text], { type })])))])`)
/** Without empty lines at the end. */
const markdown = async () => {
  // This replaces both selection and clipboard, so nothing may call it between `offer` and the end
  // of the paste.
  await press('Control+A', 'Control+A', 'Control+C')
  return (await clipboard())['text/plain']?.trimEnd()
}
/**
 * Copies anew at each try, and ends with the document selected and its Markdown on the clipboard.
 * The first test builds on both: its "Delete" and "Control+V" need no further preparation.
 */
const shows = (text: string) => application.until(async () => (await markdown()) === text)
/** Leaves caret and clipboard alone, which a paste that is under way still needs. */
const reads = (text: string) => application.until(async () => (await application.shownText()) === text)
/**
 * `toMatchObject` ignores types that are not listed, so an additional `text/html` does not matter.
 */
const holds = (contents: Record<string, string>) => expect.poll(clipboard).toMatchObject(contents)
/**
 * `complete` says that loading has ended, successfully or not. For a count of 0 there is nothing
 * to load, and this waits only until the pictures are gone.
 */
const showsPictures = (count: number) =>
  application.until(() =>
    application.evaluate(`(() => {
      const pictures = [...document.querySelectorAll('.vn-inline-image img')]
      return pictures.length === ${count} && pictures.every(({ complete }) => complete)
    })()`),
  )

/** An empty document; for a second try, that of a new application. */
beforeEach(async ({ task }) => {
  // `retryCount` is 0 or missing on a first try. A failed one may have left any document, focus or
  // open menu, hence the new start.
  if (task.result?.retryCount) {
    await endApplications()
    await start()
  }
  // The deletion is a step in the undo history. A test that begins with "Control+Z" gets back what
  // the test before it left, or `DOCUMENT` after a new start; the second test thus depends on the
  // first ending with `DOCUMENT`.
  await press('Control+A', 'Control+A', 'Delete')
  await reads('')
})

test('a whole document is copied, deleted, pasted and taken back', async () => {
  await press('Control+Z')
  await shows(DOCUMENT)
  expect((await clipboard())['text/html'] ?? '').toBe('')
  await press('Delete')
  // `reads` and not `shows`, which would copy again and lose the document that is about to be
  // pasted.
  await reads('')
  await press('Control+V')
  await showsPictures(1)
  await shows(DOCUMENT)
  // The whole paste has to go in one step, and the next step takes back the deletion.
  await press('Control+Z')
  await reads('')
  await press('Control+Z')
  await shows(DOCUMENT)
})

test('cells and pictures are copied without a selection of the page', async () => {
  await press('Control+Z')
  await showsPictures(1)
  await application.click('td:last-child .vn-content')
  // From a caret in a cell, pressing it twice selects the table and not the document, as the text
  // expected below shows.
  await press('Control+A', 'Control+A', 'Control+C')
  await holds({ 'text/plain': '| a   | b   |\n| --- | --- |\n| c   | d   |\n' })
  await application.click('.vn-inline-image img')
  await press('Control+C')
  await holds({ 'text/plain': '![](cat.png)' })
  await press('Control+X')
  await showsPictures(0)
  // The blank line goes with the picture, because `markdown` trims what is left at the end.
  await shows(DOCUMENT.replace('\n\n![](cat.png)', ''))
})

test('a resized picture keeps its width', async () => {
  const source = '<img src="cat.png" width="40" />'
  await application.type('x')
  await offer({ 'text/plain': source })
  await press('Control+V')
  await showsPictures(1)
  await application.click('.vn-inline-image img')
  await press('Control+C')
  // Moves from the picture to the text, so that "End" puts the caret behind the first picture and
  // the second one is added rather than replacing it.
  await application.click('.vn-content')
  await press('End', 'Control+V')
  await showsPictures(2)
  await shows(`x${source}${source}`)
})

test('HTML arrives as Markdown, and nothing on this machine is asked for the name of a page', async () => {
  const address = `http://localhost:${(server.address() as AddressInfo).port}/bees`
  // The link's text is its own address, so it must come out as the bare address, and the script
  // must leave no trace.
  const html = `<h2>Honey</h2><p>is <b>sweet</b>: <a href="${address}">${address}</a></p><script>alert(1)</script>`
  await offer({ 'text/html': html, 'text/plain': 'Honey' })
  await press('Control+V')
  // Waits for the paste without touching the clipboard. Shown texts are joined by one line break,
  // whereas the Markdown checked next has an empty line between blocks.
  await reads(`## Honey\nis **sweet**: ${address}`)
  await shows(`## Honey\n\nis **sweet**: ${address}`)
})

test('pictures that are pasted or dropped are stored where the user wants them', async () => {
  // An untouched canvas gives a blank PNG. `source` is a part of the link expected in `data-raw`,
  // and waiting for it leaves the clipboard alone until the paste is done.
  const pastePicture = async (source: string) => {
    await application.evaluate(`new Promise((done) => {
      const canvas = document.createElement('canvas')
      canvas.toBlob((blob) => done(navigator.clipboard.write([new ClipboardItem({ 'image/png': blob })])))
    })`)
    await press('Control+V')
    await application.until(() => application.evaluate(`document.querySelector('[data-raw*="${source}"]') !== null`))
  }
  await pastePicture('data:')
  await application.until(async () => /^!\[\]\(data:image\/png;base64,[^)]+\)$/.test((await markdown()) ?? ''))

  // Listens before it sends, so that the answer cannot be missed.
  await application.evaluate(`new Promise((known) => {
    desktop.ipc.on('ov::user-preference', () => known())
    desktop.ipc.send('ov::set-user-preference', {
      imageInsertAction: 'folder', imagePreferRelativeDirectory: true, imageRelativeDirectoryName: 'pictures' })
  })`)
  await application.drop([join(folder, 'cat.png')], '.vn-content')
  await application.until(async () => /!\[cat\.png\]\(pictures\/[\da-f]{40}\.png\)/.test((await markdown()) ?? ''))
  await pastePicture('pasted.png')
  await application.until(async () => /!\[\]\(pictures\/[\d-]+-pasted\.png\)/.test((await markdown()) ?? ''))
  // One dropped and one pasted; the first picture was embedded as a `data:` address and has no
  // file here.
  expect(readdirSync(join(folder, 'pictures'))).toHaveLength(2)

  // A new document has no folder yet to which a link could be relative, so an absolute path into
  // an `images` folder is expected.
  await press('Control+T')
  await reads('')
  await pastePicture('pasted.png')
  // Gives the path itself, or undefined as long as there is none, so it serves both as the
  // condition and as the file to read.
  const isAbsolute = async () => /^!\[\]\((\/.+\/images\/[\d-]+-pasted\.png)\)$/.exec((await markdown()) ?? '')?.[1]
  await application.until(isAbsolute)
  expect(
    readFileSync((await isAbsolute()) ?? '')
      .subarray(1, 4)
      .toString(),
  ).toBe('PNG')
})

test('text is copied as HTML and as rich text, and pasted as plain text', async () => {
  await application.type('a **b** c')
  await press('Control+A')
  await application.choose(['Edit', 'Copy As HTML'])
  await application.until(async () => (await clipboard())['text/plain']?.includes('<strong>b</strong>'))
  await application.choose(['Edit', 'Copy As Rich Text'])
  await application.until(async () => (await clipboard())['text/html']?.includes('<strong>b</strong>'))
  expect((await clipboard())['text/plain']).toBe('a **b** c')

  // The two types differ on purpose: "Rich" in the document would mean that the HTML was used.
  await offer({ 'text/html': '<h1>Rich</h1>', 'text/plain': 'plain' })
  await application.choose(['Edit', 'Paste as Plain Text'])
  await reads('plain')
})

test('the menu and other fields have their clipboard too', async () => {
  await application.type('one two')
  await press('Control+A')
  await application.choose(['Edit', 'Cut'])
  await reads('')
  await holds({ 'text/plain': 'one two' })
  await application.choose(['Edit', 'Paste'])
  await reads('one two')

  // A plain input outside the editor, to show that the editor's handling of these keys leaves
  // other fields working.
  await application.evaluate('document.body.append(Object.assign(document.createElement("input"), { id: "field" }))')
  await application.evaluate('document.querySelector("#field").focus()')
  const fieldHolds = (text: string) =>
    application.until(async () => (await application.evaluate('document.querySelector("#field").value')) === text)
  await press('Control+V')
  await fieldHolds('one two')
  await press('Control+A', 'Control+X')
  await fieldHolds('')
  await press('Control+V')
  await fieldHolds('one two')
  await application.evaluate('document.querySelector("#field").remove()')
})
