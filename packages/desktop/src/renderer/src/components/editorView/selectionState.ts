/** What the menus and the toolbar learn of the selection. */
import type { ISelectionChange, Vorna } from 'vorna'
import { useEditorStore } from '../../store/editor'
import { useToolbarStore } from '../../store/toolbar'

/** Behind the typing: a menu is not opened sooner than that. */
const PUSH_DELAY = 50

export class SelectionMenuState {
  #latest: ISelectionChange | null = null
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly engine: Vorna) {}

  follow(change: ISelectionChange): void {
    this.#latest = change
    this.#timer ??= setTimeout(() => this.push(), PUSH_DELAY)
  }

  /** The stores have not heard of the latest change yet. */
  get isBehind(): boolean {
    return this.#timer !== undefined
  }

  /** False when nothing has been selected yet. */
  push(): boolean {
    this.stop()
    const change = this.#latest
    if (!change) return false
    const hasFrontMatter = this.engine.editor.scrollPage?.firstChild?.blockName === 'frontmatter'
    useEditorStore().SELECTION_CHANGE('affiliation' in change ? change : {}, hasFrontMatter)
    useToolbarStore().SET_ON_MARK(this.engine.hasCriticAtCursor())
    return true
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
