/** Moves of files and folders, from one disk to another too. */
import type { BigIntStats } from 'node:fs'
import { cp, lstat, mkdir, readdir, rename, rm, rmdir, unlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { temporaryPath } from './replaceFile'

/** How often a folder is copied into which another program writes meanwhile. */
const ATTEMPTS = 3

/** By their way from the root. A folder comes before what it holds. */
type Entries = Map<string, BigIntStats>

async function listEntries(root: string, way = '', found: Entries = new Map()): Promise<Entries> {
  const path = join(root, way)
  const stats = await lstat(path, { bigint: true })
  found.set(way, stats)
  if (stats.isDirectory()) for (const name of await readdir(path)) await listEntries(root, join(way, name), found)
  return found
}

/** What a folder holds is compared by itself. */
const isUnchanged = (before: BigIntStats | undefined, now: BigIntStats): boolean =>
  before?.ino === now.ino &&
  (now.isDirectory() || (before.size === now.size && before.mtimeNs === now.mtimeNs && before.ctimeNs === now.ctimeNs))

const isSameTree = (before: Entries, now: Entries): boolean =>
  before.size === now.size && [...now].every(([way, stats]) => isUnchanged(before.get(way), stats))

/** `replaces`: a file at the target has been given up by the user. Without it, the caller has seen that none is there. */
export async function moveEntry(source: string, target: string, replaces = false): Promise<void> {
  try {
    await rename(source, target)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await moveByCopy(source, target, replaces)
  }
}

/** The target is there only when it is whole, and the source goes only as far as it was copied. */
async function moveByCopy(source: string, target: string, replaces: boolean): Promise<void> {
  const beside = temporaryPath(dirname(target), 'move')
  await mkdir(beside)
  const copy = join(beside, basename(target))
  try {
    const copied = await copyAtRest(source, copy)
    const isTaken = !replaces && (await lstat(target).catch(() => undefined))
    if (isTaken) throw Object.assign(new Error(`EEXIST: file already exists, ${target}`), { code: 'EEXIST' })
    await rename(copy, target)
    await removeCopied(source, copied)
  } finally {
    await rm(beside, { recursive: true, force: true })
  }
}

async function copyAtRest(source: string, copy: string): Promise<Entries> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const before = await listEntries(source)
    // A link inside a folder would else lead to where the folder was.
    await cp(source, copy, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
    if (isSameTree(before, await listEntries(source))) return before
    await rm(copy, { recursive: true, force: true })
  }
  throw new Error(`EBUSY: another program is writing there, ${source}`)
}

/** What another program has written since then stays where it is. */
async function removeCopied(source: string, copied: Entries): Promise<void> {
  for (const [way, before] of [...copied].reverse()) {
    const path = join(source, way)
    const now = await lstat(path, { bigint: true }).catch(() => undefined)
    if (!now || !isUnchanged(before, now)) continue
    if (!now.isDirectory()) await unlink(path)
    else
      await rmdir(path).catch((error) => {
        if (error.code !== 'ENOTEMPTY' && error.code !== 'EEXIST') throw error
      })
  }
}
