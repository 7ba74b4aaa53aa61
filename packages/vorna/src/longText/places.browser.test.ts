/*
 * Edits one text of many pieces at changing places and, after each key and frame, cuts the source
 * at the places that the drawn elements report. The cut must give back their own markup, also
 * where a run moved as a whole and the numbers written in its elements are stale.
 */
import { afterEach, expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { mount, nextFrame, setRunLength, unmountAll } from '../../test/support/editor'
import { placeOf } from './places'

afterEach(unmountAll)

test.each([100, 5])(
  'links, formulas, ruby and review marks know their place wherever one writes (runs of %i)',
  async (tokens) => {
    setRunLength({ tokens, characters: 0 })
    const editor = mount(`|one ${'two [b](c) $x$ {++d++} <ruby>a<rt>b</rt></ruby>\nthree '.repeat(20)}`)
    const text = editor.vorna.editor.scrollPage?.firstContentInDescendant()
    const { below, pick } = choices(tokens)
    for (let step = 0; step < 40; step++) {
      const place = below(text?.text.length ?? 0)
      // In the other steps the key lands where the last one left the caret.
      if (below(3) === 0) text?.setCursor(place, place, true)
      await editor.press(pick(['x', 'yz', ' ', '{Backspace}', '{Delete}', '{ArrowDown}']))
      await nextFrame()
      const { domNode } = editor.vorna
      const source = text?.text ?? ''
      for (const link of domNode.querySelectorAll<HTMLElement>('[data-raw][data-start]'))
        expect(source.slice(placeOf(link, 'start'), placeOf(link, 'end'))).toBe(link.dataset.raw)
      // The places enclose the content only, so one more character on each side takes in the
      // dollar signs.
      for (const formula of domNode.querySelectorAll<HTMLElement>('.vn-math-render'))
        expect(source.slice(placeOf(formula, 'start') - 1, placeOf(formula, 'end') + 1)).toMatch(/^\$.*\$$/)
      // Six and seven are the lengths of the opening and the closing tag.
      for (const ruby of domNode.querySelectorAll<HTMLElement>('.vn-ruby-render'))
        expect(source.slice(placeOf(ruby, 'start') - 6, placeOf(ruby, 'end') + 7)).toMatch(/^<ruby>.*<\/ruby>$/s)
      for (const mark of domNode.querySelectorAll<HTMLElement>('[data-critic-start]'))
        expect(source.slice(placeOf(mark, 'criticStart'))).toMatch(/^\{\+\+/)
    }
  },
)
