import { EventEmitter } from 'node:events'
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  symlinkSync,
  watch as watchFolder,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createExclusions } from '../../src/main/watcher/exclusions'
import { FolderWatch } from '../../src/main/watcher/folderWatch'

/**
 * Watches a tree as Windows does: one watch tells the way to each thing, a folder that comes or goes counts as one, and
 * a folder is changed by what happens in it.
 */
function watchTree(top: string, tell: (event: string, way: string | null) => void): { close(): void } {
  type Seen = Map<string, { stats: Stats; inner: Seen }>
  const look = (folder: string, old: Seen | undefined): Seen => {
    const now: Seen = new Map()
    for (const name of tryTo(() => readdirSync(folder)) ?? []) {
      const path = join(folder, name)
      const stats = tryTo(() => lstatSync(path))
      if (!stats) continue
      const known = old?.get(name)
      const isSame = known?.stats.ino === stats.ino && known.stats.birthtimeMs === stats.birthtimeMs
      if (old && !isSame) tell('rename', relative(top, path))
      else if (old && known?.stats.ctimeMs !== stats.ctimeMs) tell('change', relative(top, path))
      now.set(name, { stats, inner: stats.isDirectory() ? look(path, isSame ? known.inner : undefined) : new Map() })
    }
    for (const name of old?.keys() ?? []) if (!now.has(name)) tell('rename', relative(top, join(folder, name)))
    return now
  }
  let seen = look(top, undefined)
  const timer = setInterval(() => {
    seen = look(top, seen)
  }, 5)
  return { close: () => clearInterval(timer) }
}

function tryTo<Result>(work: () => Result): Result | undefined {
  try {
    return work()
  } catch {
    // It has gone meanwhile.
    return undefined
  }
}

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>()
  const watch = (path: string, options: { recursive: boolean }, tell: (event: string, way: string | null) => void) =>
    options.recursive ? Object.assign(new EventEmitter(), watchTree(path, tell)) : fs.watch(path, tell)
  return { ...fs, watch: vi.fn(watch) }
})

let root: string
let watch: FolderWatch
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tree-'))
})
const { platform } = process
const pretend = (value: NodeJS.Platform) => Object.defineProperty(process, 'platform', { value })
afterEach(() => {
  pretend(platform)
  watch.close()
  rmSync(root, { recursive: true, force: true })
})

/** The tree as a page would build it from the reports; a report that does not fit is an error. */
function follow(usePolling: boolean, top = root) {
  const known = new Map<string, 'file' | 'folder'>()
  const faults: string[] = []
  const changed: string[] = []
  watch = new FolderWatch(top, {
    usePolling,
    isIgnored: createExclusions(top, () => []),
    report: (event, path) => {
      const isOrphan = path !== top && known.get(dirname(path)) !== 'folder'
      const isRemoval = event.startsWith('unlink')
      if (isOrphan || (isRemoval || event === 'change') !== known.has(path)) faults.push(`${event} ${path}`)
      if (event === 'change') changed.push(path)
      else if (isRemoval) known.delete(path)
      else known.set(path, event === 'add' ? 'file' : 'folder')
    },
    failed: (error) => void faults.push(String(error)),
  })
  return { known, faults, changed, ready: watch.ready }
}

function readTree(folder = root, tree = new Map([[root, 'folder']])): Map<string, string> {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name)
    const isFolder = statSync(path).isDirectory()
    if (isFolder || name.endsWith('.md')) tree.set(path, isFolder ? 'folder' : 'file')
    if (isFolder) readTree(path, tree)
  }
  return tree
}
const sorted = (tree: Map<string, string>) => [...tree].map(([path, kind]) => `${path} ${kind}`).sort()

