/** Key presses as browsers report them, under the layouts that people use. */
import { afterEach, describe, expect, it, vi } from 'vitest'
import {
  getAcceleratorFromKeyboardEvent,
  isCompositionEvent,
  type KeyPress,
  readingsOf,
} from '../../src/shortcut/keyboardEvent'
import { type KeyMap, localKeyboardInfo, setKeyboardLayout, usKeymap } from '../../src/shortcut/keyboardLayout'
import { acceleratorFromKeyEvent } from '../../src/shortcut/keyEvent'

/**
 * The lower-case names set the event's flags, while 'AltGraph' and 'NumLock' can be seen through
 * getModifierState alone. Asked for 'Shift', that method answers false even with 'shift' held,
 * since names are matched exactly.
 */
type Modifier = 'ctrl' | 'alt' | 'shift' | 'meta' | 'AltGraph' | 'NumLock'

/** "KeyA a ctrl shift": the physical key, what it produced, and what was held. */
function press(description: string): KeyPress {
  // The description is split at spaces, which is why the space key has to be written ␣.
  const [code = '', key = '', ...held] = description.split(' ')
  const isHeld = (modifier: Modifier) => held.includes(modifier)
  return {
    type: 'keydown',
    code,
    key: key === '␣' ? ' ' : key,
    ctrlKey: isHeld('ctrl'),
    altKey: isHeld('alt'),
    shiftKey: isHeld('shift'),
    metaKey: isHeld('meta'),
    getModifierState: (name) => isHeld(name as Modifier),
  }
}

/** Each key with its characters: plain, with Shift, with AltGr. */
const keymap = (keys: Record<string, string>): KeyMap => ({
  ...usKeymap,
  ...Object.fromEntries(
    Object.entries(keys).map(([code, characters]) => {
      // Destructuring a string yields its characters in order, and what is missing stays
      // undefined: 'zZ' has neither AltGr value, and '2"²' has just the one without Shift.
      const [value, withShift, withAltGr, withShiftAltGr] = characters
      return [code, { value, withShift, withAltGr, withShiftAltGr }]
    }),
  ),
})

/**
 * Keys that a layout does not list keep their US characters, so KeyA is still 'a' on the German
 * one.
 */
const LAYOUTS = {
  us: usKeymap,
  german: keymap({
    KeyQ: 'qQ@Ω',
    KeyE: 'eE€€',
    KeyY: 'zZ',
    KeyZ: 'yY',
    Digit2: '2"²',
    Equal: '´`',
    Minus: 'ß?\\',
    Backquote: '^°',
  }),
  french: keymap({ KeyQ: 'aA', KeyA: 'qQ', KeyW: 'zZ', Digit1: '&1', Digit2: 'é2~', Digit0: 'à0@', Equal: '=+}' }),
  russian: keymap({ KeyA: 'фФ', KeyS: 'ыЫ', KeyD: 'вВ', KeyF: 'аА', KeyZ: 'яЯ', Comma: 'бБ', Digit3: '3№' }),
  mac: keymap({ KeyA: 'aAåÅ', KeyG: 'gG©˝', KeyE: 'eE´´' }),
}

// The layout is module state that outlives a test, so a later case would otherwise be read under
// the wrong keyboard.
afterEach(() => setKeyboardLayout({ name: 'us-default' }, usKeymap))

