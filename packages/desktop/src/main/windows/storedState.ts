/** What a window gets back of its stored state, whatever has become of the file since it was written. */
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { isPlainObject, pickBy } from 'es-toolkit'
import type { BufferedState, BufferedTabState } from '../../common/records'

/** Any of its tabs may be damaged. */
export interface StoredState extends Omit<BufferedState, 'tabs'> {
  tabs: unknown[]
}

type Check = (value: unknown) => boolean

const isText = (value: unknown): value is string => typeof value === 'string'
const isObjectOrNull: Check = (value) => value === null || isPlainObject(value)

/**
 * The Record type demands an entry for each field of a tab, so a field added there does not
 * compile until it has its check here.
 */
const CHECKS: Record<keyof BufferedTabState, Check> = {
  id: isText,
  pathname: isText,
  filename: isText,
  markdown: isText,
  isSaved: (value) => typeof value === 'boolean',
  encoding: (value) => isPlainObject(value) && isText(value.encoding),
  lineEnding: (value) => ['lf', 'crlf', 'cr'].includes(String(value)),
  trimTrailingNewline: (value) => typeof value === 'number',
  adjustLineEndingOnSave: (value) => typeof value === 'boolean',
  cursor: isObjectOrNull,
  wordCount: isPlainObject,
  readingPlace: (value) => isPlainObject(value) && Array.isArray(value.path) && typeof value.top === 'number',
  inSight: (value) =>
    isPlainObject(value) && [value.line, value.ch, value.top].every((part) => typeof part === 'number'),
  toDisk: (value) =>
    isPlainObject(value) && isText(value.insert) && typeof value.head === 'number' && typeof value.tail === 'number',
}

/** A field may be missing: the page knows a value for each. */
const isRight = (value: unknown, key: string): boolean =>
  value === undefined || (CHECKS[key as keyof BufferedTabState]?.(value) ?? true)

/**
 * Looks at the tabs alone. Missing fields and unknown keys pass, and so does an empty list.
 */
export const isWhole = (state: StoredState): state is BufferedState => state.tabs.every(isWholeTab)
const isWholeTab = (tab: unknown): boolean =>
  isPlainObject(tab) && Object.entries(tab).every(([key, value]) => isRight(value, key))

/** Tabs without a text of their own have that of their file. */
function readableTab(tab: unknown): BufferedTabState[] {
  // The result is a list so that flatMap in readableState can drop a tab by getting an empty one.
  if (!isPlainObject(tab)) return []
  // Only the damaged fields go: a tab whose cursor is 5 loses the cursor and keeps its text.
  const known = pickBy(tab as unknown as BufferedTabState, isRight) as BufferedTabState
  if (known.pathname) known.filename ??= basename(known.pathname)
  // An empty text is still a text, hence the comparison with undefined. Without a valid isSaved
  // the tab counts as unsaved, because refreshTabs replaces the text of saved tabs with that on
  // disk.
  if (known.markdown !== undefined) return [{ ...known, isSaved: known.isSaved ?? false }]
  // Marked as saved, the tab gets its text from the file in refreshTabs. With neither text nor
  // path nothing is left to show.
  return known.pathname ? [{ ...known, markdown: '', isSaved: true }] : []
}

export function readableState(stored: StoredState): BufferedState {
  const ids = new Set<string>()
  const withOwnId = (tab: BufferedTabState): BufferedTabState => {
    // The first tab with an id keeps it, later ones get a new one: "a", "a" and a missing id
    // become "a" and two random ids.
    const id = tab.id && !ids.has(tab.id) ? tab.id : randomUUID()
    ids.add(id)
    return { ...tab, id }
  }
  return {
    ...stored,
    currentFileId: isText(stored.currentFileId) ? stored.currentFileId : null,
    tabs: stored.tabs.flatMap(readableTab).map(withOwnId),
    restoreWarnings: Array.isArray(stored.restoreWarnings) ? stored.restoreWarnings.filter(isPlainObject) : [],
    project: isText(stored.project?.rootDirectory) ? stored.project : null,
  }
}
