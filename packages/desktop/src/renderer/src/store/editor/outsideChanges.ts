/** What other programs do to the files of open documents. */
import { FILE_CHANGED, type IFileState, type RawDocument, type WatcherChange } from '../../../../common/records'
import { bus } from '../../bus'
import { t } from '../../i18n'
import { ipc } from '../../services/bridge'
import { notification } from '../../services/notification'
import { forgetHistories, resetSyntheticHistory } from '../../util/contentIds'
import { debouncedSendBufferedState } from '../bufferedState'
import { usePreferencesStore } from '../preferences'
import { createDocumentState, defaultFileState } from '../tabs'
import { type AutoSave, requestSave } from './autoSave'
import type { Edits } from './edits'
import type { Opening } from './opening'
import type { EditorState } from './state'

interface DiskChange {
  pathname: string
  data: RawDocument
}

export function createOutsideChanges(
  state: EditorState,
  { cancelAutoSave }: AutoSave,
  { markUnsaved, markWritten }: Edits,
  { notifyMixedLineEndings }: Opening,
) {
  const { currentFile, findTabByPath, flushActiveEditor, pushTabNotification, dropTabNotification } = state

  /** Gives the tab the text on disk. In the shown tab that is one undo step. */
  function loadChange({ pathname, data }: DiskChange): void {
    const tab = findTabByPath(pathname)
    if (!tab) {
      console.error('loadChange: Cannot find tab in tab list.')
      notification
        .notify({
          title: t('store.editor.errorLoadingTabTitle'),
          message: t('store.editor.errorLoadingTabMessage'),
          type: 'error',
          time: 20_000,
          showConfirm: false,
        })
        .catch(() => {})
      return
    }
    const { id, notifications, scrollTop, history } = tab
    const entry = history.stack[history.index]
    const { blocks: _, ...loaded } = createDocumentState({ ...data, pathname }, id)
    Object.assign(tab, loaded, {
      notifications,
      scrollTop,
      history: entry ? { stack: [entry], index: 0 } : structuredClone(defaultFileState.history),
    })
    notifyMixedLineEndings(id, data)

    if (tab === currentFile.value) {
      resetSyntheticHistory(id, tab.markdown)
      const { markdown, cursor, vornaIndexCursor } = tab
      bus.emit('file-changed', {
        id,
        markdown,
        cursor,
        vornaIndexCursor,
        renderCursor: true,
        history: tab.history,
        scrollTop,
        isReload: true,
      })
    } else forgetHistories(id)
    debouncedSendBufferedState()
  }

  const isSameFormat = (tab: IFileState, data: RawDocument): boolean =>
    tab.lineEnding === data.lineEnding &&
    tab.encoding.encoding === data.encoding.encoding &&
    tab.encoding.isBom === data.encoding.isBom

  function handleRemoval(tab: IFileState): void {
    markUnsaved(tab)
    pushTabNotification({
      tabId: tab.id,
      msg: t('store.editor.fileRemovedOnDisk', { name: tab.filename }),
      style: 'warn',
      showConfirm: true,
      exclusiveType: FILE_CHANGED,
      action: (confirmed) => {
        if (!confirmed) return
        flushActiveEditor()
        requestSave('ov::response-file-save', tab)
      },
    })
    debouncedSendBufferedState()
  }

  function handleChange(tab: IFileState, change: DiskChange): void {
    const { data } = change
    if (data.markdown === tab.markdown) {
      // Removed and written again, as many programs save: the disk holds what the tab does.
      dropTabNotification(tab, FILE_CHANGED)
      if (!tab.isSaved && isSameFormat(tab, data)) markWritten(tab, data.markdown)
      return
    }
    if (usePreferencesStore().autoSave) {
      cancelAutoSave(tab.id)
      if (tab.isSaved) {
        loadChange(change)
        return
      }
    }
    // A tab in which nobody typed has nothing to be saved: closing it leaves the newer text in the file.
    pushTabNotification({
      tabId: tab.id,
      msg: t('store.editor.fileChangedOnDisk', { name: tab.filename }),
      showConfirm: true,
      exclusiveType: FILE_CHANGED,
      action: (confirmed) => {
        if (confirmed) loadChange(change)
        else debouncedSendBufferedState()
      },
    })
    debouncedSendBufferedState()
  }

  function LISTEN_FOR_FILE_CHANGE(): void {
    ipc.on('ov::update-file', (_event, { type, change }: WatcherChange) => {
      // What was typed in this frame decides whether the tab is still as saved.
      flushActiveEditor()
      const tab = findTabByPath(change.pathname)
      if (!tab) {
        console.error(`LISTEN_FOR_FILE_CHANGE: Cannot find tab for path "${change.pathname}".`)
        return
      }
      if (type === 'unlink') handleRemoval(tab)
      else if ((type === 'add' || type === 'change') && change.data)
        handleChange(tab, { pathname: change.pathname, data: change.data })
      else console.error(`LISTEN_FOR_FILE_CHANGE: Invalid type "${type}"`)
    })
  }

  return { loadChange, LISTEN_FOR_FILE_CHANGE }
}
