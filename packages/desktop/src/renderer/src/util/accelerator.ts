/** Shortcuts as people read them. */
import { isMac } from '../services/bridge'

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

/** One token for each key. The last one is written as it stands, and may be "+" itself. */
export function acceleratorToTokens(accelerator: string, isOsx: boolean): string[] {
  const keys = accelerator.split(/\+(?!$)/)
  const names = isOsx ? MAC_SYMBOLS : WORDS
  return keys.map((key, index) => (index === keys.length - 1 ? key : (names[key.toLowerCase()] ?? key)))
}

export const normalizeAccelerator = (accelerator: string): string[] => acceleratorToTokens(accelerator, isMac)
