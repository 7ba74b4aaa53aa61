import type { IBlockState, JSONPath } from '../types'

/** The paths of the texts that hold the words, in document order. */
export function* textsWith(
  words: string,
  states: readonly IBlockState[],
  path: JSONPath = [],
): Generator<JSONPath, void> {
  for (const [offset, state] of states.entries()) {
    const own = [...path, offset]
    if ('children' in state) yield* textsWith(words, state.children, [...own, 'children'])
    else if (state.text.includes(words)) yield [...own, 'text']
  }
}
