/** The template of an open document's record, and the constructors of new ones. */

import { pickBy } from 'es-toolkit'
import { FILE_CHANGED, type LineEnding, type SaveOptions } from '../../../common/records'
import { createOpenDocument, type IFileState, type OpenDocument, type TabNotification } from '../documents/openDocument'
import { countText } from '../documents/wordCounter'
import { getUniqueId } from '../util/uniqueId'

/** What a tab takes over from a loaded or restored document, and what it has without one. */
const defaultFileState: Omit<IFileState, 'id'> = {
  isSaved: true,
  pathname: '',
  filename: 'Untitled-1',
  markdown: '',
  encoding: { encoding: 'utf8', isBom: false },
  lineEnding: 'lf',
  trimTrailingNewline: 3,
  adjustLineEndingOnSave: false,
  cursor: null,
  wordCount: { word: 0, character: 0 },
  searchMatches: { index: -1, matches: [], value: '' },
  notifications: [],
}

/** Exclusive type of the notice that a tab could not be saved. */
export const SAVE_FAILURE = 'save_failure'

/** Until then the tab's text must not take the place of the one on disk. */
export const waitsForDecision = ({ exclusiveType, showConfirm }: TabNotification): boolean =>
  exclusiveType === FILE_CHANGED && showConfirm

const UNTITLED = 'Untitled'

export function nextUntitledName(tabs: readonly IFileState[]): string {
  const numbers = tabs.map(({ pathname, filename }) => (pathname ? 0 : Number(filename.split('-')[1]) || 0))
  return `${UNTITLED}-${Math.max(0, ...numbers) + 1}`
}

/** An untitled tab. One that begins with a text is unsaved, since that text is nowhere on disk. */
export function getBlankFileState(
  tabs: readonly IFileState[],
  defaultEncoding = 'utf8',
  lineEnding: LineEnding = 'lf',
  markdown: string | null = '',
): OpenDocument {
  const text = markdown ?? ''
  const blank = {
    ...structuredClone(defaultFileState),
    id: getUniqueId(),
    // Without a mark, next to nobody could tell the wide ones.
    encoding: { encoding: defaultEncoding, isBom: /^utf(16|32)/.test(defaultEncoding) },
    lineEnding,
    adjustLineEndingOnSave: lineEnding.toLowerCase() === 'crlf',
    filename: nextUntitledName(tabs),
    markdown: text,
    wordCount: countText(text),
  }
  return createOpenDocument(blank, '')
}

/** A tab for a document that was loaded or restored. */
export function createDocumentState(document: Partial<IFileState>): OpenDocument {
  const template = structuredClone(defaultFileState)
  const given = pickBy(document, (value, key) => key in template && value !== undefined)
  const { isSaved, ...fields }: IFileState = { ...template, ...given, id: getUniqueId() }
  if (!document.wordCount) fields.wordCount = countText(fields.markdown)
  return createOpenDocument(fields, isSaved ? fields.markdown : fields.pathname ? undefined : '')
}

/** A copy: what is sent must not change with the tab. */
export function getOptionsFromState(tab: IFileState): SaveOptions {
  const { encoding, lineEnding, adjustLineEndingOnSave, trimTrailingNewline } = tab
  return { encoding: { ...encoding }, lineEnding, adjustLineEndingOnSave, trimTrailingNewline }
}
