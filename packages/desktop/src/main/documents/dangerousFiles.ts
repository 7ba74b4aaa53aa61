import { closeSync, openSync, readSync, statSync } from 'node:fs'
import { extname } from 'node:path'
import extensions from '../../common/data/dangerous-extensions.json'

const DANGEROUS_EXECUTABLE_EXTENSIONS: ReadonlySet<string> = new Set(extensions)

/**
 * Whether the name is that of a file that can run code. Windows drops dots and blanks at the end of a
 * name, so they cannot hide the extension.
 */
export function isDangerousExecutableFile(path: string): boolean {
  const name = (path.split(/[\\/]/).pop() ?? '').replace(/[. ]+$/, '')
  const dot = name.lastIndexOf('.')
  return dot >= 0 && DANGEROUS_EXECUTABLE_EXTENSIONS.has(name.slice(dot + 1).toLowerCase())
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
