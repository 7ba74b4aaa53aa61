/** The menus of two windows, as a person sees and uses them. */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { type Application, endApplications, removeFolder, runLauncher, startApplication } from './application'

/**
 * The blank line between the two items makes the list a loose one, so 'Loose List Item' is checked
 * beside 'Bullet List'. There is one paragraph outside the list, and the tests that write click
 * into it. Its first word and its last, 'Some' and 'text', are what later tests select or search
 * for.
 */
const DOCUMENT = `## Title

Some **bold** text

- loose

- item

| a | b |
| - | - |
| 1 | 2 |

\`\`\`js
code()
\`\`\`
`

let application: Application
let folder: string
const at = (name: string) => join(folder, name)

/**
 * Fills the folder and the application that the tests share, at the beginning and again before a
 * retry. The heading has to be on the page before any test clicks into the document.
 */
async function start(): Promise<void> {
  folder = mkdtempSync(join(tmpdir(), 'folivane-menus-'))
  writeFileSync(at('rich.md'), DOCUMENT)
  writeFileSync(at('plain.md'), 'plain\n')
  application = await startApplication({ args: [at('rich.md')], userData: at('data') })
  await application.until(() => application.evaluate('document.querySelector("h2") !== null'))
}
/**
 * The applications end first, because their user data lies in the folder that is then removed.
 */
async function end(): Promise<void> {
  await endApplications()
  await removeFolder(folder)
}
beforeAll(start)
// The tests work on one application in turn, so each has to leave the document as the next expects
// it. A failed attempt may leave a dialog, an edit or a second window behind, and so a retry
// begins with a new folder and a new application. A first attempt has no retryCount, or zero, and
// goes on with what is there.
beforeEach(async ({ task }) => {
  if (!task.result?.retryCount) return
  await end()
  await start()
})
afterAll(end)

/** Opens a menu for a moment. */
async function itemsOf(path: string[], windowId?: number) {
  // A path that ends at a menu, and not at a command, leaves that menu open so that its items can
  // be read.
  await application.choose(path, windowId)
  const items = await application.menuItems(windowId)
  // One Escape for each level: ['Edit', 'Line Ending'] needs two, the first for the inner menu and
  // the second for the outer one.
  for (const _ of path) await application.press('Escape', windowId)
  return items
}
/**
 * Gives the labels in the order of the menu, which the comparison in shows depends on.
 */
const checked = async (path: string[], windowId?: number) =>
  (await itemsOf(path, windowId)).filter(({ isChecked }) => isChecked).map(({ label }) => label)
/**
 * Both lists are compared as joined text, such as 'Bullet List,Loose List Item', so one check too
 * many or another order keeps it waiting. The menu is opened anew for each look.
 */
const shows = (labels: string[], path: string[], windowId?: number) =>
  application.until(async () => String(await checked(path, windowId)) === String(labels))

// Each row holds the element to click, the entries then checked in the Paragraph menu, and how
// many entries can be used in Paragraph and in Format. Within a code fence no format can be used,
// hence the 0. An entry added to either menu may change these numbers.
test.each([
  ['h2', ['Heading 2'], 19, 13],
  ['li', ['Bullet List', 'Loose List Item'], 20, 13],
  ['td', ['Table'], 16, 13],
  ['pre', ['Code Fences'], 17, 0],
  ['p', ['Paragraph'], 18, 13],
])('follow the caret into %s', async (block, kinds, usableKinds, usableFormats) => {
  await application.click(`[contenteditable] ${block}`)
  // The counts below are taken once and not waited for, so the menus must have caught up with the
  // caret before.
  await shows(kinds, ['Paragraph'])
  const usable = async (menu: string) => (await itemsOf([menu])).filter(({ isEnabled }) => isEnabled).length
  // The second menu is opened only after the first has been read and closed, as the awaits in the
  // list run one after the other.
  expect([await usable('Paragraph'), await usable('Format')]).toEqual([usableKinds, usableFormats])
})

