/** Every change of the visible document ends here, as a commit to the tab it names. */
import { isEqual } from 'es-toolkit'
import type { IBlockState, IIndexCursor, ITocEntry } from 'vorna'
import { toRaw } from 'vue'
import {
  FILE_CHANGED,
  type IFileState,
  type TabCursor,
  type TabHistory,
  type WordCount,
} from '../../../../common/records'
import { ipc } from '../../services/bridge'
import { windowId } from '../../services/environment'
import { forgetHistories, getSyntheticHistory } from '../../util/contentIds'
import { adjustTrailingNewlines, trimTrailingNewlines } from '../../util/trailingNewlines'
import { debouncedSendBufferedState } from '../bufferedState'
import { createApplicationMenuState, createSelectionFormatState, type StoreSelection } from '../menuState'
import { isBlankText, NO_SAVED_ID } from '../tabs'
import { useToolbarStore } from '../toolbar'
import type { AutoSave } from './autoSave'
import type { EditorState } from './state'

export interface ContentCommit {
  id: string
  markdown: string
  wordCount?: WordCount
  cursor?: TabCursor | null
  vornaIndexCursor?: IIndexCursor | null
  /** Only the rendered editor sends one; the source view has no content ids. */
  history?: TabHistory
  toc?: ITocEntry[]
  blocks?: IBlockState[]
  /** When the oldest of the changes was made, if not just now. */
  since?: number
}

/** Characters of a selection that the find bar asks for. */
const LONGEST_QUERY = 1000

/** Content ids leave them out. */
const differInLineEnds = (text: string, other = text): boolean =>
  text.length !== other.length && trimTrailingNewlines(text) === trimTrailingNewlines(other)

export type Edits = ReturnType<typeof createEdits>

