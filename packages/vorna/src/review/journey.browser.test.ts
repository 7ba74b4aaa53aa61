import { afterEach, expect, test } from 'vitest'
import { choices as chance, randomMarkdown } from '../../test/roundTrip/generate'
import { looseDisagreement } from '../../test/support/agree'
import { choices } from '../../test/support/choices'
import { mount, unmountAll } from '../../test/support/editor'
import { random } from '../../test/support/random'

afterEach(unmountAll)

const KEYS = [
  'x',
  'y z',
  ' ',
  '*',
  '# ',
  '- ',
  '`',
  '{Backspace}',
  '{Delete}',
  '{ArrowLeft}',
  '{End}{Enter}n',
  '{Shift>}{ArrowRight}{ArrowRight}{/Shift}',
]

/** One of two blanks goes with the word between them. A paragraph that was begun and left empty has no mark. */
const settled = (markdown: string) =>
  markdown
    .replace(/(?<=\S) {2,}(?=\S)/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trimEnd()

test('a document that was suggested in at random comes back as it was, in one step', async () => {
  let recorded = 0
  for (let seed = 1; seed <= 14; seed++) {
    const { below, pick } = choices(seed)
    const markdown = randomMarkdown(chance(random(seed)), true)
    // Nothing tells an item that was empty from one that was only suggested.
    if (/^[>\s]*(?:(?:[-*+]|\d+[.)])\s*)+$/m.test(markdown)) continue
    const editor = mount(markdown, { caret: '‸' })
    if (editor.disagreement()) continue
    const { vorna } = editor
    const original = editor.markdown
    vorna.setSuggestMode('AB')
    for (let step = 0; step < 25; step++) {
      if (below(3) === 0) {
        const content = pick(vorna.editor.scrollPage?.drawnContents() ?? [])
        const offset = below(content.text.length + 1)
        content.setCursor(offset, offset, true)
      }
      await editor.press(pick(KEYS))
    }
    vorna.setSuggestMode(null)
    const suggested = editor.markdown
    recorded += vorna.getCriticMarks().length
    const seen = `${seed}: ${original}\n=====\n${suggested}`
    expect(editor.disagreement(), seen).toBeNull()

    vorna.resolveAllCritics('reject', 'changes')
    expect(settled(editor.markdown), seen).toBe(settled(original))
    expect(editor.disagreement(), seen).toBeNull()
    if (suggested !== original) vorna.undo()
    expect(editor.markdown, seen).toBe(suggested)

    if (vorna.resolveAllCritics('accept', 'all') === 0) {
      editor.destroy()
      continue
    }
    expect(vorna.getCriticMarks()).toEqual([])
    // Lines of a paragraph with as many bars as columns read as a table, also when they are typed.
    if (!markdown.includes('|')) expect(looseDisagreement(vorna), seen).toBeNull()
    vorna.undo()
    expect(editor.markdown, seen).toBe(suggested)
    editor.destroy()
  }
  expect(recorded).toBeGreaterThan(20)
})
