/*
 * Drives the preferences window as a person would and checks the outcome where it counts: in that
 * window, in the document's window and in preferences.json. Each test starts from German
 * preferences in a new folder, which is why the expected labels are German. The window is opened
 * from the editor with a key and found as the last in the list of windows. One test goes from the
 * search to a setting and its stored value, the other through the questions asked when recorded
 * keys would be lost.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { endApplications, removeFolder, startApplication } from './application'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-preferences-'))
  mkdirSync(join(folder, 'data'))
  writeFileSync(join(folder, 'data/preferences.json'), '{ "language": "de", "followSystemTheme": false }')
  writeFileSync(join(folder, 'text.md'), 'Text\n')
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

it('finds a setting by a word of it, puts it into effect at once, and keeps what was typed last', async () => {
  const application = await startApplication({ args: [join(folder, 'text.md')], userData: join(folder, 'data') })
  const stored = () => JSON.parse(readFileSync(join(folder, 'data/preferences.json'), 'utf8'))
  // Read in the window of the document, not in the preferences, to see that a setting has reached
  // it.
  const textSize = () =>
    application.evaluate<string>("getComputedStyle(document.querySelector('.vn-paragraph')).fontSize")
  await application.until(textSize)
  await application.press('Control+,')
  await application.until(async () => (await application.windows()).length === 2)
  const { id } = (await application.windows()).at(-1)!
  const focused = () => application.evaluate<string>('document.activeElement.getAttribute("aria-label")', id)
  // Needs the focus in the search field, so callers click there first unless the window has just
  // opened. Enter is pressed only after a suggestion is highlighted, and the search is over when
  // the setting with the given label has the focus.
  const find = async (words: string, label: string) => {
    await application.until(async () => (await focused())?.startsWith('Einstellungen durchsuchen'))
    await application.type(words, id)
    await application.until(() => application.evaluate('document.querySelector(".pref-autocomplete .highlighted")', id))
    await application.press('Enter', id)
    await application.until(async () => (await focused()) === label)
  }

  // The frame of these inputs is drawn as a shadow. JSON.stringify puts quotes around the selector
  // for the code of the page.
  const border = (field: string) =>
    `getComputedStyle(document.querySelector(${JSON.stringify(`${field} .el-input__wrapper`)})).boxShadow`
  // The focus can be seen when the frame of the search differs from that of an ordinary text box.
  const showsFocus = `${border('.search-wrapper')} !== ${border('.pref-text-box-item')}`
  await application.until(() => application.evaluate(showsFocus, id), 10_000)

  // In the pane that the window opened with.
  await find('content being edited', 'Automatisch speichern')
  await application.until(() =>
    application.evaluate('document.querySelector(".category .active").hash === "#general"', id),
  )
  // Asked again after the check of the pane, so that a focus which was lost meanwhile is noticed.
  expect(await focused()).toBe('Automatisch speichern')
  await application.click('.search-wrapper input', id)
  await find('Schriftgröße in Pixeln', 'Schriftgröße')
  // One step to the right makes the size 19. The document shows it while the preferences are still
  // open, and the file has it as well.
  await application.press('ArrowRight', id)
  await application.until(async () => (await textSize()) === '19px')
  expect(stored().fontSize).toBe(19)

  // Goes to another pane first, so that the next search starts from there and not from the one it
  // has just used.
  await application.click('.category [href="#image"]', id)
  const chosen = 'document.querySelector(".category .active").getAttribute("href")'
  await application.until(async () => (await application.evaluate(chosen, id)) === '#image')
  await application.click('.search-wrapper input', id)
  await find('initials written', 'Ihre Initialen')
  // The window is closed straight after typing, with no pause in which the value could be saved.
  // It must be stored nevertheless, and in capitals: 'ab' becomes 'AB'.
  await application.type('ab', id)
  // The window goes while the key is being released.
  await application.press('Escape', id).catch(() => {})
  await application.until(async () => (await application.windows()).length === 1)
  await application.until(async () => stored().reviewInitials === 'AB')
  await application.quit()
})

it('asks before recorded keys are lost, and keeps them while another category is shown', async () => {
  const application = await startApplication({ args: [join(folder, 'text.md')], userData: join(folder, 'data') })
  const shownKeys = 'document.querySelector("tbody tr:nth-child(3) kbd")?.textContent'
  // Opens the preferences at the list of keys and gives the id of their window. The editor must
  // have the focus first, because the key that opens them is pressed in the document's window.
  const openKeys = async () => {
    await application.until(() => application.evaluate("document.activeElement?.classList.contains('vn-editor')"))
    await application.press('Control+,')
    await application.until(async () => (await application.windows()).length === 2)
    const { id } = (await application.windows()).at(-1)!
    await application.until(() => application.evaluate("document.querySelector('.category') !== null", id))
    await application.click('.category [href="#keybindings"]', id)
    await application.until(() => application.evaluate("document.querySelector('td button') !== null", id))
    return id
  }
  // The answer 1 drops the recorded keys and 0 keeps them. The order matters: once kept, the keys
  // would be there in the next round too, and dropping them could no longer be seen.
  for (const [answer, kept] of [
    [1, false],
    [0, true],
  ] as const) {
    const id = await openKeys()
    await application.click('tbody tr:nth-child(3) button', id)
    await application.until(() => application.evaluate('document.activeElement?.matches("[role=dialog] input")', id))
    await application.press('Control+Shift+F7', id)
    await application.press('Enter', id)
    await application.until(async () => (await application.evaluate(shownKeys, id)) === 'Strg+Umschalt+F7')
    // Leaves the list before closing, so the recorded keys have to be remembered while their table
    // is not shown.
    await application.click('.category [href="#theme"]', id)
    // Two answers for two attempts to close. With 2 the window stays open and the keys are still
    // there on return. The second attempt gets the answer of this round and closes it.
    await application.answerDialogs({ response: 2 }, { response: answer })
    await application.closeWindow(id)
    await application.until(async () => (await application.dialogs()).length > 0)
    await application.click('.category [href="#keybindings"]', id)
    await application.until(async () => (await application.evaluate(shownKeys, id)) === 'Strg+Umschalt+F7')
    await application.closeWindow(id)
    await application.until(async () => (await application.windows()).length === 1)
    const next = await openKeys()
    // A newly opened window shows what was really stored, not what the closed one still
    // remembered.
    expect((await application.evaluate(shownKeys, next)) === 'Strg+Umschalt+F7').toBe(kept)
    await application.closeWindow(next)
    await application.until(async () => (await application.windows()).length === 1)
  }
})