export function createEdits(state: EditorState, { scheduleAutoSave }: AutoSave) {
  const { currentFile, listToc, findTab, UPDATE_TOC, dropTabNotification } = state

  /** Tabs whose text was changed in the source view since the rendered editor last had it. */
  const sourceEdits = new Set<string>()
  /** What their files held when they were last read or written, of tabs that are unsaved. */
  const diskTexts = new WeakMap<IFileState, string>()
  /** Unsaved even with the text that is on disk: its file has gone, or is to get another form. */
  const toBeWritten = new WeakSet<IFileState>()

  /** What the tab's file held when it was last read or written, if that is known. */
  const lastDiskText = (tab: IFileState): string | undefined => (tab.isSaved ? tab.markdown : diskTexts.get(tab))
  /** The text that would make the tab saved. */
  const savedText = (tab: IFileState): string | undefined =>
    !tab.isSaved && toBeWritten.has(tab) ? undefined : lastDiskText(tab)

  /** The tab is no longer what the disk holds, and no undo can make it so. */
  function markUnsaved(tab: IFileState): void {
    if (tab.isSaved) diskTexts.set(tab, tab.markdown)
    toBeWritten.add(tab)
    tab.isSaved = false
    tab.lastSavedHistoryId = NO_SAVED_ID
  }

  /** A tab that comes back unsaved still knows what its file held. */
  function recallDiskText(tab: IFileState, markdown: string): void {
    markUnsaved(tab)
    diskTexts.set(tab, markdown)
  }

  /** The disk holds this text, in the tab's format. The tab may hold a newer one. */
  function markWritten(tab: IFileState, markdown: string): void {
    tab.lastSavedHistoryId = getSyntheticHistory(tab.id, tab.markdown).keep(markdown)
    tab.isSaved = tab.markdown === markdown
    diskTexts.set(tab, markdown)
    toBeWritten.delete(tab)
    dropTabNotification(tab, FILE_CHANGED)
  }

  function isChanged(tab: IFileState, history: TabHistory): boolean {
    const entry = history.stack[history.lastEditIndex ?? -1]
    return entry !== undefined && entry.id !== tab.lastSavedHistoryId
  }

  /** It may arrive after another tab became current: the source view hands over the tab it leaves. */
  function LISTEN_FOR_CONTENT_CHANGE(commit: ContentCommit): void {
    const { id, history, toc } = commit
    if (!id) throw new Error('Listen for document change but id was not set!')
    const tab = findTab(id)
    if (!tab) return

    const previous = tab.markdown
    if (tab.isSaved) toBeWritten.delete(tab)
    const onDisk = savedText(tab)
    const markdown =
      commit.markdown === onDisk ? onDisk : adjustTrailingNewlines(commit.markdown, tab.trimTrailingNewline)
    tab.markdown = markdown
    // The editor's first change of a blank document, which nobody made.
    if (previous === '' && markdown === '\n' && markdown !== onDisk) {
      debouncedSendBufferedState()
      return
    }

    if (commit.wordCount) tab.wordCount = commit.wordCount
    if (commit.cursor !== undefined) tab.cursor = commit.cursor
    if (commit.vornaIndexCursor !== undefined) tab.vornaIndexCursor = commit.vornaIndexCursor
    if (history) tab.history = history
    if (commit.blocks) tab.blocks = commit.blocks
    if (toc && tab === currentFile.value && !isEqual(toc, listToc.value)) UPDATE_TOC(toc)

    if (onDisk !== undefined) diskTexts.set(tab, onDisk)
    if (history) {
      sourceEdits.delete(id)
      tab.isSaved = !isChanged(tab, history) && !differInLineEnds(markdown, onDisk)
    } else if (markdown !== previous) {
      sourceEdits.add(id)
      // A blank document without a file has nothing to save, whatever its line feeds.
      const isBlank = !tab.pathname && onDisk !== undefined && isBlankText(onDisk + markdown)
      tab.isSaved = isBlank || markdown === onDisk
    }
    scheduleAutoSave(tab)
    debouncedSendBufferedState(markdown === previous ? {} : { textAtRiskSince: commit.since ?? performance.now() })
  }

  /**
   * Undo steps and content ids belong to the text that the rendered editor had. Called when a tab leaves
   * the screen: after an edit in the source view they would be applied to another text.
   */
  function dropStaleHistories(tab: IFileState): void {
    if (!sourceEdits.delete(tab.id)) return
    forgetHistories(tab.id)
    const onDisk = savedText(tab)
    if (tab.isSaved) tab.lastSavedHistoryId = 0
    else if (onDisk === undefined) tab.lastSavedHistoryId = NO_SAVED_ID
    else tab.lastSavedHistoryId = getSyntheticHistory(tab.id, tab.markdown).keep(onDisk)
  }

  function PERSIST_CURSOR(id: string, cursor: TabCursor | null): void {
    const tab = findTab(id)
    if (tab && cursor) tab.cursor = cursor
  }

  function SELECTION_CHANGE(selection: StoreSelection): void {
    const { start, end } = selection
    const tab = currentFile.value
    if (tab && start.key === end.key && start.block.text) {
      const [from, to] = start.offset <= end.offset ? [start.offset, end.offset] : [end.offset, start.offset]
      // Nobody searches a whole chapter, and the find bar's field would take a second for it.
      const value = to - from > LONGEST_QUERY ? '' : start.block.text.slice(from, to)
      // A caret, or a search that draws its matches and so sets the selection anew, is no reason to forget them.
      const isCaret = value === '' && tab.searchMatches.matches.length > 0
      if (value !== tab.searchMatches.value && !isCaret) tab.searchMatches = { matches: [], index: -1, value }
    }
    const menuState = createApplicationMenuState(selection)
    ipc.send('ov::editor-selection-changed', windowId(), menuState)
    useToolbarStore().SET_SELECTION(menuState)
  }

  function SELECTION_FORMATS(formats: Array<{ type?: string; tag?: string }>): void {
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
    lastDiskText,
    recallDiskText,
    LISTEN_FOR_CONTENT_CHANGE,
    dropStaleHistories,
    PERSIST_CURSOR,
    SELECTION_CHANGE,
    SELECTION_FORMATS,
    SEARCH,
  }
}
