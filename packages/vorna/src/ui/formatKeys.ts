import type { Content } from '../block/base/content'
import { isFormat } from '../block/base/formatText'
import type { Vorna } from '../vorna'

const FORMAT_SHORTCUTS = new Map([
  ['b', 'strong'],
  ['i', 'em'],
  ['u', 'u'],
  ['d', 'del'],
  ['e', 'inline_code'],
  ['l', 'link'],
])
const FORMAT_SHORTCUTS_SHIFT = new Map([
  ['h', 'mark'],
  ['e', 'inline_math'],
  ['i', 'image'],
  ['r', 'clear'],
])

/** The engine's own shortcuts for formats, where the host has none: true when the key was one. */
export function formatByKey(vorna: Vorna, event: KeyboardEvent, block: Content): boolean {
  // People change the host's, and take some away.
  if (vorna.options.shortcutOf) return false
  const { key, ctrlKey, metaKey, shiftKey, altKey } = event
  // What is formatted cannot be recorded as a suggestion.
  if (!(ctrlKey || metaKey) || altKey || vorna.suggestInitials || !isFormat(block)) return false
  const type = (shiftKey ? FORMAT_SHORTCUTS_SHIFT : FORMAT_SHORTCUTS).get(key)
  if (!type) return false
  event.preventDefault()
  vorna.format(type)
  return true
}
