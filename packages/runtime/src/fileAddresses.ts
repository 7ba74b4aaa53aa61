import { fileURLToPath, pathToFileURL } from 'node:url'

/**
 * The path behind a file's address, empty for any other. Spelled as the browser does it, with drives in capitals and
 * servers in small letters: terminals start us with either.
 */
export function pathOf(url: string, windows = process.platform === 'win32'): string {
  if (!url.startsWith('file://')) return ''
  try {
    return fileURLToPath(url, { windows }).replace(/^[a-z]:/, (drive) => drive.toUpperCase())
  } catch {
    return ''
  }
}

/** Tells the addresses below a folder. */
export function insideOf(folder: string, windows = process.platform === 'win32'): (url: string) => boolean {
  const start = pathOf(pathToFileURL(`${folder}/`, { windows }).href, windows)
  return (url) => pathOf(url, windows).startsWith(start)
}
