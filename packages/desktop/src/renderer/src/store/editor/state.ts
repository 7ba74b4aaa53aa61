/** The open documents of a window. */
import type { ITocEntry } from 'vorna'
import { shallowRef, watch } from 'vue'
import { bus } from '../../bus'
import type { OpenDocument, TabNotification } from '../../documents/openDocument'
import { t } from '../../i18n'
import { fileUtils, ipc, path } from '../../services/bridge'
import { windowId } from '../../services/environment'

export type EditorState = ReturnType<typeof createEditorState>

export function createEditorState() {
  /** The same record as its entry in `tabs`. */
  const currentFile = shallowRef<OpenDocument | null>(null)
  const tabs = shallowRef<OpenDocument[]>([])
  const listToc = shallowRef<ITocEntry[]>([])
  /** Where a link leads that somebody has followed. The view goes there as soon as it has read the document. */
  const soughtPlace = shallowRef<{ tab: string; anchor: string } | null>(null)

  const findTab = (id: string): OpenDocument | undefined => tabs.value.find((tab) => tab.id === id)
  const findTabByPath = (pathname: string): OpenDocument | undefined =>
    tabs.value.find((tab) => fileUtils.isSamePathSync(tab.pathname, pathname))

  watch(
    () => currentFile.value?.pathname,
    (pathname) => {
      globalThis.DIRNAME = pathname ? path.dirname(pathname) : ''
    },
    // The views read it as soon as they are told of another document.
    { immediate: true, flush: 'sync' },
  )
  watch(
    () => currentFile.value?.lineEnding,
    (lineEnding) => lineEnding && ipc.send('ov::update-line-ending-menu', windowId(), lineEnding),
  )

  function UPDATE_TOC(list: ITocEntry[]): void {
    listToc.value = list
  }

  function goToAnchor(anchor: string): void {
    const tab = currentFile.value?.id
    if (tab && anchor) soughtPlace.value = { tab, anchor }
  }

  /** The editor applies what it has queued, and its commit arrives before this returns. */
  function flushActiveEditor(): void {
    bus.emit('flush-active-editor')
  }

  /** Tells the views to show the current tab. */
  function showCurrentFile(): void {
    const tab = currentFile.value
    if (!tab) return
    const { id, markdown, cursor } = tab
    bus.emit('file-changed', { id, markdown, cursor })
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
  function dropTabNotification(tab: OpenDocument, exclusiveType: string): void {
    const index = tab.notifications.findIndex((notice) => notice.exclusiveType === exclusiveType)
    if (index >= 0) tab.notifications.splice(index, 1)
  }

  return {
    currentFile,
    tabs,
    listToc,
    soughtPlace,
    goToAnchor,
    findTab,
    findTabByPath,
    UPDATE_TOC,
    flushActiveEditor,
    showCurrentFile,
    pushTabNotification,
    dropTabNotification,
  }
}