describe.each([
  ['linux', 'us', 'KeyA a ctrl', 'ctrl+a'],
  ['linux', 'us', 'KeyA A ctrl shift', 'ctrl+shift+A'],
  ['linux', 'us', 'Digit0 ) ctrl shift', 'ctrl+)'],
  ['linux', 'us', 'Digit1 1 ctrl alt', 'ctrl+alt+1'],
  ['linux', 'us', 'Equal + ctrl shift', 'ctrl+plus'],
  ['linux', 'us', 'NumpadAdd + ctrl', 'ctrl+plus'],
  ['linux', 'us', 'Numpad1 End ctrl', 'ctrl+num1'],
  ['linux', 'us', 'Numpad1 1 ctrl NumLock', 'ctrl+num1'],
  ['linux', 'us', 'NumpadDecimal .', 'delete'],
  ['linux', 'us', 'NumpadDecimal . ctrl NumLock', 'ctrl+.'],
  ['win32', 'us', 'NumpadDecimal . ctrl', 'ctrl+.'],
  ['linux', 'us', 'IntlRo Unidentified ctrl', 'ctrl+/'],
  ['linux', 'us', 'F5 F5', 'f5'],
  ['linux', 'us', 'Space ␣ ctrl', 'ctrl+space'],
  ['linux', 'us', 'ArrowUp ArrowUp alt shift', 'alt+shift+up'],
  ['linux', 'us', 'Escape Escape', 'escape'],
  ['linux', 'german', 'KeyY z ctrl', 'ctrl+z'],
  ['linux', 'german', 'Minus ? ctrl shift', 'ctrl+?'],
  ['linux', 'german', 'KeyQ @ ctrl AltGraph', 'ctrl+alt+q'],
  ['win32', 'german', 'Digit2 ² ctrl alt AltGraph', 'ctrl+alt+2'],
  ['win32', 'german', 'Backquote Dead ctrl', 'ctrl+^'],
  ['linux', 'french', 'KeyQ a ctrl', 'ctrl+a'],
  ['linux', 'french', 'Digit1 1 ctrl shift', 'ctrl+1'],
  ['linux', 'french', 'Digit1 & ctrl', 'ctrl+1'],
  ['linux', 'french', 'Digit2 ~ ctrl AltGraph', 'ctrl+alt+2'],
  ['linux', 'us', 'Quote İ ctrl shift', 'ctrl+shift+I'],
  ['linux', 'us', 'KeyI ı ctrl', 'ctrl+i'],
  ['linux', 'russian', 'KeyA ф ctrl', 'ctrl+a'],
  ['linux', 'russian', 'KeyZ Я ctrl shift', 'ctrl+shift+Z'],
  ['linux', 'russian', 'Comma б ctrl', 'ctrl+,'],
  ['linux', 'russian', 'Digit3 № ctrl shift', 'ctrl+#'],
  ['darwin', 'mac', 'KeyA å alt', 'alt+a'],
  ['darwin', 'mac', 'KeyA a meta', 'cmd+a'],
  ['darwin', 'mac', 'KeyE Dead alt', 'alt+e'],
  ['darwin', 'us', 'KeyK k meta ctrl', 'ctrl+cmd+k'],
] as const)('on %s with a %s keyboard', (platform, layout, keys, accelerator) => {
  it(`${keys} is ${accelerator}`, () => {
    // The layout is set inside the test because describe bodies all run while tests are collected;
    // set there, the last layout would hold for every case.
    setKeyboardLayout({ name: layout }, LAYOUTS[layout])
    expect(getAcceleratorFromKeyboardEvent(press(keys), platform)).toEqual({ accelerator, isValid: true })
  })
})

// A bare letter, a lone modifier and text typed with AltGr are reported with isValid false, though
// the accelerator may still carry text. Windows flags AltGr as Ctrl and Alt too, so '@' on KeyQ
// with all three is text there, while on Linux AltGr with Ctrl held makes a shortcut. A dead key
// is looked up in the keymap on Windows, giving 'ctrl+´', but remains 'dead' on Linux.
it.each([
  ['linux', 'us', 'KeyA a', 'a'],
  ['linux', 'us', 'ShiftLeft Shift shift', 'shift'],
  ['linux', 'us', 'MetaLeft Meta meta', ''],
  ['linux', 'german', 'KeyQ @ AltGraph', '@'],
  ['win32', 'german', 'KeyQ @ ctrl alt AltGraph', '@'],
  ['linux', 'german', 'Equal Dead ctrl', 'ctrl+dead'],
  ['win32', 'german', 'Equal Dead ctrl', 'ctrl+´'],
  ['linux', 'german', 'AltRight AltGraph', 'altgraph'],
  ['linux', 'us', 'CapsLock CapsLock', 'capslock'],
] as const)('text and modifiers are no shortcuts: on %s, %s, %s', (platform, layout, keys, accelerator) => {
  setKeyboardLayout({ name: layout }, LAYOUTS[layout])
  expect(getAcceleratorFromKeyboardEvent(press(keys), platform)).toEqual({ accelerator, isValid: false })
})

