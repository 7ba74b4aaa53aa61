import type { Vorna } from '../vorna'

/** What the registry asks of a floating tool or button. */
export interface IFloatTool {
  hide(): void
  /** The tool handles the keys of `CONTENT_NAV_KEYS` itself while it is shown. */
  capturesContentKeydown?: boolean
  /** A key pressed in the text while the tool is shown: true when the tool has used it. */
  keydownHandler?(event: KeyboardEvent): boolean
}

export const CONTENT_NAV_KEYS = new Set(['Enter', 'Escape', 'Tab', 'ArrowUp', 'ArrowDown'])

/** The floating tools and buttons that are shown, in the order in which they appeared. */
export class Ui {
  shownFloat = new Set<IFloatTool>()
  private shownButton = new Set<IFloatTool>()
  /** Asked for keys that no open tool wants, whether their own tool is shown or not: true when the key was theirs. */
  shortcuts: Array<(event: KeyboardEvent) => boolean> = []

  constructor(public vorna: Vorna) {
    const { eventCenter } = vorna
    eventCenter.subscribe('vorna-float', (tool, shown) => {
      if (shown) this.shownFloat.add(tool)
      else this.shownFloat.delete(tool)
    })
    eventCenter.subscribe('vorna-float-button', (tool, shown) => {
      if (shown) this.shownButton.add(tool)
      else this.shownButton.delete(tool)
    })
  }

  hideAllFloatTools() {
    // Hiding a tool takes it out of its set, so walk over a copy.
    for (const tool of [...this.shownFloat, ...this.shownButton]) tool.hide()
  }

  /** What they offer is for what was typed, which undoing takes away. Enter would choose it all the same. */
  hideOffers() {
    for (const tool of [...this.shownFloat]) if (tool.capturesContentKeydown) tool.hide()
  }

  /**
   * The open tools come first on the road of a key: true when it was theirs, and nothing else sees it then. Escape
   * closes them all.
   */
  handleKeydown(event: KeyboardEvent): boolean {
    if (this._askOpenTools(event)) return true
    const isTaken = this.shortcuts.some((shortcut) => shortcut(event))
    if (isTaken) event.preventDefault()
    return isTaken
  }

  private _askOpenTools(event: KeyboardEvent): boolean {
    if (this.shownFloat.size === 0) return false
    // Extending the selection stays with the text.
    const isExtending = event.shiftKey && event.key.startsWith('Arrow')
    const isTaken = !isExtending && [...this.shownFloat].some((tool) => tool.keydownHandler?.(event))
    if (event.key === 'Escape') for (const tool of [...this.shownFloat]) tool.hide()
    else if (!isTaken) {
      const isKept = !isExtending && CONTENT_NAV_KEYS.has(event.key)
      if (!isKept || ![...this.shownFloat].some((tool) => tool.capturesContentKeydown)) return false
    }
    event.preventDefault()
    return true
  }
}
