/** Accelerators ("Ctrl+Shift+P") and the chords that they name. */
import { PLATFORM } from '../common/platform'

/** One chord. `key` is a lower-case name ("f5", "space", "num1") or a character; null for modifiers alone. */
export interface KeyEvent {
  key: string | null
  ctrl?: boolean
  alt?: boolean
  shift?: boolean
  /** Pressed keys report it on macOS only. */
  meta?: boolean
}

interface Modifier {
  flag: 'ctrl' | 'alt' | 'shift' | 'meta'
  /** As error messages name it. */
  label: string
  onlyOnMac?: string
}

const COMMAND: Modifier = { flag: 'meta', label: 'Command' }
const CONTROL: Modifier = { flag: 'ctrl', label: 'Control' }
const ALT: Modifier = { flag: 'alt', label: 'Alt' }

const MODIFIERS_BY_NAME = new Map<string, Modifier | 'command or control'>([
  ['command', { ...COMMAND, onlyOnMac: 'Command' }],
  ['cmd', { ...COMMAND, onlyOnMac: 'Command' }],
  ['control', CONTROL],
  ['ctrl', CONTROL],
  ['commandorcontrol', 'command or control'],
  ['cmdorctrl', 'command or control'],
  ['alt', ALT],
  ['altgr', ALT],
  ['option', { ...ALT, onlyOnMac: 'Option' }],
  ['shift', { flag: 'shift', label: 'Shift' }],
  ['super', { flag: 'meta', label: 'Super' }],
])

const KEY_NAMES: ReadonlySet<string> = new Set([
  ...'0123456789abcdefghijklmnopqrstuvwxyz',
  ...')!@#$%^&*(:+<_>?~{}[];=,-./|\'"`\\',
  ...Array.from({ length: 10 }, (_, digit) => `num${digit}`),
  ...Array.from({ length: 24 }, (_, index) => `f${index + 1}`),
  'plus',
  'space',
  'tab',
  'backspace',
  'delete',
  'insert',
  'return',
  'enter',
  'up',
  'down',
  'left',
  'right',
  'home',
  'end',
  'pageup',
  'pagedown',
  'escape',
  'esc',
  'volumeup',
  'volumedown',
  'volumemute',
  'medianexttrack',
  'mediaprevioustrack',
  'mediastop',
  'mediaplaypause',
  'printscreen',
])

const isModifier = (part: string): boolean => MODIFIERS_BY_NAME.has(part.toLowerCase())
const isKey = (part: string): boolean => KEY_NAMES.has(part.toLowerCase())

/** Sets the modifier that the lower-case name stands for; throws when it is set already. */
function reduceModifier(event: KeyEvent, name: string, platform = PLATFORM): void {
  const found = MODIFIERS_BY_NAME.get(name)
  if (!found) throw new Error(`Invalid modifier "${name}".`)
  const isMac = platform === 'darwin'
  const commandOrControl = isMac ? COMMAND : CONTROL
  const { flag, label, onlyOnMac } = found === 'command or control' ? commandOrControl : found
  if (onlyOnMac && !isMac) throw new Error(`Modifier \`${onlyOnMac}\` is only supported on macOS.`)
  if (event[flag]) throw new Error(`Double \`${label}\` modifier specified.`)
  event[flag] = true
}

/** Throws when the accelerator names no chord on this platform. */
export function toKeyEvent(accelerator: string, platform = PLATFORM): KeyEvent {
  const event: KeyEvent = { key: null }
  for (const part of accelerator.split('+')) {
    if (isModifier(part)) reduceModifier(event, part.toLowerCase(), platform)
    else if (isKey(part)) {
      const name = part.toLowerCase()
      const key = name === 'plus' ? '+' : name
      if (event.key !== null) throw new Error(`Duplicated keycode "${key}".`)
      event.key = key
    } else throw new Error(`Invalid accelerator: "${accelerator}" on part "${part}".`)
  }
  return event
}

/**
 * Whether the text is made of modifiers and exactly one key. What only `toKeyEvent` refuses passes here, so
 * that a file of keybindings can be shared between platforms.
 */
export function isValidAccelerator(accelerator: string | null | undefined): boolean {
  if (!accelerator) return false
  const parts = accelerator.split('+')
  return parts.every((part) => isModifier(part) || isKey(part)) && parts.filter(isKey).length === 1
}

export function acceleratorFromKeyEvent(event: KeyEvent | null, platform = PLATFORM): string | null {
  if (!event) return null
  const { key, ctrl, alt, shift, meta } = event
  const parts = [
    ctrl && 'ctrl',
    alt && 'alt',
    shift && 'shift',
    meta && platform === 'darwin' && 'cmd',
    key === '+' ? 'plus' : key,
  ]
  return parts.filter(Boolean).join('+')
}

/** Modifiers, dead keys, and keys that have no name. */
const BARE_MODIFIER = /^°|´|altgraph|capslock|dead|unidentified$/i

/** Whether a pressed chord can serve as a shortcut: a character alone is text. */
export function isValidKeyBinding(event: KeyEvent | null): boolean {
  if (!event?.key || BARE_MODIFIER.test(event.key)) return false
  return event.key.length > 1 || Boolean(event.ctrl || event.shift || event.alt || event.meta)
}

/** Names that an accelerator may use and no pressed key has: "enter" and "escape" arrive, and "audiovolumeup". */
const NEVER_PRESSED: ReadonlySet<string> = new Set([
  'esc',
  'return',
  'volumeup',
  'volumedown',
  'volumemute',
  'medianexttrack',
  'mediaprevioustrack',
])

/** Whether some key press on this platform can mean the accelerator. */
export function canBePressed(accelerator: string, platform = PLATFORM): boolean {
  try {
    const event = toKeyEvent(accelerator, platform)
    const hasMissingKey = NEVER_PRESSED.has(event.key ?? '') || (Boolean(event.meta) && platform !== 'darwin')
    return isValidKeyBinding(event) && !hasMissingKey
  } catch {
    return false
  }
}

/** Whether both name the same keys, in any order, case and spelling of the modifiers. */
export function isEqualAccelerator(a: string, b: string, platform = PLATFORM): boolean {
  try {
    return areEqual(toKeyEvent(a, platform), toKeyEvent(b, platform))
  } catch {
    // What names no keys is like nothing.
    return false
  }
}

export function areEqual(a: KeyEvent, b: KeyEvent): boolean {
  const isSame = (flag: Modifier['flag']) => Boolean(a[flag]) === Boolean(b[flag])
  return (
    a.key?.toLowerCase() === b.key?.toLowerCase() &&
    isSame('ctrl') &&
    isSame('alt') &&
    isSame('shift') &&
    isSame('meta')
  )
}
