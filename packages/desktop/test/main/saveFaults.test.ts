/** The world breaks while a document is saved: it holds the old or the new text, whole. */
import { execFileSync, type SpawnOptions, spawn, spawnSync } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { build } from 'vite'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { writeFile } from '../../src/main/filesystem'
import { replaceFileSync } from '../../src/main/filesystem/replaceFile'

// With spy on, the calls still reach the real file system, so every save here works on a real
// disk. It is what lets a single test make renameSync fail.
vi.mock('node:fs', { spy: true })

/**
 * Windows has no getuid, which makes this false there.
 */
const isRoot = process.getuid?.() === 0
let folder: string
let saver: string

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'faults-'))
  // mkdtemp gives a folder that its owner alone may enter. A root run starts the saver as uid
  // 65534, which has to get in here to load saver.mjs and reach its documents.
  chmodSync(folder, 0o755)
  // Plain Node has to run the saver outside of vitest, so it is bundled once, sources and all,
  // into one file.
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      ssr: join(import.meta.dirname, 'saver.ts'),
      outDir: folder,
      emptyOutDir: false,
      target: 'node20',
      rolldownOptions: { output: { entryFileNames: 'saver.mjs' } },
    },
    ssr: { noExternal: true, external: ['ced'] },
  })
  saver = join(folder, 'saver.mjs')
})
afterAll(() => rmSync(folder, { recursive: true, maxRetries: 20 }))

/**
 * The output is piped because it carries the answers: 'ready', 'saved' or an error message.
 * Options come last, so a caller can add a uid and gid.
 */
const start = (args: string[], options: SpawnOptions = {}) =>
  spawn(process.execPath, [saver, ...args], { stdio: ['ignore', 'pipe', 'inherit'], ...options })

const leftovers = (of: string): string[] => readdirSync(of).filter((name) => name.startsWith('.folivane-save'))

/**
 * The first output comes after text 0 and its record are both stored, so from then on there is a
 * file to check. The exit is listened for before the kill and awaited after it; otherwise the
 * caller could read while the child still writes.
 */
async function killWhileSaving(path: string, after: number): Promise<void> {
  const child = start(['loop', path])
  const ended = new Promise((done) => child.once('exit', done))
  await new Promise((ready) => child.stdout!.once('data', ready))
  await delay(after)
  child.kill('SIGKILL')
  await ended
}

