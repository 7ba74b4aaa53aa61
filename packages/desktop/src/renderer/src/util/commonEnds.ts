import type { TextChange } from '../../../common/records'

/** The browser compares texts of this length much faster than their characters one by one. */
const STRETCH = 4096

function commonLength(a: string, b: string, from: number, to: number, at: (text: string, index: number) => number) {
  let length = from
  while (length < to && at(a, length) === at(b, length)) length++
  return length
}

/** How many characters two texts have in common at their starts, and how many more at their ends. */
export function commonEnds(a: string, b: string): { head: number; tail: number } {
  const shortest = Math.min(a.length, b.length)
  let head = 0
  while (head < shortest && a.slice(head, head + STRETCH) === b.slice(head, head + STRETCH)) head += STRETCH
  head = commonLength(a, b, Math.min(head, shortest), shortest, (text, index) => text.charCodeAt(index))

  const rest = shortest - head
  const endOf = (text: string, tail: number) =>
    text.slice(Math.max(0, text.length - tail - STRETCH), text.length - tail)
  let tail = 0
  while (tail + STRETCH <= rest && endOf(a, tail) === endOf(b, tail)) tail += STRETCH
  tail = commonLength(a, b, tail, rest, (text, index) => text.charCodeAt(text.length - 1 - index))
  return { head, tail }
}

export function findChange(from: string, to: string): TextChange {
  const { head, tail } = commonEnds(from, to)
  return { head, insert: to.slice(head, to.length - tail), tail }
}
