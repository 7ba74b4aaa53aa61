import { EventEmitter } from 'node:events'
import { beforeEach, expect, it, vi } from 'vitest'
import { type KeyInput, localShortcut } from '../../src/shortcut/localShortcut'

/** A window in which keys are pressed: "ctrl+shift" with the key and its code. */
class FakeWindow extends EventEmitter {
  isDestroyed = false
  title = 'Fake'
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

it('runs the first of equal shortcuts, and takes them away one by one', () => {
  const [first, second] = [vi.fn(() => true), vi.fn(() => true)]
  localShortcut.register(win, 'Ctrl+Shift+A', first)
  localShortcut.register(win, 'Shift+Ctrl+a', second)
  expect(win.press('ctrl+shift', 'A')).toBe(true)
  expect([first, second].map((callback) => callback.mock.calls.length)).toEqual([1, 0])
  localShortcut.unregister(win, 'Shift+Ctrl+A')
  win.press('ctrl+shift', 'A')
  expect([first, second].map((callback) => callback.mock.calls.length)).toEqual([1, 1])
  localShortcut.unregister(win, 'Ctrl+Shift+A')
  expect(localShortcut.isRegistered(win, 'Ctrl+Shift+A')).toBe(false)
  expect([win.listeners_.size, win.listenerCount('blur'), win.listenerCount('closed')]).toEqual([0, 0, 0])
  localShortcut.register(win, 'Ctrl+Shift+A', first)
  expect(win.press('ctrl+shift', 'A')).toBe(true)
})

it('lets the page have a key whose callback says nothing, and asks no other callback', () => {
  const second = vi.fn()
  localShortcut.register(win, 'Ctrl+B', () => undefined)
  localShortcut.register(win, 'Ctrl+B', second)
  expect(win.press('ctrl', 'b')).toBe(false)
  expect(second).not.toHaveBeenCalled()
})

it('takes lists, and skips in them what is no text', () => {
  localShortcut.register(win, ['Ctrl+A', 5, 'Ctrl+B'], () => true)
  expect([win.press('ctrl', 'a'), win.press('ctrl', 'b'), win.press('ctrl', 'c')]).toEqual([true, true, false])
  localShortcut.unregisterAll(win)
  expect(win.press('ctrl', 'a')).toBe(false)
})

it('refuses what names no chord', () => {
  const complaint = vi.spyOn(console, 'error').mockReturnValue()
  expect(() => localShortcut.register(win, '', () => true)).toThrow('Invalid state: all arguments must be non-null.')
  expect(complaint).not.toHaveBeenCalled()
  expect(() => localShortcut.register(win, 'Ctrl+', () => true)).toThrow('Invalid accelerator')
  expect(complaint).toHaveBeenCalledOnce()
  complaint.mockRestore()
  win.isDestroyed = true
  expect(() => localShortcut.unregister(win, 'Ctrl+')).not.toThrow()
})

it('leaves releases and input methods alone', () => {
  localShortcut.register(win, ['Ctrl+A', 'Ctrl+/'], () => true, 'linux')
  expect(win.press('ctrl', 'a', 'KeyA', { type: 'keyUp' })).toBe(false)
  expect(win.press('ctrl', 'a', 'KeyA', { isComposing: true })).toBe(false)
  expect(win.press('ctrl', 'Unidentified', 'KeyA')).toBe(false)
  expect(win.press('ctrl', 'Unidentified', 'IntlRo')).toBe(true)
})

it('knows AltGr while it is held, and forgets it when the window loses the keyboard', () => {
  localShortcut.register(win, 'Ctrl+Alt+Q', () => true, 'linux')
  const withAltGr = () => win.press('ctrl', 'q', 'KeyQ')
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
  localShortcut.register(win, ['Ctrl+Alt+Q', 'Ctrl+Alt+E'], () => true, 'win32')
  expect(win.press('ctrl+alt', '@', 'KeyQ')).toBe(false)
  expect(win.press('ctrl+alt', 'e', 'KeyE')).toBe(true)
})

it('has the window ask for keys like Enter only while one of them is a shortcut', () => {
  localShortcut.register(win, ['Ctrl+Enter', 'F5', 'Shift+F3'], () => true)
  expect(win.asksNamedKeys).toBe(false)
  localShortcut.register(win, 'Shift+Insert', () => true)
  expect([win.asksNamedKeys, win.press('shift', 'Insert', 'Insert')]).toEqual([true, true])
  localShortcut.unregister(win, 'Shift+Insert')
  expect(win.asksNamedKeys).toBe(false)
})

it('can be switched off for a window', () => {
  localShortcut.register(win, 'Ctrl+A', () => true)
  localShortcut.disableAll(win)
  expect(win.press('ctrl', 'a')).toBe(false)
  localShortcut.enableAll(win)
  expect(win.press('ctrl', 'a')).toBe(true)
})
