/** Completes the path of an image while it is typed: folders and images of the folder named so far. */
import { readdir } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, normalize, sep } from 'node:path'
import Fuse from 'fuse.js'
import { IMAGE_EXTENSIONS } from '../../common/filesystem'
import type { ImagePathItem } from '../../common/records'
import { handleMessage } from '../ipc'
import { log } from '../logger'

const BLACK_LIST: readonly string[] = ['$RECYCLE.BIN']

export function registerImagePathHandlers(): void {
  handleMessage('ov::ask-for-image-auto-path', (_win, pathname, src) => complete(pathname, src))
}

async function complete(pathname: string, src: string): Promise<ImagePathItem[]> {
  if (!src) return []
  const path = isAbsolute(src) ? normalize(src) : join(dirname(pathname), src)
  try {
    return path.endsWith(sep)
      ? await searchFilesAndDir(path.slice(0, -1) || sep, '')
      : await searchFilesAndDir(dirname(path), basename(path))
  } catch (error) {
    log.error('Cannot list the folder of an image path:', error)
    return []
  }
}

/** All entries in the order of the folder, or those that fit what was typed of a name, best first. */
async function searchFilesAndDir(folder: string, name: string): Promise<ImagePathItem[]> {
  const items = await listFolder(folder)
  if (!name) return items
  // Any place in the name will do, but the nearer its beginning the better.
  const options = { keys: ['file' as const], threshold: 0.3, distance: 1000 }
  return new Fuse(items, options).search(name).map(({ item }) => item)
}

async function listFolder(folder: string): Promise<ImagePathItem[]> {
  const entries = await readdir(folder, { withFileTypes: true })
  return entries.flatMap((entry): ImagePathItem[] => {
    if (BLACK_LIST.includes(entry.name)) return []
    if (entry.isDirectory()) return [{ file: entry.name, type: 'directory' }]
    return entry.isFile() && isImageName(entry.name) ? [{ file: entry.name, type: 'image' }] : []
  })
}

function isImageName(name: string): boolean {
  const lower = name.toLowerCase()
  return IMAGE_EXTENSIONS.some((extension) => lower.endsWith(extension))
}
