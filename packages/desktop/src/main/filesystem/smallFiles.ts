/**
 * The application's own small files, read and written at once. A pipe or a device in their place is refused: it could
 * hold up the whole application.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { isStream } from './paths'

function refuseStream(path: string): void {
  if (isStream(path)) throw new Error(`"${path}" is not a file.`)
}

export function readSmallFile(path: string): string {
  refuseStream(path)
  return readFileSync(path, 'utf8')
}

export function writeSmallFile(path: string, text: string): void {
  refuseStream(path)
  writeFileSync(path, text)
}
