/** Which of some blocks are still there after an edit, and which have changed. */
import { isEqual } from 'es-toolkit'
import type { IBlockState } from '../../types'
import { changeBetween, sameEnds } from '../../utils/ranges'

export interface IPair {
  /** Where the block stood before. */
  place: number
  isSame: boolean
}

/** Different for nearly all blocks, and made at once. */
export function keyOf(state: IBlockState | undefined): string {
  if (!state) return ''
  if ('text' in state) return state.text
  return `${state.children.length} ${keyOf(state.children[0])} ${keyOf(state.children.at(-1))}`
}

/** Of a block with all that stands in it. */
const wordsIn = (state: IBlockState): string => ('text' in state ? state.text : state.children.map(wordsIn).join('\n'))

/** For each block what it was before; undefined for a new one. */
export function pair(old: readonly IBlockState[], next: readonly IBlockState[]): Array<IPair | undefined> {
  // Behind an undo they are equal, but not the same objects.
  const { start: head, end: tail } = sameEnds(old, next, isEqual)
  const end = next.length - tail
  const moved = old.length - next.length
  const pairs = next.map((_, index): IPair | undefined =>
    index < head || index >= end ? { place: index < head ? index : index + moved, isSame: true } : undefined,
  )
  const free = new Set<number>()
  const known = new Map<string, number[]>()
  for (let place = head; place < old.length - tail; place++) {
    free.add(place)
    const key = keyOf(old[place])
    known.set(key, [...(known.get(key) ?? []), place])
  }
  const take = (index: number, place: number | undefined, isSame: boolean) => {
    if (place === undefined) return
    pairs[index] = { place, isSame }
    free.delete(place)
  }
  for (let index = head; index < end; index++) {
    const isHere = (place: number) => free.has(place) && isEqual(old[place], next[index])
    take(index, known.get(keyOf(next[index]))?.find(isHere), true)
  }

  // An edited block stands between the same ones as before, and most of its words are the same.
  for (let start = head; start < end; start++) {
    if (pairs[start]) continue
    let below = start + 1
    while (below < end && !pairs[below]) below += 1
    const from = pairs[start - 1]?.place ?? -1
    const to = pairs[below]?.place ?? old.length
    let places = [...free].filter((place) => place > from && place < to)
    const isEach = places.length === below - start
    for (const [index, state] of next.slice(start, below).entries()) {
      const place = isEach ? places[index] : mostLike(old, state, places, below - start - index)
      take(start + index, place, false)
      if (!isEach && place !== undefined) places = places.filter((other) => other > place)
    }
    start = below
  }
  return pairs
}

/** Where there are enough for all that are `left`, the best one is good enough. */
function mostLike(old: readonly IBlockState[], state: IBlockState, places: readonly number[], left: number) {
  const text = wordsIn(state)
  let best: number | undefined
  let most = 0
  for (const place of places) {
    const other = old[place]!
    const words = wordsIn(other)
    const { start, end } = changeBetween(text, words)
    // Where several have become one, it is the one that it begins with.
    const share = (2 * start + text.length - end) / Math.max(1, Math.min(text.length, words.length))
    const likeness = share + Number(other.name === state.name) / 2
    if (likeness > most) [best, most] = [place, likeness]
  }
  return most > 0.5 || left <= places.length ? best : undefined
}
