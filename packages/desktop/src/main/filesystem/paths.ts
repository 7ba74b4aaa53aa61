/**
 * What a path names on disk. The questions come while the application starts or a user waits for an
 * answer to a click, and touch a status record only, so they are synchronous. None of them throws.
 */
import { lstatSync, readlinkSync, type Stats, statSync } from 'node:fs'
import { dirname, isAbsolute, relative, resolve } from 'node:path'
import { hasImageExtension, hasMarkdownExtension } from '../../common/filesystem'

const status = (path: string): Stats | undefined => {
  try {
    return path ? lstatSync(path) : undefined
  } catch {
    return undefined
  }
}

export const isFile = (path: string): boolean => status(path)?.isFile() ?? false
export const isDirectory = (path: string): boolean => status(path)?.isDirectory() ?? false
export const isSymbolicLink = (path: string): boolean => status(path)?.isSymbolicLink() ?? false

/** One step only: a link to a link leads nowhere that a document is looked for. */
function linkTarget(link: string): string {
  try {
    return resolve(dirname(link), readlinkSync(link))
  } catch {
    // Removed since we looked.
    return ''
  }
}

const followed = (path: string): string => (isSymbolicLink(path) ? linkTarget(path) : path)

/** A regular file, or a link to one. */
export const isFile2 = (path: string): boolean => isFile(followed(path))
/** A folder, or a link to one. */
export const isDirectory2 = (path: string): boolean => isDirectory(followed(path))

/** A device, a pipe or a socket, or a link to one: whoever reads it may never come to an end. */
export function isStream(path: string): boolean {
  try {
    const target = statSync(path)
    return !target.isFile() && !target.isDirectory()
  } catch {
    return false
  }
}

export const isMarkdownFile = (path: string): boolean => hasMarkdownExtension(path) && isFile2(path)
export const isImageFile = (path: string): boolean => hasImageExtension(path) && isFile(path)

/** The absolute path behind at most one link; empty when the link leads nowhere. */
export function normalizeAndResolvePath(path: string): string {
  if (!isSymbolicLink(path)) return resolve(path)
  const target = linkTarget(path)
  if (isFile(target) || isDirectory(target)) return target
  console.error(`Cannot resolve link target "${path}" (${target}).`)
  return ''
}

export interface OpenPathInfo {
  isDir: boolean
  path: string
}

/** What may be opened: a folder or a Markdown file. Everything else is null. */
export function normalizeMarkdownPath(path: string): OpenPathInfo | null {
  const isDir = isDirectory2(path)
  if (!isDir && !isMarkdownFile(path)) return null
  const resolved = normalizeAndResolvePath(path)
  if (resolved) return { isDir, path: resolved }
  console.error(`[ERROR] Cannot resolve "${path}".`)
  return null
}

/** True for two spellings of one entry, on a file system that ignores letter case. */
function isSameEntry(a: string, b: string): boolean {
  const first = lstatSync(a)
  const second = lstatSync(b)
  return first.ino === second.ino && first.dev === second.dev
}

/** Both paths are normalised already. */
export function isSamePathSync(a: string, b: string): boolean {
  if (!a || !b || a.length !== b.length) return false
  if (a === b) return true
  if (a.toLowerCase() !== b.toLowerCase()) return false
  try {
    return isSameEntry(a, b)
  } catch {
    return false
  }
}

/** Strictly below the folder. */
export function isChildOfDirectory(folder: string, path: string): boolean {
  if (!folder || !path) return false
  const way = relative(folder, path)
  return way !== '' && !way.startsWith('..') && !isAbsolute(way)
}
