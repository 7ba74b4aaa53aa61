/**
 * Who opens something goes on typing at once. Keys that the page cannot take yet wait here, and are pressed again, one
 * after another, once it can.
 */
import { type FromHost, HOLD_KEYS_EVENT, type PressedKey } from './contract'

/** Milliseconds after which nobody waits any more for what he typed to show. */
const PATIENCE = 10_000

function toPressedKey(event: KeyboardEvent): PressedKey {
  const { key, code, keyCode, location, repeat: autoRepeat } = event
  const bits = [event.altKey, event.ctrlKey, event.metaKey, event.shiftKey].map((isDown, at) => Number(isDown) << at)
  const isAltGraph = event.getModifierState('AltGraph')
  const modifiers = isAltGraph ? 0 : bits.reduce((all, bit) => all | bit)
  const isText = event.type === 'keydown' && (modifiers & ~8) === 0 && (key === 'Enter' || [...key].length === 1)
  return {
    type: event.type === 'keyup' ? 'keyUp' : isText ? 'keyDown' : 'rawKeyDown',
    ...{ key, code, modifiers, location, autoRepeat, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode },
    ...(isText && { text: key === 'Enter' ? '\r' : key }),
  }
}

export class HeldKeys {
  #keys: PressedKey[] = []
  #isHeld = false
  #isPressing = false
  /** On its way to the page. A second one like it is another key. */
  #expected: PressedKey | undefined
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly tell: (message: FromHost) => void) {
    addEventListener(HOLD_KEYS_EVENT, (event) => this.#hold((event as CustomEvent<boolean>).detail))
  }

  #hold(on: boolean): void {
    clearTimeout(this.#timer)
    if (on) this.#timer = setTimeout(() => this.#hold(false), PATIENCE)
    this.#isHeld = on
    if (!this.#isPressing) this.pressNext()
  }

  /** Called when the page has had the last one. */
  pressNext(): void {
    this.#expected = this.#isHeld ? undefined : this.#keys.shift()
    this.#isPressing = this.#expected !== undefined
    if (this.#expected) this.tell({ t: 'press', key: this.#expected })
  }

  /** Whether the key has to wait. */
  take(event: KeyboardEvent): boolean {
    if (!this.#isHeld && !this.#isPressing) return false
    const key = toPressedKey(event)
    const expected = this.#expected
    const isExpected = expected?.code === key.code && expected?.type === key.type
    if (isExpected) this.#expected = undefined
    else this.#keys.push(key)
    return !isExpected
  }
}
