import { changeBetween } from 'vorna/utils'
import type { TextChange } from '../../../common/records'

/** What makes one text of another, as it is sent in place of the whole. */
export function findChange(from: string, to: string): TextChange {
  const { start, end, growth } = changeBetween(from, to)
  return { head: start, insert: to.slice(start, end + growth), tail: from.length - end }
}
