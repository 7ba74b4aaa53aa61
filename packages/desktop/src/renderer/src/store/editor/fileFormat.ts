/** Line ending, encoding and trailing-newline rule of the current tab: what a save makes of its text. */
import type { LineEnding, TrailingNewline } from '../../../../common/records'
import type { AutoSave } from './autoSave'
import type { Edits } from './edits'
import { isUntouched } from './opening'
import type { EditorState } from './state'

export function createFileFormat({ currentFile }: EditorState, { scheduleAutoSave }: AutoSave, { markUnsaved }: Edits) {
  /** The disk still holds the old form, so the tab must be written again. */
  function formatChanged(): void {
    const tab = currentFile.value
    if (!tab || isUntouched(tab)) return
    markUnsaved(tab)
    scheduleAutoSave(tab)
  }

  function SET_LINE_ENDING(lineEnding: LineEnding): void {
    const tab = currentFile.value
    if (!tab || tab.lineEnding === lineEnding) return
    tab.lineEnding = lineEnding
    tab.adjustLineEndingOnSave = lineEnding !== 'lf'
    formatChanged()
  }

  function SET_ENCODING(encoding: string): void {
    const tab = currentFile.value
    if (!tab || tab.encoding.encoding === encoding) return
    tab.encoding = { encoding, isBom: false }
    formatChanged()
  }

  /** The text itself follows with the next edit or save. */
  function SET_TRAILING_NEWLINE(rule: TrailingNewline): void {
    const tab = currentFile.value
    if (!tab || tab.trimTrailingNewline === rule) return
    tab.trimTrailingNewline = rule
    formatChanged()
  }

  return { SET_LINE_ENDING, SET_ENCODING, SET_TRAILING_NEWLINE }
}
