import type { ScrollPage } from '../block/scrollPage'
import type { IStateOperation } from '../types'
import type { Vorna } from '../vorna'

/** Takes out of the live tree what the operation removes. */
export function pick(_root: ScrollPage, _operation: IStateOperation): ScrollPage {
  throw new Error('soon')
}

/** Puts in what the operation inserts, and applies its text edits; `pick` went before. */
export function drop(_root: ScrollPage, _operation: IStateOperation, _vorna: Vorna): ScrollPage {
  throw new Error('soon')
}
