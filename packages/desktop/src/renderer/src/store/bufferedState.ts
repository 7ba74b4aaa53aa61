/**
 * The buffered window state: tabs, texts, folder and layout, kept by the main process, so that a window
 * comes back after a restart or a crash with everything that was in it. Layout and folder are watched; the
 * documents stand above this file, hand in their part and say when it has changed.
 */
import { watch } from 'vue'
import type { BufferedState } from '../../../common/records'
import type { OpenDocument } from '../documents/openDocument'
import { ipc } from '../services/bridge'
import { forgetKnownTexts, withoutKnownTexts } from './knownTexts'
import { useLayoutStore } from './layout'
import { useProjectStore } from './project'

const BUFFERED_STATE_VERSION = 1
const BUFFERED_STATE_DEBOUNCE_MS = 1000
/** Text that exists only in this page leaves it after this time, however long the writer goes on typing. */
const TEXT_AT_RISK_MS = 700

export type EditorPart = Pick<BufferedState, 'currentFileId' | 'tabs' | 'restoreWarnings'>

let createDocumentsPart: (() => EditorPart) | undefined
let openDocuments: () => readonly OpenDocument[] = () => []
export function keepDocuments(documents: typeof openDocuments, createPart: () => EditorPart): void {
  openDocuments = documents
  createDocumentsPart = createPart
}

function createBufferedState(): BufferedState | null {
  if (!createDocumentsPart) return null
  return {
    version: BUFFERED_STATE_VERSION,
    ...createDocumentsPart(),
    project: useProjectStore().CREATE_BUFFERED_STATE(),
    layout: useLayoutStore().CREATE_BUFFERED_STATE(),
  }
}

let textChanges = 0
let sentTextChanges = 0

/** Whether a text has changed since the last snapshot was built. */
export const hasUnsentTexts = (): boolean => sentTextChanges !== textChanges

/** False when the main process keeps no state for this window. */
export async function sendBufferedState(): Promise<boolean> {
  const state = createBufferedState()
  if (!state) return false
  sentTextChanges = textChanges
  try {
    return await ipc.invoke('update-buffer-state', withoutKnownTexts(state, openDocuments()))
  } catch (error) {
    forgetKnownTexts(openDocuments())
    throw error
  }
}

function sendOrLog(): void {
  sendBufferedState().catch((error: unknown) => console.error('Failed to update buffered state', error))
}

/** Called before a text is written: after a crash the window must not bring back an older one than the file's. */
export function sendTextsBeforeSaving(): void {
  if (hasUnsentTexts()) sendOrLog()
}

let timer: ReturnType<typeof setTimeout> | undefined
let latest = Number.POSITIVE_INFINITY

/**
 * Sends a snapshot once nothing has changed for a second. It is built when the time has come, so it shows
 * the latest state. `textAtRiskSince` is when somebody typed what is in no snapshot yet.
 */
export function debouncedSendBufferedState({ textAtRiskSince }: { textAtRiskSince?: number } = {}): void {
  if (textAtRiskSince !== undefined) {
    textChanges += 1
    latest = Math.min(latest, textAtRiskSince + TEXT_AT_RISK_MS)
  }
  clearTimeout(timer)
  timer = setTimeout(
    () => {
      latest = Number.POSITIVE_INFINITY
      sendOrLog()
    },
    Math.min(BUFFERED_STATE_DEBOUNCE_MS, latest - performance.now()),
  )
}

export function listenForLayoutAndProject(): void {
  const layout = useLayoutStore()
  const project = useProjectStore()
  watch(
    () => JSON.stringify([layout.CREATE_BUFFERED_STATE(), project.CREATE_BUFFERED_STATE()]),
    () => debouncedSendBufferedState(),
  )
}
