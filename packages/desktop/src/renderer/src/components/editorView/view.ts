/** What plugs into the rendered document's view, and what it can reach there. */
import type { Vorna } from 'vorna'
import type { ShownDocument } from '../../documents/shownDocument'
import type { SelectionMenuState } from './selectionState'
import type { SuggestGuard } from './suggestGuard'

export interface View {
  vorna: Vorna
  shown: ShownDocument
  menuState: SelectionMenuState
  suggestGuard: SuggestGuard
  viewImage(source: string): void
  askForTableSize(): void
}

/**
 * Starts when the engine does. The answer, where there is one, stops it. A plug-in may use the watchers of the page's
 * framework, which end with the view.
 */
export type ViewPlugin = (view: View) => (() => void) | void
