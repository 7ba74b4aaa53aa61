/*
 * Repeats a piece of markup 2000 times and checks that windowFiller, asked token by token, answers
 * yes before the last one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { windowFiller } from './opening'
import { tokenizer } from './tokenizer'

beforeEach(() => vi.stubGlobal('innerHeight', 800))
afterEach(() => vi.unstubAllGlobals())

it.each([
  '*word* ',
  '![a](b.png) ',
  '<img src="b.png"> ',
  '<b></b> ',
  '<b>word</b> ',
  '<br>',
  '<ruby>a<rt>b</rt></ruby> ',
])('a text of %j fills the window before it ends', (piece) => {
  const tokens = tokenizer(piece.repeat(2000))
  const last = tokens.findIndex(windowFiller({ fontSize: 16, lineHeight: 1.6 }))
  // When nothing fills the window, findIndex gives -1 and this fails.
  expect(last).toBeGreaterThan(0)
  expect(last).toBeLessThan(tokens.length - 1)
})
