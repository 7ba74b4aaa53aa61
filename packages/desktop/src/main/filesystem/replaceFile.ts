/**
 * Replacing a file so that it holds its old or its new content whole, whatever happens in between:
 * the content goes to a temporary file in the same folder, is flushed to the disk, and the file then
 * takes the old one's place in one step.
 */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import {
  access,
  copyFile,
  type FileHandle,
  mkdir,
  open,
  readdir,
  readFile,
  readlink,
  realpath,
  rm,
  stat,
} from 'node:fs/promises'
import { hostname, tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { findProgram } from 'runtime/programs'
import { createStamp, describeState, type FileStamp } from './fileStamp'

/** Follows links to the end; the last one may point at a file that is not there yet. */
async function behindLinks(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error
  }
  const target = await readlink(path).catch(() => undefined)
  return target === undefined ? path : behindLinks(resolve(await realpath(dirname(path)), target))
}

const errorCode = (error: unknown): unknown => (error instanceof Error && 'code' in error ? error.code : undefined)

// Names tell whose they are, so that what a killed process left behind can be cleared away. Other
// machines may write into the same shared folder.
const machine = createHash('sha256').update(hostname()).digest('hex').slice(0, 8)
const temporaryPattern = new RegExp(`^\\.folivane-(?:save|move)-${machine}-(\\d+)-\\d+\\.tmp$`)
let temporaryCount = 0
export const temporaryPath = (folder: string, work: 'save' | 'move' = 'save'): string =>
  join(folder, `.folivane-${work}-${machine}-${process.pid}-${temporaryCount++}.tmp`)

/** `lastLook` comes right before the new content takes the old one's place, and can prevent it by failing. */
export async function replaceFile(path: string, bytes: Uint8Array, lastLook?: () => Promise<void>): Promise<FileStamp> {
  const target = await behindLinks(resolve(path))
  const folder = dirname(target)
  const old = await stat(target).catch(() => undefined)
  if (!old) await mkdir(folder, { recursive: true })
  else if (!old.isFile()) throw new Error(`"${target}" is not a file.`)
  else await refuseProtected(target)

  // Its other names would go on with the old text.
  if (old && old.nlink > 1) return writeInPlace(target, bytes, lastLook)

  const temporary = temporaryPath(folder)
  let file: FileHandle
  try {
    file = await open(temporary, 'wx', old ? 0o600 : 0o666)
  } catch (error) {
    if (old && ['EACCES', 'EPERM', 'EROFS'].includes(String(errorCode(error))))
      return writeInPlace(target, bytes, lastLook)
    throw naming(target, temporary, error)
  }
  try {
    let stamp: FileStamp
    try {
      // Without its access list the file could be open to others. One that has just been removed has none.
      if (old && !(await copyAttributes(target, temporary)) && existsSync(target)) {
        await rm(temporary, { force: true })
        return await writeInPlace(target, bytes, lastLook)
      }
      // On some systems the text comes along.
      await file.truncate()
      await file.writeFile(bytes)
      if (old) await keepOwnerAndMode(file, old)
      await file.sync()
      stamp = createStamp(await file.stat(), bytes)
    } finally {
      await file.close()
    }
    try {
      stamp.ctimeMs = await takePlace(temporary, target, lastLook)
    } catch (error) {
      // A file that is mounted by itself stays where it is.
      if (!old || !['EBUSY', 'EXDEV'].includes(String(errorCode(error)))) throw error
      stamp = await writeInPlace(target, bytes)
      await rm(temporary, { force: true })
    }
    await flushFolder(folder)
    void clearLeftovers(folder)
    return stamp
  } catch (error) {
    await rm(temporary, { force: true })
    throw naming(target, temporary, error)
  }
}

/** For a file that no other can take the place of. Its old text lies beside the system's temporary files until then. */
async function writeInPlace(target: string, bytes: Uint8Array, lastLook?: () => Promise<void>): Promise<FileStamp> {
  const old = await readFile(target)
  const kept = temporaryPath(tmpdir())
  let isWhole = true
  try {
    await keepAside(kept, old)
    if (lastLook) await lookUntilStill(target, lastLook)
    try {
      const stats = fill(target, bytes)
      await flush(target)
      return createStamp(stats, bytes)
    } catch (error) {
      try {
        fill(target, old)
        await flush(target)
      } catch {
        isWhole = false
        if (error instanceof Error) error.message = `The old text is kept as "${kept}". ${error.message}`
      }
      throw error
    }
  } finally {
    if (isWhole) await rm(kept, { force: true })
  }
}

async function keepAside(path: string, bytes: Uint8Array): Promise<void> {
  const copy = await open(path, 'wx', 0o600)
  try {
    await copy.writeFile(bytes)
    await copy.sync()
  } finally {
    await copy.close()
  }
}

/** Some disks give a file another time whenever they are asked. It can be saved all the same. */
const MOST_LOOKS = 20

/** What another program writes during the look is looked at, too: nothing may come between the look and the change. */
async function lookUntilStill(target: string, look: () => Promise<void>): Promise<void> {
  let before: string | undefined
  for (let looks = 0; looks < MOST_LOOKS; looks++) {
    const stats = statSync(target, { throwIfNoEntry: false })
    const now = stats ? describeState(stats) : ''
    if (now === before) return
    before = now
    await look()
  }
}

