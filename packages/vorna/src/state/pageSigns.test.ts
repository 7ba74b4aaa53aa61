/*
 * Pins down that the text of a page survives as text: a case goes through `markSigns`, then
 * `settleSigns`, and must equal the expected Markdown, or itself where null is given.
 */
import { expect, test } from 'vitest'
import { markSigns, settleSigns, written } from './pageSigns'

test.each([
  // Nothing in these would be read as syntax.
  ['2 * 3, snake_case, a < b, $5 and $6, 10:30:45, R&D, #1 [1] {x} ^', null],
  ['2*3*4', '2\\*3*4'],
  ['**a**', '\\*\\*a**'],
  ['__init__ and _a_', '\\_\\_init__ and \\_a_'],
  ['C:\\*x', 'C:\\\\*x'],
  ['`a` ~~b~~ $c$', '\\`a` \\~~b~~ \\$c$'],
  ['[a](b) ![c](d) [^1]', '\\[a](b) !\\[c](d) \\[^1]'],
  ['Promise<string> </b> &amp; :heart: x^2^', 'Promise\\<string> \\</b> &#38;amp; \\:heart: x&#94;2^'],
  ['{++a++}', '\\{++a++}'],
  ['# a', '\\# a'],
  ['1986. A year', '1986\\. A year'],
  ['- a', '\\- a'],
  ['> a', '\\> a'],
  ['---', '\\---'],
  ['```', '\\```'],
  ['[a]: b', '\\[a]: b'],
  ['$$', '\\$$'],
])('%s', (text, markdown) => {
  expect(settleSigns(markSigns(text))).toBe(markdown ?? text)
})

test('what was written in Markdown stays so', () => {
  expect(settleSigns(markSigns(`*a* ${written('*b*')} c`))).toBe('\\*a* *b* c')
})

// Neighbouring items that share a bullet or count on by one stay a typed list. After 3 comes 7,
// not 4, so both numbers are escaped.
test.each([
  ['- a\n- b', null],
  ['1. a\n2. b', null],
  ['3. a\n7. b', '3\\. a\n7\\. b'],
  ['a\n===\n- b', 'a\n&#61;==\n\\- b'],
])('lines: %j', (text, markdown) => {
  // The converter asks for each line.
  expect(settleSigns(text.split('\n').map(markSigns).join('\n'))).toBe(markdown ?? text)
})
