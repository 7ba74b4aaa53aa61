import { statSync } from 'node:fs'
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

/** Programs of Linux and macOS have no extension, only the permission to run. */
export function isNamelessProgram(path: string): boolean {
  if (extname(path) !== '') return false
  try {
    const status = statSync(path)
    return status.isFile() && (status.mode & 0o111) !== 0
  } catch {
    return false
  }
}
