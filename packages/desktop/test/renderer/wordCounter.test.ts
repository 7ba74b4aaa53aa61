/*
 * Checks a long-lived word counter and the text comparison changeBetween against plain definitions
 * of the right answer. A seeded generator makes 2000 edits, and after each one the same counter
 * must agree with countText on the full text. The edits build on one another, so a wrong count can
 * stem from an earlier step.
 */
import { expect, it } from 'vitest'
import { changeBetween } from 'vorna/utils'
import { countText, WordCounter } from '../../src/renderer/src/documents/wordCounter'

let seed = 7
/**
 * The fixed seed repeats the same edits in each run. The product stays below 2^53, so the
 * remainder is exact; below must be positive, since a remainder by zero is NaN.
 */
const random = (below: number) => {
  seed = (seed * 48271) % 2147483647
  return seed % below
}
const PIECES = ['\n', '\n\n', '\n\n\n', ' ', 'word', 'a b', '字', '.', 'x'.repeat(900), '\nline', 'end\n\n']
const text = (pieces: number) => Array.from({ length: pieces }, () => PIECES[random(PIECES.length)]).join('')

it('counts a text that was edited as if it were new', () => {
  const counter = new WordCounter()
  let current = text(40)
  for (let edit = 0; edit < 2000; edit++) {
    const from = random(current.length + 1)
    const to = Math.min(current.length, from + (random(3) === 0 ? random(200) : random(4)))
    const next = current.slice(0, from) + text(random(3)) + current.slice(to)
    expect(counter.count(next), JSON.stringify({ current, next }).slice(0, 400)).toEqual(countText(next))
    // Swapping a long text for a short new one also makes the counter meet a text unrelated to the
    // last it saw.
    current = next.length > 20_000 ? text(10) : next
  }
})

it('finds what two texts have in common, counting nothing twice', () => {
  const long = 'ab'.repeat(9000)
  const cases: Array<[string, string]> = [
    ['', ''],
    ['a', ''],
    ['aa', 'aaa'],
    [long, long],
    [long, `${long}ab`],
    [`${long}x${long}`, `${long}y${long}`],
    [`x${long}`, long],
  ]
  for (const [a, b] of cases) {
    const { start: head, end, growth } = changeBetween(a, b)
    // As a length, the same tail can be cut from both texts. For 'aa' and 'aaa' a common start of
    // 2 and a common tail of 2 would overlap, so their sum may be 2 at most.
    const tail = a.length - end
    expect(growth).toBe(b.length - a.length)
    expect(a.slice(0, head)).toBe(b.slice(0, head))
    expect(a.slice(a.length - tail)).toBe(b.slice(b.length - tail))
    const [restOfA, restOfB] = [a, b].map((whole) => whole.slice(head, whole.length - tail))
    expect(restOfA && restOfB ? restOfA[0] !== restOfB[0] : true).toBe(true)
    expect(head + tail).toBeLessThanOrEqual(Math.min(a.length, b.length))
  }
})
