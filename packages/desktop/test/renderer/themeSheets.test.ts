/*
 * Builds the style sheets of the themes as plain text and checks them without a page. One pass
 * over the themes that have code colours looks for damaged output, and the remaining checks pin
 * down variable counts, sample values and the order of rules.
 */
import { expect, it } from 'vitest'
import { THEMES } from '../../src/common/theme'
import { codeSheet, editorSheet } from '../../src/renderer/src/themes/sheets'

const themes = THEMES.flatMap(({ id, codeColours }) => (codeColours ? [{ id, codeColours }] : []))
const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0

it('writes a sheet for every theme but the one without', () => {
  expect(themes).toHaveLength(34)
  for (const { id, codeColours } of themes) {
    const text = `${editorSheet(id)}\n${codeSheet(codeColours)}`
    // Catches a missing value, a failed calculation and a placeholder such as {name} that was not
    // filled in.
    expect(text, id).not.toMatch(/undefined|NaN|\{\w+\}/)
    expect(count(text, /\{/g), id).toBe(count(text, /\}/g))
  }
})

it.each([
  ['folivane-day', 138, '--themeColor10: rgba(74, 110, 168, 0.11);'],
  ['folivane-night', 138, '--float-shadow: var(--floatShadow);'],
  ['dracula', 120, '--editorColor50: rgba(248, 248, 242, 0.5);'],
  ['ayu-light', 120, '--floatHoverColor: rgba(87, 95, 102, 0.06);'],
  ['one-dark', 122, '--highlightThemeColor: #e2c08d;'],
])('gives %s its variables', (id, variables, one) => {
  const sheet = editorSheet(id)
  // Counts lines that declare a variable, indented by two spaces.
  expect(count(sheet, /^ {2}--/gm)).toBe(variables)
  expect(sheet).toContain(one)
})

it('keeps the order of the code rules, which decides', () => {
  const own = codeSheet('dark')
  // Between rules of equal weight CSS lets the later one win, so moving this one up would change
  // colours.
  expect(own.indexOf('.token.inserted {')).toBeGreaterThan(own.indexOf('.token.string'))
  expect(own).toContain('background: #f0fff4;')
  expect(codeSheet('one-dark')).not.toContain('class-name')
})
