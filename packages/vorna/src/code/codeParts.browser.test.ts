/*
 * Checks that colouring code bit by bit through random edits ends at the same colours as reading
 * the whole text at once. Each seed builds 400 lines, then 60 times writes the text, reads until
 * nothing is unread, compares, and edits. One CodeParts lives through all steps, so each edit
 * meets the parts left by the last.
 */
import { expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { CodeParts } from './codeParts'
import { divideRuns, type ICodeRun, readColours } from './colours'
import { highlighter } from './highlighter'
import { loadLanguage } from './languages'

const LINES = [
  'import { a } from "b"',
  '',
  'export function f(x) {',
  '  return `a\\`` // why',
  '}',
  '',
  '/* one',
  '   two */',
  "const s = 'it'",
  'const r = /a[/]b/g',
]

const look = (runs: readonly ICodeRun[]) =>
  runs.filter(({ kind }) => kind).map(({ length, kind }) => `${length} ${kind?.path}`)

/** Those of the whole text as it is read in one go. */
test.each([1, 2, 3])('colours after random edits are those of the text (%i)', async (seed) => {
  await loadLanguage('javascript')
  const prism = highlighter()
  if (!prism) throw new Error('No highlighter')
  const { below, pick } = choices(seed)
  const read = (text: string) => readColours(prism, text, 'javascript')
  const code = new CodeParts()
  let text = Array.from({ length: 400 }, () => pick(LINES)).join('\n')
  for (let step = 0; step < 60; step++) {
    code.write(text)
    // One read may settle only a stretch; the limit turns a read that gets nowhere into a failure
    // instead of an endless loop.
    for (let count = 0; !code.isRead; count++) {
      expect(count).toBeLessThan(100)
      code.read(read)
    }
    expect(code.parts.map((part) => part.text).join('')).toBe(text)
    for (const part of code.parts.slice(0, -1)) expect(part.text).toMatch(/[^\n]\n$/)
    expect(code.parts.reduce((sum, { lineCount }) => sum + lineCount, 0)).toBe(
      (text.match(/[^\n]*\n|[^\n]+/g) ?? []).length,
    )
    // Cut at the same borders as the parts, so a comment across two parts counts as two runs on
    // both sides.
    const whole = divideRuns(
      read(text),
      code.parts.map((part) => part.text.length),
    )
    for (const [index, part] of code.parts.entries()) expect(look(part.runs)).toEqual(look(whole[index] ?? []))

    const start = below(text.length)
    // An end behind the text does no harm, as slice stops there.
    const end = start + pick([0, 0, 1, 5, 200, 5000])
    text = text.slice(0, start) + pick(['', 'x', '\n', '\n\n\n', '/*', '*/', LINES.join('\n'), '"']) + text.slice(end)
  }
})
