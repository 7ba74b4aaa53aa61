/** From a pressed key to the chord that it means under the current keyboard layout. */
import { PLATFORM } from '../common/platform'
import { isLatin, isLatinKeymap, type KeyCharacters, localKeyboardInfo, usKeymap } from './keyboardLayout'
import { acceleratorFromKeyEvent, isValidKeyBinding, type KeyEvent } from './keyEvent'

/** What is read of a page's keyboard event; the main process makes one from the key that it is asked about. */
export type KeyPress = Pick<
  KeyboardEvent,
  'type' | 'key' | 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey' | 'getModifierState'
>

const KEY_NAMES_BY_KEYBOARD_EVENT_CODE: Readonly<Record<string, string>> = { Space: 'space', Backspace: 'backspace' }
const NON_CHARACTER_KEY_NAMES_BY_KEYBOARD_EVENT_KEY: Readonly<Record<string, string>> = {
  Control: 'ctrl',
  Meta: 'cmd',
  ArrowDown: 'down',
  ArrowUp: 'up',
  ArrowLeft: 'left',
  ArrowRight: 'right',
}
/** Names of keys that are modifiers. */
const MODIFIERS = ['ctrl', 'alt', 'shift', 'cmd']

const isAscii = (character: string): boolean => character.charCodeAt(0) <= 127

function undead({ value, withShift, withAltGr, withShiftAltGr }: KeyCharacters, alt: boolean, shift: boolean): string {
  return (alt && shift && withShiftAltGr) || (alt && withAltGr) || (shift && withShift) || value || 'Dead'
}

/** Null for anything but a key that goes down. The order of the steps matters: each reads what the last one left. */
export function normalizeKeyboardEvent(event: KeyPress, platform = PLATFORM): KeyEvent | null {
  if (event.type !== 'keydown') return null
  const { code, shiftKey: shift, metaKey: meta } = event
  let { key, ctrlKey: ctrl, altKey: alt } = event
  const { layoutName, keymap } = localKeyboardInfo
  const characters = keymap[code]
  const [isMac, isWindows, isLinux] = [platform === 'darwin', platform === 'win32', platform === 'linux']

  if (key === 'Dead' && !isLinux && characters) key = undead(characters, alt, shift)
  if (/^Numpad\d$/.test(code)) key = `num${code.at(-1)}`
  key = KEY_NAMES_BY_KEYBOARD_EVENT_CODE[code] ?? key
  if (isLinux && code === 'NumpadDecimal' && !event.getModifierState('NumLock')) key = 'delete'
  if (isLinux && code === 'IntlRo' && key === 'Unidentified' && ctrl) key = '/'

  const isNamed = key.length > 1
  const isAltGraph = event.getModifierState('AltGraph')
  if (isNamed) {
    key = NON_CHARACTER_KEY_NAMES_BY_KEYBOARD_EVENT_KEY[key] ?? key.toLowerCase()
    if (isWindows && key === 'altgraph') key = 'alt'
  } else {
    key = shift ? key.toUpperCase() : key.toLowerCase()
    // The key may have made a character of its third level: is that meant, or the key with its modifiers?
    const base = shift ? characters?.withShift : characters?.value
    if (isMac && (alt || isAltGraph) && code) {
      if (base && (ctrl || meta || !isAscii(key))) key = base
      else if (key !== base) alt = false
    } else if (isWindows && isAltGraph && code) {
      if (base && (meta || !isAscii(key))) key = base
      else if (key !== base) ctrl = alt = false
    } else if (isLinux && isAltGraph && base && (ctrl || alt || meta)) {
      key = base
      alt = true
    }
  }

  const usCharacters = usKeymap[code]
  // The last map that was read may be older than the layout, or a guess: the character tells.
  const isOfOtherScript = !isLatinKeymap(keymap) || (!isLatin(key) && key.toLowerCase() !== key.toUpperCase())
  const isUsWithCommand = meta && /DVORAK-QWERTYCMD/i.test(layoutName)
  if (usCharacters && ((key.length === 1 && isOfOtherScript) || isUsWithCommand))
    key = (shift ? usCharacters.withShift : usCharacters.value) ?? key

  const isCapital = key.length === 1 && isLatin(key) && key.toLowerCase() !== key
  return {
    key: MODIFIERS.includes(key) ? null : key,
    ctrl: key === 'ctrl' || ctrl,
    alt: key === 'alt' || alt,
    shift: key === 'shift' || (shift && (isNamed || isCapital)),
    meta: isMac && (key === 'cmd' || meta),
  }
}

export function getAcceleratorFromKeyboardEvent(
  event: KeyPress,
  platform = PLATFORM,
): { accelerator: string | null; isValid: boolean } {
  const chord = normalizeKeyboardEvent(event, platform)
  return { accelerator: acceleratorFromKeyEvent(chord, platform), isValid: isValidKeyBinding(chord) }
}

/** A key that an input method takes. */
export const isCompositionEvent = (event: Pick<KeyboardEvent, 'isComposing' | 'keyCode' | 'key'>): boolean =>
  event.isComposing || (event.keyCode === 229 && event.key !== 'Dead')
