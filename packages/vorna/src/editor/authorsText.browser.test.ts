import { afterEach, expect, it } from 'vitest'
import { choices } from '../../test/support/choices'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'
import { AuthorsText } from '../state/layout/authorsText'
import { saysSame } from '../state/layout/sameBlocks'

afterEach(unmountAll)

/** As people lay them out, each in another way than the writer does. */
const DOCUMENTS = [
  'Title\n=====\nText right under it, **bold (of a kind)** and `code`.\n\n * one\n * two\n     * deeper\n\n\n1) a\n2) b\n',
  '# A title #\n\nName | Value\n-----|------\na    | b\nc | d\n\n> quoted\nlazily\n\n***\n[a]: /b\n[c]: /d\n',
  '* [link](/a "b") *\n* $x^2$ and ![](missing.png)\n\n  more\n\n~~~ js\nlet a = {\n  b: 1,\n}\n~~~\nThe\nlast\nlines',
]
const WORDS = ['word', ' and ', 'é', '漢字', '. ', 's']
const KEYS = ['Enter', 'Enter', 'Backspace', 'Delete', 'ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End']

it.each([1, 2, 3])(
  'what would be saved reads as what is shown, and all undone, it is the given text (%i)',
  async (seed) => {
    const { below, pick } = choices(seed)
    for (let round = 0; round < 6; round++) {
      const given = pick(DOCUMENTS)
      const editor = mount(given, { caret: '‸' })
      const { vorna } = editor
      const { jsonState, history } = vorna.editor
      const text = new AuthorsText(() => jsonState.dialect)
      text.give(given)
      vorna.on('json-change', ({ prevState }) => text.meet(prevState))
      const content = pick(
        vorna.editor.scrollPage?.drawnContents().filter((each) => each.autoPairType === 'format') ?? [],
      )
      const offset = content.wordsOffset + below(content.text.length - content.wordsOffset + 1)
      content.setCursor(offset, offset, true)

      const done = [`${content.text.slice(0, offset)}|${content.text.slice(offset)}`]
      for (let step = 0; step < 12; step++) {
        const format = below(8) === 0 ? pick(['strong', 'em', 'inline_code']) : null
        const key = below(2) === 0 ? pick(WORDS) : `{${pick(KEYS)}}`
        if (format) vorna.format(format)
        else await editor.press(key)
        done.push(format ?? key)
        await nextFrame()
        vorna.settle()
        vorna.flush()
        const saved = vorna.getTextIn(text)
        if (!saysSame(jsonState.markdownToState(saved), jsonState.state))
          throw new Error(`${done.join(' · ')}\n${saved}`)
      }
      while (history.canUndo) vorna.undo()
      expect(vorna.getTextIn(text), done.join(' · ')).toBe(given)
      unmountAll()
    }
  },
)
