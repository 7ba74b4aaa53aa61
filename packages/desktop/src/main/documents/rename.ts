/*
 * Gives a document's file a new path, taken from the request or picked by the user. Both ways end
 * in `changePath`, which moves the entry, tells the page its new path and name, and logs and
 * reports a failure instead of passing it to the caller.
 */
import { existsSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import type { Win } from 'runtime'
import { app } from '../application'
import { isDirectory2, isSamePathSync } from '../filesystem'
import { moveEntry } from '../filesystem/move'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { tellFailure } from '../tellFailure'
import { movePath } from './fileTurns'
import { askForPath, completeName, confirmReplacement } from './targetPath'

interface RenameRequest {
  id: string
  pathname: string
  newPathname: string
}

export async function renameDocument(win: Win, { id, pathname, newPathname }: RenameRequest): Promise<void> {
  if (newPathname === pathname) return
  const target = completeName(newPathname)
  // Another spelling of the same name is the file itself where letter case does not count.
  const isOther = existsSync(target) && !isDirectory2(target) && !isSamePathSync(resolve(pathname), target)
  // A folder at the target raises no question here; `changePath` refuses it.
  if (isOther && !(await confirmReplacement(win, target))) return
  await changePath(win, id, pathname, target)
}

export async function moveDocument(win: Win, { id, pathname }: { id: string; pathname: string }): Promise<void> {
  const target = await askForPath(win, pathname)
  // No chosen path or the current one ends here, but a change of letter case alone still moves.
  if (target && target !== resolve(pathname)) await changePath(win, id, pathname, target)
}

async function changePath(win: Win, id: string, from: string, to: string): Promise<void> {
  try {
    await movePath(win, from, to, async () => {
      // Throwing here keeps the move and the push from running.
      if (isDirectory2(to)) throw new Error(`"${to}" is a folder.`)
      await moveEntry(from, to, true)
      // Before the answer to any later save.
      push(win, 'ov::set-pathname', { id, pathname: to, filename: basename(to) })
    })
    // Not reached when `movePath` rejects, so a failed move adds no recent entry.
    app.menu.addRecentlyUsedDocument(to)
  } catch (error) {
    const stack = error instanceof Error ? error.stack : String(error)
    log.error(`ov::rename: Cannot rename "${from}" to "${to}".\n${stack}`)
    tellFailure(win, t('dialog.saveFailure'), error)
  }
}
