/** From a pressed key to the chord that it means under the current keyboard layout. */
import { PLATFORM } from '../common/platform'
import { isLatin, isLatinKeymap, type KeyCharacters, localKeyboardInfo, usKeymap } from './keyboardLayout'
import { acceleratorFromKeyEvent, isValidKeyBinding, type KeyEvent } from './keyEvent'

/** What is read of a page's keyboard event; the main process makes one from the key that it is asked about. */
export type KeyPress = Pick<
  KeyboardEvent,
  'type' | 'key' | 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey' | 'getModifierState'
> & {
  /** What the page has found out: what the key writes by itself on a Latin layout, and whether another script is in use. */
  plain?: string
  isOtherScript?: boolean
}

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

const DIGIT = /^Digit(\d)$/

const isAscii = (character: string): boolean => character.charCodeAt(0) <= 127
const isLetter = (character: string): boolean => /[\p{L}\p{M}]/u.test(character)

/** Turkish has an i with a dot and one without, each with a capital of its own; shortcuts know one. */
const DOTS: Readonly<Record<string, string>> = { İ: 'I', ı: 'i' }

function undead({ value, withShift, withAltGr, withShiftAltGr }: KeyCharacters, alt: boolean, shift: boolean): string {
  return (alt && shift && withShiftAltGr) || (alt && withAltGr) || (shift && withShift) || value || 'Dead'
}

/** `plain` is what the key writes on the Latin layout beside the one in use. */
function latinCharacter(key: string, us: KeyCharacters, shift: boolean, plain = ''): string {
  const value = plain || us.value
  if (!shift) return value ?? key
  return (value && isLetter(value) ? value.toUpperCase() : us.withShift) ?? key
}

/** Null for anything but a key that goes down. The order of the steps matters: each reads what the last one left. */
function normalizeKeyboardEvent(event: KeyPress, platform = PLATFORM): KeyEvent | null {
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

  // Some keys of Arabic keyboards write two letters.
  const isNamed = key.length > 1 && isAscii(key)
  const isAltGraph = event.getModifierState('AltGraph')
  if (isNamed) {
    key = NON_CHARACTER_KEY_NAMES_BY_KEYBOARD_EVENT_KEY[key] ?? key.toLowerCase()
    if (isWindows && key === 'altgraph') key = 'alt'
  } else {
    key = DOTS[key] ?? key
    key = shift ? key.toUpperCase() : key.toLowerCase()
    // The key may have made a character of its third level: is that meant, or the key with its modifiers?
    const base = shift ? characters?.withShift : (event.plain ?? characters?.value)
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
  const isOtherScript = event.isOtherScript || !isLatinKeymap(keymap) || (!isLatin(key) && isLetter(key))
  const isUsWithCommand = meta && /DVORAK-QWERTYCMD/i.test(layoutName)
  if (usCharacters && isUsWithCommand) key = latinCharacter(key, usCharacters, shift)
  else if (usCharacters && !isNamed && isOtherScript) key = latinCharacter(key, usCharacters, shift, event.plain)
  // French and Czech keyboards write their digits with Shift.
  const digit = DIGIT.exec(code)?.[1]
  if (digit && !shift && (ctrl || alt || meta)) key = digit

  const isCapital = key.length === 1 && isLatin(key) && key.toLowerCase() !== key
  return {
    key: MODIFIERS.includes(key) ? null : key,
    ctrl: key === 'ctrl' || ctrl,
    alt: key === 'alt' || alt,
    shift: key === 'shift' || (shift && (isNamed || isCapital)),
    meta: isMac && (key === 'cmd' || meta),
  }
}

/**
 * What a pressed key can mean, the likeliest first: together with Shift it is the sign that it writes then, and also
 * the one that it writes without.
 */
export function readingsOf(event: KeyPress, platform = PLATFORM): KeyEvent[] {
  const chord = normalizeKeyboardEvent(event, platform)
  if (!chord) return []
  const { code, shiftKey, plain = localKeyboardInfo.keymap[code]?.value } = event
  const digit = DIGIT.exec(code)?.[1]
  const key = digit ?? plain
  if (!shiftKey || chord.shift || key?.length !== 1) return [chord]
  const withShift = { ...chord, key, shift: true }
  return chord.key === digit ? [withShift, chord] : [chord, withShift]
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
