/*
 * Divides long texts with one helper and checks that the pieces join to the same text, that cuts
 * fall where nobody sees them, and that an edit leaves the other pieces alone.
 */
import { expect, test } from 'vitest'
import { WordBorders } from './wordBorders'

function pieces(borders: WordBorders, text: string): string[] {
  // Borders are looked up in the text followed last, and only the inner ones are answered, so both
  // ends are added.
  borders.follow(text)
  const places = [0, ...borders.between(0, text.length), text.length]
  return places.slice(1).map((end, index) => text.slice(places[index], end))
}

test.each([
  ['words', 'lorem (ipsum) ', /^(?:lorem|\().* $/],
  ['one word', 'lorem', /./],
  ['emoji of several characters', '👨‍👩‍👧', /^(?:👨‍👩‍👧)+$/],
  ['flags', '🇩🇪', /^(?:🇩🇪)+$/],
  ['keycaps', '*️⃣', /^(?:\*️⃣)+$/],
  ['Hangul in parts', '\u1100\u1161\u11a8', /^(?:\u1100\u1161\u11a8)+$/],
  ['Thai', 'สวัสดี', /^(?:สวัสดี)+$/],
  ['letters with some marks', 'a\u0323\u0308', /^(?:a\u0323\u0308)+$/],
])('a long text is divided where nobody sees it: %s', (_, piece, whole) => {
  const divided = pieces(new WordBorders(), piece.repeat(4000))
  expect(divided.length).toBeGreaterThan(5)
  expect(divided.join('')).toBe(piece.repeat(4000))
  for (const each of divided) expect(each).toMatch(whole)
})

test('thousands of marks on one letter are divided, or the browser takes seconds for them', () => {
  // The first cut falls before the letter, then 16 pieces take 300 characters each, and the
  // remaining 201 marks stay with the words behind them.
  const divided = pieces(new WordBorders(), `some words a${'\u0301'.repeat(5000)} and more`)
  expect(Math.max(...divided.map(({ length }) => length))).toBeLessThan(1000)
  expect(divided.at(-1)?.endsWith(' and more')).toBe(true)
})

test('whatever is typed changes the piece that it stands in', () => {
  const borders = new WordBorders()
  const words = Array.from({ length: 5100 }, (_, index) => `${index} `).join('')
  const before = pieces(borders, words)
  const change = (at: number, length: number, typed: string) => words.slice(0, at) + typed + words.slice(at + length)
  for (const [at, length, typed] of [
    [9000, 0, 'x'],
    [9000, 3, ''],
    [before[0]?.length ?? 0, 0, 'at a border '],
    [words.length, 0, 'x'],
  ] as const) {
    const after = pieces(borders, change(at, length, typed))
    expect(after).toHaveLength(before.length)
    expect(after.filter((piece, index) => piece !== before[index])).toHaveLength(1)
    // Going back to the first text moves the borders back, so each case starts from the same
    // pieces.
    expect(pieces(borders, words)).toEqual(before)
  }
  // Borders inside the removed stretch are dropped, and what remains around it is divided anew,
  // into one or two pieces.
  const removed = pieces(borders, change(5000, 5000, ''))
  expect(removed.join('')).toBe(change(5000, 5000, ''))
  expect(removed.filter((piece) => !before.includes(piece)).length).toBeLessThan(3)
})