it('reads Command on the layout that is American only with it', () => {
  setKeyboardLayout({ id: 'com.apple.keylayout.DVORAK-QWERTYCMD' }, keymap({ KeyS: 'oO' }))
  // This layout has 'o' on the key. With Command the physical KeyS decides, and with Control the
  // character does.
  expect(getAcceleratorFromKeyboardEvent(press('KeyS o meta'), 'darwin').accelerator).toBe('cmd+s')
  expect(getAcceleratorFromKeyboardEvent(press('KeyS o ctrl'), 'darwin').accelerator).toBe('ctrl+o')
  expect(getAcceleratorFromKeyboardEvent(press('Space ␣ meta'), 'darwin').accelerator).toBe('cmd+ ')
})

it('takes the US layout where none can be read, and finds the keys of other scripts on it', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  setKeyboardLayout({ name: 'ru' }, {})
  // An empty keymap cannot be used, so the given name 'ru' is dropped along with it and the US
  // layout stands in, with one warning.
  expect(localKeyboardInfo).toEqual({ layout: null, layoutName: 'us-default', keymap: usKeymap })
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
  // The characters are Cyrillic and Arabic, but the US keymap now in force leads from KeyS to 's'
  // and from KeyD to 'd'.
  expect(getAcceleratorFromKeyboardEvent(press('KeyS ы ctrl'), 'linux').accelerator).toBe('ctrl+s')
  expect(getAcceleratorFromKeyboardEvent(press('KeyD ي ctrl'), 'linux').accelerator).toBe('ctrl+d')
  setKeyboardLayout({ model: 'pc105' }, LAYOUTS.russian)
  expect(localKeyboardInfo.layoutName).toBe('n.a.')
})

describe('with what the page tells of the layout', () => {
  // With isOtherScript the produced character gives way to plain, or to the US key at that place
  // if plain is missing: KeyY gives 'z' with the German plain, KeyW gives 'w' without one. A digit
  // or sign with Shift has two readings: ')' gives ctrl+) and then ctrl+shift+0, and a produced
  // '0' gives the chord with Shift and then without. A letter has one, as it keeps its Shift.
  it.each([
    ['a sign where the Latin layout has a letter', 'KeyQ ; ctrl', { plain: 'q', isOtherScript: true }, ['ctrl+q']],
    [
      'the letters of a German layout beside a Russian one',
      'KeyY н ctrl',
      { plain: 'z', isOtherScript: true },
      ['ctrl+z'],
    ],
    ['a keyboard without Latin letters', "KeyW ' ctrl", { isOtherScript: true }, ['ctrl+w']],
    ['two letters of one Arabic key', 'KeyB لا ctrl', { isOtherScript: true }, ['ctrl+b']],
    ['a digit with Shift', 'Digit0 ) ctrl shift', { plain: '0' }, ['ctrl+)', 'ctrl+shift+0']],
    ['a digit that needs Shift', 'Digit0 0 ctrl shift', { plain: 'à' }, ['ctrl+shift+0', 'ctrl+0']],
    ['a sign with Shift', 'Minus ? ctrl shift', { plain: 'ß' }, ['ctrl+?', 'ctrl+shift+ß']],
    ['a letter with Shift', 'KeyA A ctrl shift', { plain: 'a' }, ['ctrl+shift+A']],
  ])('%s', (_name, keys, known, expected) => {
    const readings = readingsOf({ ...press(keys), ...known }, 'linux')
    // The order of the readings is compared too, not just which ones there are.
    expect(readings.map((chord) => acceleratorFromKeyEvent(chord, 'linux'))).toEqual(expected)
  })
})

// Key code 229 is enough to assign a press to an input method even when isComposing is false,
// except for a dead key, which stays an ordinary press.
it.each([
  [{ isComposing: true, keyCode: 65, key: 'a' }, true],
  [{ isComposing: false, keyCode: 229, key: 'Process' }, true],
  [{ isComposing: false, keyCode: 229, key: 'Dead' }, false],
  [{ isComposing: false, keyCode: 65, key: 'a' }, false],
])('%o belongs to an input method: %s', (event, expected) => {
  expect(isCompositionEvent(event)).toBe(expected)
})
