/**
 * Who opens a window goes on typing at once, while its page is still loading. The bridge, which runs first, keeps these
 * keys until there is a text for them.
 */

const TAKE = 'take-first-keys'
const FORGET = 'forget-first-keys'
/** Milliseconds after which nobody waits any more for what he typed to show. */
const PATIENCE = 10_000

export function keepFirstKeys(): void {
  const keys: string[] = []
  const stop = () => removeEventListener('keydown', keep, true)
  function keep(event: KeyboardEvent): void {
    const isCommand = event.metaKey || ((event.ctrlKey || event.altKey) && !event.getModifierState('AltGraph'))
    if (!isCommand && !event.repeat && (event.key.length === 1 || event.key === 'Enter')) keys.push(event.key)
    if (event.key === 'Backspace') keys.pop()
  }
  addEventListener('keydown', keep, true)
  // From then on somebody hears them.
  addEventListener('focusin', stop, { once: true, capture: true })
  const forget = () => {
    stop()
    keys.length = 0
  }
  for (const event of ['pointerdown', FORGET]) addEventListener(event, forget, { once: true, capture: true })
  addEventListener(
    TAKE,
    (event) => {
      stop()
      if (event instanceof CustomEvent && performance.now() < PATIENCE) event.detail.push(...keys)
    },
    { once: true },
  )
}

/** They were meant for no document that is opened later. */
export const forgetFirstKeys = (): boolean => dispatchEvent(new Event(FORGET))

/** What was typed before the page had a text, as keys for the element that has the focus now. */
export function typeFirstKeys(): void {
  const keys: string[] = []
  dispatchEvent(new CustomEvent(TAKE, { detail: keys }))
  for (const key of keys) {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    const isLeft = document.activeElement?.dispatchEvent(event)
    if (isLeft && key.length === 1) document.execCommand('insertText', false, key)
  }
}
