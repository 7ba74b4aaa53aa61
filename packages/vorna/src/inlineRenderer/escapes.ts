import { changeBetween } from '../utils/ranges'
import { isEscaped } from '../utils/text'
import { RUN_LENGTH } from './runs'

/**
 * A letter that splits an escaped backslash shifts all pairs of a run behind it. They read as before where a text stands
 * between the two: it lacks one backslash behind the letter, and the next one has it back at the end of the run.
 */
export function shiftedEscapes(before: string, after: string): string[] {
  const { end, growth } = changeBetween(before, after)
  const isShifted = isEscaped(before, end) !== isEscaped(after, end + growth)
  if (!isShifted || !before.startsWith('\\'.repeat(RUN_LENGTH.tokens), end)) return []
  return [after.slice(0, end + growth) + before.slice(end + 1)]
}