test('leave the document alone under a dialog', async () => {
  await application.click('[contenteditable] p')
  const before = await application.shownText()
  // Asks where the focus is, so it also turns false when the focus has left the dialog again.
  const isDialogShown = () => application.evaluate("document.activeElement.closest('[aria-modal]') !== null")
  await application.choose(['Help', 'About'])
  await application.until(isDialogShown)
  // Both commands would change the paragraph that was clicked. They are chosen while the dialog
  // has the focus, and must come to nothing.
  await application.choose(['Edit', 'Delete Paragraph'])
  await application.choose(['Paragraph', 'Heading 1'])
  await application.press('Escape')
  await application.until(async () => !(await isDialogShown()))
  // What is chosen now comes after what was chosen then.
  await application.choose(['Edit', 'Duplicate'])
  await application.until(async () => (await application.shownText()) !== before)
  // One step back has to give exactly the text from before the dialog. Had the deletion or the
  // heading gone through, undoing the duplicate alone would not be enough.
  await application.press('Ctrl+Z')
  await application.until(async () => (await application.shownText()) === before)
})

test('take back the number that was typed in a dialog, not the text under it', async () => {
  await application.click('[contenteditable] p')
  // Gives the document a step of its own that could be undone, so that a Ctrl+Z which misses the
  // dialog would show in the text.
  await application.type('typed')
  const before = await application.shownText()
  const number = () => application.evaluate('document.activeElement.value')
  await application.choose(['Paragraph', 'Table'])
  // The dialog is ready for typing when the field with the focus holds its first number, 4.
  await application.until(async () => (await number()) === '4')
  await application.type('7')
  await application.press('Ctrl+Z')
  // Waits for either outcome. If the document is the one that changes, the wait ends as well, and
  // the comparison below shows both values instead of a timeout.
  await application.until(async () => (await number()) !== '7' || (await application.shownText()) !== before)
  expect([await number(), await application.shownText()]).toEqual(['4', before])
  await application.press('Escape')
  // Asks whether the dialog can be seen, not whether it is in the page. The next test clicks into
  // the document and needs it out of the way.
  const isShown = "document.querySelector('.rk-insert-table-dialog').checkVisibility()"
  await application.until(async () => !(await application.evaluate(isShown)))
})

test('have no key that was taken away', async () => {
  // The argument is put into the page's code as it stands, so callers pass the source of a list of
  // pairs and not a list.
  const save = (keybindings: string) =>
    application.evaluate(`desktop.ipc.invoke('ov::keybinding-save-user-keybindings', new Map(${keybindings}))`)
  // An item or an accelerator that is missing gives 'none', which keeps it apart from the value
  // that is waited for below.
  const keyOfUnderline = async () =>
    (await itemsOf(['Format'])).find(({ label }) => label === 'Underline')?.accelerator ?? 'none'
  await save("[['format.underline', '']]")
  await application.until(async () => (await keyOfUnderline()) === '')
  await application.click('[contenteditable] p')
  await application.press('Home')
  await application.press('Control+Shift+ArrowRight')
  await application.press('Control+U')
  // Home and Control+Shift+ArrowRight have selected 'Some'. Keys are done in their order, so once
  // this one has put its mark before the word, Control+U has had its turn too, and the missing <u>
  // means something.
  await application.press('Control+I')
  await application.until(async () => /[*_]Some/.test(await application.shownText()))
  expect(await application.shownText()).not.toContain('<u>')
  // Takes the emphasis off again and then gives the key back, since the following tests use the
  // same document and the same settings.
  await application.press('Control+I')
  await save('')
  await application.until(async () => (await keyOfUnderline()) !== '')
})

test('leave the document alone while somebody writes beside it', async () => {
  await application.click('[contenteditable] p')
  await application.type('typed')
  const before = await application.shownText()
  const written = () => application.evaluate('document.activeElement.value')
  // The second row expects 'other' because the first round ends by typing that word into its
  // search field.
  for (const [search, taken] of [
    ['Ctrl+F', ''],
    ['Ctrl+Shift+F', 'other'],
  ] as const) {
    await application.press(search)
    // A search goes on in the folder, also for those who did not wait for it.
    await application.until(async () => (await written()) === taken)
    await application.press('Ctrl+A')
    await application.type('word')
    // These keys go to a field that has the focus. Neither its word nor the document may change by
    // them.
    for (const keys of ['Ctrl+B', 'Ctrl+H', 'Ctrl+Shift+D']) await application.press(keys)
    expect([await written(), await application.shownText()]).toEqual(['word', before])
    // The menu's Undo has to mean the field as well, just like the key below.
    await application.choose(['Edit', 'Undo'])
    await application.until(async () => (await written()) !== 'word')
    // The last of them find nothing more to take back.
    for (let times = 0; times < 5; times++) await application.press('Ctrl+Z')
    // After all those steps back the field still takes text, and the document still has 'typed'.
    // That was its newest step, so a single Ctrl+Z gone astray would have removed it.
    await application.press('Ctrl+A')
    await application.type('other')
    expect([await written(), await application.shownText()]).toEqual(['other', before])
  }
})

