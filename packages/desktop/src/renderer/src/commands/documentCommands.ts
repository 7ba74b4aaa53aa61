/*
 * Makes four new palette entries that share the window's editor store; quick open gets the project
 * store as well.
 */
import type { PaletteCommand } from '../bus'
import { useEditorStore } from '../store/editor'
import { useProjectStore } from '../store/project'
import { FileEncodingCommand, LineEndingCommand, TrailingNewlineCommand } from './choices'
import { QuickOpenCommand } from './quickOpen'

/** Those whose lists depend on what is open in the window. */
export function createDocumentCommands(): PaletteCommand[] {
  // Fetched within the call, since a store needs an active Pinia.
  const editor = useEditorStore()
  return [
    new FileEncodingCommand(editor),
    new QuickOpenCommand({ editor, project: useProjectStore() }),
    new LineEndingCommand(editor),
    new TrailingNewlineCommand(editor),
  ]
}
