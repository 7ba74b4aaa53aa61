/** The shortcuts as the user edits them. They come into use when they are saved. */
import { isEqualAccelerator } from '../../../shortcut'
import { getCommandDescriptionById } from '../commands/labels'
import { ipc, isMac } from '../services/bridge'

const SHORTCUT_TYPE_DEFAULT = 0
const SHORTCUT_TYPE_USER = 1

interface UiKeybinding {
  /** The command. */
  id: string
  description: string
  /** As it was written or recorded; the empty text is a command without keys. */
  accelerator: string
  type: typeof SHORTCUT_TYPE_DEFAULT | typeof SHORTCUT_TYPE_USER
}

type Bindings = ReadonlyMap<string, string>

export class KeybindingConfigurator {
  keybindingList: UiKeybinding[]
  isDirty = false
  /** Counts, so that a save can tell whether it stored the last one. */
  edits = 0

  constructor(
    readonly defaultKeybindings: Bindings,
    userKeybindings: Bindings,
  ) {
    this.keybindingList = this._buildList(userKeybindings)
  }

  /** In the language that the page speaks now. */
  rebuildKeybindingList(): UiKeybinding[] {
    this.keybindingList = this._buildList(this._getUserKeybindings())
    return this.keybindingList
  }

  /** Answers whether everything is stored that stood there when it was called. */
  async save(): Promise<boolean> {
    if (!this.isDirty) return true
    const { edits } = this
    const isSaved = await ipc.invoke('ov::keybinding-save-user-keybindings', this._getUserKeybindings())
    if (isSaved && edits === this.edits) {
      this.isDirty = false
      ipc.send('ov::keybindings-recorded', null)
    }
    return Boolean(isSaved)
  }

  /** Refuses keys that any command has. */
  change(id: string, accelerator: string): boolean {
    const entry = this.keybindingList.find((each) => each.id === id)
    if (!entry || this.findHolder(accelerator)) return false
    entry.accelerator = accelerator
    entry.type = accelerator === this.getDefaultAccelerator(id) ? SHORTCUT_TYPE_DEFAULT : SHORTCUT_TYPE_USER
    this._noteEdit()
    return true
  }

  unbind(id: string): boolean {
    return this.change(id, '')
  }

  resetToDefault(id: string): boolean {
    const accelerator = this.getDefaultAccelerator(id)
    return accelerator !== undefined && this.change(id, accelerator)
  }

  async resetAll(): Promise<boolean> {
    for (const entry of this.keybindingList) {
      entry.accelerator = this.getDefaultAccelerator(entry.id) ?? ''
      entry.type = SHORTCUT_TYPE_DEFAULT
    }
    this._noteEdit()
    return this.save()
  }

  getDefaultAccelerator(id: string): string | undefined {
    return this.defaultKeybindings.get(id)
  }

  /** The command that has these keys. */
  findHolder(accelerator: string): UiKeybinding | undefined {
    if (!accelerator) return undefined
    return this.keybindingList.find((entry) => isEqualAccelerator(accelerator, entry.accelerator))
  }

  /** The main process asks about them when the window closes. */
  _noteEdit(): void {
    this.isDirty = true
    this.edits++
    ipc.send('ov::keybindings-recorded', this._getUserKeybindings())
  }

  _getUserKeybindings(): Map<string, string> {
    const own = this.keybindingList.filter(({ type }) => type !== SHORTCUT_TYPE_DEFAULT)
    return new Map(own.map(({ id, accelerator }) => [id, accelerator]))
  }

  /** In the order of the menus, which is the same in every language. */
  _buildList(userKeybindings: Bindings): UiKeybinding[] {
    return [...this.defaultKeybindings]
      .filter(([id]) => isMac || !id.startsWith('ov.'))
      .map(([id, accelerator]): UiKeybinding => {
        const own = userKeybindings.get(id)
        const type = own === undefined ? SHORTCUT_TYPE_DEFAULT : SHORTCUT_TYPE_USER
        return { id, description: getCommandDescriptionById(id), accelerator: own ?? accelerator, type }
      })
  }
}
