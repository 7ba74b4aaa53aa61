/** A writer's text, from the keys to the disk. */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication, storedStates } from './application'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-documents-'))
  file = join(folder, 'notes.md')
  // The file begins with a byte order mark and ends its lines with CRLF, so that a save that lost
  // either would show.
  writeFileSync(file, '\ufeff# Notes\r\n\r\none\r\n')
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

const onDisk = () => readFileSync(file, 'utf8')
const isEditable = 'document.activeElement?.matches("textarea, [contenteditable]")'
const ready = (application: Application) => application.until(() => application.evaluate(isEditable))

test('what is typed and saved is on disk, in the form that the file had', async () => {
  const application = await startApplication({ args: [file] })
  await ready(application)
  await application.press('Control+End')
  await application.type('two')
  await application.press('Control+S')
  await application.until(async () => onDisk().includes('two'))
  // The editor's end is after `one`, not after the last line break, so `two` joins that line and
  // the break is still the last thing in the file.
  expect(onDisk()).toBe('\ufeff# Notes\r\n\r\nonetwo\r\n')
})

test('text that was never saved survives a killed application', async () => {
  const userData = join(folder, 'data')
  const first = await startApplication({ args: [file], userData })
  await ready(first)
  await first.press('Control+End')
  await first.type('unsaved')
  // The kill has to wait until the text is in a stored state; sooner, it could be lost with the
  // process.
  await first.until(async () => storedStates(userData).some((state) => state.includes('unsaved')))
  await first.kill()
  expect(onDisk()).not.toContain('unsaved')

  // No file is named this time: its path and its text can only come from the user data.
  const second = await startApplication({ userData })
  await ready(second)
  await second.press('Control+S')
  await second.until(async () => onDisk().includes('unsaved'))
})
