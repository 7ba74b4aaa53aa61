/**
 * Who asks for a view goes on typing at once. Until it has loaded, a field that nobody sees takes the letters, which
 * would otherwise be lost or stand in the document.
 */
import { type BusEvents, bus } from '../bus'

interface EarlyKeys {
  field?: HTMLInputElement
  stop: () => void
}
const waiting = new Map<keyof BusEvents, EarlyKeys>()

/** From the event on that asks for the view. */
export function keepEarlyKeys(event: keyof BusEvents): void {
  const keys: EarlyKeys = { stop: () => bus.off(event, keepLetters) }
  function keepLetters(): void {
    if (!keys.field) {
      keys.field = document.createElement('input')
      keys.field.className = 'early-keys'
      keys.field.setAttribute('aria-hidden', 'true')
      document.body.append(keys.field)
    }
    keys.field.focus({ preventScroll: true })
  }
  waiting.set(event, keys)
  bus.on(event, keepLetters)
}

/** What was typed so far. From now on the view hears it itself. */
export function takeEarlyKeys(event: keyof BusEvents): string {
  const keys = waiting.get(event)
  waiting.delete(event)
  keys?.stop()
  keys?.field?.remove()
  return keys?.field?.value ?? ''
}
