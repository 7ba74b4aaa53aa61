/**
 * Which keys run which command: the platform's defaults with the user's file laid over them. Editor windows
 * get a shortcut for each, and the menus show them.
 */
import { constants, copyFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import { defaultKeys, isCommand } from '../../common/commands'
import {
  canBePressed,
  isEqualAccelerator,
  type KeyInput,
  type Shortcut,
  setKeyboardLayout,
  setShortcuts,
} from '../../shortcut'
import { runCommand } from '../commands'
import { flags } from '../environment'
import { isFile2 } from '../filesystem'
import { writeSmallFile } from '../filesystem/smallFiles'
import { t } from '../i18n'
import { push } from '../ipc'
import { followKeyboardLayout, getKeyboardInfo, type KeyboardInfo } from '../keyboard'
import { log } from '../logger'

/** From command id to accelerator; the empty text is a command without keys. */
type Bindings = Map<string, string>

/** The end of a text's name, and what stands in the text. */
interface Complaint {
  about: 'refused' | 'duplicate' | 'unreadable'
  entries: string
}

/** Characters of an accelerator that somebody can mean. A notice of millions would hold the window. */
const LONGEST = 100

/** A held key does these again and again, and everything else once. */
const REPEATABLE =
  /^(edit\.(undo|redo|paste|find-next|find-previous)|tabs\.(cycle\w+|switchTo(Left|Right))|window\.zoom(In|Out))$/

/**
 * Codes of the keys at which the page itself cuts, copies and pastes while Control is held. It does so before it reads
 * the next key; told by this process it would do it after keys that were pressed later.
 */
const CLIPBOARD_KEYS: Readonly<Record<string, number>> = { 'edit.cut': 88, 'edit.copy': 67, 'edit.paste': 86 }

const isDoneByPage = (id: string, { keyCode, control, shift, alt, meta }: KeyInput): boolean =>
  id in CLIPBOARD_KEYS && keyCode === CLIPBOARD_KEYS[id] && control && !shift && !alt && !meta

/** The browser obeys the usual keys of these also when the user has given the command others. */
const DONE_BY_BROWSER = ['edit.cut', 'edit.copy', 'edit.paste', 'edit.select-all']

/** The first two commands that want the same keys. */
function findDuplicate(bindings: Bindings): [string, string] | undefined {
  const bound = [...bindings].filter(([, accelerator]) => accelerator)
  for (const [at, [id, accelerator]] of bound.entries()) {
    const partner = bound.slice(at + 1).find(([, other]) => isEqualAccelerator(accelerator, other))
    if (partner) return [id, partner[0]]
  }
  return undefined
}

export class Keybindings {
  readonly configPath: string
  /** Holds every command of the platform's table, in its order. */
  keys: Bindings
  private userKeybindings: Bindings = new Map()
  /** The file holds something that was not taken over, so it must not be written over. */
  private isFileRefused = false
  /** What is wrong with the file, until a window has told of it. */
  private complaint: Complaint | null = null

  constructor(userDataPath: string) {
    this.configPath = join(userDataPath, 'keybindings.json')
    this.keys = this.getDefaultKeybindings()
    // No window is there to press a key in, and its browser can start meanwhile.
    setImmediate(() => this._prepareKeyMapper())
    this._loadLocalKeybindings()
  }

  getAccelerator(id: string): string | null {
    return this.keys.get(id) || null
  }

  getDefaultKeybindings(): Bindings {
    return defaultKeys(process.platform)
  }

  getUserKeybindings(): Bindings {
    return this.userKeybindings
  }

  /** Each command's keys, in place of those that the window had. */
  registerEditorKeyHandlers(win: Win): void {
    this.complain(win)
    const shortcuts: Shortcut[] = []
    for (const [id, accelerator] of this.keys) {
      if (!accelerator || !isCommand(id)) continue
      const run: Shortcut[1] = (input) => {
        if (input.isAutoRepeat && !REPEATABLE.test(id)) return true
        if (isDoneByPage(id, input)) return false
        runCommand(id, win)
        return true
      }
      shortcuts.push([accelerator, run])
    }
    for (const accelerator of this.browserKeys) shortcuts.push([accelerator, () => true])
    // There the key would close the window before anybody has asked its page.
    const close = () => {
      win.close()
      return true
    }
    if (process.platform === 'win32') shortcuts.push(['Alt+F4', close])
    setShortcuts(win, shortcuts)
  }

  /** Stopped where no command has them: of two shortcuts with the same keys the first one works. */
  private get browserKeys(): string[] {
    const usual = this.getDefaultKeybindings()
    return DONE_BY_BROWSER.map((id) => usual.get(id) ?? '').filter(Boolean)
  }

  private complain(win: Win): void {
    if (!this.complaint) return
    const { about, entries } = this.complaint
    this.complaint = null
    push(win, 'ov::show-notification', {
      title: t('preferences.keybindings.refusedTitle'),
      type: 'warning',
      message: escapeHtml(t(`preferences.keybindings.${about}Message`, { entries })),
      time: 20_000,
    })
  }

  /** Answers whether the bindings were stored; whatever the file holds then is in use. */
  async setUserKeybindings(bindings: Bindings, editorWindows: Win[] = []): Promise<boolean> {
    this.userKeybindings = new Map(bindings)
    const isSaved = this._saveUserKeybindings()
    this._reloadKeybindings(editorWindows)
    return isSaved
  }

  private _saveUserKeybindings(): boolean {
    try {
      if (this.isFileRefused && isFile2(this.configPath)) this.keepAside()
      writeSmallFile(this.configPath, JSON.stringify(Object.fromEntries(this.userKeybindings), null, 2))
      this.isFileRefused = false
      return true
    } catch {
      return false
    }
  }

  /** The user's own work, even if nobody could read it. */
  private keepAside(): void {
    const copy = this.configPath.replace(/json$/, `${Date.now()}.json`)
    copyFileSync(this.configPath, copy, constants.COPYFILE_EXCL)
    log.warn(`The keybindings that were not in use are kept in "${copy}".`)
  }

  private _reloadKeybindings(editorWindows: Win[]): void {
    this.keys = this.getDefaultKeybindings()
    this._loadLocalKeybindings()
    for (const win of editorWindows) this.registerEditorKeyHandlers(win)
  }

  private _prepareKeyMapper(): void {
    const use = ({ layout, keymap }: KeyboardInfo) => {
      // Without a layout the US one stays in use.
      if (Object.keys(keymap).length > 0) setKeyboardLayout(layout, keymap)
    }
    use(getKeyboardInfo())
    followKeyboardLayout((info) => {
      if (flags.debug && process.env.ORVELLA_DEBUG_KEYBOARD)
        console.log('[DEBUG] Keyboard layout changed:\n', info.layout)
      use(info)
    })
  }

  /** Changes nothing when the file is missing or cannot be taken over. */
  private _loadLocalKeybindings(): void {
    this.complaint = null
    if (!isFile2(this.configPath)) return
    this.isFileRefused = true
    if (flags.safeMode) return
    const stored = this._loadUserKeybindingsFromDisk()
    if (!stored) {
      log.warn('Invalid keybinding configuration: failed to load or parse file.')
      this.complaint = { about: 'unreadable', entries: '' }
      return
    }
    const user = this.collectUsable(stored)
    const duplicate = findDuplicate(user)
    if (duplicate) {
      const [id, other] = duplicate
      log.error(`Invalid keybindings.json configuration: Duplicate value for "${id}" and "${other}"!`)
      this.complaint = { about: 'duplicate', entries: `${user.get(id)} (${id}, ${other})` }
      return
    }
    this.isFileRefused = this.complaint !== null
    if (user.size > 0) this.layOver(user)
  }

  private _loadUserKeybindingsFromDisk(): object | null {
    try {
      const stored: unknown = JSON.parse(readFileSync(this.configPath, 'utf8'))
      return typeof stored === 'object' ? stored : null
    } catch {
      return null
    }
  }

  private collectUsable(stored: object): Bindings {
    const usable: Bindings = new Map()
    const refused: string[] = []
    for (const [id, accelerator] of Object.entries(stored)) {
      if (!this.keys.has(id) || typeof accelerator !== 'string') continue
      const isLong = accelerator.length > LONGEST
      if (accelerator === '' || (!isLong && canBePressed(accelerator))) usable.set(id, accelerator)
      else {
        const shown = isLong ? `${accelerator.slice(0, LONGEST)}…` : accelerator
        console.error(`[WARNING] "${shown}" is not a valid accelerator.`)
        refused.push(`${shown} (${id})`)
      }
    }
    if (refused.length > 0) this.complaint = { about: 'refused', entries: refused.join(', ') }
    return usable
  }

  /** Keys that the user gives to a command are taken from the one that has them, which becomes a choice of the user too. */
  private layOver(user: Bindings): void {
    const keys = new Map(this.keys)
    for (const [id, accelerator] of user) {
      const holder = accelerator && [...keys].find(([, held]) => isEqualAccelerator(held, accelerator))?.[0]
      if (holder) {
        keys.set(holder, '')
        // The loop comes to this entry too.
        if (!user.has(holder)) user.set(holder, '')
      }
      keys.set(id, accelerator)
    }
    this.keys = keys
    this.userKeybindings = user
  }
}
