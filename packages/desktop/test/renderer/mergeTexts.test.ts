/*
 * Merges two edited versions of a text with their common base, line by line, first on fixed
 * examples and then on random edits. A conflict gives undefined instead of a text.
 */
import { expect, it } from 'vitest'
import { mergeTexts } from '../../src/renderer/src/util/mergeTexts'

it.each([
  ['a\nb\nc\n', 'A\nb\nc\n', 'a\nb\nC\n', 'A\nb\nC\n'],
  ['a\n\nb', 'a\n\nb mine', 'a theirs\n\nb', 'a theirs\n\nb mine'],
  // Both did the same.
  ['a\n\nb\n', 'x\n\nb\n', 'x\n\nc\n', 'x\n\nc\n'],
  ['a\n\nb\n', 'a\n\nx\n', 'a\n\ny\n', undefined],
  // Nobody knows which comes first.
  ['a\n', 'a\nx\n', 'a\ny\n', undefined],
])('%j, mine %j, theirs %j', (base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged)
  // Swapping the sides must change nothing, not even which cases are conflicts.
  expect(mergeTexts(base, theirs, mine)).toBe(merged)
})

it('keeps whatever either has written, and no line that either has removed', () => {
  // A fixed seed gives the same edits on each run, so a failing round can be repeated.
  let seed = 5
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % below
  }
  let merges = 0
  for (let round = 0; round < 500; round++) {
    const base = Array.from({ length: 12 }, (_, line) => (random(3) ? `line ${line}` : ''))
    const edit = (who: string) =>
      base.flatMap((line, at) =>
        random(8) ? [line] : random(2) ? [`${who} ${at}`] : random(2) ? [line, `${who} new`] : [],
      )
    const [mine, theirs] = [edit('mine'), edit('theirs')]
    const merged = mergeTexts(base.join('\n'), mine.join('\n'), theirs.join('\n'))?.split('\n')
    if (!merged) continue
    merges++
    const count = (lines: string[], text: string) => lines.filter((line) => line === text).length
    for (const text of new Set([...base, ...mine, ...theirs])) {
      const [old, own, other] = [base, mine, theirs].map((lines) => count(lines, text)) as [number, number, number]
      // For a line that both removed this is 0 + 0 - 1 = -1, so the upper bound is 0 and the line
      // must be gone.
      const both = own + other - old
      // What both have removed or written in the same way counts once.
      expect(count(merged, text)).toBeGreaterThanOrEqual(Math.min(both, own, other))
      expect(count(merged, text)).toBeLessThanOrEqual(Math.max(both, own, other))
    }
  }
  // Conflicts are skipped above, so a merge that gave up each time would otherwise pass.
  expect(merges).toBeGreaterThan(50)
})
