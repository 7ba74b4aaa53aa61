/** What undo keeps. */
import type { IBlockState, IHistorySelection, IStateOperation } from '../types'
import type { KeptText } from './layout/authorsText'

export interface IHistoryEntry {
  operation: IStateOperation
  /** Where the operation leads. */
  selection: IHistorySelection | null
  /** Where its inverse leads back to. None is known where the text had no caret. */
  wayBack?: IHistorySelection | null
  /** The text that it leads to, as its author has laid it out. */
  text?: KeptText
  rebuild?: true
}

/** No live blocks. The host keeps one per tab. */
export interface IHistorySnapshot {
  stack: { undo: IHistoryEntry[]; redo: IHistoryEntry[] }
  lastRecorded: number
  selectionStack: Array<IHistorySelection | null>
  /** The document that the steps lead back from. */
  state?: readonly IBlockState[]
  /** How the text of that was laid out. */
  text?: KeptText
  /** The values of the options by which its text was read. */
  readBy?: unknown[]
}
