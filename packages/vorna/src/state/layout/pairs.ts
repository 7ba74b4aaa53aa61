/** Which of some blocks are still there after an edit, and which have changed. */
import type { IBlockState } from '../../types'
import { sharedEnd, sharedStart } from './lines'

export interface IPair {
  /** Where the block stood before. */
  place: number
  isSame: boolean
}

/** For each block what it was before; undefined for a new one. */
export function pair(old: readonly IBlockState[], next: readonly IBlockState[]): Array<IPair | undefined> {
  const most = Math.min(old.length, next.length)
  const head = sharedStart(old, next)
  const tail = sharedEnd(old, next, most - head)
  const end = next.length - tail
  const moved = old.length - next.length
  const pairs = next.map((_, index): IPair | undefined =>
    index < head || index >= end ? { place: index < head ? index : index + moved, isSame: true } : undefined,
  )
  const free = new Set<number>()
  for (let place = head; place < old.length - tail; place++) free.add(place)
  if (free.size > 0) {
    pairSame(old, next, pairs, free, [head, end])
    pairEdited(old, next, pairs, free, [head, end])
  }
  return pairs
}

function pairSame(
  old: readonly IBlockState[],
  next: readonly IBlockState[],
  pairs: Array<IPair | undefined>,
  free: Set<number>,
  [head, end]: readonly [number, number],
): void {
  const known = new Map<string, number[]>()
  for (const place of free) {
    const key = JSON.stringify(old[place])
    const places = known.get(key)
    if (places) places.push(place)
    else known.set(key, [place])
  }
  for (let index = head; index < end; index++) {
    const place = known.get(JSON.stringify(next[index]))?.shift()
    if (place === undefined) continue
    pairs[index] = { place, isSame: true }
    free.delete(place)
  }
}

/** An edited block stands between the same ones as before, and most of its words are the same. */
function pairEdited(
  old: readonly IBlockState[],
  next: readonly IBlockState[],
  pairs: Array<IPair | undefined>,
  free: Set<number>,
  [head, last]: readonly [number, number],
): void {
  for (let start = head; start < last; start++) {
    if (pairs[start]) continue
    let end = start + 1
    while (end < last && !pairs[end]) end += 1
    const from = pairs[start - 1]?.place ?? -1
    const to = pairs[end]?.place ?? old.length
    let places = [...free].filter((place) => place > from && place < to)
    for (let index = start; index < end; index++) {
      const spare = places.length - (end - index)
      const place =
        places.length === end - start && spare === 0 ? places[0] : mostLike(old, next[index]!, places, end - index)
      if (place === undefined) continue
      pairs[index] = { place, isSame: false }
      free.delete(place)
      places = places.filter((other) => other > place)
    }
    start = end
  }
}

function mostLike(
  old: readonly IBlockState[],
  state: IBlockState,
  places: readonly number[],
  left: number,
): number | undefined {
  const text = JSON.stringify(state)
  let best: number | undefined
  let most = 0
  for (const place of places) {
    const other = JSON.stringify(old[place])
    const start = sharedStart(text, other)
    const length = start + sharedEnd(text, other, Math.min(text.length, other.length) - start)
    const share = length / Math.min(text.length, other.length)
    if (share > most) [best, most] = [place, share]
  }
  return most > 0.5 || left <= places.length ? best : undefined
}
