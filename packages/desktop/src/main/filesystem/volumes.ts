import { existsSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'

/** On which disk the folders of documents were when these were last read or written. */
const disks = new Map<string, number>()

export async function noteVolume(path: string): Promise<void> {
  const folder = await stat(dirname(resolve(path))).catch(() => undefined)
  if (folder) disks.set(resolve(path), folder.dev)
}

/**
 * The document's folder is not there, or is the empty place of a disk that was taken out. What is written there
 * would lie hidden under the disk once it is back.
 */
export function hasVolumeGone(path: string): boolean {
  if (existsSync(path)) return false
  const folder = statSync(dirname(path), { throwIfNoEntry: false })
  const known = disks.get(resolve(path))
  return !folder || (known !== undefined && folder.dev !== known)
}
