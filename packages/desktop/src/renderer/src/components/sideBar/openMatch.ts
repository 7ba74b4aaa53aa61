/** From a place that was found on the disk to the same words in the document. */
import type { IIndexCursor, ILineColumn } from 'vorna'
import type { SearchMatch } from '../../../../common/records'
import { bus } from '../../bus'
import type { IFileState } from '../../documents/openDocument'
import { fileUtils, ipc } from '../../services/bridge'
import type { useEditorStore } from '../../store/editor'
import { usePreferencesStore } from '../../store/preferences'
import { listenToBus } from '../busListeners'

type Found = Pick<SearchMatch, 'matchText' | 'range'>

function offsetOf(text: string, [row, column]: SearchMatch['range'][0]): number {
  let start = 0
  for (let line = 0; line < row; line++) {
    const end = text.indexOf('\n', start)
    if (end < 0) return text.length
    start = end + 1
  }
  return Math.min(start + column, text.length)
}
function placeOf(text: string, offset: number): ILineColumn {
  const start = text.lastIndexOf('\n', offset - 1) + 1
  let line = 0
  for (let end = text.indexOf('\n'); end >= 0 && end < start; end = text.indexOf('\n', end + 1)) line++
  return { line, ch: offset - start }
}

/**
 * The document may have been edited since it was searched, or be written in letters or line ends that the search
 * counts otherwise: then the nearest place with the same words is meant.
 */
export function locateMatch(written: string, { matchText, range }: Found, isInSource = false): IIndexCursor {
  // The lines of old Macs are lines for the search and the engine, but not for the source view.
  const text = written.replaceAll('\r', '\n')
  const lines = isInSource || written.includes('\n') ? written : text
  const words = matchText.replace(/\r\n?/g, '\n')
  const expected = offsetOf(text, range[0])
  const before = text.lastIndexOf(words, expected)
  const after = text.indexOf(words, expected)
  const isBeforeNearer = before >= 0 && (after < 0 || expected - before <= after - expected)
  const start = isBeforeNearer ? before : after
  if (!words || start < 0) {
    const place = placeOf(lines, expected)
    return { anchor: place, focus: place }
  }
  return { anchor: placeOf(lines, start), focus: placeOf(lines, start + words.length) }
}

let stopWaiting = () => {}

export function openMatch(editor: ReturnType<typeof useEditorStore>, filePath: string, match: SearchMatch): void {
  const isMeant = ({ pathname }: IFileState): boolean => fileUtils.isSamePathSync(pathname, filePath)
  const select = (tab: IFileState): void => {
    // What was typed last moves the words too.
    editor.flushActiveEditor()
    const { id, markdown } = tab
    tab.cursor = locateMatch(markdown, match, usePreferencesStore().sourceCode)
    bus.emit('file-changed', { id, markdown, cursor: tab.cursor })
    bus.emit('editor-focus')
  }

  stopWaiting()
  const tab = editor.tabs.find(isMeant)
  if (tab) {
    editor.UPDATE_CURRENT_FILE(tab)
    select(tab)
    return
  }
  // Only its text tells where the words are.
  stopWaiting = listenToBus({
    'file-changed': () => {
      const opened = editor.currentFile
      if (!opened || !isMeant(opened)) return
      stopWaiting()
      select(opened)
    },
  })
  const [[line, ch], [endLine, endCh]] = match.range
  ipc.send('ov::open-file', filePath, { cursor: { anchor: { line, ch }, focus: { line: endLine, ch: endCh } } })
}
