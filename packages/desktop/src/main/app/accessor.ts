/** The long-lived components, built once and in the order in which they need each other. */
import { setPictureFolder } from '../conversion/foreignText'
import { setPandocPathResolver } from '../conversion/pandoc'
import { unfollowedMoves } from '../documents/unfollowedMoves'
import { EditorBufferStore } from '../editorBufferStore'
import type { AppEnvironment, AppPaths } from '../environment'
import { AppMenu } from '../menu'
import { Preference } from '../preferences'
import { DataCenter } from '../preferences/dataCenter'
import { Keybindings } from '../preferences/keybindings'
import { WindowManager } from '../windows/manager'

export class Accessor {
  readonly env: AppEnvironment
  readonly paths: AppPaths
  readonly preferences: Preference
  readonly dataCenter: DataCenter
  readonly editorBufferStore: EditorBufferStore
  readonly keybindings: Keybindings
  readonly menu: AppMenu
  readonly windowManager: WindowManager

  /**
   * The order of these steps counts: a part that is handed to another one must have been built
   * before it.
   */
  constructor(env: AppEnvironment) {
    this.env = env
    this.paths = env.paths
    unfollowedMoves.open(this.paths.userDataPath)
    this.preferences = new Preference(this.paths)
    // A function and not a value: the preference is read when somebody calls it, so a path that is
    // set later counts without a restart. An unset one becomes an empty string.
    setPandocPathResolver(() => this.preferences.getItem('pandocPath') ?? '')
    this.dataCenter = new DataCenter(this.paths)
    // Read on call as well, from the data centre that the line above has just built.
    setPictureFolder(() => this.dataCenter.getItem('imageFolderPath'))
    this.editorBufferStore = new EditorBufferStore(this.paths)
    this.keybindings = new Keybindings(this.paths.userDataPath)
    // Takes the preferences and the key bindings, so both stand above.
    this.menu = new AppMenu(this.preferences, this.keybindings, this.paths.userDataPath)
    // Comes last, as it takes the menu, the preferences and the buffer store.
    this.windowManager = new WindowManager(this.menu, this.preferences, this.editorBufferStore)
  }
}
