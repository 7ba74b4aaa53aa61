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
  const textSize = () =>
    application.evaluate<string>("getComputedStyle(document.querySelector('.vn-paragraph')).fontSize")
  await application.until(textSize)
  await application.press('Control+,')
  await application.until(async () => (await application.windows()).length === 2)
  const { id } = (await application.windows()).at(-1)!
  const focused = () => application.evaluate<string>('document.activeElement.getAttribute("aria-label")', id)
  const find = async (words: string, label: string) => {
    await application.until(async () => (await focused())?.startsWith('Einstellungen durchsuchen'))
    await application.type(words, id)
    await application.until(() => application.evaluate('document.querySelector(".pref-autocomplete .highlighted")', id))
    await application.press('Enter', id)
    await application.until(async () => (await focused()) === label)
  }

  const border = (field: string) =>
    `getComputedStyle(document.querySelector(${JSON.stringify(`${field} .el-input__wrapper`)})).boxShadow`
  const showsFocus = `${border('.search-wrapper')} !== ${border('.pref-text-box-item')}`
  await application.until(() => application.evaluate(showsFocus, id), 10_000)

  // In the pane that the window opened with.
  await find('content being edited', 'Automatisch speichern')
  await application.until(() =>
    application.evaluate('document.querySelector(".category .active").hash === "#general"', id),
  )
  expect(await focused()).toBe('Automatisch speichern')
  await application.click('.search-wrapper input', id)
  await find('Schriftgröße in Pixeln', 'Schriftgröße')
  await application.press('ArrowRight', id)
  await application.until(async () => (await textSize()) === '19px')
  expect(stored().fontSize).toBe(19)

  await application.click('.category [href="#image"]', id)
  const chosen = 'document.querySelector(".category .active").getAttribute("href")'
  await application.until(async () => (await application.evaluate(chosen, id)) === '#image')
  await application.click('.search-wrapper input', id)
  await find('initials written', 'Ihre Initialen')
  await application.type('ab', id)
  // The window goes while the key is being released.
  await application.press('Escape', id).catch(() => {})
  await application.until(async () => (await application.windows()).length === 1)
  await application.until(async () => stored().reviewInitials === 'AB')
  await application.quit()
})
