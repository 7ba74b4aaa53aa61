/*
 * Runs the real document state and undo history on a hand-made engine. Changes that the state
 * announces are collected, and content updates go back into that same state, with the selection
 * and the kind of update noted. Callbacks meant for an animation frame wait in a queue until
 * `frame` is called, so a test decides when time passes.
 */
import { VORNA_DEFAULT_OPTIONS } from '../../src/config'
import { EventCenter } from '../../src/eventCenter'
import { History, type IHistoryOptions } from '../../src/state/history'
import { JSONState } from '../../src/state/jsonState'
import type { IBlockState, IHistorySelection, IJsonChange, IStateOperation } from '../../src/types'
import type { Vorna } from '../../src/vorna'

/** As much of an engine as the document state and its undo history see of one: no page, no tree. */
export class StubEngine {
  options = { ...VORNA_DEFAULT_OPTIONS }
  eventCenter = new EventCenter()
  editor: {
    jsonState: JSONState
    history: History
    scrollPage: { map(read: (block: { getState(): IBlockState }) => IBlockState): IBlockState[] } | null
    selection: { getPlace(): IHistorySelection | null }
    updateContents(operation: IStateOperation, selection: IHistorySelection | null, source: 'user' | 'api'): void
    rebuildContents(operation: IStateOperation, selection: IHistorySelection | null, source: 'user' | 'api'): void
  }
  /** The live caret. */
  selection: IHistorySelection | null = null
  /** What undo and redo asked for. */
  restored: Array<{ selection: IHistorySelection | null; isRebuilt: boolean }> = []
  changes: IJsonChange[] = []
  #frames = new Map<number, () => void>()

  constructor(content: string | IBlockState[], historyOptions?: IHistoryOptions) {
    // This replaces the global function, so the engine made last receives the callbacks.
    globalThis.requestAnimationFrame = (callback) => {
      const id = this.#frames.size + 1
      this.#frames.set(id, () => callback(0))
      return id
    }
    globalThis.cancelAnimationFrame = (id) => this.#frames.delete(id)

    const vorna = this as unknown as Vorna
    const jsonState = new JSONState(vorna, content)
    const apply = (isRebuilt: boolean) => (operation: IStateOperation, selection: IHistorySelection | null) => {
      jsonState.dispatch(operation, 'user')
      this.restored.push({ selection, isRebuilt })
    }
    // `getPlace` reads the field at each call, so a caret set later is seen.
    this.editor = {
      jsonState,
      history: new History(vorna, historyOptions),
      scrollPage: null,
      selection: { getPlace: () => this.selection },
      updateContents: apply(false),
      rebuildContents: apply(true),
    }
    // Subscribed last: what is announced during construction is not in `changes`.
    this.eventCenter.subscribe('json-change', (change) => this.changes.push(change))
  }

  frame() {
    // Copied and cleared before any runs: a callback requested by one of these waits for the next
    // call.
    const frames = [...this.#frames.values()]
    this.#frames.clear()
    for (const run of frames) run()
  }
}
