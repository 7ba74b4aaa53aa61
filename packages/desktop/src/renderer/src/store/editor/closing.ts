/** Closing tabs and the window with unsaved text in them, and bringing a window back. */
import { pick } from 'es-toolkit'
import { watch } from 'vue'
import {
  type BufferedRestoreWarning,
  type BufferedState,
  type BufferedTabState,
  LONG_TEXT,
  type SaveRequest,
  type TextChange,
} from '../../../../common/records'
import { applyChange } from '../../../../common/textChange'
import { bus } from '../../bus'
import type { OpenDocument } from '../../documents/openDocument'
import { fileUtils, ipc } from '../../services/bridge'
import { findChange } from '../../util/findChange'
import {
  debouncedSendBufferedState,
  type EditorPart,
  hasUnsentTexts,
  keepDocuments,
  sendBufferedState,
  sendTextsBeforeSaving,
} from '../bufferedState'
import { useLayoutStore } from '../layout'
import { usePreferencesStore } from '../preferences'
import { useProjectStore } from '../project'
import { createDocumentState, waitsForDecision } from '../tabs'
import { type AutoSave, projectFolder } from './autoSave'
import type { Opening } from './opening'
import { createSaveRequest, findSent } from './sentTexts'
import type { EditorState } from './state'

/** What a tab has again after a restart. */
const DOCUMENT = [
  'id',
  'pathname',
  'filename',
  'markdown',
  'isSaved',
  'encoding',
  'lineEnding',
  'trimTrailingNewline',
  'adjustLineEndingOnSave',
  'wordCount',
] as const satisfies ReadonlyArray<keyof BufferedTabState>
/** They are read when the state is built, and no reason to do so. */
const PLACES = ['cursor', 'readingPlace', 'inSight'] as const satisfies ReadonlyArray<keyof BufferedTabState>

