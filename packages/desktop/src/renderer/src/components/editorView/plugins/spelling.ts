/** Misspelled words are marked and replaced, in the language that the user chose. */
import { ipc } from '../../../services/bridge'
import { usePreferencesStore } from '../../../store/preferences'
import { afterPaint } from '../../afterPaint'
import { listenToBus } from '../../busListeners'
import { SpellingMarks } from '../spelling/marks'
import type { ViewPlugin } from '../view'

/**
 * Ties the marks over misspelled words to the life of one editor view: the drawn text blocks are
 * looked through, and language and verdicts come over ipc. Checking begins after a paint if the
 * preference allows it, starts anew when the checker reports a change, and ends with the returned
 * function.
 */
export const spelling: ViewPlugin = ({ vorna }) => {
  const marks = new SpellingMarks({
    host: vorna.domNode,
    texts: () => vorna.editor.scrollPage?.drawnContents().map(({ domNode }) => domNode) ?? [],
    language: () => ipc.invoke('ov::spellchecker-get-language'),
    check: (words) => ipc.invoke('ov::spellchecker-check-words', words),
    choose: (word) => ipc.send('ov::spellchecker-choose-word', word),
  })
  // The paint may come after the view is gone; begin() would then observe a host that nobody stops
  // any more.
  let isStopped = false
  void afterPaint().then(() => {
    if (!isStopped && usePreferencesStore().spellcheckerEnabled) void marks.begin()
  })
  const stopListening = ipc.on('ov::spellchecker-changed', () => void marks.begin())
  listenToBus({
    'replace-misspelling': ({ word, replacement }) => vorna.replaceCurrentWordInlineUnsafe(word, replacement),
  })
  return () => {
    isStopped = true
    stopListening()
    marks.stop()
  }
}
