/*
 * Opens small documents in the real application and checks what becomes of their code, formulas
 * and diagrams. Each test writes its markdown through one helper, starts an application on it and
 * then asks the page for the elements that a finished preview has. Besides the drawing itself, the
 * tests look at what must not be loaded, at whether a growing formula stays in view, and at what
 * is left after closing.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { endApplications, removeFolder, startApplication } from './application'

let folder: string
/**
 * Needs the folder of the current test, and gives a promise that callers have to await.
 */
const open = (markdown: string) => {
  writeFileSync(join(folder, 'a.md'), markdown)
  return startApplication({ args: [join(folder, 'a.md')] })
}
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-previews-'))
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

/** The page runs no generated code, which some of these libraries would like to. */
it.each([
  ['code', '```rust\nfn seen() {}\n```', '.token.keyword'],
  ['a formula', '$$\nseen\n$$', '.vn-math-preview .katex'],
  ['mermaid', '```mermaid\ngraph LR\n  seen --> b\n```', '.vn-diagram-preview svg'],
  ['flowchart', '```flowchart\na=>start: seen\nb=>end\na->b\n```', '.vn-diagram-preview svg'],
  ['sequence', '```sequence\nseen->b: c\n```', '.vn-diagram-preview svg'],
  [
    'vega-lite',
    '```vega-lite\n{"title": "seen", "data": {"values": [{"a": 1}]}, "transform": [{"calculate": "datum.a * 2", "as": "b"}], "mark": "bar", "encoding": {"x": {"field": "b"}}}\n```',
    '.vn-diagram-preview svg',
  ],
])('draws %s in a window', async (_, markdown, selector) => {
  const application = await open(markdown)
  // The selector matches only what has been drawn, not the source in the block. It goes between
  // single quotes and must not contain one.
  await application.until(() => application.evaluate(`document.querySelector('${selector}') !== null`))
  expect(await application.evaluate(`document.querySelector('.vn-container').textContent`)).toContain('seen')
})

it('loads no highlighter for prose', async () => {
  const application = await open('Only **text** and `code`.')
  await application.until(() => application.evaluate(`document.querySelector('.vn-content') !== null`))
  // That something does not load cannot be waited for, so it gets a second in which it could have
  // happened.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  expect(await application.evaluate('typeof Prism')).toBe('undefined')
})

it('keeps a formula in view while it is typed at the end of the window', async () => {
  // Forty paragraphs push the formula beyond the lower edge of the window.
  const application = await open(`${'Text.\n\n'.repeat(40)}$$\n\\frac{a}{b}\n$$\n`)
  await application.until(() => application.evaluate(`document.querySelector('.vn-content') !== null`))
  await application.press('Control+End')
  // Counts a preview only when the formula in it has been drawn, as an empty one would be lower
  // and fit too easily.
  const below = `document.querySelector('.vn-active > .vn-math-preview:has(.katex)').getBoundingClientRect().bottom`
  // One pixel is allowed for positions that are fractions.
  const isInView = `${below} < document.querySelector('.vn-editor').getBoundingClientRect().bottom + 1`
  await application.until(async () => {
    // Each look types a little more, so the preview is drawn again and again and has to come into
    // view while that goes on.
    await application.type('+c')
    return application.evaluate(isInView)
  }, 10_000)
})

it('keeps nothing of a closed document whose formulas it has waited for', async () => {
  const application = await open('$a^2$ '.repeat(100))
  await application.until(() => application.evaluate(`document.querySelector('.katex') !== null`))
  await application.press('Control+W')
  // A hundred drawn formulas make up a great many nodes. The number falls below the limit only
  // when nothing holds on to them any more, which may take a while after closing.
  await application.until(async () => (await application.holdings()).nodes < 1000, 10_000)
})
