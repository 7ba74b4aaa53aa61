/*
 * Types, deletes and moves the caret in a text full of links, formulas, ruby and review marks, and
 * after each step looks up the token behind each of these elements to check that its range still
 * cuts the right source out of the text.
 */
import { afterEach, expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { drawInParts, mount, nextFrame, unmountAll } from '../../test/support/editor'
import { shownToken } from './shownToken'

afterEach(unmountAll)

test.each(['whole', 'in parts'])(
  'links, formulas, ruby and review marks know their source wherever one writes (drawn %s)',
  async (drawn) => {
    if (drawn === 'in parts') drawInParts()
    const editor = mount(`|one ${'two [b](c) $x$ {++d++} <ruby>a<rt>b</rt></ruby>\nthree '.repeat(20)}`)
    const text = editor.vorna.editor.scrollPage?.firstContentInDescendant()
    // The seed is the length of the name, 5 or 8, so the two ways of drawing get steps of their
    // own.
    const { below, pick } = choices(drawn.length)
    for (let step = 0; step < 40; step++) {
      const place = below(text?.text.length ?? 0)
      if (below(3) === 0) text?.setCursor(place, place, true)
      await editor.press(pick(['x', 'yz', ' ', '{Backspace}', '{Delete}', '{ArrowDown}']))
      await nextFrame()
      const sources = (selector: string, type: string) =>
        [...editor.vorna.domNode.querySelectorAll(selector)].map((element) => {
          // An element whose token is not found gives null, which fails toMatch just as a wrong
          // range does.
          const range = shownToken(element, (token) => token.type === type)?.range
          return range ? text?.text.slice(range.start, range.end) : null
        })
      for (const source of sources('.vn-link', 'link')) expect(source).toMatch(/^\[.*\]\(.*\)$/)
      for (const source of sources('.vn-math-text', 'inline_math')) expect(source).toMatch(/^\$.*\$$/)
      for (const source of sources('.vn-ruby-text', 'html_tag')) expect(source).toMatch(/^<ruby>.*<\/ruby>$/s)
      for (const source of sources('.vn-critic', 'critic')) expect(source).toMatch(/^\{\+\+.*\+\+\}$/s)
    }
  },
)
