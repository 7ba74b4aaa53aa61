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

/**
 * Builds one editor state and hands it to each part, so that all of them work on the same tabs and
 * current file. The order of creation matters, since a part needs those passed into it: edits take
 * auto-save, and saving takes edits and opening.
 */
export const useEditorStore = defineStore('editor', () => {
  const state = createEditorState()
  const autoSave = createAutoSave(state)
  const edits = createEdits(state, autoSave)
  const opening = createOpening(state, autoSave)
  const closing = createClosing(state, autoSave, opening)
  const saving = createSaving(state, autoSave, edits, opening)
  const format = createFileFormat(state, autoSave, edits)
  const outside = createOutsideChanges(state, autoSave, edits, opening)
  const requests = createRequests(state)

  function listen(): void {
    for (const part of [opening, closing, saving, outside, requests]) part.listen()
  }
  // Several parts bring a `listen` of their own. The one named last replaces them, so it must stay
  // behind the spreads.
  return { ...state, ...autoSave, ...edits, ...opening, ...closing, ...saving, ...format, ...requests, listen }
})
