/**
 * Places in the component graph for the application menus, the keybindings and the editor's context menu:
 * what the other components ask of them, and what answers while none is built in.
 */
import type { ContextMenuInfo, Menu, Win } from 'runtime'
import type { Keybindings as Accelerators, LineEnding } from '../../common/records'
import { setLanguage } from '../i18n'
import { onInternalChannel } from '../internalChannels'
import { onMessage } from '../ipc'
import { log } from '../logger'
import type { Preference } from '../preferences'

export interface AppMenus {
  has(windowId: number): boolean
  addEditorMenu(win: Win, options: { sourceCodeModeEnabled: boolean }): void
  addSettingMenu(win: Win): void
  addDefaultMenu(windowId: number): void
  removeWindowMenu(windowId: number): void
  setActiveWindow(windowId: number): void
  updateLineEndingMenu(windowId: number, lineEnding: LineEnding): void
  updateAlwaysOnTopMenu(windowId: number, isOnTop: boolean): void
  updateKeybindings(): void
  addRecentlyUsedDocument(path: string): void
  /** The menu of the active window. */
  getApplicationMenu(): Menu | null
}

export interface CommandKeys {
  /** The active accelerator of every command; the empty text where there is none. */
  readonly keys: ReadonlyMap<string, string>
  getAccelerator(commandId: string): string | null
  registerAccelerator(win: Win, accelerator: string, callback: (win: Win) => void): void
  getDefaultKeybindings(): Map<string, string>
  getUserKeybindings(): Map<string, string>
  setUserKeybindings(bindings: Map<string, string>, editorWindows: Win[]): Promise<boolean>
  openConfigInFileManager(): void
}

export type EditorContextMenu = (win: Win, request: ContextMenuInfo, isSpellcheckerEnabled: boolean) => void

export const toRecord = (bindings: ReadonlyMap<string, string>): Accelerators => Object.fromEntries(bindings)

/** What pages tell the menus of their state. */
const REPORTS = [
  'ov::add-recently-used-document',
  'ov::editor-selection-changed',
  'ov::set-editor-format-menus-enabled',
  'ov::update-format-menu',
  'ov::update-line-ending-menu',
  'ov::update-sidebar-menu',
  'ov::view-layout-changed',
] as const

/** Follows the language, which the menus would do. */
export class NoMenus implements AppMenus {
  constructor(preferences: Preference) {
    const language = preferences.getItem('language')
    if (language) {
      setLanguage(language)
      log.info(`Main process language initialized to: ${language}`)
    }
    for (const report of REPORTS) onMessage(report, () => {})
    onInternalChannel('broadcast-preferences-changed', (changes) => {
      if (typeof changes.language === 'string' && changes.language) setLanguage(changes.language)
    })
  }
  has(): boolean {
    return true
  }
  addEditorMenu(): void {}
  addSettingMenu(): void {}
  addDefaultMenu(): void {}
  removeWindowMenu(): void {}
  setActiveWindow(): void {}
  updateLineEndingMenu(): void {}
  updateAlwaysOnTopMenu(): void {}
  updateKeybindings(): void {}
  addRecentlyUsedDocument(): void {}
  getApplicationMenu(): Menu | null {
    return null
  }
}

export class NoCommandKeys implements CommandKeys {
  readonly keys: ReadonlyMap<string, string> = new Map()
  getAccelerator(): string | null {
    return null
  }
  registerAccelerator(): void {}
  getDefaultKeybindings(): Map<string, string> {
    return new Map()
  }
  getUserKeybindings(): Map<string, string> {
    return new Map()
  }
  async setUserKeybindings(): Promise<boolean> {
    return false
  }
  openConfigInFileManager(): void {}
}
