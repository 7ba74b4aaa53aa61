import './fakeBridge'
import { createPinia, setActivePinia } from 'pinia'
import { expect, vi } from 'vitest'
import { bus } from '../../src/renderer/src/bus'
import type { OpenDocument } from '../../src/renderer/src/documents/openDocument'
import { useEditorStore } from '../../src/renderer/src/store/editor'
import { installListeners } from '../../src/renderer/src/store/listeners'
import { usePreferencesStore } from '../../src/renderer/src/store/preferences'
import { main } from './fakeBridge'
import { RenderedView } from './fakeViews'

/** A new editor window with its stores listening and a rendered editor in it. Needs fake timers. */
export function openWindow(settings: Record<string, unknown> = {}) {
  // Without a browser nothing has the focus, and no dialog is open.
  globalThis.document ??= { activeElement: null, querySelector: () => null } as unknown as Document
  bus.all.clear()
  main.reset()
  setActivePinia(createPinia())
  installListeners()
  const preferences = usePreferencesStore()
  preferences.SET_USER_PREFERENCE({ startUpAction: 'blank', autoSave: false, ...settings })
  const store = useEditorStore()
  const view = new RenderedView(store)

  return {
    store,
    view,
    preferences,
    open(pathname: string, markdown: string): OpenDocument {
      main.push('ov::open-new-tab', main.document(pathname, markdown), {}, true)
      const tab = store.currentFile
      if (!tab) throw new Error('No tab was opened.')
      return tab
    },
    tab(pathname: string): OpenDocument {
      const tab = store.tabs.find((candidate) => candidate.pathname === pathname)
      if (!tab) throw new Error(`No tab has the path "${pathname}".`)
      return tab
    },
    save: () => store.FILE_SAVE(),

    /** Mark, file and closing question tell the same of every tab. */
    async expectAgreement() {
      view.frame()
      const unsaved = store.tabs.filter((tab) => {
        const file = main.files.get(tab.pathname)
        return tab.pathname
          ? file?.markdown !== tab.markdown ||
              file.lineEnding !== tab.lineEnding ||
              file.encoding !== tab.encoding.encoding
          : tab.markdown.trim() !== ''
      })
      const names = (tabs: Array<{ filename: string }>) => tabs.map(({ filename }) => filename)
      expect(names(store.tabs.filter((tab) => !tab.isSaved))).toEqual(names(unsaved))

      main.sent = []
      main.push('ov::ask-for-close')
      // What is being written is waited for, and here no disk answers.
      await vi.advanceTimersByTimeAsync(5000)
      const [question] = main.messages('ov::close-window-confirm')
      expect(names((question?.[0] ?? []) as Array<{ filename: string }>)).toEqual(names(unsaved))
      expect(main.messages('ov::close-window')).toHaveLength(unsaved.length === 0 ? 1 : 0)
    },
  }
}
export type TestWindow = ReturnType<typeof openWindow>