export function createClosing(
  state: EditorState,
  { scheduleAutoSave, isOnItsWay, saveWaiting }: AutoSave,
  { FORCE_CLOSE_TAB, CLOSE_TABS, UPDATE_CURRENT_FILE }: Opening,
) {
  const { currentFile, tabs, findTab, findTabByPath } = state
  const { flushActiveEditor, showCurrentFile, UPDATE_TOC, pushTabNotification } = state

  /** The main process asks, and answers with the tabs to close. */
  function CLOSE_UNSAVED_TAB(tab: OpenDocument): void {
    sendTextsBeforeSaving()
    ipc.send('ov::save-and-close-tabs', [createSaveRequest(tab, { closesTab: true })])
  }
  function CLOSE_TAB(tab: OpenDocument | null = currentFile.value): void {
    if (!tab) return
    if (tab === currentFile.value) flushActiveEditor()
    if (tab.isSaved) FORCE_CLOSE_TAB(tab)
    else if (isOnItsWay(tab)) void saveAndClose(tab)
    else CLOSE_UNSAVED_TAB(tab)
  }
  async function saveAndClose(tab: OpenDocument): Promise<void> {
    tab.isLeaving = true
    await saveWaiting([tab])
    tab.isLeaving = false
    if (tab.isSaved) FORCE_CLOSE_TAB(tab)
    else if (findTab(tab.id)) {
      UPDATE_CURRENT_FILE(tab)
      CLOSE_UNSAVED_TAB(tab)
    }
  }
  /** By a key: whoever goes on at once means the next document, also while this one is still being written. */
  function CLOSE_CURRENT_TAB(): void {
    flushActiveEditor()
    const tab = currentFile.value
    if (tab && !tab.isSaved && isOnItsWay(tab)) {
      const place = tabs.value.indexOf(tab)
      const stays = (other: OpenDocument) => other !== tab && !other.isLeaving
      const next = tabs.value.slice(place).find(stays) ?? tabs.value.slice(0, place).findLast(stays)
      if (next) UPDATE_CURRENT_FILE(next)
    }
    CLOSE_TAB(tab)
  }
  /** The main process asks about one unsaved tab after the other. */
  function closeEach(list: OpenDocument[]): void {
    flushActiveEditor()
    const firstAsked = list.find((tab) => !tab.isSaved && !isOnItsWay(tab))
    if (firstAsked) UPDATE_CURRENT_FILE(firstAsked)
    for (const tab of list) CLOSE_TAB(tab)
  }
  function showAsked(requestId: string): void {
    const tab = findSent(tabs.value, requestId)?.tab
    if (tab) UPDATE_CURRENT_FILE(tab)
  }
  const CLOSE_OTHER_TABS = (tab: OpenDocument): void => closeEach(tabs.value.filter(({ id }) => id !== tab.id))
  const CLOSE_ALL_TABS = (): void => closeEach(tabs.value)
  function CLOSE_SAVED_TABS(): void {
    flushActiveEditor()
    closeEach(tabs.value.filter((tab) => tab.isSaved))
  }

  /** The answer names the requests. A tab that was written and edited since then stays. */
  function closeAnswered(requestIds: string[]): void {
    flushActiveEditor()
    const closing = requestIds.flatMap((requestId) => {
      const found = findSent(tabs.value, requestId)
      const tab = found?.tab ?? findTab(requestId)
      return tab && (tab.isSaved || !found?.sent.isWritten) ? [tab.id] : []
    })
    if (closing.length > 0) CLOSE_TABS(closing)
  }

  /** True when everything, also what was typed while it was being stored, will be there at the next start. */
  async function storeState(): Promise<boolean> {
    for (;;) {
      flushActiveEditor()
      if (!(await sendBufferedState())) return false
      flushActiveEditor()
      if (!hasUnsentTexts()) return true
    }
  }

  let isClosing = false
  async function closeWindow(): Promise<void> {
    if (isClosing) return
    isClosing = true
    flushActiveEditor()
    await saveWaiting()
    const isStored = await storeState().catch((error: unknown) => {
      console.error('Failed to update buffered state before closing', error)
      return false
    })
    isClosing = false

    const unsaved = tabs.value.filter((tab) => !tab.isSaved)
    const returns = isStored && usePreferencesStore().startUpAction === 'restoreAll'
    if (unsaved.length === 0 || returns) ipc.send('ov::close-window')
    else {
      const documents: SaveRequest[] = unsaved.map((tab) => createSaveRequest(tab, { defaultPath: projectFolder() }))
      ipc.send('ov::close-window-confirm', documents)
    }
  }

  /** What the user has not decided by then is asked again at the next start. */
  const openQuestions = (): BufferedRestoreWarning[] =>
    tabs.value.flatMap(({ id: tabId, pathname, notifications }) =>
      notifications.filter(waitsForDecision).map(({ msg, showConfirm, style, exclusiveType }) => ({
        tabId,
        pathname,
        msg,
        showConfirm,
        style,
        exclusiveType,
      })),
    )
  /** After a restart another program's text in the file is told from the one that was edited here. */
  function findWayToDisk({ isSaved, pathname, markdown, diskText }: OpenDocument): TextChange | undefined {
    const toDisk = isSaved || !pathname || diskText === undefined ? undefined : findChange(markdown, diskText)
    return toDisk && toDisk.insert.length < LONG_TEXT ? toDisk : undefined
  }
  function CREATE_BUFFERED_STATE(): EditorPart {
    bus.emit('note-reading-place')
    return {
      currentFileId: currentFile.value?.id ?? null,
      tabs: tabs.value.map((tab) => ({ ...pick(tab, [...DOCUMENT, ...PLACES]), toDisk: findWayToDisk(tab) })),
      restoreWarnings: openQuestions(),
    }
  }
  keepDocuments(() => tabs.value, CREATE_BUFFERED_STATE)
  watch(
    () => [currentFile.value, tabs.value.map((tab) => pick(tab, [...DOCUMENT, 'diskText'])), openQuestions()],
    () => debouncedSendBufferedState(),
  )

  function restoreTab(stored: BufferedTabState): OpenDocument {
    const tab = createDocumentState(stored)
    const { markdown, readingPlace, inSight, toDisk } = stored
    Object.assign(tab, { readingPlace, inSight })
    if (toDisk && !tab.isSaved) {
      tab.diskText = applyChange(markdown, toDisk)
      // Perhaps it was unsaved for its format alone.
      tab.mustWrite = true
    }
    return tab
  }

  /** The stored tabs take the place of all others but those that came to be used while they were loading. */
  function RESTORE_BUFFERED_STATE(stored: BufferedState): void {
    flushActiveEditor()
    const previous = currentFile.value
    const restored = new Map(stored.tabs.map((tab) => [tab.id, restoreTab(tab)]))
    useProjectStore().RESTORE_BUFFERED_STATE(stored.project)
    useLayoutStore().RESTORE_BUFFERED_STATE(stored.layout)

    const isRestored = ({ pathname }: OpenDocument): boolean =>
      [...restored.values()].some((tab) => fileUtils.isSamePathSync(tab.pathname, pathname))
    const kept = tabs.value.filter((tab) => !tab.isSaved || (tab.pathname !== '' && !isRestored(tab)))
    tabs.value = [...restored.values(), ...kept]
    currentFile.value = restored.get(stored.currentFileId ?? '') ?? tabs.value[0] ?? null
    UPDATE_TOC([])
    // Without a tab there is no editor yet, and a new one starts from the current tab.
    if (previous) showCurrentFile()

    for (const { tabId, pathname, msg, showConfirm, style, exclusiveType } of stored.restoreWarnings) {
      const tab = (tabId && restored.get(tabId)) || findTabByPath(pathname)
      if (tab) pushTabNotification({ tabId: tab.id, msg, showConfirm, style, exclusiveType })
    }
    for (const tab of restored.values()) scheduleAutoSave(tab)
  }

  return {
    CLOSE_TAB,
    CLOSE_CURRENT_TAB,
    CLOSE_UNSAVED_TAB,
    CLOSE_OTHER_TABS,
    CLOSE_SAVED_TABS,
    CLOSE_ALL_TABS,
    CREATE_BUFFERED_STATE,
    RESTORE_BUFFERED_STATE,
    listen() {
      ipc.on('ov::force-close-tabs-by-id', (_event, requestIds) => closeAnswered(requestIds))
      ipc.on('ov::show-asked-tab', (_event, requestId) => showAsked(requestId))
      ipc.on('ov::ask-for-close', () => void closeWindow())
      ipc.on('ov::load-state', (_event, stored) => RESTORE_BUFFERED_STATE(stored))
    },
  }
}
