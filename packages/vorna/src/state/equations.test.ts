/*
 * Checks numbering, the collected labels and the resolving of references on one `Equations`
 * instance, whose count carries over between formulas.
 */
import { expect, test } from 'vitest'
import { Equations } from './equations'

test('formulas count through a document, and are referred to by their numbers', () => {
  const equations = new Equations()
  const formulas = [
    '\\begin{equation}a\\label{a}\\end{equation}',
    'b \\tag{7.3} \\label{b}',
    '\\begin{align*}c\\\\d\\end{align*}',
    '\\begin{align}\nc &= \\begin{matrix}1\\\\2\\end{matrix} \\\\\nd \\notag \\\\\ne \\label{e} \\\\\n\\end{align}',
    '\\begin{gather}f \\tag*{X} \\label{f}\\\\g\\label{g}\\end{gather}',
    '\\frac12',
  ]
  // Order matters: the first formula takes 1, the align 2 and 3, the gather 4. A row break inside
  // the matrix, a `\notag` row and an own tag such as 7.3 leave the count alone.
  expect(formulas.map((formula) => equations.add(formula))).toEqual([
    '\\begin{equation}a\\label{a} \\tag{1}\\end{equation}',
    formulas[1],
    formulas[2],
    '\\begin{align}\nc &= \\begin{matrix}1\\\\2\\end{matrix} \\tag{2}\\\\\nd \\notag \\\\\ne \\label{e} \\tag{3}\\\\\n\\end{align}',
    '\\begin{gather}f \\tag*{X} \\label{f}\\\\g\\label{g} \\tag{4}\\end{gather}',
    formulas[5],
  ])
  expect(Object.fromEntries(equations.numbers)).toEqual({ a: '1', b: '7.3', e: '3', f: 'X', g: '4' })
  // No formula labels `z`, so its reference stays as written.
  expect(equations.resolve('\\eqref{b}+\\ref{e}+\\eqref{z}')).toBe('\\text{(7.3)}+\\text{3}+\\eqref{z}')
})
