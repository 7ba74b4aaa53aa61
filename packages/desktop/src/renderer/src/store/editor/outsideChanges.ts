/** What other programs do to the files of open documents. */
import { FILE_CHANGED, type RawDocument, type WatcherChange } from '../../../../common/records'
import { bus } from '../../bus'
import type { OpenDocument } from '../../documents/openDocument'
import { countText } from '../../documents/wordCounter'
import { t } from '../../i18n'
import { ipc } from '../../services/bridge'
import { afterComposition } from '../../util/composition'
import { mergeTexts } from '../../util/mergeTexts'
import { usePreferencesStore } from '../preferences'
import { SAVE_FAILURE } from '../tabs'
import { type AutoSave, requestSave } from './autoSave'
import type { Edits } from './edits'
import type { Opening } from './opening'
import type { EditorState } from './state'

export function createOutsideChanges(
  state: EditorState,
  { cancelAutoSave, scheduleAutoSave }: AutoSave,
  { markUnsaved, markWritten }: Edits,
  { notifyMixedLineEndings }: Opening,
) {
  const { currentFile, findTabByPath, flushActiveEditor, pushTabNotification, dropTabNotification } = state

  /**
   * Gives the tab the text on disk, or one that it was merged into. That is no edit of the writer's, unless he has
   * given up his own text for it.
   */
  function loadChange(tab: OpenDocument, data: RawDocument, { markdown = data.markdown, isChosen = false } = {}): void {
    const { id, markdown: before } = tab
    const { trimTrailingNewline } = data
    Object.assign(tab, { markdown, wordCount: countText(markdown), trimTrailingNewline })
    followFile(tab, data)
    notifyMixedLineEndings(id, data)
    if (tab === currentFile.value)
      bus.emit('file-changed', { id, markdown, before, isReload: true, ...(isChosen && { isChosen }) })
    else bus.emit('file-changed-aside', { id, before })
  }

  /** The file holds a text that the tab knows, perhaps in another form. */
  function followFile(
    tab: OpenDocument,
    { markdown, encoding, lineEnding, adjustLineEndingOnSave }: RawDocument,
  ): void {
    Object.assign(tab, { encoding, lineEnding, adjustLineEndingOnSave })
    markWritten(tab, markdown)
    scheduleAutoSave(tab)
  }

  /** It comes first: until it is answered nothing is saved, so an earlier failure says nothing any more. */
  function ask(tab: OpenDocument, question: Omit<Parameters<typeof pushTabNotification>[0], 'tabId'>): void {
    dropTabNotification(tab, SAVE_FAILURE)
    pushTabNotification({ tabId: tab.id, showConfirm: true, exclusiveType: FILE_CHANGED, ...question })
  }

  function handleRemoval(tab: OpenDocument): void {
    markUnsaved(tab)
    ask(tab, {
      msg: t('store.editor.fileRemovedOnDisk', { name: tab.filename }),
      style: 'warn',
      action: (confirmed) => {
        if (!confirmed) return
        flushActiveEditor()
        requestSave('ov::response-file-save', tab)
      },
    })
  }

  function handleChange(tab: OpenDocument, data: RawDocument): void {
    const old = tab.diskText
    // Converted, or removed and written again, as many programs save.
    if (data.markdown === tab.markdown || data.markdown === old) {
      followFile(tab, data)
      return
    }
    const isEdited = tab.markdown !== old
    if (!isEdited && usePreferencesStore().autoSave) {
      loadChange(tab, data)
      return
    }
    const merged = isEdited && old !== undefined ? mergeTexts(old, tab.markdown, data.markdown) : undefined
    if (merged !== undefined) {
      loadChange(tab, data, { markdown: merged })
      return
    }
    cancelAutoSave(tab)
    askAboutChange(tab, data, isEdited)
  }

  /** A tab in which nobody typed has nothing to be saved: closing it leaves the newer text in the file. */
  function askAboutChange(tab: OpenDocument, data: RawDocument, isEdited: boolean): void {
    const { filename: name } = tab
    const action = (confirmed: boolean) => {
      if (confirmed) loadChange(tab, data, { isChosen: isEdited })
    }
    if (!isEdited) {
      ask(tab, { action, msg: t('store.editor.fileChangedOnDisk', { name }) })
      return
    }
    ask(tab, {
      action,
      msg: t('store.editor.fileChangedTwice', { name }),
      confirmText: t('store.editor.discardMine'),
      alternative: {
        text: t('store.editor.discardTheirs'),
        action: () => {
          flushActiveEditor()
          requestSave('ov::response-file-save', tab)
        },
      },
    })
  }

  function fileChanged({ type, change }: WatcherChange): void {
    const tab = findTabByPath(change.pathname)
    if (!tab) {
      console.error(`LISTEN_FOR_FILE_CHANGE: Cannot find tab for path "${change.pathname}".`)
      return
    }
    // What was typed in this frame decides whether the tab is still as saved. Another tab's file disturbs nobody.
    if (tab === currentFile.value) flushActiveEditor()
    if (type === 'unlink') handleRemoval(tab)
    else if ((type === 'add' || type === 'change') && change.data) handleChange(tab, change.data)
    else console.error(`LISTEN_FOR_FILE_CHANGE: Invalid type "${type}"`)
  }

  return { listen: () => ipc.on('ov::update-file', (_event, change) => afterComposition(() => fileChanged(change))) }
}
