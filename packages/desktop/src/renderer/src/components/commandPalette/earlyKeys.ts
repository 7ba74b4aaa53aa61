/**
 * Who presses the palette's keys goes on typing at once. Until the palette has loaded, a field that nobody sees takes
 * the letters, which would otherwise be lost or stand in the document.
 */
import { bus } from '../../bus'

let field: HTMLInputElement | undefined

function keepLetters(): void {
  if (!field) {
    field = document.createElement('input')
    field.className = 'early-keys'
    field.setAttribute('aria-hidden', 'true')
    document.body.append(field)
  }
  field.focus({ preventScroll: true })
}

export const keepEarlyKeys = (): void => bus.on('show-command-palette', keepLetters)

/** What was typed so far. From now on the palette hears it itself. */
export function takeEarlyKeys(): string {
  bus.off('show-command-palette', keepLetters)
  const letters = field?.value ?? ''
  field?.remove()
  field = undefined
  return letters
}
