import { lstatSync, renameSync, statSync } from 'node:fs'

/** For what somebody else has put in the place of something of ours: it is kept, under another name. */
export function moveAside(path: string): void {
  renameSync(path, `${path}.${Date.now()}.damaged`)
}

/** A file, or a link that leads nowhere, would keep the folder from being made. */
export function clearForFolder(path: string): void {
  const isTaken = lstatSync(path, { throwIfNoEntry: false }) !== undefined
  if (isTaken && !statSync(path, { throwIfNoEntry: false })?.isDirectory()) moveAside(path)
}
