/**
 * Handing over a book takes most of a second, in which the page hears each key late. So of a long text that
 * went to the main process with the last state, only what has changed since follows.
 */
import { type BufferedState, LONG_TEXT, type SentBufferedState } from '../../../common/records'
import type { OpenDocument } from '../documents/openDocument'
import { findChange } from '../util/findChange'

type Known = Pick<OpenDocument, 'id' | 'keptText'>

export function withoutKnownTexts(state: BufferedState, documents: readonly Known[]): SentBufferedState {
  const tabs = state.tabs.map((tab) => {
    const document = documents.find(({ id }) => id === tab.id)
    const known = document?.keptText
    const isLong = tab.markdown.length >= LONG_TEXT
    if (document) document.keptText = isLong ? tab.markdown : undefined
    return isLong && known !== undefined ? { ...tab, markdown: '', change: findChange(known, tab.markdown) } : tab
  })
  return { ...state, tabs }
}

/** The next state carries its texts whole. */
export function forgetKnownTexts(documents: readonly Known[]): void {
  for (const document of documents) document.keptText = undefined
}
