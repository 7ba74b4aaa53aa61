import { afterEach, expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { drawInParts, mount, nextFrame, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

test.each(['whole', 'in parts'])(
  'links, formulas, ruby and review marks know their place wherever one writes (drawn %s)',
  async (drawn) => {
    if (drawn === 'in parts') drawInParts()
    const editor = mount(`|one ${'two [b](c) $x$ {++d++} <ruby>a<rt>b</rt></ruby>\nthree '.repeat(20)}`)
    const text = editor.vorna.editor.scrollPage?.firstContentInDescendant()
    const { below, pick } = choices(drawn.length)
    for (let step = 0; step < 40; step++) {
      const place = below(text?.text.length ?? 0)
      if (below(3) === 0) text?.setCursor(place, place, true)
      await editor.press(pick(['x', 'yz', ' ', '{Backspace}', '{Delete}', '{ArrowDown}']))
      await nextFrame()
      const source = text?.text ?? ''
      /** With so many characters before it and behind it. */
      const sourceOf = ({ dataset }: HTMLElement, before = 0, behind = before) =>
        source.slice(Number(dataset.start) - before, Number(dataset.end) + behind)
      const all = (selector: string) => editor.vorna.domNode.querySelectorAll<HTMLElement>(selector)
      for (const link of all('[data-raw][data-start]')) expect(sourceOf(link)).toBe(link.dataset.raw)
      for (const formula of all('.vn-math-render')) expect(sourceOf(formula, 1)).toMatch(/^\$.*\$$/)
      for (const ruby of all('.vn-ruby-render')) expect(sourceOf(ruby, 6, 7)).toMatch(/^<ruby>.*<\/ruby>$/s)
      for (const mark of all('[data-critic-start]'))
        expect(source.slice(Number(mark.dataset.criticStart))).toMatch(/^\{\+\+/)
    }
  },
)
