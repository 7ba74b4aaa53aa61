/**
 * Save, save as, rename and move. The main process has the disk; the page learns from its answers what
 * is written there, and a tab counts as saved only while it holds exactly that.
 */
import { isEqual } from 'es-toolkit'
import { escapeHTML } from 'vorna/utils'
import type { Move, PathnameChange } from '../../../../common/records'
import { bus } from '../../bus'
import { isBlankText, type OpenDocument, type SentText } from '../../documents/openDocument'
import { t } from '../../i18n'
import { fileUtils, ipc, path } from '../../services/bridge'
import { notification } from '../../services/notification'
import { keepExtension } from '../../util/documentName'
import { sendTextsBeforeSaving } from '../bufferedState'
import { getOptionsFromState, nextUntitledName, SAVE_FAILURE, waitsForDecision } from '../tabs'
import { type AutoSave, projectFolder, requestSave } from './autoSave'
import type { Edits } from './edits'
import { isMovedWith } from './followingAddresses'
import { createMovedDocument } from './movedDocument'
import type { Opening } from './opening'
import { createSaveRequest, settleSent } from './sentTexts'
import type { EditorState } from './state'

/** Milliseconds. */
const OVERTAKEN_PAUSE = 1100

export function createSaving(
  state: EditorState,
  { cancelAutoSave, scheduleAutoSave, retryAutoSave }: AutoSave,
  edits: Edits,
  { UPDATE_CURRENT_FILE, FORCE_CLOSE_TAB, CLOSE_TABS }: Opening,
) {
  const { currentFile, tabs, findTab, flushActiveEditor, pushTabNotification } = state
  const { markUnsaved, markWritten } = edits
  const { followNewFile, followFile } = createMovedDocument(state, edits)

  /** The text is read after the flush: the last keystroke belongs to it. */
  function saveCurrentFile(channel: 'ov::response-file-save' | 'ov::response-file-save-as'): void {
    const tab = currentFile.value
    if (!tab) return
    flushActiveEditor()
    tab.isSaveAwaited = true
    requestSave(channel, tab)
  }
  const FILE_SAVE = (): void => saveCurrentFile('ov::response-file-save')
  const FILE_SAVE_AS = (): void => saveCurrentFile('ov::response-file-save-as')

  function ASK_FOR_SAVE_ALL(closeTabs: boolean): void {
    flushActiveEditor()
    sendTextsBeforeSaving()
    const pending = tabs.value.filter((tab) => !tab.isSaved || isBlankText(tab.markdown))
    const requests = () =>
      pending.map((tab) => createSaveRequest(tab, { defaultPath: projectFolder(), closesTab: closeTabs }))
    if (!closeTabs) ipc.send('ov::save-tabs', requests())
    else if (pending.length === 0) CLOSE_TABS(tabs.value.map(({ id }) => id))
    else {
      const documents = requests()
      CLOSE_TABS(tabs.value.filter((tab) => tab.isSaved).map(({ id }) => id))
      ipc.send('ov::save-and-close-tabs', documents)
    }
  }

  /** The file at the tab's path holds the text that was sent, in the format that was sent with it. */
  function confirmWritten(tab: OpenDocument, { markdown, options }: SentText): void {
    markWritten(tab, markdown)
    tab.failedText = undefined
    if (tab.isSaveAwaited) bus.emit('announce', t('sideBar.footer.saved'))
    tab.isSaveAwaited = false
    // Failures that were told before are over, and whoever saves has answered what a notice asks about the file.
    const others = tab.notifications.filter((notice) => notice.style !== 'crit' && !waitsForDecision(notice))
    tab.notifications.splice(0, tab.notifications.length, ...others)
    if (!isEqual(options, getOptionsFromState(tab))) markUnsaved(tab)
  }

  /** Its file now belongs to another tab. Text that is nowhere else stays, as a document without a file. */
  function giveUpFile(tab: OpenDocument): void {
    if (tab.isSaved) {
      FORCE_CLOSE_TAB(tab)
      return
    }
    cancelAutoSave(tab)
    ipc.send('ov::window-tab-closed', tab.pathname)
    tab.filename = nextUntitledName(tabs.value)
    tab.pathname = ''
    tab.diskText = ''
  }

  function changePathname({ id, pathname, filename }: PathnameChange): void {
    const answered = settleSent(tabs.value, id, true)
    const tab = answered?.tab ?? findTab(id)
    if (!tab) {
      console.error('[ERROR] Cannot change file path from unknown tab.')
      return
    }
    flushActiveEditor()
    for (const other of tabs.value)
      if (other !== tab && fileUtils.isSamePathSync(other.pathname, pathname)) giveUpFile(other)
    const from = tab.pathname
    tab.pathname = pathname
    tab.filename = filename
    // A rename or a move wrote no text: the tab is as saved as it was.
    if (answered) confirmWritten(tab, answered.sent)
    scheduleAutoSave(tab)
    if (answered || !from) followNewFile(tab, from)
    else followFile({ src: from, dest: pathname })
  }

  function confirmSaved(requestId: string): void {
    const { tab, sent } = settleSent(tabs.value, requestId, true) ?? {}
    // Renamed meanwhile: what was written is not the tab's file.
    if (tab && sent && tab.pathname === sent.pathname) confirmWritten(tab, sent)
  }

  /**
   * Where nothing is left to decide, both texts or forms being in the tab now, the wish to save still holds. The main
   * process takes what comes sooner for a text that was sent before the page heard of the change.
   */
  function saveOvertaken(requestId: string): void {
    const tab = settleSent(tabs.value, requestId, false)?.tab
    setTimeout(() => {
      if (!tab || !tabs.value.includes(tab) || tab.isSaved || !tab.pathname || tab.notifications.some(waitsForDecision))
        return
      flushActiveEditor()
      requestSave('ov::response-file-save', tab)
    }, OVERTAKEN_PAUSE)
  }

  function reportSaveFailure(requestId: string, message: string, isCharacterMissing = false): void {
    const answered = settleSent(tabs.value, requestId, false)
    if (!answered) {
      notification.notify({
        title: t('dialog.saveFailure'),
        message: escapeHTML(message),
        type: 'error',
        time: 20_000,
      })
      return
    }
    const { tab, sent } = answered
    // Saved in another place meanwhile: the one that failed is not the tab's any more.
    if (tab.isSaved && tab.pathname !== sent.pathname) return
    markUnsaved(tab)
    if (!isCharacterMissing) retryAutoSave(tab)
    const isTold = sent.isAutomatic && tab.failedText === sent.markdown
    tab.failedText = sent.markdown
    if (isTold) return
    const msg = t('store.editor.errorWhileSaving', { msg: message })
    // The next auto-save fails in the same way.
    pushTabNotification({
      tabId: tab.id,
      msg,
      style: 'crit',
      exclusiveType: SAVE_FAILURE,
      ...(isCharacterMissing && {
        showConfirm: true,
        confirmText: t('store.editor.saveAsUtf8'),
        action: (isConfirmed: boolean) => {
          if (isConfirmed) saveAsUtf8(tab)
        },
      }),
    })
  }

  /** Every character has its place there. */
  function saveAsUtf8(tab: OpenDocument): void {
    flushActiveEditor()
    tab.encoding = { encoding: 'utf8', isBom: false }
    requestSave('ov::response-file-save', tab)
  }

  /** What has no file yet gets its name and its place by being saved. */
  function withFile(next: (tab: OpenDocument) => void): void {
    const tab = currentFile.value
    if (!tab) return
    if (!tab.pathname) {
      FILE_SAVE()
      return
    }
    flushActiveEditor()
    next(tab)
  }
  const MOVE_FILE_TO = (): void =>
    withFile(({ id, pathname }) => ipc.send('ov::response-file-move-to', { id, pathname }))
  const RESPONSE_FOR_RENAME = (): void => withFile(() => bus.emit('rename'))
  /** Another tab may have come to the front while the name was typed. */
  function RENAME(name: string, tab = currentFile.value): void {
    const newFilename = tab && keepExtension(name, tab.filename)
    if (!newFilename || tab.filename === newFilename) return
    const { id, pathname } = tab
    ipc.send('ov::rename', { id, pathname, newPathname: path.join(path.dirname(pathname), newFilename) })
  }
  function RENAME_FILE(tab: OpenDocument): void {
    UPDATE_CURRENT_FILE(tab)
    bus.emit('rename')
  }

  /** The side bar has renamed a file or a folder: its tabs, and those of the files in it, follow. */
  function RENAME_IF_NEEDED({ src, dest }: Move): void {
    for (const tab of tabs.value) {
      if (!isMovedWith({ src, dest }, tab.pathname)) continue
      const from = tab.pathname
      tab.pathname = dest + from.slice(src.length)
      tab.filename = path.basename(tab.pathname)
      ipc.send('ov::window-add-file-path', tab.pathname, from)
      scheduleAutoSave(tab)
    }
    followFile({ src, dest })
  }

  function SET_SAVE_STATUS_WHEN_REMOVE({ pathname }: { pathname: string }): void {
    for (const tab of tabs.value) if (tab.pathname === pathname) markUnsaved(tab)
  }

  return {
    FILE_SAVE,
    FILE_SAVE_AS,
    ASK_FOR_SAVE_ALL,
    MOVE_FILE_TO,
    RESPONSE_FOR_RENAME,
    RENAME,
    RENAME_FILE,
    RENAME_IF_NEEDED,
    SET_SAVE_STATUS_WHEN_REMOVE,
    listen() {
      bus.on('project:file-removed', SET_SAVE_STATUS_WHEN_REMOVE)
      bus.on('project:renamed', RENAME_IF_NEEDED)
      ipc.on('ov::follow-move', (_event, move) => followFile(move))
      ipc.on('ov::set-pathname', (_event, change) => changePathname(change))
      ipc.on('ov::tab-saved', (_event, requestId) => confirmSaved(requestId))
      ipc.on('ov::tab-save-overtaken', (_event, requestId) => saveOvertaken(requestId))
      ipc.on('ov::tab-save-failure', (_event, ...failure) => reportSaveFailure(...failure))
    },
  }
}
