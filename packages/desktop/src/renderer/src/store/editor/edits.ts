/** Every change of the visible document ends here, as a commit to the tab it names. */
import { isEqual } from 'es-toolkit'
import type { ITocEntry } from 'vorna'
import { toRaw } from 'vue'
import { FILE_CHANGED, type TabCursor, type WordCount } from '../../../../common/records'
import type { IFileState, OpenDocument } from '../../documents/openDocument'
import { ipc } from '../../services/bridge'
import { windowId } from '../../services/environment'
import { adjustTrailingNewlines } from '../../util/trailingNewlines'
import { debouncedSendBufferedState } from '../bufferedState'
import { createApplicationMenuState, createSelectionFormatState, type Selected } from '../menuState'
import { useToolbarStore } from '../toolbar'
import type { AutoSave } from './autoSave'
import type { EditorState } from './state'

interface ContentCommit {
  id: string
  markdown: string
  wordCount?: WordCount
  cursor?: TabCursor | null
  toc?: ITocEntry[]
  /** When the oldest of the changes was made, if not just now. */
  since?: number
}

/** Characters of a selection that the find bar asks for. */
export const LONGEST_QUERY = 1000

export type Edits = ReturnType<typeof createEdits>

export function createEdits(state: EditorState, { scheduleAutoSave }: AutoSave) {
  const { currentFile, listToc, findTab, UPDATE_TOC, dropTabNotification } = state

  /** Whatever the tab holds, the disk does not, and no undo can make it so. */
  function markUnsaved(tab: OpenDocument): void {
    tab.mustWrite = true
  }

  /** The disk holds this text, in the tab's format. The tab may hold a newer one. */
  function markWritten(tab: OpenDocument, markdown: string): void {
    tab.diskText = markdown
    tab.mustWrite = false
    dropTabNotification(tab, FILE_CHANGED)
  }

  /** It may arrive after another tab became current: the source view hands over the tab it leaves. */
  function LISTEN_FOR_CONTENT_CHANGE(commit: ContentCommit): void {
    const { id, toc, since = performance.now() } = commit
    if (!id) throw new Error('Listen for document change but id was not set!')
    const tab = findTab(id)
    if (!tab) return

    const previous = tab.markdown
    // Whoever is back at the text on disk has nothing to save, also where that ends otherwise than new ones.
    const isOnDisk = !tab.mustWrite && commit.markdown === tab.diskText
    tab.markdown = isOnDisk ? commit.markdown : adjustTrailingNewlines(commit.markdown, tab.trimTrailingNewline)
    if (commit.wordCount) tab.wordCount = commit.wordCount
    if (commit.cursor !== undefined) tab.cursor = commit.cursor
    if (toc && tab === currentFile.value && !isEqual(toc, listToc.value)) UPDATE_TOC(toc)
    scheduleAutoSave(tab)
    debouncedSendBufferedState(tab.markdown === previous ? {} : { textAtRiskSince: since })
  }

  function SELECTION_CHANGE(selected: Selected, hasFrontMatter: boolean): void {
    const { anchor, focus, anchorBlock, focusBlock, formats = [] } = selected
    const tab = currentFile.value
    if (tab && anchor && focus && anchorBlock === focusBlock && anchorBlock?.text) {
      const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
      // Nobody searches a whole chapter, and the find bar's field would take a second for it.
      const value = to - from > LONGEST_QUERY ? '' : anchorBlock.text.slice(from, to)
      // A caret, or a search that draws its matches and so sets the selection anew, is no reason to forget them.
      const isCaret = value === '' && tab.searchMatches.matches.length > 0
      if (value !== tab.searchMatches.value && !isCaret) tab.searchMatches = { matches: [], index: -1, value }
    }
    const menuState = createApplicationMenuState(selected, hasFrontMatter)
    ipc.send('ov::editor-selection-changed', windowId(), menuState)
    useToolbarStore().SET_SELECTION(menuState)
    const formatState = createSelectionFormatState(formats)
    ipc.send('ov::update-format-menu', windowId(), formatState)
    useToolbarStore().SET_FORMATS(formatState)
  }

  function SEARCH(search: IFileState['searchMatches']): void {
    if (currentFile.value) currentFile.value.searchMatches = structuredClone(toRaw(search))
  }

  return {
    markUnsaved,
    markWritten,
    LISTEN_FOR_CONTENT_CHANGE,
    SELECTION_CHANGE,
    SEARCH,
  }
}
