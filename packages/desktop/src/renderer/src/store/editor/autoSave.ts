import { watch } from 'vue'
import type { OpenDocument } from '../../documents/openDocument'
import { ipc } from '../../services/bridge'
import { sendTextsBeforeSaving } from '../bufferedState'
import { usePreferencesStore } from '../preferences'
import { useProjectStore } from '../project'
import { waitsForDecision } from '../tabs'
import { ANSWER_PATIENCE, createSaveRequest, isBeingWritten } from './sentTexts'
import type { EditorState } from './state'

/** Milliseconds: a disk that was full or away may be there again. */
const RETRY_PAUSE = 30_000

export const projectFolder = (): string => useProjectStore().projectTree?.pathname ?? ''

/** Asks for the tab's text to be written as it is now. */
export function requestSave(
  channel: 'ov::response-file-save' | 'ov::response-file-save-as',
  tab: OpenDocument,
  isAutomatic = false,
): void {
  sendTextsBeforeSaving()
  const defaultPath = projectFolder()
  const { id, filename, pathname, markdown, options, isContested } = createSaveRequest(tab, {
    defaultPath,
    isAutomatic,
  })
  ipc.send(channel, id, filename, pathname, markdown, options, defaultPath, isAutomatic, isContested)
}

export type AutoSave = ReturnType<typeof createAutoSave>

export function createAutoSave({ tabs }: EditorState) {
  function cancelAutoSave(tab: OpenDocument): void {
    clearTimeout(tab.saveTimer)
    tab.saveTimer = undefined
  }

  /** The wait may outlive a rename, a save or a change on disk: everything is read when it is over. */
  function startTimer(tab: OpenDocument, delay: number): void {
    cancelAutoSave(tab)
    tab.saveTimer = setTimeout(() => {
      tab.saveTimer = undefined
      if (isWaiting(tab)) requestSave('ov::response-file-save', tab, true)
    }, delay)
  }

  /** Writing a tab about which a notice asks would take from the user what it is about. */
  const isWaiting = (tab: OpenDocument): boolean =>
    usePreferencesStore().autoSave && !tab.isSaved && tab.pathname !== '' && !tab.notifications.some(waitsForDecision)

  /** It will be saved without a question. */
  const isOnItsWay = (tab: OpenDocument): boolean => !tab.isSaved && (isWaiting(tab) || isBeingWritten(tab))

  /**
   * Before tabs or the window close: what was typed in the last seconds waits no longer, and what is just being written
   * needs no question. What a slow disk has not written then stays stored, or is asked about.
   */
  async function saveWaiting(closing = tabs.value): Promise<void> {
    const waiting = closing.filter(isOnItsWay)
    for (const tab of waiting.filter(isWaiting)) {
      cancelAutoSave(tab)
      requestSave('ov::response-file-save', tab, true)
    }
    const isAnswered = (tab: OpenDocument) =>
      !isOnItsWay(tab) || tab.notifications.some(({ style }) => style === 'crit')
    const end = performance.now() + ANSWER_PATIENCE
    while (!waiting.every(isAnswered) && performance.now() < end)
      await new Promise((resolve) => setTimeout(resolve, 10))
  }

  /** After a save that failed nobody may come back to type. */
  function retryAutoSave(tab: OpenDocument): void {
    if (isWaiting(tab) && tab.saveTimer === undefined) startTimer(tab, RETRY_PAUSE)
  }

  /** After whatever left a tab unsaved: its wait begins anew. */
  function scheduleAutoSave(tab: OpenDocument): void {
    if (isWaiting(tab) && tabs.value.includes(tab)) startTimer(tab, usePreferencesStore().autoSaveDelay)
  }

  // Whoever switches it on means the documents that are open, too.
  watch(
    () => usePreferencesStore().autoSave,
    () => tabs.value.forEach(scheduleAutoSave),
  )

  return { cancelAutoSave, scheduleAutoSave, retryAutoSave, isOnItsWay, saveWaiting }
}
