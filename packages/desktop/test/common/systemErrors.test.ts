/*
 * Checks which system errors are put into words for the user, depending on whether a file was
 * being read, and which messages come back untouched.
 */
import { expect, it } from 'vitest'
import { explainError } from '../../src/common/systemErrors'
import texts from '../../static/locales/en.json'

const { problems } = texts.sideBar

// Null in the third place expects the message itself, as when the code does not open it.
it.each([
  ['ENOSPC: no space left on device, write', false, problems.diskFull],
  // The table of watched files is full, not the disk.
  ['ENOSPC: System limit for number of file watchers reached', true, null],
  ["EACCES: permission denied, open '/notes/a.md'", false, problems.noPermission],
  ["EACCES: permission denied, open '/notes/a.md'", true, problems.unreadable],
  ['The old text is kept as "/tmp/a". ENOSPC: no space left on device, write', false, null],
])('%s', (message, isReading, said) => {
  // Looks up the last part of the key.
  const t = (key: string) => problems[key.split('.').at(-1) as keyof typeof problems]
  expect(explainError(message, 'a.md', t, isReading)).toBe(said ?? message)
})
