/**
 * Handing over a book takes most of a second, in which the page hears each key late. So of a long text that
 * went to the main process with the last state, only what has changed since follows.
 */
import { type BufferedState, LONG_TEXT, type SentBufferedState } from '../../../common/records'
import { findChange } from '../util/commonEnds'

/** By tab, as the main process has them. */
let knownTexts = new Map<string, string>()

export function withoutKnownTexts(state: BufferedState): SentBufferedState {
  const known = knownTexts
  knownTexts = new Map()
  const tabs = state.tabs.map((tab) => {
    const { id, markdown } = tab
    if (markdown.length < LONG_TEXT) return tab
    knownTexts.set(id, markdown)
    const old = known.get(id)
    if (old === undefined) return tab
    return { ...tab, markdown: '', change: findChange(old, markdown) }
  })
  return { ...state, tabs }
}

/** The next state carries its texts whole. */
export function forgetKnownTexts(): void {
  knownTexts.clear()
}
