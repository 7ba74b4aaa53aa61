/** The long-lived components, built once and in the order in which they need each other. */
import { setPandocPathResolver } from '../documents/pandoc'
import { EditorBufferStore } from '../editorBufferStore'
import type { AppEnvironment, AppPaths } from '../environment'
import { Preference } from '../preferences'
import { DataCenter } from '../preferences/dataCenter'
import { WindowManager } from '../windows/manager'
import { type AppMenus, type CommandKeys, type EditorContextMenu, NoCommandKeys, NoMenus } from './places'

export class Accessor {
  readonly env: AppEnvironment
  readonly paths: AppPaths
  readonly preferences: Preference
  readonly dataCenter: DataCenter
  readonly editorBufferStore: EditorBufferStore
  readonly keybindings: CommandKeys
  readonly menu: AppMenus
  readonly windowManager: WindowManager
  readonly showEditorContextMenu?: EditorContextMenu

  constructor(env: AppEnvironment) {
    this.env = env
    this.paths = env.paths
    this.preferences = new Preference(this.paths)
    setPandocPathResolver(() => this.preferences.getItem('pandocPath') ?? '')
    this.dataCenter = new DataCenter(this.paths)
    this.editorBufferStore = new EditorBufferStore(this.paths)
    this.keybindings = new NoCommandKeys()
    this.menu = new NoMenus(this.preferences)
    this.windowManager = new WindowManager(this.menu, this.preferences, this.editorBufferStore)
  }
}
