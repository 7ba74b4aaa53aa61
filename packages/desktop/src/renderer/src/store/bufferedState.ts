/**
 * The buffered window state: tabs, texts, folder and layout, kept by the main process, so that a window
 * comes back after a restart or a crash with everything that was in it. Layout and folder are watched; the
 * documents stand above this file, hand in their part and say when it has changed.
 */
import { toRaw, watch } from 'vue'
import type { BufferedRestoreWarning, BufferedState, BufferedTabState, IFileState } from '../../../common/records'
import type { OpenDocument } from '../documents/openDocument'
import { ipc } from '../services/bridge'
import { forgetKnownTexts, withoutKnownTexts } from './knownTexts'
import { useLayoutStore } from './layout'
import { useProjectStore } from './project'
import { defaultFileState } from './tabs'

const BUFFERED_STATE_VERSION = 1
const BUFFERED_STATE_DEBOUNCE_MS = 1000
/** Text that exists only in this page leaves it after this time, however long the writer goes on typing. */
const TEXT_AT_RISK_MS = 700

export type EditorPart = Pick<BufferedState, 'currentFileId' | 'tabs' | 'restoreWarnings'>
/** Either the editor store's own state or what was stored of one: any field of a stored one may be missing. */
interface EditorStateSource {
  currentFileId?: string | null
  currentFile?: Partial<IFileState> | null
  tabs?: unknown
  restoreWarnings?: unknown
}

/** A copy that can cross to the main process and does not change with the original. */
function toSerializableValue<T>(value: T | null | undefined, fallback: T): T {
  if (value === undefined || value === null) return fallback
  try {
    return structuredClone(toRaw(value))
  } catch (error) {
    console.warn('Unable to serialize editor buffer value:', error)
    return fallback
  }
}

function createBufferedTabState(tab: Partial<BufferedTabState>): BufferedTabState {
  const blank = defaultFileState
  return {
    id: tab.id ?? '',
    pathname: tab.pathname ?? blank.pathname,
    filename: tab.filename ?? blank.filename,
    markdown: typeof tab.markdown === 'string' ? tab.markdown : blank.markdown,
    isSaved: tab.isSaved ?? blank.isSaved,
    encoding: toSerializableValue(tab.encoding, { ...blank.encoding }),
    lineEnding: tab.lineEnding ?? blank.lineEnding,
    trimTrailingNewline:
      typeof tab.trimTrailingNewline === 'number' ? tab.trimTrailingNewline : blank.trimTrailingNewline,
    adjustLineEndingOnSave: tab.adjustLineEndingOnSave ?? blank.adjustLineEndingOnSave,
    cursor: toSerializableValue(tab.cursor, blank.cursor),
    wordCount: toSerializableValue(tab.wordCount, { ...blank.wordCount }),
    vornaIndexCursor: toSerializableValue(tab.vornaIndexCursor, blank.vornaIndexCursor),
    scrollTop: tab.scrollTop ?? blank.scrollTop,
    ...(tab.readingPlace && { readingPlace: tab.readingPlace }),
    ...(tab.toDisk && { toDisk: tab.toDisk }),
  }
}

/** Null for a warning that says nothing or names no tab. */
function createBufferedRestoreWarning(warning: Partial<BufferedRestoreWarning>): BufferedRestoreWarning | null {
  const { tabId = null, pathname = '', msg, showConfirm, style = 'info', exclusiveType = '' } = warning
  if (!msg || (!tabId && !pathname)) return null
  return { tabId, pathname, msg, showConfirm: Boolean(showConfirm), style, exclusiveType }
}

export function createBufferedEditorState(state: EditorStateSource | null | undefined): EditorPart | null {
  if (!state || !Array.isArray(state.tabs)) return null
  const warnings: Partial<BufferedRestoreWarning>[] = Array.isArray(state.restoreWarnings) ? state.restoreWarnings : []
  return {
    currentFileId: state.currentFileId ?? state.currentFile?.id ?? null,
    tabs: state.tabs.map((tab: Partial<BufferedTabState>) => createBufferedTabState(tab)),
    restoreWarnings: warnings.map(createBufferedRestoreWarning).filter((warning) => warning !== null),
  }
}

let createDocumentsPart: () => EditorPart | null = () => null
let openDocuments: () => readonly OpenDocument[] = () => []
export function keepDocuments(documents: typeof openDocuments, createPart: typeof createDocumentsPart): void {
  openDocuments = documents
  createDocumentsPart = createPart
}

function createBufferedState(): BufferedState | null {
  const editor = createDocumentsPart()
  if (!editor) return null
  return {
    version: BUFFERED_STATE_VERSION,
    ...editor,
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
