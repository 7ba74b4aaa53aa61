/*
 * Checks `changeBetween` on texts longer than its chunks of 1000, where both chunked and single
 * steps count.
 */
import { expect, it } from 'vitest'
import { changeBetween } from './ranges'

it('finds the smallest change also among thousands of equal letters', () => {
  for (const [before, after] of [
    [2500, 2501],
    [2501, 2500],
    [1999, 2998],
    [1000, 3000],
  ] as const) {
    // The shared beginning takes all of the shorter text: 2501 to 2500 gives start 2500, end 2501.
    const [shared, growth] = [Math.min(before, after), after - before]
    const change = changeBetween('a'.repeat(before), 'a'.repeat(after))
    expect(change, `${before} ${after}`).toEqual({ start: shared, end: shared + Math.max(-growth, 0), growth })
  }
  const text = 'a b '.repeat(1000)
  expect(changeBetween(text, `${text.slice(0, 2001)}x${text.slice(2001)}`)).toEqual({
    start: 2001,
    end: 2001,
    growth: 1,
  })
})
