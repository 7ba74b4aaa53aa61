/*
 * Registers the file and path handlers on a fake runtime and calls them by channel as a page
 * would, then compares their answers with a real temporary folder. The handlers are registered
 * once, while the folder is emptied and refilled before each test. Since its path is shared, the
 * tests must not run side by side.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { runtime } from '../../src/main/runtime'
import { registerFsHandlers, registerPathHandlers } from '../../src/main/services/files'
import { type FakeRuntime, FakeWin } from './fakeRuntime'

// Vitest lifts this call above the imports, so the factory has to load the fake by a dynamic
// import of its own.
vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())

const page = new FakeWin(1, '')
/**
 * Hands back whatever the handler returns: a plain value on some channels, a promise on others,
 * which the caller then has to await.
 */
const ask = (channel: string, ...args: unknown[]) => (runtime as unknown as FakeRuntime).receive(page, channel, ...args)
let folder: string
const at = (...names: string[]) => join(folder, ...names)
const text = (name: string) => readFileSync(at(name), 'utf8')

beforeAll(() => {
  registerFsHandlers()
  registerPathHandlers()
  folder = mkdtempSync(join(tmpdir(), 'folivane-files-'))
})
beforeEach(() => {
  // Without `force` this throws when the folder is missing, so no test may remove the folder
  // itself.
  rmSync(folder, { recursive: true })
  mkdirSync(at('folder'), { recursive: true })
  writeFileSync(at('a.txt'), 'a')
  writeFileSync(at('b.png'), 'b')
  symlinkSync(at('a.txt'), at('link'))
})
afterAll(() => rmSync(folder, { recursive: true }))

