/*
 * Reads and writes texts of up to about a megabyte that nest very deep or open many things without
 * closing them, to see that both directions finish and lose nothing. Each text has to keep its
 * characters, apart from white space and those of fences, and a second save has to repeat the
 * first one exactly.
 */
import { expect, test } from 'vitest'
import { read, WHOLE_DIALECT, write } from './compare'

const MEGABYTE = 1_000_000
/**
 * Rounding up makes the text at least as long as asked: 100,000 characters from a part of six give
 * 16,667 parts, or 100,002 characters.
 */
const many = (part: string, length = MEGABYTE) => part.repeat(Math.ceil(length / part.length))

/** Texts that overflow a stack or take time that grows with the square of their length, if one lets them. */
const TEXTS: Array<[name: string, markdown: string]> = [
  ['quotes in quotes', `${'>'.repeat(100_000)} a`],
  ['quotes in quotes, line by line', Array.from({ length: 1100 }, (_, depth) => `${'>'.repeat(depth)} a`).join('\n')],
  ['lists in lists', `${'- '.repeat(100_000)}a`],
  ['lists in lists, line by line', Array.from({ length: 600 }, (_, depth) => `${'  '.repeat(depth)}- a`).join('\n')],
  ['footnotes in footnotes', many('[^a]: ', 100_000)],
  ['brackets', many('[')],
  ['underscores', many('_a_b ')],
  ['backticks', many('`')],
  ['fences that nothing closes', many('```a\n~~~b\n')],
  ['HTML that nothing closes', many('<a b="')],
  ['formulas without empty lines', many('$$\nx\\\n', 300_000)],
  ['dollars among blanks', `$$\n${many(' ', 100_000)}x$$${many(' ', 100_000)}y\n${many('$$ a\n', 100_000)}`],
  ['a list item that goes on and on', `- a\n${many('b\n')}`],
  ['empty lines', `a${many('\n')}b`],
  ['spaces', `a${many(' ')}b`],
]

test.each(TEXTS)('%s', (_name, markdown) => {
  const states = read(markdown, WHOLE_DIALECT)
  const written = write(states)
  // No character but white space and the fences' is lost.
  const characters = (text: string) => text.replace(/[\s`~]+/g, '')
  // Comparing first and expecting `true` keeps a failure from printing two huge texts and their
  // difference.
  expect(characters(written) === characters(markdown)).toBe(true)
  expect(write(read(written, WHOLE_DIALECT)) === written).toBe(true)
})

test('a text that nobody can read comes back unchanged', () => {
  const markdown = `# Title\n\n\n\n${'>'.repeat(5000)} a\n\n    code\n- b\n\n[a]: /b\n\n[c]: /d\n`
  expect(write(read(markdown, WHOLE_DIALECT))).toBe(markdown)
})