describe('a document', () => {
  it('is whole after each of 204 kills', async () => {
    // 6 lanes of 34 rounds make the 204 kills. Each lane has its own folder, so lanes neither
    // share a document nor count each other's leftovers.
    const lanes = Array.from({ length: 6 }, (_, lane) => join(folder, `killed-${lane}`))
    await Promise.all(
      lanes.map(async (lane) => {
        mkdirSync(lane)
        const path = join(lane, 'text.md')
        for (let round = 0; round < 34; round++) {
          // A random wait below 25 ms lets the kills hit different moments of a save.
          await killWhileSaving(path, Math.random() * 25)
          const text = readFileSync(path, 'utf8')
          const number = text.slice(0, text.indexOf('\n'))
          // The first line tells which text this should be, and the whole is rebuilt from it: for
          // 7 that is 2 + 20,000 × 15 + 1 = 300,003 characters. A torn end or a mix of two texts
          // fails. Comparing to a boolean keeps a failure from printing both.
          expect(text === `${number}\n${`line of text ${number}\n`.repeat(20_000)}${number}`).toBe(true)
          // The record is 'record ' 30,000 times, 7 × 30,000 characters. One that was cut short
          // would already fail to parse.
          expect(JSON.parse(readFileSync(`${path}.json`, 'utf8')).text).toHaveLength(210_000)
        }
        // What the dead left behind goes with the next save.
        await writeFile(path, 'last')
        await expect.poll(() => leftovers(lane)).toEqual([])
      }),
    )
  }, 900_000)

  it('keeps its old text when the disk is full', async () => {
    const disk = join(folder, 'disk')
    mkdirSync(disk)
    // Mounting needs root and may be refused even then, for example in a container; the test then
    // takes the limit below instead.
    const isSmall = isRoot && tryTo(() => execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=128k', 'none', disk]))
    try {
      const path = join(disk, 'text.md')
      writeFileSync(path, 'old')
      // Without a disk of its own the process may write 64 kB a file.
      const limit = isSmall ? 'unlimited' : '64'
      // Bash takes its own $0 from the first argument after the command, here the path of Node,
      // and exec keeps the limit for it. The saver writes 200 × 1000 = 200,000 bytes, more than
      // either the 128 kB disk or the 64 kB limit holds.
      const command = `ulimit -f ${limit}; exec "$0" "$@"`
      const answer = execFileSync('bash', ['-c', command, process.execPath, saver, 'once', path, 'x'.repeat(200)])
      expect(answer.toString()).toMatch(isSmall ? /^ENOSPC/ : /^EFBIG/)
      expect(readFileSync(path, 'utf8')).toBe('old')
      expect(leftovers(disk)).toEqual([])
    } finally {
      // A mounted disk would keep the clean-up at the end from removing the folder.
      if (isSmall) execFileSync('umount', [disk])
    }
  })

  describe('saved by a user without all rights', () => {
    // Permission bits don't hold root back, so a root run hands the save to uid 65534. Any other
    // user can take the test as they are.
    const user = isRoot ? { uid: 65534, gid: 65534 } : {}
    const save = async (path: string): Promise<string> => {
      let answer = ''
      const child = start(['once', path, 'new'], user)
      child.stdout!.on('data', (part) => {
        answer += part
      })
      // 'close' comes after the output has ended, while 'exit' may come before its last part was
      // read.
      await new Promise((done) => child.once('close', done))
      return answer
    }
    // The owner has to be the user who saves, or the owner bits of the mode would not apply to
    // them.
    const own = (path: string, mode: number) => {
      if (isRoot) chownSync(path, 65534, 65534)
      chmodSync(path, mode)
    }

    it('is written in place when the folder takes no new files', async () => {
      const closed = join(folder, 'closed')
      mkdirSync(closed)
      const path = join(closed, 'text.md')
      writeFileSync(path, 'old')
      own(path, 0o644)
      // Without the write bit no file can be created in the folder or renamed into it, so the
      // document itself has to be opened and written.
      own(closed, 0o555)
      await save(path)
      // The saver repeats its text 1000 times, so the file holds 3000 characters and not just
      // 'new'.
      expect(readFileSync(path, 'utf8')).not.toBe('old')
      // Without this a user other than root could not delete the document at the end.
      chmodSync(closed, 0o755)
    })

    it('keeps its old text when it is write-protected', async () => {
      const open = join(folder, 'open')
      mkdirSync(open)
      const path = join(open, 'text.md')
      writeFileSync(path, 'old')
      // A rename needs rights on the folder, not on the file, and would get past this mode. The
      // save has to respect the file's own protection even though the folder is open.
      own(path, 0o444)
      own(open, 0o755)
      expect(await save(path)).toMatch(/^EACCES/)
      expect(readFileSync(path, 'utf8')).toBe('old')
    })
  })

  it('survives other programs that change, remove and replace it meanwhile', async () => {
    const path = join(folder, 'contested.md')
    const other = join(folder, 'other.md')
    const texts = [0, 1, 2, 3].map((kind) => `${kind}`.repeat(300_000))
    for (let round = 0; round < 60; round++) {
      const saving = writeFile(path, texts[0]!)
      await delay(Math.random() * 4)
      // The rounds take turns: the document is removed, overwritten in place, or replaced by a
      // rename, up to 4 ms after the save began.
      if (round % 3 === 0) rmSync(path, { force: true })
      if (round % 3 === 1) writeFileSync(path, texts[1]!)
      if (round % 3 === 2) {
        writeFileSync(other, texts[2]!)
        renameSync(other, path)
      }
      await saving
      // A missing file counts as '' and is a fair end, since the other program may act last. Each
      // text repeats one digit, so a mix of two writers matches none of them.
      const found = tryTo(() => statSync(path)) ? readFileSync(path, 'utf8') : ''
      expect(['', ...texts].includes(found)).toBe(true)
    }
  })
})

it('settings are replaced as soon as a virus scanner of Windows lets go of them', () => {
  const path = join(folder, 'settings.json')
  writeFileSync(path, 'old')
  const { platform } = process
  // process.platform can't be assigned, but it can be redefined, and again to put it back.
  const pretend = (value: NodeJS.Platform) => Object.defineProperty(process, 'platform', { value })
  const refuse = () => {
    throw Object.assign(new Error('EPERM: operation not permitted, rename'), { code: 'EPERM' })
  }
  pretend('win32')
  try {
    // Two renames are refused and the third reaches the real one, so the replacement has to keep
    // trying beyond the second failure.
    vi.mocked(renameSync).mockImplementationOnce(refuse).mockImplementationOnce(refuse)
    replaceFileSync(path, 'new')
  } finally {
    pretend(platform)
  }
  expect(readFileSync(path, 'utf8')).toBe('new')
})

it('the system’s own program gives the new file what the old one was on Windows', async () => {
  const system = join(folder, 'Windows')
  mkdirSync(join(system, 'System32'), { recursive: true })
  const log = join(folder, 'asked')
  // A shell script stands in for PowerShell and writes down the path it was given in RT_FROM.
  // printf '%s' adds no line end, so the log equals the path exactly.
  writeFileSync(join(system, 'System32/powershell.exe'), `#!/bin/sh\nprintf '%s' "$RT_FROM" > '${log}'\n`, {
    mode: 0o755,
  })
  const path = join(folder, 'hidden.md')
  writeFileSync(path, 'old')
  const { platform } = process
  vi.stubEnv('SystemRoot', system)
  Object.defineProperty(process, 'platform', { value: 'win32' })
  try {
    await writeFile(path, 'new')
  } finally {
    Object.defineProperty(process, 'platform', { value: platform })
    vi.unstubAllEnvs()
  }
  expect([readFileSync(path, 'utf8'), readFileSync(log, 'utf8')]).toEqual(['new', path])
})

describe('writing', () => {
  it('goes to the target of a link and keeps mode and owner', async () => {
    const notes = join(folder, 'notes')
    mkdirSync(join(notes, 'deep'), { recursive: true })
    const target = join(notes, 'target.md')
    writeFileSync(target, 'old')
    // A new file usually gets 0o644, so 0o640 shows that the mode was carried over.
    chmodSync(target, 0o640)
    if (isRoot) chownSync(target, 65534, 100)
    // Each link is relative to its own folder: deep/second.md leads to first.md one level up, and
    // that to target.md.
    symlinkSync('target.md', join(notes, 'first.md'))
    symlinkSync('../first.md', join(notes, 'deep', 'second.md'))
    await writeFile(join(notes, 'deep', 'second.md'), 'new')
    expect(readFileSync(target, 'utf8')).toBe('new')
    const { mode, uid, gid } = statSync(target)
    expect(mode & 0o7777).toBe(0o640)
    if (isRoot) expect([uid, gid]).toEqual([65534, 100])

    // A link whose target doesn't exist yet creates that target.
    symlinkSync('later.md', join(notes, 'dangling.md'))
    await writeFile(join(notes, 'dangling.md'), 'new')
    expect(readFileSync(join(notes, 'later.md'), 'utf8')).toBe('new')
  })

  it('keeps the other names of a file, and what else is noted about it', async () => {
    const path = join(folder, 'named.md')
    // The old text is longer than the new one, so a write in place that forgot to shorten the file
    // would show its tail.
    writeFileSync(path, 'a longer old text')
    linkSync(path, join(folder, 'other name.md'))
    await writeFile(path, 'new')
    expect(readFileSync(join(folder, 'other name.md'), 'utf8')).toBe('new')

    const noted = join(folder, 'noted.md')
    writeFileSync(noted, 'old')
    // Node can't reach extended attributes, Python can. Where that fails the output is empty
    // before and after, and the comparison still holds.
    const python = (code: string) =>
      spawnSync('python3', ['-c', `import os; ${code}`, noted], { encoding: 'utf8' }).stdout.trim()
    python("import sys; os.setxattr(sys.argv[1], 'user.origin', b'here')")
    const read = "import sys; print(os.getxattr(sys.argv[1], 'user.origin').decode())"
    const before = python(read)
    await writeFile(noted, 'new')
    // Not every disk keeps such notes.
    expect(python(read)).toBe(before)

    // Nothing can copy them to another file.
    const { ino } = statSync(noted)
    // With PATH pointing at a folder without such programs, no helper is found. The same inode
    // afterwards shows that the file was written in place, where its notes stay.
    vi.stubEnv('PATH', folder)
    await writeFile(noted, 'newer')
    vi.unstubAllEnvs()
    expect(readFileSync(noted, 'utf8')).toBe('newer')
    if (process.platform === 'linux') expect(statSync(noted).ino).toBe(ino)
  })

  it.each(['replaces', 'fills'])('never takes away what another program %s during the last look', async (how) => {
    for (const isInPlace of [false, true]) {
      const path = join(folder, `${how} ${isInPlace}.md`)
      writeFileSync(path, 'known')
      // A file with two names is never replaced.
      if (isInPlace) linkSync(path, `${path}.link`)
      // The first call finds 'known' and then plays the other program itself. The save has to
      // notice this and look again; that second call finds 'theirs' and throws, which has to end
      // the save.
      const lastLook = async () => {
        if (readFileSync(path, 'utf8') !== 'known') throw new Error('changed')
        writeFileSync(how === 'fills' ? path : `${path}.new`, 'theirs')
        if (how === 'replaces') renameSync(`${path}.new`, path)
      }
      await expect(writeFile(path, 'mine', lastLook)).rejects.toThrow('changed')
      expect(readFileSync(path, 'utf8')).toBe('theirs')
    }
    // The names carry the process id, which leaves out what other processes put into the shared
    // temporary folder.
    expect([...leftovers(folder), ...leftovers(tmpdir())].filter((name) => name.includes(`-${process.pid}-`))).toEqual(
      [],
    )
  })

  it('ends also where the disk gives the file another time at each look', async () => {
    const path = join(folder, 'restless.md')
    writeFileSync(path, 'known')
    let seconds = 0
    // Each look changes the time of the file, so a save that looked again at every new time would
    // go on for ever. The limit of 1000 turns that into a failure.
    const lastLook = async () => {
      seconds += 1
      if (seconds > 1000) throw new Error('endless')
      utimesSync(path, seconds, seconds)
    }
    await writeFile(path, 'mine', lastLook)
    expect(readFileSync(path, 'utf8')).toBe('mine')
  })

  it('one path happens in order, with one last text', async () => {
    const path = join(folder, 'order.md')
    // The first text has 200,000 characters and the last 20,000. Saves that ran side by side would
    // tend to end in another order than they were asked for.
    const texts = Array.from({ length: 20 }, (_, index) => `${index}`.repeat((20 - index) * 10_000))
    const order: number[] = []
    await Promise.all(texts.map((text, index) => writeFile(path, text).then(() => order.push(index))))
    expect(order).toEqual(texts.map((_, index) => index))
    expect(readFileSync(path, 'utf8') === texts.at(-1)).toBe(true)
  })

  it('never replaces a folder', async () => {
    const path = join(folder, 'folder.md')
    mkdirSync(path)
    await expect(writeFile(path, 'text')).rejects.toThrow('is not a file')
    await expect(writeFile('', 'text')).rejects.toThrow('[ERROR] Cannot save file without path.')
  })
})

/**
 * Turns a throw into false and drops the error, for steps whose failure is an answer in itself.
 */
function tryTo(work: () => unknown): boolean {
  try {
    work()
    return true
  } catch {
    return false
  }
}