describe('files for the pages', () => {
  it('tell a link from what it leads to', () => {
    expect([ask('ov::fs::is-file', at('link')), ask('ov::fs::is-file', at('a.txt'))]).toEqual([false, true])
    expect(ask('ov::fs::is-directory', at('nothing'))).toBe(false)
    expect([ask('ov::paths::is-image', at('b.png')), ask('ov::paths::is-image', at('a.txt'))]).toEqual([true, false])
  })

  it('move without ever overwriting, an empty folder included', async () => {
    await expect(ask('ov::fs::move', at('a.txt'), at('b.png'))).rejects.toThrow('EEXIST')
    mkdirSync(at('other'))
    // A plain POSIX rename silently replaces an empty folder, so a check of files alone would not
    // show this case.
    await expect(ask('ov::fs::move', at('other'), at('folder'))).rejects.toThrow('EEXIST')
    expect([text('a.txt'), text('b.png'), existsSync(at('other'))]).toEqual(['a', 'b', true])
    await ask('ov::fs::move', at('a.txt'), at('new', 'deep', 'a.txt'))
    expect([existsSync(at('a.txt')), text('new/deep/a.txt')]).toEqual([false, 'a'])
  })

  it('copy a folder so that nothing in the copy is the original', async () => {
    writeFileSync(at('folder', 'x'), 'x')
    // The target is relative, so a link copied as it stands leads to the `x` beside the copy.
    symlinkSync('x', at('folder', 'link'))
    await ask('ov::fs::copy', at('folder'), at('copy'))
    // Writes through the copied link. Had it kept pointing at the original, `folder/x` would now
    // read 'new'; had it become a file, `copy/x` would still read 'x'.
    writeFileSync(at('copy', 'link'), 'new')
    expect([text('folder/x'), text('copy/x')]).toEqual(['x', 'new'])
    await ask('ov::fs::copy', at('folder', 'link'), at('alone'))
    expect(text('alone')).toBe('x')
  })

  it.runIf(existsSync('/dev/shm'))('take a folder with its links to another file system', async () => {
    const elsewhere = mkdtempSync('/dev/shm/folivane-files-')
    writeFileSync(at('folder', 'x'), 'x')
    symlinkSync('x', at('folder', 'link'))
    // A rename cannot cross file systems, so the contents have to be copied and the source removed
    // afterwards.
    await ask('ov::fs::move', at('folder'), join(elsewhere, 'folder'))
    expect([existsSync(at('folder')), readFileSync(join(elsewhere, 'folder', 'link'), 'utf8')]).toEqual([false, 'x'])
    // No half-finished copy under another name may stay beside the result.
    expect(readdirSync(elsewhere)).toEqual(['folder'])
    rmSync(elsewhere, { recursive: true })
  })

  it.runIf(existsSync('/dev/shm'))(
    'lose nothing that another program writes while they go to another disk',
    async () => {
      const elsewhere = mkdtempSync('/dev/shm/folivane-files-')
      const old = Array.from({ length: 100 }, (_, number) => `${number}`)
      for (const name of old) writeFileSync(at('folder', name), 'old')
      const target = join(elsewhere, 'folder')
      const written: string[] = []
      const write = (name: string) => {
        try {
          writeFileSync(at('folder', name), 'new')
          written.push(name)
        } catch {
          // The folder has gone already.
        }
      }
      let isMoving = true
      // Not awaited here, so that the loop below runs beside the move. A failed move ends the loop
      // too, and its error surfaces at `await moved`.
      const moved = (ask('ov::fs::move', at('folder'), target) as Promise<void>).finally(() => (isMoving = false))
      while (isMoving) {
        // While it is copied, and while what was copied goes.
        if (written.length === 0 && readdirSync(elsewhere).length > 0) write('early')
        // The number grows only with successful writes, so names do not repeat: after 'early'
        // comes 'late-1', then 'late-2'.
        if (existsSync(target)) write(`late-${written.length}`)
        // Gives the event loop a turn; without it the move could not go on and the loop would
        // never end.
        await nextTurn()
      }
      await moved
      // A late file may stay in the source or reach the target; being in neither place means it
      // was lost.
      const isThere = (name: string) => existsSync(at('folder', name)) || existsSync(join(target, name))
      expect(written).toContain('early')
      expect([...old, ...written].filter((name) => !isThere(name))).toEqual([])
      expect(existsSync(join(target, 'early'))).toBe(true)
      rmSync(elsewhere, { recursive: true })
    },
  )

  it('write into missing folders only where that was asked for', async () => {
    await expect(ask('ov::fs::write-file', at('no', 'x'), 'x')).rejects.toThrow('ENOENT')
    await ask('ov::fs::output-file', at('no', 'x'), Uint8Array.of(1, 2, 3))
    expect(await ask('ov::fs::read-file', at('no', 'x'))).toEqual(Buffer.from([1, 2, 3]))
    expect(await ask('ov::fs::read-file', at('a.txt'), 'utf8')).toBe('a')
    // Opening a file for writing empties it, so unusable content has to be refused before that.
    await expect(ask('ov::fs::write-file', at('a.txt'), undefined)).rejects.toThrow()
    expect(text('a.txt')).toBe('a')
  })

  it.runIf(process.platform !== 'win32')('know what can be run', () => {
    expect(ask('ov::fs::is-executable', at('a.txt'))).toBe(false)
    // Owner and group get the execute bit, others nothing. The answer for the link comes from its
    // target, and a folder does not count despite its own execute bits.
    chmodSync(at('a.txt'), 0o710)
    expect(ask('ov::fs::is-executable', at('link'))).toBe(true)
    expect(ask('ov::fs::is-executable', at('folder'))).toBe(false)
  })

  it('that differ in letter case are one only when the disk says so', () => {
    writeFileSync(at('A.txt'), 'other')
    // Where the disk ignores case, the write above went into `a.txt` itself, so its text tells
    // which answer to expect.
    const isOneFile = text('a.txt') === 'other'
    expect(ask('ov::paths::is-same-sync', at('a.txt'), at('A.txt'))).toBe(isOneFile)
    expect(ask('ov::paths::is-same-sync', at('x'), at('X'))).toBe(false)
  })
})
