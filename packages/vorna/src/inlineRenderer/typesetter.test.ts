/*
 * Checks the limits around the formula typesetter from both sides: input beyond them must fail
 * quickly, ordinary long formulas must still pass, and labels must work without being shown.
 */
import { expect, it } from 'vitest'
import { loadTypesetter } from './typesetter'

/**
 * Each breaks a limit that the source need not reveal: 900 calls of a macro of 1000 letters ask
 * for 900,000 words, far above 8000, from under 4000 characters.
 */
const large: Record<string, string> = {
  'macros that write much': `\\def\\a{${'x'.repeat(1000)}}${'\\a '.repeat(900)}`,
  'a row of thousands of columns': `\\begin{matrix}${'&'.repeat(5000)}\\end{matrix}`,
  'thousands of rows': `\\begin{matrix}${'a\\\\'.repeat(5000)}\\end{matrix}`,
  'thousands of scripts': 'x^2'.repeat(3000),
  'a word of an endless text': `\\verb|${'x'.repeat(90_000)}|`,
  'thousands of levels': '{'.repeat(9000) + '}'.repeat(9000),
  'hundreds of fractions in one another': `${'\\frac{'.repeat(400)}x${'}{y}'.repeat(400)}`,
  'hundreds of macros in one another': `\\def\\a#1{\\sqrt{\\sqrt{#1}}}${'\\a{'.repeat(100)}x${'}'.repeat(100)}`,
}

it.each(Object.entries(large))('refuses %s, and an export shows the source', async (_, formula) => {
  const { renderToString: typeset } = await loadTypesetter()
  expect(() => typeset(formula)).toThrow()
  expect(typeset(formula, { throwOnError: false })).toContain('katex-error')
})

it('typesets what fills pages', async () => {
  const { renderToString: typeset } = await loadTypesetter()
  const line = '\\frac{x^2}{y_1} &= \\sum_{i=0}^n a_i b^i + \\sqrt{x} \\\\'
  const lines = `\\newcommand\\Real{\\mathbb R}\\begin{aligned}${line.repeat(60)} \\Real\\end{aligned}`
  expect(typeset(lines, { displayMode: true })).toContain('mathbb')
  expect(typeset(`\\begin{pmatrix}${`${'a_1 &'.repeat(29)} b \\\\`.repeat(30)}\\end{pmatrix}`)).toContain('vlist')
  // Its 50 rows hold 2450 "&", above the limit of 1000, and pass because each "\\\\" sets the
  // column count back to zero.
  expect(typeset(`\\begin{matrix}${`${'a &'.repeat(49)} b \\\\`.repeat(50)}\\end{matrix}`)).toContain('vlist')
  expect(typeset(`${'1+\\cfrac{1}{'.repeat(40)}x${'}'.repeat(40)}`)).toContain('vlist')
})

it('typesets formulas that have names, and shows the names where others refer to them', async () => {
  const { renderToString: typeset } = await loadTypesetter()
  const named = typeset('\\begin{equation}\\label{eq:my_sum} a + b\\end{equation}', {
    displayMode: true,
    output: 'html',
  })
  expect([named.includes('eqn-num'), named.includes('sum')]).toEqual([true, false])
  // With MathML in the output, stripping the tags would leave the name twice. The underscore
  // survives because it is escaped before it goes into `\text`.
  const text = typeset('\\eqref{my_sum}', { output: 'html' }).replace(/<[^>]*>/g, '')
  expect(text).toBe('(my_sum)')
})