it.each(['each folder', 'the whole tree', 'polling'])('knows the tree after any changes (%s)', async (way) => {
  if (way === 'the whole tree') pretend('win32')
  vi.mocked(watchFolder).mockClear()
  let seed = 11
  const random = (limit: number): number => {
    seed = (seed * 48271) % 2147483647
    return seed % limit
  }
  const folders = () => [...readTree()].flatMap(([path, kind]) => (kind === 'folder' ? [path] : []))
  const any = <Item>(items: Item[]): Item => items[random(items.length)]!
  const attempts = [
    () => mkdirSync(join(any(folders()), `d${random(4)}`)),
    () => writeFileSync(join(any(folders()), `n${random(5)}.md`), 'x'.repeat(random(9))),
    () => writeFileSync(join(any(folders()), `n${random(5)}.md`), 'x'.repeat(random(9))),
    () => writeFileSync(join(any(folders()), 'image.png'), ''),
    () => renameSync(any([...readTree().keys()]), join(any(folders()), `${any(['d', 'm'])}${random(4)}.md`)),
    () => rmSync(any([...readTree().keys()].filter((path) => path !== root)), { recursive: true }),
  ]
  const change = () => {
    try {
      any(attempts)()
    } catch {
      // The name is taken, or the folder would move into itself.
    }
  }
  for (let count = 0; count < 40; count++) change()
  const { known, faults, ready } = follow(way === 'polling')
  for (let count = 0; count < 60; count++) {
    change()
    if (count % 3 === 0) await delay(random(20))
  }
  await ready
  for (let round = 0; round < 4; round++) {
    for (let count = 0; count < 60; count++) {
      change()
      if (count % 7 === 0) await delay(random(90))
    }
    await expect.poll(() => sorted(known)).toEqual(sorted(readTree()))
  }
  expect(faults).toEqual([])
  if (way === 'the whole tree') expect(watchFolder).toHaveBeenCalledOnce()
})

it('reports a replaced file as changed, and is not led astray by links', async () => {
  mkdirSync(join(root, 'sub'))
  writeFileSync(join(root, 'sub', 'a.md'), 'old')
  symlinkSync('..', join(root, 'sub', 'up'))
  symlinkSync('nowhere', join(root, 'broken.md'))
  const { known, changed, ready, faults } = follow(false)
  await ready
  expect([...known.keys()]).toEqual([root, join(root, 'sub'), join(root, 'sub', 'a.md')])
  writeFileSync(join(root, 'new'), 'new')
  renameSync(join(root, 'new'), join(root, 'sub', 'a.md'))
  await expect.poll(() => changed).toEqual([join(root, 'sub', 'a.md')])
  rmSync(root, { recursive: true })
  await expect.poll(() => known.size).toBe(0)
  expect(faults).toEqual([])
})

it.each([false, true])('follows the folder itself, which goes and comes back (polling: %s)', async (usePolling) => {
  const [parent, away] = [join(root, 'disk'), join(root, 'away')]
  const folder = join(parent, 'notes')
  const fill = (name: string) => {
    mkdirSync(join(folder, 'sub'), { recursive: true })
    writeFileSync(join(folder, 'sub', name), '')
  }
  const { known, faults } = follow(usePolling, folder)
  const names = () => [...known.keys()].map((path) => relative(folder, path)).sort()
  const shows = (name: string) => expect.poll(names, { timeout: 5000 }).toEqual(['', 'sub', join('sub', name)])
  fill('a.md')
  await shows('a.md')
  renameSync(parent, away)
  await expect.poll(names, { timeout: 5000 }).toEqual([])
  renameSync(away, parent)
  await shows('a.md')
  rmSync(folder, { recursive: true })
  fill('b.md')
  await shows('b.md')
  expect(faults).toEqual([])
})

it.each([false, true])(
  'reads what lies behind a link only as far as somebody looks (polling: %s)',
  async (usePolling) => {
    const disk = mkdtempSync(join(tmpdir(), 'disk-'))
    mkdirSync(join(disk, 'usr', 'share'), { recursive: true })
    writeFileSync(join(disk, 'usr', 'a.md'), '')
    writeFileSync(join(disk, 'usr', 'share', 'b.md'), '')
    symlinkSync(disk, join(root, 'docs'))
    const { known, ready, faults } = follow(usePolling)
    await ready
    const names = () => [...known.keys()].map((path) => relative(root, path)).sort()
    expect(names()).toEqual(['', 'docs'])
    await watch.unfold(join(root, 'docs'))
    await watch.refresh()
    expect(names()).toEqual(['', 'docs', 'docs/usr'])
    await watch.unfold(join(root, 'docs', 'usr'))
    expect(names()).toEqual(['', 'docs', 'docs/usr', 'docs/usr/a.md', 'docs/usr/share'])
    writeFileSync(join(disk, 'usr', 'new.md'), '')
    await expect.poll(names).toContain('docs/usr/new.md')
    expect(faults).toEqual([])
    rmSync(disk, { recursive: true })
  },
)
