/** The keyboard layout of this process, and the American one that serves where none is known. */

/** What a physical key produces; a missing or empty text where it produces nothing. */
export interface KeyCharacters {
  value?: string
  withShift?: string
  withAltGr?: string
  withShiftAltGr?: string
}
/** By physical key: "KeyA", "Digit1", "Numpad5". */
export type KeyMap = Readonly<Record<string, KeyCharacters>>
/** As the system describes it; which of its names is there depends on the platform. */
export type LayoutRecord = Readonly<Record<string, unknown>>

const produces = (value: string, withShift = value): KeyCharacters => ({ value, withShift })

export const usKeymap: KeyMap = Object.freeze({
  ...Object.fromEntries(
    [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => [`Key${letter}`, produces(letter.toLowerCase(), letter)]),
  ),
  ...Object.fromEntries([...')!@#$%^&*('].map((shifted, digit) => [`Digit${digit}`, produces(`${digit}`, shifted)])),
  ...Object.fromEntries([...'0123456789'].map((digit) => [`Numpad${digit}`, produces(digit)])),
  Space: produces(' '),
  Minus: produces('-', '_'),
  Equal: produces('=', '+'),
  BracketLeft: produces('[', '{'),
  BracketRight: produces(']', '}'),
  Backslash: produces('\\', '|'),
  Semicolon: produces(';', ':'),
  Quote: produces("'", '"'),
  Backquote: produces('`', '~'),
  Comma: produces(',', '<'),
  Period: produces('.', '>'),
  Slash: produces('/', '?'),
  NumpadDivide: produces('/'),
  NumpadMultiply: produces('*'),
  NumpadSubtract: produces('-'),
  NumpadAdd: produces('+'),
  NumpadDecimal: produces('.'),
  NumpadEqual: produces('='),
  IntlBackslash: produces('§', '±'),
  AudioVolumeUp: { withShift: '=' },
})
const US_LAYOUT_NAME = 'us-default'

interface LayoutState {
  layout: LayoutRecord | null
  layoutName: string
  keymap: KeyMap
}

export const localKeyboardInfo: LayoutState = { layout: null, layoutName: US_LAYOUT_NAME, keymap: usKeymap }

/** From now on keys are read for this layout. */
export function setKeyboardLayout(layout: LayoutRecord | null | undefined, keymap: KeyMap | null | undefined): void {
  if (!keymap || Object.keys(keymap).length === 0) {
    console.warn('The key map is empty: the US layout is used.')
    Object.assign(localKeyboardInfo, { layout: null, layoutName: US_LAYOUT_NAME, keymap: usKeymap })
    return
  }
  const layoutName = String(layout?.name || layout?.layout || layout?.id || 'n.a.')
  Object.assign(localKeyboardInfo, { layout: layout ?? null, layoutName, keymap })
}

/** The end of Latin Extended-B. */
const LAST_LATIN = 591
export const isLatin = (character: string): boolean => character.charCodeAt(0) <= LAST_LATIN

const LATIN_KEYMAP_CACHE = new WeakMap<KeyMap, boolean>()

/** Whether the letter keys give Latin letters, so that shortcuts can be read from what they produce. */
export function isLatinKeymap(keymap: KeyMap | null | undefined): boolean {
  if (!keymap) return true
  const known = LATIN_KEYMAP_CACHE.get(keymap)
  if (known !== undefined) return known
  const answer = ['KeyA', 'KeyS', 'KeyD', 'KeyF'].every((code) => {
    const characters = keymap[code]
    return !characters || (characters.value?.length === 1 && isLatin(characters.value))
  })
  LATIN_KEYMAP_CACHE.set(keymap, answer)
  return answer
}
