/** What has become of the files of a window's tabs since its state was stored. */
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import {
  type BufferedRestoreWarning,
  type BufferedState,
  type BufferedTabState,
  FILE_CHANGED,
  type RawDocument,
  type WatcherChange,
} from '../../common/records'
import { applyChange } from '../../common/textChange'
import { app } from '../application'
import { loadDocument } from '../documents/load'
import { getReadStamp } from '../filesystem/markdown'
import { t } from '../i18n'
import { log } from '../logger'
import { tellFailure } from '../tellFailure'
import { openFilesOf } from '../watcher'

/**
 * Saved tabs show what is on disk now; unsaved ones keep their own text. Answers what their files hold that were
 * written since the state was stored, or about which the user had not decided then: saving the tab must not take
 * away another program's text unasked.
 */
export async function refreshTabs(win: Win, state: BufferedState, storedAt: number): Promise<WatcherChange[]> {
  const changes: WatcherChange[] = []
  const files = openFilesOf(win)
  // The change itself, told anew, brings a notice that can reload the tab.
  const isOpenQuestion = ({ exclusiveType }: BufferedRestoreWarning) => exclusiveType === FILE_CHANGED
  const undecided = new Set(state.restoreWarnings.filter(isOpenQuestion).map(({ tabId }) => tabId))
  state.restoreWarnings = state.restoreWarnings.filter((warning) => !isOpenQuestion(warning))

  const refresh = async (tab: BufferedTabState): Promise<BufferedTabState> => {
    const { pathname } = tab
    if (!pathname) return tab
    try {
      // What was stored by an earlier version may not say it.
      const doc = await loadDocument(pathname, tab.encoding?.encoding)
      if (!files?.paths.includes(pathname)) files?.add(pathname, getReadStamp(doc))
      app.menu.addRecentlyUsedDocument(pathname)
      if (tab.isSaved) return fromDisk(tab, doc)
      const { mtimeMs } = await stat(pathname)
      // Programs that copy files often keep the old time.
      const isNews = tab.toDisk ? doc.markdown !== applyChange(tab.markdown, tab.toDisk) : mtimeMs > storedAt
      if (isNews || undecided.has(tab.id)) changes.push({ type: 'change', change: { pathname, mtimeMs, data: doc } })
      return tab
    } catch (error) {
      log.error(`Cannot open "${pathname}":`, error)
      if (!files?.paths.includes(pathname)) files?.add(pathname)
      // An automatic save does not bring it back; the question whether to write it stays with the tab.
      const isMissing = !existsSync(pathname)
      if (isMissing) changes.push({ type: 'unlink', change: { pathname } })
      else await files?.find(pathname)?.unreadable()
      const title = isMissing ? 'dialog.fileMissing' : 'dialog.cannotOpenTab'
      tellFailure(win, t(title, { name: escapeHtml(tab.filename) }), error, true)
      return { ...tab, isSaved: false }
    }
  }
  state.tabs = await Promise.all(state.tabs.map(refresh))
  return changes
}

function fromDisk(tab: BufferedTabState, doc: RawDocument): BufferedTabState {
  const { markdown, encoding, lineEnding, trimTrailingNewline, adjustLineEndingOnSave } = doc
  return { ...tab, markdown, encoding, lineEnding, trimTrailingNewline, adjustLineEndingOnSave }
}
