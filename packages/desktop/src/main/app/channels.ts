/** What pages and the other components ask of the application controller. */
import type { Win } from 'runtime'
import { tellRefused } from '../documents/open'
import { moveToTrash } from '../documents/trash'
import { normalizeAndResolvePath, normalizeMarkdownPath } from '../filesystem'
import { onInternalChannel } from '../internalChannels'
import { handleMessage, onMessage, push } from '../ipc'
import { registerKeyboardListeners } from '../keyboard'
import { runtime } from '../runtime'
import { registerSpellcheckerHandlers } from '../spelling'
import { registerUpdateHandlers } from '../update'
import type { EditorWindow } from '../windows/editor'
import type { Accessor } from './accessor'
import { registerDefaultAppHandlers } from './defaultApp'
import { registerKeybindings } from './keybindings'
import { takeScreenshot } from './screenshot'

/** What the controller offers to the channels. */
interface WindowOpener {
  openEditorWindow(rootDirectory?: string | null, fileList?: string[], markdownList?: string[]): Promise<EditorWindow>
  openSettingsWindow(category?: string): void
  quit(): void
}

export function registerAppChannels(app: WindowOpener, accessor: Accessor): void {
  registerKeyboardListeners()
  registerDefaultAppHandlers()
  registerSpellcheckerHandlers(accessor)
  registerUpdateHandlers()
  registerOpening(app, accessor)
  registerKeybindings(accessor)
  const { preferences, dataCenter } = accessor

  onMessage('ov::get-current-language', (win) =>
    push(win, 'ov::current-language', preferences.getItem('language') || 'en'),
  )
  onMessage('ov::app-try-quit', () => app.quit())
  onInternalChannel('app-try-quit', () => app.quit())
  const capture = async (win: Win) => takeScreenshot(win, await dataCenter.getItem('screenshotFolderPath'))
  onInternalChannel('screen-capture', (win) => void capture(win))
  onMessage('ov::make-screenshot', capture)
  onMessage('ov::select-default-directory-to-open', async (win) => {
    const defaultPath = preferences.getItem('defaultDirectoryToOpen')
    const [folder] = await runtime.dialog.open(win, { directories: true, defaultPath })
    if (folder) preferences.setItem('defaultDirectoryToOpen', folder)
  })
  handleMessage('ov::fs-trash-item', moveToTrash)
}

function registerOpening(app: WindowOpener, { preferences, windowManager }: Accessor): void {
  /** In a window of its own when the user prefers that, else in the given one if it is still there. */
  const open = (windowId: number, inOwnWindow: () => void, here: (editor: EditorWindow) => void) => {
    if (preferences.getItem('openFilesInNewWindow')) inOwnWindow()
    else {
      const editor = windowManager.getEditor(windowId)
      if (editor) here(editor)
    }
  }
  const openFile = (windowId: number, path: string, anchor?: string) =>
    windowManager.showOpen(path, anchor ? { anchor } : {}) ||
    open(
      windowId,
      async () => {
        const editor = await app.openEditorWindow(null, [path])
        if (anchor) editor.openTab(path, { anchor })
      },
      (editor) => editor.openTab(path, anchor ? { anchor } : {}),
    )

  onInternalChannel('app-create-editor-window', () => app.openEditorWindow())
  onInternalChannel('app-create-settings-window', (category) => app.openSettingsWindow(category))
  onMessage('ov::open-setting-window', () => app.openSettingsWindow())
  onInternalChannel('app-open-file-by-id', openFile)
  onMessage('ov::open-file-by-window-id', (_win, windowId, path) => {
    const resolved = normalizeAndResolvePath(path)
    if (resolved) openFile(windowId, resolved)
  })
  onInternalChannel('app-open-files-by-id', (windowId, given) => {
    const paths = given.filter((path) => !windowManager.showOpen(path))
    if (paths.length === 0) return
    open(
      windowId,
      () => app.openEditorWindow(null, paths),
      (editor) => {
        const files = paths.map(normalizeMarkdownPath).flatMap((info) => (info && !info.isDir ? info.path : []))
        const refused = paths.filter((path) => normalizeMarkdownPath(path) === null)
        if (refused.length > 0 && editor.nativeWindow) tellRefused(editor.nativeWindow, refused)
        editor.openTabsFromPaths(files)
      },
    )
  })
  onInternalChannel('app-open-markdown-by-id', (windowId, markdown) =>
    open(
      windowId,
      () => app.openEditorWindow(null, [], [markdown]),
      (editor) => editor.openUntitledTab(true, markdown),
    ),
  )
  onInternalChannel('app-open-directory-by-id', (windowId, path, inSameWindow = false) => {
    const editor = windowManager.getEditor(windowId)
    if (editor && (inSameWindow || !preferences.getItem('openFolderInNewWindow'))) editor.openFolder(path)
    else app.openEditorWindow(path)
  })
}
