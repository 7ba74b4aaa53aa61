import { resolve } from 'node:path'
import type { FileStamp } from './fileStamp'
import { replaceFile } from './replaceFile'
import { Turns } from './turns'

const writes = new Turns()
const stamps = new Map<string, FileStamp>()

/** The file holds its old or its new content whole, even when the process dies. Missing folders are made. */
export async function writeFile(
  pathname: string,
  content: string | Uint8Array,
  extension?: string,
  encoding: BufferEncoding = 'utf-8',
  lastLook?: () => Promise<void>,
): Promise<void> {
  if (!pathname) throw new Error('[ERROR] Cannot save file without path.')
  const path = resolve(!extension || pathname.endsWith(extension) ? pathname : pathname + extension)
  const bytes = typeof content === 'string' ? Buffer.from(content, encoding) : content
  await writes.take([path], async () => {
    stamps.set(path, await replaceFile(path, bytes, lastLook))
  })
}

/** How this process last left the file; undefined when it never wrote it. */
export const getWrittenStamp = (path: string): FileStamp | undefined => stamps.get(resolve(path))
