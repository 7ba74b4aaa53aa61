import { closeSync, openSync, readSync, statSync } from 'node:fs'
import { extname } from 'node:path'
import extensions from '../../common/data/harmless-extensions.json'

const HARMLESS_EXTENSIONS: ReadonlySet<string> = new Set(extensions)

/**
 * Whether the name may be that of a file that can run code: each system and each program brings new kinds of them, so
 * that only those count as harmless that are known to be. Windows drops dots and blanks at the end of a
 * name, so they cannot hide the extension.
 */
export function isDangerousExecutableFile(path: string): boolean {
  const name = (path.split(/[\\/]/).pop() ?? '').replace(/[. ]+$/, '')
  const dot = name.lastIndexOf('.')
  return dot >= 0 && !HARMLESS_EXTENSIONS.has(name.slice(dot + 1).toLowerCase())
}

/**
 * Programs of Linux and macOS need no extension, only the permission to run. On some disks every file has that, so one
 * with an extension must also begin as a program or a script does.
 */
export function isNamelessProgram(path: string): boolean {
  try {
    const status = statSync(path)
    return status.isFile() && (status.mode & 0o111) !== 0 && (extname(path) === '' || beginsAsProgram(path))
  } catch {
    return false
  }
}

function beginsAsProgram(path: string): boolean {
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(4)
    readSync(file, start)
    // The last one tells a desktop what to start, whatever its file is called.
    return /^(?:#!|\x7fELF|\[Des)/.test(start.toString('latin1'))
  } finally {
    closeSync(file)
  }
}
