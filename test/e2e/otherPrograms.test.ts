/** Another program, as one that keeps folders in step does, writes the files that are open. */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication } from './application'

let folder: string
const at = (name: string) => join(folder, name)
const read = (name: string) => readFileSync(at(name), 'utf8')

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-others-'))
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

/**
 * Starts on these files with a short delay for saving, so that a test can tell from the disk when
 * its typing was stored. The preferences have to be written before the start. The tabs follow the
 * order of the keys, and the first one is shown. It can be called once in a test, as creating the
 * data folder a second time would throw.
 */
async function open(files: Record<string, string>): Promise<Application> {
  mkdirSync(at('data'))
  writeFileSync(at('data/preferences.json'), JSON.stringify({ autoSave: true, autoSaveDelay: 1000 }))
  for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text)
  const application = await startApplication({ userData: at('data'), args: Object.keys(files).map(at) })
  // Keys pressed before the editor has the focus and the tabs are there could miss the document.
  await application.until(() => application.evaluate('document.activeElement?.classList.contains("vn-editor")'))
  await application.until(
    async () => (await application.evaluate('document.querySelectorAll(".editor-tabs li").length')) !== 0,
  )
  return application
}
/**
 * Edits what is on the disk now, so a test first waits until its own words have been saved.
 * Otherwise they would be missing from what the other program writes.
 */
const change = (name: string, edit: (text: string) => string) => writeFileSync(at(name), edit(read(name)))
/** A file is read again when it is at rest. What is not shown tells nothing of that. */
const noticed = () => sleep(2500)
const shows = (application: Application, text: string) =>
  application.until(async () => (await application.shownText()).includes(text))

test('undo takes back the own words, never theirs, and the next letter stands where the caret was', async () => {
  const application = await open({ 'a.md': 'one\n\ntwo\n\nthree\n' })
  await application.press('Control+End')
  await application.type(' mine')
  await application.until(async () => read('a.md').includes('mine'))
  change('a.md', (text) => `theirs\n\n${text.replace('two', 'two too')}`)
  await shows(application, 'theirs')
  // The first undo takes back ' mine'. The second finds no own step left, and must not touch
  // 'theirs' or 'two too'.
  await application.press('Control+Z')
  await application.press('Control+Z')
  expect((await application.shownText()).split('\n')).toEqual(['theirs', 'one', 'two too', 'three'])
  // Redo brings ' mine' back with the caret behind it, so the next letter makes 'three mine!'. The
  // file then holds the changes of both sides.
  await application.press('Control+Shift+Z')
  await application.type('!')
  await application.until(async () => read('a.md') === 'theirs\n\none\n\ntwo too\n\nthree mine!\n')
})

test('a tab in the background keeps its steps and its caret', async () => {
  const application = await open({ 'a.md': 'one\n\ntwo\n', 'b.md': 'other\n' })
  await application.press('End')
  await application.type(' mine')
  await application.until(async () => read('a.md').includes('mine'))
  await application.press('Control+Tab')
  await shows(application, 'other')
  change('a.md', (text) => `theirs\n\n${text}`)
  // The changed file is in the background, where nothing on the page could be waited for.
  await noticed()
  await application.press('Control+Tab')
  await shows(application, 'theirs')
  // The new paragraph above has moved everything down, yet the letter has to land behind ' mine'
  // and not at the old distance from the start.
  await application.type('!')
  await shows(application, 'one mine!')
  // One press more than the two things typed here, so that a step made of their change would be
  // taken back and noticed.
  for (let step = 0; step < 3; step++) await application.press('Control+Z')
  expect((await application.shownText()).split('\n')).toEqual(['theirs', 'one', 'two'])
})

test('a caret in the background is at its words also after a restart, and when the tab is shown only then', async () => {
  const text = `${Array.from({ length: 30 }, (_, index) => `Line ${index}`).join('\n\n')}\n`
  const application = await open({ 'b.md': text, 'a.md': 'other\n' })
  await application.press('Control+End')
  await application.press('Control+Tab')
  await shows(application, 'other')
  change('b.md', (text) => `theirs\n\n${text}\nend\n`)
  await noticed()
  await application.quit()
  // Started without files, it brings back both tabs with a.md in front, and b.md stays in the
  // background.
  const next = await startApplication({ userData: at('data') })
  await shows(next, 'other')
  // A second change before the tab has been shown in this run. The stored caret has to be carried
  // over this one too.
  change('b.md', (text) => `more\n\n${text}`)
  await noticed()
  await next.press('Control+Tab')
  await shows(next, 'more')
  await next.type('!')
  await shows(next, 'Line 29!')
})

test('what is read stays where it is, wherever the caret is', async () => {
  const lines = Array.from({ length: 400 }, (_, index) => `Line ${index}`)
  const application = await open({ 'a.md': `${lines.join('\n\n')}\n` })
  // Nobody scrolls before the document has been laid out.
  await sleep(500)
  await application.evaluate('document.querySelector(".vn-editor").scrollTop = 5000')
  await sleep(500)
  // Finds the first block that begins at or below the upper edge of the editor, and gives its text
  // and its height on the screen.
  const top = () =>
    application.evaluate<[string, number]>(`(() => {
      const { top } = document.querySelector('.vn-editor').getBoundingClientRect()
      const text = [...document.querySelectorAll('.vn-content')].find((it) => it.getBoundingClientRect().top >= top)
      return [text.textContent, text.getBoundingClientRect().top]
    })()`)
  const before = await top()
  change('a.md', (text) => `theirs\n\n${text.replace('Line 3\n', 'Line 3 too\n')}`)
  await noticed()
  const after = await top()
  expect(after[0]).toBe(before[0])
  // The same line must be at the same height. Less than three pixels are allowed for rounding.
  expect(Math.abs(after[1] - before[1])).toBeLessThan(3)
  await application.type('x')
  await application.until(async () => read('a.md').startsWith('theirs\n\nxLine 0\n'))
})

test('plain text keeps its steps while another tab is shown, and leaves theirs alone', async () => {
  const application = await open({ 'a.md': 'one\n', 'b.md': 'other\n' })
  // Gives an empty text until the plain text editor is there, so that the waits can simply go on.
  const source = () => application.evaluate<string>('document.querySelector(".cm-content")?.innerText ?? ""')
  await application.press('Control+E')
  await application.until(async () => (await source()).includes('one'))
  await application.press('End')
  await application.type(' mine')
  await application.until(async () => read('a.md').includes('mine'))
  await application.press('Control+Tab')
  await application.until(async () => (await source()).includes('other'))
  change('a.md', (text) => `theirs\n\n${text}`)
  await noticed()
  await application.press('Control+Tab')
  await application.until(async () => (await source()).includes('theirs'))
  // Takes back ' mine' alone. The foreign paragraph came in later, but is no step of this editor.
  await application.press('Control+Z')
  expect((await source()).trim().split(/\n+/)).toEqual(['theirs', 'one'])
  await application.press('Control+E')
  await shows(application, 'theirs')
  // Back in the formatted view the history must not offer their change either.
  await application.press('Control+Z')
  expect(await application.shownText()).toContain('theirs')
})
