/** The editor store: the documents of a window, and every road on which they change. */
import { defineStore } from 'pinia'
import { createAutoSave } from './autoSave'
import { createClosing } from './closing'
import { createEdits } from './edits'
import { createFileFormat } from './fileFormat'
import { createOpening } from './opening'
import { createOutsideChanges } from './outsideChanges'
import { createRequests } from './requests'
import { createSaving } from './saving'
import { createEditorState } from './state'

export type { ContentCommit } from './edits'

export const useEditorStore = defineStore('editor', () => {
  const state = createEditorState()
  const autoSave = createAutoSave(state)
  const edits = createEdits(state, autoSave)
  const opening = createOpening(state, autoSave)

  const { currentFile, tabs, tabIdToIndex, listToc, toc, soughtPlace } = state
  const { updateTabIdToIndex, UPDATE_TOC, UPDATE_LINE_ENDING_MENU, flushActiveEditor, pushTabNotification } = state
  const { HANDLE_AUTO_SAVE } = autoSave
  const { LISTEN_FOR_CONTENT_CHANGE, PERSIST_CURSOR, SELECTION_CHANGE, SELECTION_FORMATS, SEARCH } = edits
  return {
    currentFile,
    tabs,
    tabIdToIndex,
    listToc,
    toc,
    soughtPlace,
    updateTabIdToIndex,
    UPDATE_TOC,
    UPDATE_LINE_ENDING_MENU,
    flushActiveEditor,
    pushTabNotification,
    HANDLE_AUTO_SAVE,
    LISTEN_FOR_CONTENT_CHANGE,
    PERSIST_CURSOR,
    SELECTION_CHANGE,
    SELECTION_FORMATS,
    SEARCH,
    ...opening,
    ...createClosing(state, autoSave, opening),
    ...createSaving(state, autoSave, edits, opening),
    ...createFileFormat(state, autoSave, edits),
    ...createOutsideChanges(state, autoSave, edits, opening),
    ...createRequests(state),
  }
})
