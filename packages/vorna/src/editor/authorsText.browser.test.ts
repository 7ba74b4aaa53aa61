import { afterEach, expect, it } from 'vitest'
import { choices } from '../../test/support/choices'
import { keysOf, mount, nextFrame, unmountAll } from '../../test/support/editor'
import { walk } from '../../test/support/walk'

afterEach(unmountAll)

/** As people lay them out, each in another way than the writer does. */
const DOCUMENTS = [
  'Title\n=====\nText right under it, **bold (of a kind)** and `code`.\n\n * one\n * two\n     * deeper\n\n\n1) a\n2) b\n',
  '# A title #\n\nName | Value\n-----|------\na    | b\nc | d\n\n> quoted\nlazily\n\n***\n[a]: /b\n[c]: /d\n',
  '* [link](/a "b") *\n* $x^2$ and ![](missing.png)\n\n  more\n\n~~~ js\nlet a = {\n  b: 1,\n}\n~~~\nThe\nlast\nlines',
]
const NOTES = 'one[^1]\n\n\n[^1]: note\n\n    goes on\n[^2]:\n    other\n\nend\n'
const NESTED =
  '---\ntitle: a\n---\n1)  one\n\n    *   two\n    *   three\n\n2)  four\n\n-\t[ ] five\n-\t[x] six\n\n>seven\n>\n>|eight|nine|\n>|-|:-:|\n>|ten||\n\n<!-- eleven\n- twelve\n-->\n'
const WORDS = ['word', ' and ', 'é', '漢字', '. ', 's']
const KEYS = ['Enter', 'Enter', 'Backspace', 'Delete', 'ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End']

it.each([1, 2, 3, 4])(
  'what would be saved reads as what is shown, leaves all other lines alone, and all undone, it is the given text (%i)',
  async (seed) => {
    for (let round = 0; round < 6; round++) {
      const { vorna, press } = mount(choices(seed * 100 + round).pick([...DOCUMENTS, NOTES, NESTED]), {
        caret: '‸',
        footnote: true,
      })
      await walk(vorna, seed * 100 + round, 12, async (key) => {
        await (key ? press(keysOf(key)) : nextFrame())
      })
      unmountAll()
    }
  },
)

it.each([1, 2, 3])(
  'undo leads through all texts that were there, also those of source mode, and redo back again (%i)',
  async (seed) => {
    const { below, pick } = choices(seed)
    for (let round = 0; round < 6; round++) {
      const given = pick([...DOCUMENTS, NOTES])
      const editor = mount(given, { caret: '‸' })
      const { vorna } = editor
      const { history } = vorna.editor
      const done: string[] = []
      const texts = [given]
      const note = () => {
        vorna.settle()
        const text = vorna.getText()
        if (text !== texts.at(-1)) texts.push(text)
      }
      for (let step = 0; step < 12; step++) {
        history.cutoff()
        const kind = below(5)
        if (kind === 0) {
          const start = vorna.getStart(null)
          const steps: string[] = []
          for (let edit = 0; edit <= below(3); edit++) {
            const lines = (steps.at(-1) ?? texts.at(-1) ?? '').split('\n')
            lines.splice(below(lines.length), below(2), ...pick([[''], ['', ''], ['# words'], ['```'], []]))
            const text = lines.join('\n')
            if (text !== (steps.at(-1) ?? texts.at(-1))) steps.push(text)
          }
          vorna.takeSteps(start, { done: steps, undone: [] })
          texts.push(...steps)
          done.push(`source ${JSON.stringify(steps)}`)
        } else if (kind === 1) {
          const aside = vorna.putAside()
          vorna.setContent('another one')
          vorna.bringBack(texts.at(-1) ?? '', aside)
          done.push('tab')
        } else if (kind === 2) {
          const footnote = !vorna.options.footnote
          vorna.setOptions({ footnote }, true)
          done.push(`notes ${footnote}`)
        } else {
          // A space would begin a step of its own.
          const key = below(2) === 0 ? pick(WORDS).replaceAll(' ', '') : `{${pick(KEYS)}}`
          await editor.press(key)
          done.push(key)
        }
        note()
      }
      const walk = (isThere: () => boolean, go: () => void) => {
        const passed = [vorna.getText()]
        while (isThere()) {
          go()
          const text = vorna.getText()
          if (text !== passed.at(-1)) passed.push(text)
        }
        return passed
      }
      const undone = walk(
        () => history.canUndo,
        () => vorna.undo(),
      )
      expect(undone.reverse(), done.join(' · ')).toEqual(texts)
      const redone = walk(
        () => history.canRedo,
        () => vorna.redo(),
      )
      expect(redone, done.join(' · ')).toEqual(texts)
      unmountAll()
    }
  },
)

it('a paragraph that is begun in an item leaves the lines of the others as they were', async () => {
  const editor = mount('- one\n- two|\n  - inner\n- three\n')
  for (const key of ['{Enter}', 'words']) {
    await editor.press(key)
    editor.vorna.flush()
    editor.vorna.getText()
  }
  expect(editor.vorna.getText()).toBe('- one\n- two\n\n  words\n  - inner\n- three\n')
})

it('undoing what was written in plain text without a caret brings one to where that stood', async () => {
  const editor = mount('one\n\ntwo')
  editor.vorna.takeSteps(editor.vorna.getStart(null), { done: ['new\n\none\n\ntwo'], undone: [] })
  editor.vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(1, 1, true)
  await editor.press('{Shift>}{ArrowDown}{/Shift}')
  editor.vorna.undo()
  expect(editor.vorna.editor.selection.anchorBlock?.outMostBlock).toBeTruthy()
})
