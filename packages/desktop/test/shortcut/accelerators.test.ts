/*
 * Pins how accelerator strings such as 'Ctrl+Shift+A' are read, checked and compared. Reading
 * turns a string into a key with modifier flags, depends on the platform and throws on a bad
 * string. The validity check looks at the form alone, so it passes some strings that reading
 * refuses. Comparing answers false for a bad string instead of throwing.
 */
import { describe, expect, it } from 'vitest'
import {
  areEqual,
  isEqualAccelerator,
  isValidAccelerator,
  type KeyEvent,
  toKeyEvent,
} from '../../src/shortcut/keyEvent'

describe('an accelerator', () => {
  // The key comes out in lower case wherever it stands in the string, and 'Plus' spells the plus
  // sign because '+' separates the parts. Modifiers alone give a null key.
  it.each<[string, string, KeyEvent]>([
    ['Ctrl+Shift+a', 'linux', { key: 'a', ctrl: true, shift: true }],
    ['CmdOrCtrl+Plus', 'linux', { key: '+', ctrl: true }],
    ['CommandOrControl+F5', 'darwin', { key: 'f5', meta: true }],
    ['A+AltGr', 'win32', { key: 'a', alt: true }],
    ['Super+Num1', 'linux', { key: 'num1', meta: true }],
    ['Ctrl', 'linux', { key: null, ctrl: true }],
  ])('%s on %s is read', (accelerator, platform, expected) => {
    expect(toKeyEvent(accelerator, platform)).toEqual(expected)
  })

  // Aliases are resolved before doubles are refused: CmdOrCtrl is Control on Linux and Command on
  // macOS, so it clashes with Ctrl on the one and with Cmd on the other.
  it.each([
    ['Ctrl+', 'linux', 'Invalid accelerator: "Ctrl+" on part "".'],
    ['Ctrl+Å', 'linux', 'Invalid accelerator: "Ctrl+Å" on part "Å".'],
    ['Ctrl+A+B', 'linux', 'Duplicated keycode "b".'],
    ['Cmd+A', 'linux', 'Modifier `Command` is only supported on macOS.'],
    ['Option+A', 'win32', 'Modifier `Option` is only supported on macOS.'],
    ['Ctrl+CmdOrCtrl+A', 'linux', 'Double `Control` modifier specified.'],
    ['Cmd+CmdOrCtrl+A', 'darwin', 'Double `Command` modifier specified.'],
    ['Cmd+Super+A', 'darwin', 'Double `Super` modifier specified.'],
    ['Alt+Option+A', 'darwin', 'Double `Alt` modifier specified.'],
    ['Shift+Shift+A', 'linux', 'Double `Shift` modifier specified.'],
  ])('%s on %s is refused: %s', (accelerator, platform, message) => {
    expect(() => toKeyEvent(accelerator, platform)).toThrow(message)
  })

  // 'Ctrl' fails for want of a key, although toKeyEvent reads it. 'Cmd+A' and a repeated Ctrl
  // pass, since no platform is given and doubles are not looked at.
  it.each([
    ['', false],
    ['Ctrl', false],
    ['Ctrl+', false],
    ['Ctrl++', false],
    ['Ctrl+A+B', false],
    ['A+Ctrl', true],
    ['Cmd+A', true],
    ['Ctrl+Ctrl+A', true],
    ['F24', true],
  ])('"%s" is valid: %s', (accelerator, expected) => {
    expect(isValidAccelerator(accelerator)).toBe(expected)
  })

  it('may name every modifier, and keys that write nothing', () => {
    const modifiers = 'Command Cmd Control Ctrl CommandOrControl CmdOrCtrl Alt AltGr Option Shift Super'.split(' ')
    const keys = 'Num0 Num9 Plus Space PageUp Esc MediaPlayPause PrintScreen F1 ~ " \\ `'.split(' ')
    const accelerators = [...modifiers.map((name) => `${name}+A`), ...keys]
    // Comparing the rejected names with an empty list makes a failure show which ones they were.
    expect(accelerators.filter((accelerator) => !isValidAccelerator(accelerator))).toEqual([])
  })
})

it('two chords are equal whatever the case, and a flag that is missing is off', () => {
  expect(areEqual({ key: 'A', ctrl: true, shift: false }, { key: 'a', ctrl: true })).toBe(true)
  expect(areEqual({ key: 'a', ctrl: true, shift: true }, { key: 'a', ctrl: true })).toBe(false)
  expect(areEqual({ key: null }, { key: 'a' })).toBe(false)
})

describe('the same keys', () => {
  // Order, case and aliases make no difference, but an extra modifier does. The malformed 'Ctrl+'
  // and 'Ctrl++' are not taken for 'Ctrl+Plus'.
  it.each([
    ['Ctrl+A', 'A+Ctrl', true],
    ['Ctrl+A', 'ctrl+a', true],
    ['CmdOrCtrl+S', 'Ctrl+S', true],
    ['Ctrl+Shift+1', 'Shift+Ctrl+1', true],
    ['Ctrl+A', 'A+Ctrl+Alt', false],
    ['F2', 'Ctrl+F2', false],
    ['F1', '1', false],
    ['Ctrl+', 'Ctrl+Plus', false],
    ['Ctrl++', 'Ctrl+Plus', false],
    ['', 'Ctrl+A', false],
  ])('"%s" and "%s": %s', (a, b, expected) => {
    expect(isEqualAccelerator(a, b, 'linux')).toBe(expected)
  })

  it('are others on macOS', () => {
    expect(isEqualAccelerator('CmdOrCtrl+S', 'Command+S', 'darwin')).toBe(true)
    expect(isEqualAccelerator('Option+A', 'Alt+A', 'darwin')).toBe(true)
    // CmdOrCtrl sets the meta flag on macOS, so Control with S is another chord there.
    expect(isEqualAccelerator('CmdOrCtrl+S', 'Ctrl+S', 'darwin')).toBe(false)
  })
})
