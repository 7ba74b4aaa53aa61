/** The roads that add, show, reorder and remove tabs. */
import type { RawDocument, TabOptions } from '../../../../common/records'
import { isBlankText, type OpenDocument } from '../../documents/openDocument'
import { t } from '../../i18n'
import { desktop, ipc } from '../../services/bridge'
import { useLayoutStore } from '../layout'
import { resolveLineEnding, usePreferencesStore } from '../preferences'
import { createDocumentState, getBlankFileState } from '../tabs'
import type { AutoSave } from './autoSave'
import type { EditorState } from './state'

/**
 * Keeps the list of tabs and the current tab in step as documents are opened, shown, moved and
 * closed. A tab that is to be shown passes through `UPDATE_CURRENT_FILE`, while one for the
 * background is only appended. Both values live in the shared editor state. After `listen` has
 * run, messages of the main process reach the same functions, and closing a tab with a file is
 * reported back to it.
 */
interface NewUntitledTab {
  markdown?: string | null
  selected?: boolean | null
}
interface NewDocumentTab {
  markdownDocument?: RawDocument | null
  options?: TabOptions
  selected?: boolean
}

export type Opening = ReturnType<typeof createOpening>

/**
 * All three must hold: a blank tab that has a path still stands for a file. An untouched tab gives
 * way to an opened document, and changing its line ending or encoding does not mark it unsaved.
 */
export const isUntouched = (tab: OpenDocument): boolean => tab.isSaved && !tab.pathname && isBlankText(tab.markdown)

