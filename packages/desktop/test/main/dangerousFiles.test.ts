/*
 * Each sample is written to a temporary folder with its own permission bits and then judged: the
 * execute bit alone makes no program of a PNG, and a script's first line counts for nothing
 * without that bit.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { isNamelessProgram } from '../../src/main/documents/dangerousFiles'

it.skipIf(process.platform === 'win32').each([
  ['run', '', 0o755, true],
  ['run.sh', '#!/bin/sh\n', 0o755, true],
  ['photo.png', '\x89PNG', 0o755, false],
  ['notes.sh', '#!/bin/sh\n', 0o644, false],
])('knows a program by what it is: %s', (name, text, mode, isProgram) => {
  const folder = mkdtempSync(join(tmpdir(), 'folivane-programs-'))
  writeFileSync(join(folder, name), text, { mode })
  expect(isNamelessProgram(join(folder, name))).toBe(isProgram)
  rmSync(folder, { recursive: true })
})