/** At once, so that nobody else gets at the file meanwhile. */
function fill(path: string, bytes: Uint8Array): Stats {
  const file = openSync(path, 'r+')
  try {
    for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at, bytes.length - at, at)
    ftruncateSync(file, bytes.length)
    return fstatSync(file)
  } finally {
    closeSync(file)
  }
}

async function flush(path: string): Promise<void> {
  const file = await open(path, 'r+')
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}

/**
 * Access lists and what other programs have noted about the file. Without the list the group would get all that the
 * list allows anybody. Node knows neither, so the system's own program copies them. False when it could not.
 */
function copyAttributes(from: string, to: string): Promise<boolean> {
  if (process.platform === 'win32') {
    const args = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_ATTRIBUTES]
    return isDone(findProgram('powershell.exe'), args, { RT_FROM: from, RT_TO: to })
  }
  if (process.platform !== 'linux')
    return copyFile(from, to).then(
      () => true,
      () => false,
    )
  return isDone('cp', ['--attributes-only', '--preserve=mode,ownership,xattr', '--', from, to])
}

/** There, the date of its creation and whether it is hidden belong to a file, too. */
const WINDOWS_ATTRIBUTES = `$ErrorActionPreference = "Stop"
$old = Get-Item -Force -LiteralPath $env:RT_FROM
$new = Get-Item -Force -LiteralPath $env:RT_TO
$list = New-Object Security.AccessControl.FileSecurity
$list.SetSecurityDescriptorSddlForm($old.GetAccessControl("Access").GetSecurityDescriptorSddlForm("Access"), "Access")
$new.SetAccessControl($list)
$new.CreationTimeUtc = $old.CreationTimeUtc
$kept = $old.Attributes -band [IO.FileAttributes]"Hidden, System, Archive, NotContentIndexed"
$new.Attributes = if ($kept) { $kept } else { "Normal" }`

const isDone = (program: string | null, args: string[], env?: NodeJS.ProcessEnv): Promise<boolean> =>
  new Promise((resolve) => {
    const options = { timeout: 5000, windowsHide: true, env: { ...process.env, ...env } }
    if (program) execFile(program, args, options, (error) => resolve(!error))
    else resolve(false)
  })

/** For small files that must be on disk before the caller goes on. */
export function replaceFileSync(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true })
  const temporary = temporaryPath(dirname(path))
  try {
    const file = openSync(temporary, 'wx', 0o600)
    try {
      writeFileSync(file, text)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    takePlaceSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw naming(path, temporary, error)
  }
  void clearLeftovers(dirname(path))
}

/** The folder's permissions alone would let a write-protected file be replaced. */
async function refuseProtected(target: string): Promise<void> {
  await access(target, constants.W_OK).catch((error) => {
    // Another program has just removed it.
    if (errorCode(error) !== 'ENOENT') throw error
  })
}

/** The user knows the document, not our file beside it. */
function naming(target: string, temporary: string, error: unknown): unknown {
  if (error instanceof Error && error.message.includes(temporary))
    Object.assign(error, { message: error.message.replace(temporary, target), path: target })
  return error
}

/** Only an administrator may give files away; a member of the group can at least keep the group. */
async function keepOwnerAndMode(file: FileHandle, old: { uid: number; gid: number; mode: number }): Promise<void> {
  const own = await file.stat()
  if (own.uid !== old.uid || own.gid !== old.gid)
    await file.chown(old.uid, old.gid).catch(() => file.chown(own.uid, old.gid).catch(() => {}))
  await file.chmod(old.mode & 0o7777)
}

/** Windows refuses for the moment in which a virus scanner or an indexer has one of the files open. */
function passes(error: unknown, waited: number): boolean {
  const isBusy = ['EPERM', 'EACCES', 'EBUSY'].includes(String(errorCode(error)))
  return process.platform === 'win32' && isBusy && waited < 1000
}

/** Answers when that was: it counts as a change of the file. */
async function takePlace(temporary: string, target: string, lastLook?: () => Promise<void>): Promise<number> {
  for (let wait = 10; ; wait *= 2) {
    if (lastLook) await lookUntilStill(target, lastLook)
    try {
      renameSync(temporary, target)
      // Another program may have removed it already.
      return statSync(target, { throwIfNoEntry: false })?.ctimeMs ?? 0
    } catch (error) {
      if (!passes(error, wait)) throw error
    }
    await delay(wait)
  }
}

function takePlaceSync(temporary: string, target: string): void {
  for (let wait = 10; ; wait *= 2) {
    try {
      renameSync(temporary, target)
      return
    } catch (error) {
      if (!passes(error, wait)) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, wait)
  }
}

/** Without it a power cut could bring the old file back. Not every system can flush a folder. */
async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => undefined)
  await handle?.sync().catch(() => {})
  await handle?.close()
}

const clearedFolders = new Set<string>()

/** Once a run for each folder. What cannot be removed does no harm and is tried again in the next run. */
async function clearLeftovers(folder: string): Promise<void> {
  if (clearedFolders.has(folder)) return
  clearedFolders.add(folder)
  for (const name of await readdir(folder).catch(() => [])) await clearLeftover(join(folder, name))
}

/** Does nothing to any other file or folder. */
export async function clearLeftover(path: string): Promise<void> {
  const owner = temporaryPattern.exec(basename(path))?.[1]
  if (owner && !isRunning(Number(owner))) await rm(path, { recursive: true, force: true }).catch(() => {})
}

export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return errorCode(error) === 'EPERM'
  }
}
