import type {
  ChangeSource,
  IBlockState,
  IHistoryEntry,
  IHistorySelection,
  IHistorySnapshot,
  IStateOperation,
} from '../types'
import type { Vorna } from '../vorna'

export interface IHistoryOptions {
  /** A change joins the open step when that step began less than this many milliseconds ago. */
  delay: number
  maxStack: number
  /** Records the user's changes only and moves the stacks along with the others. */
  userOnly: boolean
}

export const DEFAULT_OPTIONS: IHistoryOptions = { delay: 1000, maxStack: 100, userOnly: false }

export class History {
  _stack: { undo: IHistoryEntry[]; redo: IHistoryEntry[] } = { undo: [], redo: [] }

  constructor(
    readonly vorna: Vorna,
    readonly _options: IHistoryOptions = DEFAULT_OPTIONS,
  ) {}

  get canUndo(): boolean {
    return this._stack.undo.length > 0
  }
  get canRedo(): boolean {
    return this._stack.redo.length > 0
  }

  undo() {
    throw new Error('soon')
  }
  redo() {
    throw new Error('soon')
  }
  /** The next recorded change starts a step of its own. */
  cutoff() {
    throw new Error('soon')
  }
  /** Called by a content before it changes its text for an input. */
  markInputBoundary(_inputType: string, _data?: string | null) {
    throw new Error('soon')
  }
  recordRebuild(_operation: IStateOperation, _prevState: readonly IBlockState[], _selection: IHistorySelection | null) {
    throw new Error('soon')
  }
  suppressRecording(_run: () => void) {
    throw new Error('soon')
  }
  clear() {
    throw new Error('soon')
  }
  getHistory(): IHistorySnapshot {
    throw new Error('soon')
  }
  setHistory(_snapshot: IHistorySnapshot) {
    throw new Error('soon')
  }
}

export type { ChangeSource }
