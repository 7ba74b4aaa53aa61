/*
 * Feeds 2000 repeats of one kind of markup to the window estimate and looks for the first token
 * that reaches the needed room. An index short of the last shows that the rest could wait.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { windowFiller } from './opening'

// With 16 by 1.6 a line is 25.6 high, so the filler needs 100 * 800 / 25.6 = 3125 letters, or 32
// line breaks.
beforeEach(() => vi.stubGlobal('innerHeight', 800))
afterEach(() => vi.unstubAllGlobals())

function fillWith(piece: string) {
  const tokens = tokenizer(piece.repeat(2000))
  return { last: tokens.findIndex(windowFiller({ fontSize: 16, lineHeight: 1.6 })), count: tokens.length }
}

it.each([
  '*word* ',
  '![a](b.png) ',
  '<img src="b.png"> ',
  '<b></b> ',
  '<b>word</b> ',
  '<br>',
  '<ruby>a<rt>b</rt></ruby> ',
  '{>>a<<}',
])('a text of %j fills the window before it ends', (piece) => {
  const { last, count } = fillWith(piece)
  expect(last).toBeGreaterThan(0)
  expect(last).toBeLessThan(count - 1)
})

it('a formula takes the room of its letters, not of its commands', () => {
  const { last } = fillWith('$a$ ')
  for (const formula of ['$\\frac{a}{b}$ ', '$\\alpha$ ', '$\\mathbf{a}$ ']) expect(fillWith(formula).last).toBe(last)
})

it('pictures fill it alike whether they lead somewhere or not', () => {
  expect(fillWith('[![a](b.png)](c) ')).toEqual(fillWith('![a](b.png) '))
})
