/** Settings that are typed in another form than the one in which they are stored. */
import type { Preferences } from '../../../common/preferences'

type Value = Preferences[keyof Preferences]

export const typedForm = (value: unknown): string => (Array.isArray(value) ? value.join(',') : String(value ?? ''))

export function storedForm(preference: keyof Preferences, text: string): Value {
  if (preference === 'reviewInitials') return text.trim().toUpperCase()
  if (preference !== 'treePathExcludePatterns') return text
  return text
    .split(',')
    .map((pattern) => pattern.trim())
    .filter(Boolean)
}
