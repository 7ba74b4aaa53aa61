/** The files and folders that were opened last, newest first. */
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { isDirectory2, isFile2 } from '../filesystem'
import { readSmallFile, writeSmallFile } from '../filesystem/smallFiles'
import { log } from '../logger'

const MAX_RECENTLY_USED_DOCUMENTS = 12

/** Without those that have gone. */
export function readRecentDocuments(file: string): string[] {
  if (!isFile2(file)) return []
  try {
    const stored: unknown = JSON.parse(readSmallFile(file))
    if (!Array.isArray(stored)) throw new Error('The file holds no list.')
    const exists = (path: unknown): path is string =>
      typeof path === 'string' && path !== '' && (isFile2(path) || isDirectory2(path))
    return stored.filter(exists).slice(0, MAX_RECENTLY_USED_DOCUMENTS)
  } catch (error) {
    log.error('Error while read recently used documents:', error)
    return []
  }
}

export const putFirst = (path: string, documents: readonly string[]): string[] =>
  [path, ...documents.filter((other) => other !== path)].slice(0, MAX_RECENTLY_USED_DOCUMENTS)

/** A list that cannot be written is missed at the next start, and by nobody before. */
export function writeRecentDocuments(file: string, documents: readonly string[]): void {
  try {
    mkdirSync(dirname(file), { recursive: true })
    writeSmallFile(file, JSON.stringify(documents, null, 2))
  } catch (error) {
    log.error('The recently used documents could not be stored:', error)
  }
}
