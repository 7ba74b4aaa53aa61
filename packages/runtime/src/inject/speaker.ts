/**
 * The focus stays in the page while a menu is open. A screen reader follows the focus, so it hears of the menu only
 * what is said here.
 */
import type { MenuEntry, MenuWords } from './contract'
import { element, readLabel, type Surface } from './surface'

function nameOf(label: string): string {
  const { before, key, after } = readLabel(label)
  return before + key + after
}

export class Speaker {
  words: MenuWords = { checked: '', notChecked: '' }
  #region = element('div', { class: 'spoken', 'aria-live': 'assertive' })

  constructor({ root }: Surface) {
    root.append(this.#region)
  }

  /** The last one is where the keyboard stands, those before it lead there. Nothing is said of no entry. */
  say(...entries: MenuEntry[]): void {
    const names = entries.map(({ label }) => nameOf(label))
    const { type, checked, accelerator } = entries.at(-1) ?? {}
    const state = type === 'checkbox' || type === 'radio' ? this.words[checked ? 'checked' : 'notChecked'] : ''
    this.#region.textContent = [...names, state, accelerator].filter(Boolean).join(', ')
  }
}