test('mean the document also when a search field has the focus, and there what was found', async () => {
  const source = () => application.evaluate<string>("document.querySelector('[contenteditable] p').textContent")
  const isWritten = () => application.evaluate("document.activeElement.matches('input')")
  await application.click('[contenteditable] p')
  const before = await source()
  // The menu and the toolbar must come to the same result, although one is chosen and the other
  // clicked while the search field has the focus.
  const choices = [
    () => application.choose(['Format', 'Highlight']),
    () => application.click('[data-toolbar-id="highlight"]'),
  ]
  for (const choose of choices) {
    await application.press('Ctrl+F')
    await application.until(isWritten)
    await application.press('Ctrl+A')
    await application.type('text')
    // The command works on what was found, so the match has to be marked in the document before it
    // is chosen.
    await application.until(() => application.evaluate("document.querySelector('.vn-highlight') !== null"))
    await choose()
    // Only the found word is wrapped: 'text' becomes '<mark>text</mark>' and the rest of the
    // paragraph stays. The step is undone so that the second way starts from the same source.
    await application.until(async () => (await source()) === before.replace('text', '<mark>text</mark>'))
    await application.press('Ctrl+Z')
    await application.until(async () => (await source()) === before)
  }
  await application.press('Ctrl+Shift+F')
  await application.until(isWritten)
  // Nothing has been typed into this search, so the command means the paragraph of the document.
  await application.choose(['Paragraph', 'Quote Block'])
  await application.until(() => application.evaluate("document.querySelector('[contenteditable] blockquote') !== null"))
  await application.press('Ctrl+Z')
  await application.until(async () => (await source()) === before)
})

test('act on their own window, and are checked after what stands there', async () => {
  await application.click('[contenteditable] p')
  // The user data is that of the running application, which therefore opens the second window
  // itself.
  await runLauncher({ args: ['--new-window', at('plain.md')], userData: at('data') })
  await application.until(async () => (await application.windows()).length === 2)
  // The wait above makes sure of two windows, which the type claims. The one that was there before
  // is expected to come first.
  const [first, second] = (await application.windows()).map(({ id }) => id) as [number, number]
  await application.until(() => application.evaluate('document.querySelector("[contenteditable] p") !== null', second))
  const isPlainText = async (windowId: number) => (await checked(['View'], windowId)).includes('Source Code Mode')
  await application.choose(['View', 'Source Code Mode'], second)
  await application.until(() => isPlainText(second))
  // Asked only after the second window shows its check, when a check that went to the wrong window
  // would have had time to appear.
  expect(await isPlainText(first)).toBe(false)
  await application.choose(['Edit', 'Line Ending', 'CRLF(Windows)'], second)
  await shows(['CRLF(Windows)'], ['Edit', 'Line Ending'], second)
  await shows(['LF(Linux/Mac)'], ['Edit', 'Line Ending'], first)
  // The files come at the end of the menu, the newest first and followed by the entry that clears
  // them. Whatever stands above is cut off.
  const recent = async () => (await itemsOf(['File', 'Open Recent'], first)).map(({ label }) => label).slice(-3)
  await expect.poll(recent).toEqual([at('plain.md'), at('rich.md'), 'Clear Recently Used'])

  // Both menus are built anew with each of these, and keep what their pages have said.
  await application.evaluate(
    `desktop.ipc.send('ov::set-user-preference', { followSystemTheme: false, theme: 'folivane-night', language: 'de' })
    desktop.ipc.invoke('ov::keybinding-save-user-keybindings', new Map([['view.source-code-mode', 'F8']]))`,
    first,
  )
  // The labels are German from here on. The caret of the first window is still in its paragraph,
  // and the check must have outlived the change of language.
  await shows(['Absatz'], ['Absatz'], first)
  await shows(['Folivane Night'], ['Design', '— Dunkle Designs —'], first)
  await shows(['CRLF (Windows)'], ['Bearbeiten', 'Zeilenende'], second)
  const isShown = async () =>
    (await itemsOf(['Ansicht'], second)).find(({ accelerator }) => accelerator === 'F8')?.isChecked
  // Until the new keys have arrived no entry has F8 and this is undefined. Then the entry must be
  // checked, as the second window is still in source code mode.
  await application.until(isShown)
  await application.press('F8', second)
  await application.until(async () => !(await isShown()))
})
