import { resolve } from 'node:path'
import type { FileStamp } from './fileStamp'
import { replaceFile } from './replaceFile'
import { Turns } from './turns'

const writes = new Turns()

/**
 * The file holds its old or its new content whole, even when the process dies. Missing folders are made. Answers the
 * state in which the file is left.
 */
export async function writeFile(
  pathname: string,
  content: string | Uint8Array,
  lastLook?: () => Promise<void>,
): Promise<FileStamp> {
  if (!pathname) throw new Error('[ERROR] Cannot save file without path.')
  const path = resolve(pathname)
  const bytes = typeof content === 'string' ? Buffer.from(content) : content
  return writes.take([path], () => replaceFile(path, bytes, lastLook))
}
