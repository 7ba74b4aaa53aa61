/** Completes the path of an image while it is typed: folders and images of the folder named so far. */
import { type FSWatcher, watch } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, normalize, sep } from 'node:path'
import Fuse from 'fuse.js'
import { IMAGE_EXTENSIONS } from '../../common/filesystem'
import type { ImagePathItem } from '../../common/records'
import { handleMessage } from '../ipc'
import { log } from '../logger'

const BLACK_LIST: readonly string[] = ['$RECYCLE.BIN']

interface ListedFolder {
  watcher: FSWatcher
  items: Promise<ImagePathItem[]>
}
/** A list is kept only until a watch tells of a change: the folder itself may have been replaced. */
const folders = new Map<string, ListedFolder>()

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
  const items = await getItems(folder)
  if (!name) return items
  // Any place in the name will do, but the nearer its beginning the better.
  const options = { keys: ['file' as const], threshold: 0.3, distance: 1000 }
  return new Fuse(items, options).search(name).map(({ item }) => item)
}

function getItems(folder: string): Promise<ImagePathItem[]> {
  const listed = folders.get(folder)
  if (listed) return listed.items
  // The watch comes first, so that nothing can happen between it and the list.
  const watcher = watchDirectory(folder)
  const items = listFolder(folder)
  if (watcher) folders.set(folder, { watcher, items })
  items.catch(() => forget(folder))
  return items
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

function watchDirectory(folder: string): FSWatcher | undefined {
  // There a watch would keep the folders above it from being renamed.
  if (process.platform === 'win32') return undefined
  try {
    return watch(folder)
      .on('change', (event) => {
        if (event === 'rename') forget(folder)
      })
      .on('error', (error) => {
        log.error('imagePathAutoComplement::watchDirectory:', error)
        forget(folder)
      })
  } catch (error) {
    log.error('imagePathAutoComplement::watchDirectory:', error)
    return undefined
  }
}

function forget(folder: string): void {
  folders.get(folder)?.watcher.close()
  folders.delete(folder)
}

/** Stops every watch; the last window has closed. */
export function closeImagePathWatchers(): void {
  for (const folder of folders.keys()) forget(folder)
}
