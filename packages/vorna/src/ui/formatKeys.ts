import type { Content } from '../block/base/content'
import { isFormat } from '../block/base/formatText'
import { shortcuts, shortcutsWithShift } from '../data/format-toolbar.json'
import type { Vorna } from '../vorna'

const FORMAT_SHORTCUTS = new Map(Object.entries(shortcuts))
const FORMAT_SHORTCUTS_SHIFT = new Map(Object.entries(shortcutsWithShift))

/** The engine's own shortcuts for formats, where the host has none: true when the key was one. */
export function formatByKey(vorna: Vorna, event: KeyboardEvent, block: Content): boolean {
  if (vorna.ui.hasHostKeys) return false
  const { key, ctrlKey, metaKey, shiftKey, altKey } = event
  // What is formatted cannot be recorded as a suggestion.
  if (!(ctrlKey || metaKey) || altKey || vorna.suggestInitials || !isFormat(block)) return false
  const type = (shiftKey ? FORMAT_SHORTCUTS_SHIFT : FORMAT_SHORTCUTS).get(key)
  if (!type) return false
  event.preventDefault()
  vorna.format(type)
  return true
}
