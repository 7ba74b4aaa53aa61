/**
 * Features that are still to come. Their commands exist and have their keys; their menu items are shown
 * disabled. Whoever finishes one of them takes its line out.
 *
 * An entry is a command or a message; a message stands for every menu item that sends it.
 */
const LATER: Readonly<Record<string, readonly string[]>> = {
  'command palette': ['ov::show-command-palette', 'ov::execute-command-by-id'],
  'export and print': ['ov::show-export-dialog'],
  review: ['ov::editor-review-action', 'format.add-comment'],
  'spell checker': ['ov::spelling-show-switch-language', 'app-create-settings-window'],
  'update check': ['file.check-update'],
}

const names = new Set(Object.values(LATER).flat())

export const isLater = (name: string): boolean => names.has(name)
