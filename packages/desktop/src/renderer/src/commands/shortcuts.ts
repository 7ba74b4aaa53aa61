/** The keys of the commands, as the user has chosen them and as people read them. */
import { shallowRef } from 'vue'
import { inKeysOf } from '../../../common/keyNames'
import type { Keybindings } from '../../../common/records'
import { locale } from '../i18n'
import { ipc, isMac } from '../services/bridge'

const shortcuts = shallowRef<Keybindings>({})

export function followShortcuts(): void {
  ipc.on('ov::keybindings-response', (_event, keybindings) => {
    shortcuts.value = keybindings
  })
  ipc.send('ov::request-keybindings')
}

const MAC_SYMBOLS: Readonly<Record<string, string>> = {
  cmdorctrl: '⌘',
  commandorcontrol: '⌘',
  command: '⌘',
  cmd: '⌘',
  meta: '⌘',
  super: '⌘',
  ctrl: '⌃',
  control: '⌃',
  alt: '⌥',
  option: '⌥',
  shift: '⇧',
}
const WORDS: Readonly<Record<string, string>> = {
  cmdorctrl: 'Ctrl',
  commandorcontrol: 'Ctrl',
  ctrl: 'Ctrl',
  control: 'Ctrl',
  alt: 'Alt',
  option: 'Alt',
  shift: 'Shift',
}

/** One text for each key. The last one is written as it stands, and may be "+" itself. */
export function acceleratorToTokens(accelerator: string, isOsx = isMac): string[] {
  const keys = accelerator.split(/\+(?!$)/)
  const names = isOsx ? MAC_SYMBOLS : WORDS
  return keys.map((key, index) => (index === keys.length - 1 ? key : (names[key.toLowerCase()] ?? key)))
}

/** None for a command without keys. */
export function keysOf(command: string): string[] {
  const accelerator = shortcuts.value[command]
  const keys = accelerator ? acceleratorToTokens(accelerator) : []
  return isMac ? keys : keys.map((key) => inKeysOf(locale.value, key))
}

export const shortcutOf = (command: string): string => keysOf(command).join(isMac ? '' : '+')