export function createOpening(state: EditorState, { cancelAutoSave, scheduleAutoSave }: AutoSave) {
  const { currentFile, tabs, findTab, findTabByPath } = state
  const { flushActiveEditor, showCurrentFile, UPDATE_TOC, pushTabNotification, goToAnchor } = state

  const currentIndex = (): number => (currentFile.value ? tabs.value.indexOf(currentFile.value) : -1)

  function UPDATE_CURRENT_FILE(tab: OpenDocument): void {
    if (currentFile.value === tab) return
    // The old tab gets its last keystrokes while it is still current.
    if (currentFile.value) flushActiveEditor()
    currentFile.value = tab
    // A tab that was just built is not in the list yet, so showing it also adds it; one that is
    // there keeps its place.
    if (!findTab(tab.id)) appendTab(tab)
    showCurrentFile()
  }

  function appendTab(tab: OpenDocument): void {
    tabs.value = [...tabs.value, tab]
  }

  /** The tab bar comes up by itself when a second tab opens; afterwards only the user shows or hides it. */
  function showTabBar(): void {
    // The count is taken before the new tab is added, so callers must come here first: 1 means
    // that a second is about to join.
    if (tabs.value.length === 1) useLayoutStore().SET_LAYOUT({ showTabBar: true })
  }

  function NEW_UNTITLED_TAB({ markdown, selected }: NewUntitledTab = {}): void {
    showTabBar()
    const { defaultEncoding, endOfLine } = usePreferencesStore()
    const tab = getBlankFileState(tabs.value, defaultEncoding, resolveLineEnding(endOfLine), markdown)
    // Only a literal `false` keeps the tab in the background; null or a missing value selects it.
    if (selected === false) {
      appendTab(tab)
      return
    }
    UPDATE_CURRENT_FILE(tab)
  }

  function notifyMixedLineEndings(tabId: string, { isMixedLineEndings, filename, lineEnding }: RawDocument): void {
    if (!isMixedLineEndings || typeof lineEnding !== 'string') return
    pushTabNotification({
      tabId,
      msg: t('store.editor.mixedLineEndingsNormalized', { name: filename, lineEnding: lineEnding.toUpperCase() }),
    })
  }

  function NEW_TAB_WITH_CONTENT({ markdownDocument, options = {}, selected = true }: NewDocumentTab): void {
    if (!markdownDocument) {
      console.warn('Cannot create a file tab without a markdown document!')
      NEW_UNTITLED_TAB()
      return
    }
    // A file that has a tab gets no second one: its tab is shown, whatever `selected` says, and
    // the options that came along are not used.
    const opened = findTabByPath(markdownDocument.pathname)
    if (opened) {
      UPDATE_CURRENT_FILE(opened)
      return
    }

    // A blank tab that nobody wrote in gives way, and what was typed in this very frame counts.
    flushActiveEditor()
    const current = currentFile.value
    const replaced = selected && current && isUntouched(current) ? current : null
    if (!replaced) showTabBar()

    const tab = createDocumentState({ ...markdownDocument, ...options })
    // Compared with undefined, so that an empty kept text also takes the place of the document's
    // own.
    if (options.keptText !== undefined) tab.markdown = options.keptText
    if (selected) {
      UPDATE_CURRENT_FILE(tab)
      // The blank tab goes only after the new one is current. Closed earlier, it would make
      // `CLOSE_TABS` look for another tab to show.
      if (replaced) CLOSE_TABS([replaced.id])
      if (options.anchor) goToAnchor(options.anchor)
    } else appendTab(tab)
    notifyMixedLineEndings(tab.id, markdownDocument)
    scheduleAutoSave(tab)
  }

  function SWITCH_TAB_BY_INDEX(index: number): void {
    const tab = tabs.value[index]
    if (!tab) console.warn('Invalid tab index:', index)
    else if (currentIndex() < 0) console.error('Cannot find current tab index.')
    else UPDATE_CURRENT_FILE(tab)
  }

  function SWITCH_TAB_BY_FILEPATH(pathname: string, anchor = ''): void {
    if (!pathname) {
      console.warn('Invalid file path:', pathname)
      return
    }
    const tab = tabs.value.find((candidate) => candidate.pathname === pathname)
    if (tab) {
      UPDATE_CURRENT_FILE(tab)
      if (anchor) goToAnchor(anchor)
      return
    }
    console.error('Cannot find tab with pathname:', pathname)
    // The main process takes the file for open: without a word from here nobody could open it again.
    ipc.send('ov::window-tab-closed', pathname)
    ipc.send('ov::open-file', pathname, {})
  }

  function CYCLE_TABS(toRight: boolean): void {
    const { length } = tabs.value
    if (length < 2) return
    const index = currentIndex()
    // Adding `length - 1` is a step to the left without a negative index: of 3 tabs, index 0 leads
    // to (0 + 2) % 3 = 2, the last. A missing current tab (-1) could still hit a valid place,
    // hence the test of `index` below.
    const next = tabs.value[(index + (toRight ? 1 : length - 1)) % length]
    if (index < 0 || !next) console.error('CYCLE_TABS: Cannot find current tab index.')
    else UPDATE_CURRENT_FILE(next)
  }

  /** Moves a tab before another, or to the end. */
  function EXCHANGE_TABS_BY_ID({ fromId, toId }: { fromId: string; toId?: string | null }): void {
    const moved = findTab(fromId)
    if (!moved || (toId && !findTab(toId)) || fromId === toId) return
    const others = tabs.value.filter((tab) => tab !== moved)
    // The place is looked up in the list without the moved tab, where it will be inserted. Moving
    // A before C in A, B, C searches B, C, finds 1 and gives B, A, C.
    const index = toId ? others.findIndex(({ id }) => id === toId) : others.length
    tabs.value = others.toSpliced(index, 0, moved)
  }

  /** Closes without asking. */
  function CLOSE_TABS(ids: string[]): void {
    const closed = tabs.value.filter(({ id }) => ids.includes(id))
    if (closed.length === 0) return
    // Must be read before the list shrinks, because the tab to show next depends on it. Closing B
    // of A, B, C gives 1, where C then stands; closing C gives 2, which is empty, so B at 1
    // follows. With several ids the first remaining tab is shown.
    const place = ids.length === 1 ? tabs.value.findIndex(({ id }) => id === ids[0]) : 0
    tabs.value = tabs.value.filter((tab) => !closed.includes(tab))
    for (const tab of closed) {
      cancelAutoSave(tab)
      if (tab.pathname) ipc.send('ov::window-tab-closed', tab.pathname)
    }

    if (currentFile.value && closed.includes(currentFile.value)) {
      currentFile.value = tabs.value[place] ?? tabs.value[place - 1] ?? tabs.value[0] ?? null
      showCurrentFile()
    }
    if (tabs.value.length === 0) UPDATE_TOC([])
  }
  const FORCE_CLOSE_TAB = (tab: OpenDocument): void => CLOSE_TABS([tab.id])

  function listen(): void {
    ipc.on('ov::bootstrap-editor', (_event, config) => {
      const { addBlankTab, markdownList, lineEnding, defaultEncoding } = config
      const { sideBarVisibility, tabBarVisibility, sourceCodeModeEnabled } = config
      const preferences = usePreferencesStore()
      // The first document does not wait for the other preferences.
      preferences.SET_USER_PREFERENCE({ endOfLine: lineEnding, defaultEncoding })
      const layout = useLayoutStore()
      layout.isStarted = true
      layout.SET_LAYOUT({
        rightColumn: 'files',
        showSideBar: Boolean(sideBarVisibility),
        showTabBar: Boolean(tabBarVisibility),
      })
      preferences.sourceCode = Boolean(sourceCodeModeEnabled)
      // Comes after the preferences are set, since each new tab reads its encoding and line ending
      // from them. Of several texts only the first is selected, and the second brings up the tab
      // bar even if it was hidden above.
      if (addBlankTab) NEW_UNTITLED_TAB()
      else for (const [index, markdown] of markdownList.entries()) NEW_UNTITLED_TAB({ markdown, selected: index === 0 })
    })
    // A document takes the keys when it is there.
    ipc.on('ov::content-shown', () => currentFile.value || desktop.frame.holdKeys(false))
    ipc.on('ov::open-new-tab', (_event, markdownDocument, options, selected) => {
      if (markdownDocument) NEW_TAB_WITH_CONTENT({ markdownDocument, options, selected })
      else NEW_UNTITLED_TAB()
    })
    ipc.on('ov::switch-tab-by-file_path', (_event, ...place) => SWITCH_TAB_BY_FILEPATH(...place))
  }

  return {
    UPDATE_CURRENT_FILE,
    NEW_UNTITLED_TAB,
    NEW_TAB_WITH_CONTENT,
    notifyMixedLineEndings,
    SWITCH_TAB_BY_INDEX,
    SWITCH_TAB_BY_FILEPATH,
    CYCLE_TABS,
    EXCHANGE_TABS_BY_ID,
    CLOSE_TABS,
    FORCE_CLOSE_TAB,
    listen,
  }
}
