/*
 * Drives setShortcuts through a fake window that feeds key inputs to its listeners and tells
 * whether one of them took the key. The window is made anew before each test, and binding again on
 * the same one replaces its former shortcuts. A callback's true keeps the key from the page, and
 * false lets it through. On Linux AltGr has to be seen as a press of its own before the chord, so
 * the order of presses matters.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, it, vi } from 'vitest'
import { type KeyInput, setShortcuts } from '../../src/shortcut/localShortcut'

/** A window in which keys are pressed: "ctrl+shift" with the key and its code. */
class FakeWindow extends EventEmitter {
  listeners_ = new Set<(input: KeyInput) => boolean>()
  onKey(listener: (input: KeyInput) => boolean) {
    this.listeners_.add(listener)
    return () => this.listeners_.delete(listener)
  }
  asksNamedKeys = false
  askNamedKeys(on: boolean) {
    this.asksNamedKeys = on
  }
  /** True when the page does not see the key. */
  press(modifiers: string, key: string, code = `Key${key.toUpperCase()}`, rest: Partial<KeyInput> = {}): boolean {
    // This is a substring test, so 'ctrl+shift' sets both flags and an empty string none.
    const isHeld = (name: string) => modifiers.includes(name)
    const held = { control: isHeld('ctrl'), shift: isHeld('shift'), alt: isHeld('alt'), meta: isHeld('meta') }
    const input: KeyInput = { type: 'keyDown', key, code, isComposing: false, ...held, ...rest }
    return [...this.listeners_].some((listener) => listener(input))
  }
}

let win: FakeWindow
beforeEach(() => {
  win = new FakeWindow()
})

const bind = (accelerators: string[], run = () => true, platform?: string) =>
  setShortcuts(
    win,
    accelerators.map((accelerator) => [accelerator, run]),
    platform,
  )

it('runs the first of equal shortcuts, and leaves those before them alone', () => {
  const [first, second] = [vi.fn(() => true), vi.fn(() => true)]
  setShortcuts(win, [
    ['Ctrl+Shift+A', first],
    ['Shift+Ctrl+a', second],
  ])
  expect(win.press('ctrl+shift', 'A')).toBe(true)
  expect([first, second].map((callback) => callback.mock.calls.length)).toEqual([1, 0])
  setShortcuts(win, [['Ctrl+B', second]])
  expect([win.press('ctrl+shift', 'A'), win.press('ctrl', 'b')]).toEqual([false, true])
  // Binding twice leaves one key listener and one blur listener, so the first pair was taken off.
  expect([win.listeners_.size, win.listenerCount('blur')]).toEqual([1, 1])
})

it('lets the page have a key whose callback says so, and asks no other callback', () => {
  const second = vi.fn(() => true)
  setShortcuts(win, [
    ['Ctrl+B', () => false],
    ['Ctrl+B', second],
  ])
  expect(win.press('ctrl', 'b')).toBe(false)
  expect(second).not.toHaveBeenCalled()
})

it('refuses what names no chord', () => {
  // The bad string throws while binding, before a key is pressed.
  expect(() => bind(['Ctrl+'])).toThrow('Invalid accelerator')
})

it('leaves releases and input methods alone', () => {
  bind(['Ctrl+A', 'Ctrl+/'], undefined, 'linux')
  expect(win.press('ctrl', 'a', 'KeyA', { type: 'keyUp' })).toBe(false)
  expect(win.press('ctrl', 'a', 'KeyA', { isComposing: true })).toBe(false)
  // Without a usable key name KeyA yields nothing, though Ctrl+A is bound, while IntlRo still
  // yields the slash.
  expect(win.press('ctrl', 'Unidentified', 'KeyA')).toBe(false)
  expect(win.press('ctrl', 'Unidentified', 'IntlRo')).toBe(true)
})

it('knows AltGr while it is held, and forgets it when the window loses the keyboard', () => {
  bind(['Ctrl+Alt+Q'], undefined, 'linux')
  const withAltGr = () => win.press('ctrl', 'q', 'KeyQ')
  // The chord's input has no flag for AltGr, so its own press and release are what tells that it
  // is held. A blur has to clear that, as the release may go to another window.
  expect(withAltGr()).toBe(false)
  win.press('', 'AltGraph', 'AltRight')
  expect(withAltGr()).toBe(true)
  win.press('', 'AltGraph', 'AltRight', { type: 'keyUp' })
  expect(withAltGr()).toBe(false)
  win.press('', 'AltGraph', 'AltRight')
  win.emit('blur')
  expect(withAltGr()).toBe(false)
})

it('tells AltGr from Control and Alt on Windows by the character', () => {
  bind(['Ctrl+Alt+Q', 'Ctrl+Alt+E'], undefined, 'win32')
  // '@' is not what the chord names, so the press counts as typed text and goes to the page. For
  // KeyE the character is 'e' itself, so the same flags make a shortcut.
  expect(win.press('ctrl+alt', '@', 'KeyQ')).toBe(false)
  expect(win.press('ctrl+alt', 'e', 'KeyE')).toBe(true)
})

it('has the window ask for keys like Enter only while one of them is a shortcut', () => {
  bind(['Ctrl+Enter', 'F5', 'Shift+F3'])
  // Ctrl+Enter is in both lists, so it is Shift+Insert that makes the window ask.
  expect(win.asksNamedKeys).toBe(false)
  bind(['Ctrl+Enter', 'Shift+Insert'])
  expect([win.asksNamedKeys, win.press('shift', 'Insert', 'Insert')]).toEqual([true, true])
})
