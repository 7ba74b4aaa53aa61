/** Hands addresses and files to the system's other programs. */
import { randomBytes } from 'node:crypto'
import { lstatSync, mkdirSync, renameSync, unlinkSync, writeFileSync } from 'node:fs'
import { cp, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findProgram, type Outcome, run } from './programs'
import type { Shell } from './types'

/** Openers end at once or run as long as the program they opened. */
const OPENER_TAKES = 3000

function runPowerShell(script: string, env: Record<string, string>): Promise<Outcome> {
  // Values go through the environment, so nothing in a path can become part of the script.
  return run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], { env })
}

function open(target: string): Promise<Outcome> {
  const options = { leaveAfter: OPENER_TAKES, isSeen: true }
  if (process.platform === 'darwin') return run('open', [target], options)
  if (process.platform === 'win32') return run('rundll32.exe', ['url.dll,FileProtocolHandler', target], options)
  return run('xdg-open', [target], options)
}

function isSuccess({ code, isRunning }: Outcome): boolean {
  return code === 0 || isRunning
}

async function showItemInFolder(path: string): Promise<void> {
  const item = resolve(path)
  if (process.platform === 'darwin') {
    await run('open', ['-R', item])
    return
  }
  if (process.platform === 'win32') {
    await run('explorer.exe', [`/select,"${item}"`], { isQuoted: true, isSeen: true })
    return
  }
  const url = pathToFileURL(item).href
  const asked = await run('dbus-send', [
    '--session',
    '--print-reply',
    '--reply-timeout=3000',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    // A comma would separate two entries of the list.
    `array:string:${url.replaceAll(',', '%2C')}`,
    'string:',
  ])
  if (asked.code !== 0) await open(dirname(item))
}

/** The home trash as other programs of the system read it: the file, and a note of where it was. */
async function moveToHomeTrash(item: string): Promise<void> {
  const trash = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash')
  mkdirSync(join(trash, 'files'), { recursive: true, mode: 0o700 })
  mkdirSync(join(trash, 'info'), { recursive: true, mode: 0o700 })
  const date = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  const note = `[Trash Info]\nPath=${encodeURI(item).replaceAll('#', '%23').replaceAll('?', '%3F')}\nDeletionDate=${date}\n`
  let name = basename(item)
  let info = join(trash, 'info', `${name}.trashinfo`)
  for (;;) {
    try {
      writeFileSync(info, note, { flag: 'wx' })
      break
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      name = `${randomBytes(4).toString('hex')}-${basename(item)}`
      info = join(trash, 'info', `${name}.trashinfo`)
    }
  }
  const target = join(trash, 'files', name)
  try {
    try {
      renameSync(item, target)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
      await cp(item, target, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
      await rm(item, { recursive: true })
    }
  } catch (error) {
    unlinkSync(info)
    throw error
  }
}

/** Where the item lies, what is deleted does not come back. Nothing has been done. */
export class NoTrash extends Error {
  constructor(path: string) {
    super(`There is no trash for ${path}.`)
  }
}

/** How the scripts below say that. */
const NO_TRASH = 20

/** The system's own call, which takes a link and not its target, and needs no leave to control another program. */
const MAC_TRASH = `ObjC.import('Foundation'); ObjC.import('stdlib')
function run([path]) {
  const error = Ref()
  const item = $.NSURL.fileURLWithPath(path)
  if ($.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(item, null, error)) return
  if (error[0].code == $.NSFeatureUnsupportedError) $.exit(${NO_TRASH})
  throw new Error(ObjC.unwrap(error[0].localizedDescription))
}`

/** Only the disks of the machine have a bin. Elsewhere the same call would delete for good, without a question. */
const WINDOWS_TRASH = `$ErrorActionPreference = "Stop"
$root = [IO.Path]::GetPathRoot($env:RT_ITEM)
if ($root.StartsWith("\\\\") -or (New-Object IO.DriveInfo $root).DriveType -ne "Fixed") { exit ${NO_TRASH} }
Add-Type -AssemblyName Microsoft.VisualBasic
$kind = if (Test-Path -LiteralPath $env:RT_ITEM -PathType Container) { "Directory" } else { "File" }
[Microsoft.VisualBasic.FileIO.FileSystem]::("Delete" + $kind).Invoke($env:RT_ITEM, "OnlyErrorDialogs", "SendToRecycleBin")`

async function trashItem(path: string): Promise<void> {
  const item = resolve(path)
  // A clear error for a path that does not exist; a link itself goes, not what it points to.
  lstatSync(item)
  if (process.platform === 'darwin' || process.platform === 'win32') {
    const { code, complaint } =
      process.platform === 'darwin'
        ? await run('osascript', ['-l', 'JavaScript', '-e', MAC_TRASH, item])
        : await runPowerShell(WINDOWS_TRASH, { RT_ITEM: item })
    if (code === NO_TRASH) throw new NoTrash(item)
    if (code !== 0) throw new Error(complaint || `${item} could not be moved to the trash.`)
  } else {
    // It knows the trash folders of other disks; ours knows only the one at home.
    if (findProgram('gio') && (await run('gio', ['trash', '--', item])).code === 0) return
    await moveToHomeTrash(item)
  }
}

export const shell: Shell = {
  openExternal: async (url) => {
    let address: URL
    try {
      address = new URL(url)
    } catch {
      return false
    }
    return isSuccess(await open(address.href))
  },
  openPath: async (path) => {
    const target = resolve(path)
    try {
      lstatSync(target)
    } catch (error) {
      return (error as Error).message
    }
    const outcome = await open(target)
    return isSuccess(outcome) ? '' : outcome.complaint || `No program opened ${target}.`
  },
  showItemInFolder,
  trashItem,
}
