import { expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { CodeParts } from './codeParts'
import { divideRuns, type ICodeRun, readRuns } from './colours'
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
  const read = (text: string) => readRuns(prism, text, 'javascript')
  const code = new CodeParts()
  let text = Array.from({ length: 400 }, () => pick(LINES)).join('\n')
  for (let step = 0; step < 60; step++) {
    code.write(text)
    for (let count = 0; !code.isRead; count++) {
      expect(count).toBeLessThan(100)
      code.read(read)
    }
    expect(code.parts.map((part) => part.text).join('')).toBe(text)
    for (const part of code.parts.slice(0, -1)) expect(part.text).toMatch(/[^\n]\n$/)
    expect(code.parts.reduce((sum, { lineCount }) => sum + lineCount, 0)).toBe(
      (text.match(/[^\n]*\n|[^\n]+/g) ?? []).length,
    )
    const whole = divideRuns(
      read(text),
      code.parts.map((part) => part.text.length),
    )
    for (const [index, part] of code.parts.entries()) expect(look(part.runs)).toEqual(look(whole[index] ?? []))

    const start = below(text.length)
    const end = start + pick([0, 0, 1, 5, 200, 5000])
    text = text.slice(0, start) + pick(['', 'x', '\n', '\n\n\n', '/*', '*/', LINES.join('\n'), '"']) + text.slice(end)
  }
})

test('a letter in a very long line leaves all but one of its plain stretches as they are', () => {
  const { below } = choices(1)
  const code = new CodeParts()
  const stretches = () => code.parts.flatMap(({ runs }) => runs.slice(1))
  let text = 'a,'.repeat(25_000)
  code.write(text)
  code.read((text) => [{ length: text.length, kind: null }])
  for (let step = 0; step < 50; step++) {
    const before = new Set(stretches().map(({ kind }) => kind))
    const at = below(text.length)
    text = `${text.slice(0, at)}b${text.slice(at)}`
    code.write(text)
    code.read((text) => [{ length: text.length, kind: null }])
    const after = stretches()
    expect(after.every(({ kind, length }) => kind && before.has(kind) && length < 4000)).toBe(true)
    expect(after.length).toBeGreaterThan(10)
    expect(code.parts.flatMap(({ runs }) => runs).reduce((sum, { length }) => sum + length, 0)).toBe(text.length)
  }
})

test('a line has fewer colours while it is endless', () => {
  const code = new CodeParts()
  const coloured = (text: string) => {
    code.write(text)
    code.read((text) => [{ length: text.length, kind: { className: 'token', outer: null, path: '/token' } }])
    const runs = code.parts.flatMap(({ runs }) => runs)
    expect(runs.reduce((sum, { length }) => sum + length, 0)).toBe(text.length)
    return runs[0]?.length
  }
  const text = '('.repeat(20_000)
  expect([text, `${text}(`, text].map(coloured)).toEqual([3000, 600, 3000])
})
