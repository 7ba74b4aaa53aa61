/*
 * Runs the same random edits in two editors, one writing plainly and one suggesting, and expects
 * accepted suggestions to read like the plain writing. Each key goes to the suggesting editor
 * first and reaches the plain one only if it was recorded, so the two stay in step. At the end the
 * marks are accepted at once, accepted one by one, and rejected, which has to bring back the
 * original.
 */
import { afterEach, expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { mount, pageOf, type TestEditor, unmountAll } from '../../test/support/editor'
import { Format } from '../block/base/format'
import { edited } from '../utils/ranges'
import { cutsOf, placeBefore } from './decide'

afterEach(unmountAll)

/** Each takes a third of a second. Whoever changes how marks are written or decided should see hundreds of them. */
const ROUNDS = 15

const TEXTS = [
  'The **old** ferry left the `north pier` at dawn, and *nobody but the dog* saw it.',
  'One **bold word** and more: see [the _long_ guide](http://a.bc/guide), then run `npm install`.',
  'Half of it is ~~struck by hand~~, the rest _well_-known; **_both_ of them** hold $a+b$ still.',
  '**Note:** <u>press two keys</u> at once, or read `one` and `two` before *the end*.',
  '- [`readFile`][] and (`.gpu`) need **Node.js**, see [here][`readFile`]\n- https://a.bc/d\n\n[`readFile`]: /e',
  '## The **end** of `it`\n\n| Name | **Size** |\n| ---- | -------- |\n| `ab` | one *or* two |',
]
/**
 * Each entry is one run of keys, pressed singly without placing the caret again, so a later key
 * meets what the earlier one left, such as a format just emptied.
 */
const KEYS = [
  ['x'],
  [' ', 'a'],
  ['b', ' '],
  ['('],
  ['.'],
  ['{Backspace}', '{Backspace}', 'y'],
  ['{Delete}', '{Delete}', 'y'],
  ['{Control>}{Backspace}{/Control}', 'z'],
  ['{Control>}{Delete}{/Control}', 'z'],
]
/** Pairs are not completed while suggesting. */
const OPTIONS = { caret: '‸', autoPairBracket: false, autoPairMarkdownSyntax: false, autoPairQuote: false }

/**
 * Both editors are walked in the same order, so an index names the same text in each. Content that
 * is not a `Format` is passed over.
 */
function textsOf(editor: TestEditor): Format[] {
  const texts: Format[] = []
  let content = pageOf(editor).firstContentInDescendant()
  for (; content; content = content.nextContentInContext()) if (content instanceof Format) texts.push(content)
  return texts
}

const acceptedCuts = (content: Format) => cutsOf(content.inlineRenderer.tokensOf(content), 'accept')
const accepted = (content: Format) => edited(content.text, acceptedCuts(content))

/** A word that goes takes one of the blanks around it along, and a table is as wide as its cells. */
const withoutBlanks = (text: string) =>
  text
    .replace(/ +(?=[*_~]*(?:$|[ .,;:!?)\]|]))/gm, '')
    .replace(/(^|\|)([*_~]*) +/gm, '$1$2')
    .replace(/-{2,}/g, '--')

// The seed stands in the title, so a failing round can be told from the others.
test.each(Array.from({ length: ROUNDS }, (_, index) => index + 1))(
  'what is suggested and accepted is what is written otherwise: %i',
  async (seed) => {
    const { below, pick } = choices(seed)
    const given = `${pick(TEXTS)}\n\n${pick(TEXTS)}`
    const [written, suggested] = [mount(given, OPTIONS), mount(given, OPTIONS)]
    const original = suggested.markdown
    let isRefused = false
    suggested.vorna.on('suggest-blocked', () => {
      isRefused = true
    })
    suggested.vorna.setSuggestMode('AB')

    for (let step = 0; step < 4 && !isRefused; step++) {
      const index = below(textsOf(written).length)
      const [plain, marked] = [textsOf(written)[index], textsOf(suggested)[index]]
      if (!plain || !marked) throw new Error('The blocks differ')
      expect(accepted(marked)).toBe(plain.text)
      // Places are drawn in the plain text, past what `wordsOffset` leaves out. With an offset of
      // 3 and a length of 22, `below(20)` gives places from 3 to 22, the very end included.
      const start = plain.wordsOffset + below(plain.text.length - plain.wordsOffset + 1)
      const end = below(3) ? start : Math.min(plain.text.length, start + 1 + below(30))
      // A place beside a cut has two counterparts in the marked text, before and after it; the
      // random flag tries both.
      const [from, to] = [start, end].map((place) => placeBefore(acceptedCuts(marked), place, below(2) === 0)) as [
        number,
        number,
      ]
      // The flags are drawn separately, so a caret beside a cut can come out with its ends
      // reversed. Nothing has been pressed yet, and the step is skipped.
      if (to < from) continue
      let isFirst = true
      for (const key of pick(KEYS)) {
        const before = accepted(marked)
        if (isFirst) marked.setCursor(from, start === end ? from : to, true)
        else suggested.vorna.focus()
        await suggested.press(key)
        // At the end of a text the key has nothing to take.
        isRefused ||= before === accepted(marked)
        // Leaves before the plain editor gets the key, and ends the round. What was recorded until
        // then is still compared below.
        if (isRefused) break
        if (isFirst) plain.setCursor(start, end, true)
        else written.vorna.focus()
        await written.press(key)
        isFirst = false
      }
    }

    const { markdown } = suggested
    // Fresh editors know the marks only from the markdown, so this also checks that they survive
    // being written out and read again.
    const [atOnce, inOrder] = [mount(markdown, OPTIONS), mount(markdown, OPTIONS)]
    atOnce.vorna.resolveAllCritics('accept', 'all')
    expect(withoutBlanks(atOnce.markdown)).toBe(withoutBlanks(written.markdown))
    // The count is taken once, and the first mark is resolved each time, since those behind it
    // move up.
    for (let marks = inOrder.vorna.getCriticMarks().length; marks > 0; marks--) {
      inOrder.vorna.selectCriticMark(0)
      inOrder.vorna.resolveCriticAtCursor('accept')
    }
    expect(withoutBlanks(inOrder.markdown)).toBe(withoutBlanks(written.markdown))
    suggested.vorna.resolveAllCritics('reject', 'all')
    // Compared exactly, blanks included: rejecting must leave no trace.
    expect(suggested.markdown).toBe(original)
  },
)
