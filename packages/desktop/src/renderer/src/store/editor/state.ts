/**
 * The open documents of a window. A tab's own fields are reactive and nothing below them: texts, block
 * states and carets are replaced whole, so a long document costs no more than a short one.
 */
import type { ITocEntry } from 'vorna'
import { shallowReactive, shallowRef } from 'vue'
import type { IFileState, TabNotification } from '../../../../common/records'
import { bus } from '../../bus'
import { t } from '../../i18n'
import { fileUtils, ipc, path } from '../../services/bridge'
import { windowId } from '../../services/environment'
import { listToTree, type Node } from '../../util/tocTree'

export type EditorState = ReturnType<typeof createEditorState>

export function createEditorState() {
  /** The same record as its entry in `tabs`. */
  const currentFile = shallowRef<IFileState | null>(null)
  const tabs = shallowRef<IFileState[]>([])
  const tabIdToIndex = shallowRef(new Map<string, number>())
  const listToc = shallowRef<ITocEntry[]>([])
  const toc = shallowRef<Node[]>([])
  globalThis.DIRNAME = ''

  function updateTabIdToIndex(): void {
    tabIdToIndex.value = new Map(tabs.value.map(({ id }, index) => [id, index]))
  }
  function setTabs(list: IFileState[]): void {
    tabs.value = list
    updateTabIdToIndex()
  }

  const findTab = (id: string): IFileState | undefined => tabs.value[tabIdToIndex.value.get(id) ?? -1]
  const findTabByPath = (pathname: string): IFileState | undefined =>
    tabs.value.find((tab) => fileUtils.isSamePathSync(tab.pathname, pathname))

  /** Relative addresses of images and links start at the folder of the current document. */
  function updateDirname(): void {
    const pathname = currentFile.value?.pathname
    globalThis.DIRNAME = pathname ? path.dirname(pathname) : ''
  }
  function setCurrentFile(tab: IFileState | null): void {
    currentFile.value = tab
    updateDirname()
  }

  /** Makes a plain record a tab of this store. */
  function adopt(record: IFileState): IFileState {
    const tab = shallowReactive(record)
    tab.notifications = shallowReactive(tab.notifications)
    return tab
  }

  function UPDATE_TOC(list?: ITocEntry[] | null): void {
    listToc.value = list ?? []
    toc.value = listToTree(listToc.value)
  }

  /** The editor applies what it has queued, and its commit arrives before this returns. */
  function flushActiveEditor(): void {
    bus.emit('flush-active-editor')
  }

  /** Tells the views to show the current tab. */
  function showCurrentFile(): void {
    const tab = currentFile.value
    if (!tab) return
    const { id, markdown, cursor, vornaIndexCursor, history, scrollTop, blocks } = tab
    bus.emit('file-changed', {
      id,
      markdown,
      cursor,
      vornaIndexCursor,
      renderCursor: true,
      history,
      scrollTop,
      blocks,
    })
  }

  function UPDATE_LINE_ENDING_MENU(): void {
    const lineEnding = currentFile.value?.lineEnding
    if (lineEnding) ipc.send('ov::update-line-ending-menu', windowId(), lineEnding)
  }

  /** A notice replaces the one of the same exclusive type. */
  function pushTabNotification({
    tabId,
    msg,
    showConfirm = false,
    style = 'info',
    exclusiveType = '',
    action = () => {},
    ...answers
  }: { tabId: string; msg: string } & Partial<TabNotification>): void {
    const tab = findTab(tabId)
    if (!tab) {
      console.error(t('store.editor.tabNotFound'))
      return
    }
    if (exclusiveType) dropTabNotification(tab, exclusiveType)
    tab.notifications.push({ msg, showConfirm, style, exclusiveType, action, ...answers })
  }
  function dropTabNotification(tab: IFileState, exclusiveType: string): void {
    const index = tab.notifications.findIndex((notice) => notice.exclusiveType === exclusiveType)
    if (index >= 0) tab.notifications.splice(index, 1)
  }

  return {
    currentFile,
    tabs,
    tabIdToIndex,
    listToc,
    toc,
    updateTabIdToIndex,
    setTabs,
    findTab,
    findTabByPath,
    updateDirname,
    setCurrentFile,
    adopt,
    UPDATE_TOC,
    flushActiveEditor,
    showCurrentFile,
    UPDATE_LINE_ENDING_MENU,
    pushTabNotification,
    dropTabNotification,
  }
}
