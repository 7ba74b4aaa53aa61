/*
 * Mounts editors and checks how a long text is drawn in runs. The first test types, scrolls and
 * jumps through a text of thousands of formats, and sees that only what is near the window is
 * drawn. The second draws each short text twice, in the usual runs and in the shortest ones, and
 * compares them letter by letter through looks.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'
import { RUN_LENGTH } from './runs'

afterEach(unmountAll)

test('a text of thousands of pieces is drawn where somebody looks, and written in like any other', async () => {
  const editor = mount(`**|one** two\n${'**a** b\n'.repeat(3000)}**last**`)
  const drawn = () => editor.vorna.domNode.querySelectorAll('strong').length
  // The source holds 3002 strong formats: more than 50 shows that the start is drawn, fewer than
  // 2000 that not all of it is.
  expect(drawn()).toBeGreaterThan(50)
  expect(drawn()).toBeLessThan(2000)
  await editor.press('x')
  expect(editor.markdown).toMatch(/^\*\*xone\*\* two\n/)

  const runs = [...editor.vorna.domNode.querySelectorAll('.vn-run')]
  const middle = runs[runs.length >> 1]
  expect(middle?.querySelector('strong')).toBeNull()
  // Whoever hears of a caret shows it: the window would go back to the start.
  const setCaret = vi.fn()
  editor.vorna.on('selection-change', setCaret)
  middle?.scrollIntoView()
  // The observer reports some time after the scrolling, so the drawing has to be waited for.
  await vi.waitFor(() => expect(middle?.querySelector('strong')).not.toBeNull())
  expect(setCaret).not.toHaveBeenCalled()
  expect(editor.disagreement()).toBeNull()
  expect(editor.marked()).toMatch(/^\*\*x\|one\*\* two\n/)

  await editor.press('{Control>}{End}{/Control}y')
  expect(editor.marked()).toMatch(/\*\*last\*\*y\|$|\*\*lasty\|\*\*$/)
  expect(editor.disagreement()).toBeNull()
})

/** Each letter with the elements around it that say how it looks. */
function looks(content: Element): string[] {
  const letters: string[] = []
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const around: string[] = []
    for (let at = node.parentElement; at && at !== content; at = at.parentElement) {
      // Runs are passed over, since the two drawings are meant to differ in them.
      if (at.className !== 'vn-run') around.push(`${at.localName}.${at.className}`)
    }
    letters.push(...Array.from(node.textContent ?? '', (letter) => [letter, ...around].join(' ')))
  }
  return letters
}

test.each([
  '**a *b* c `d` e|**',
  '*a **b `c` d ~~e `f` g~~ h** i\\\\* |j',
  '[a *b* c `d` e\\\\](f "g") |h',
  '<u class="x">a *b* |c `d` e</u> {++f *g* h `i`++}{>>AB<<}',
  '# *a `b` c **d** e `f`* |g',
])('a format around many others looks as it does around few: %s', (text) => {
  // The tests share this object: a length left at 1 would cut later texts too, so it is put back
  // even when an assertion fails.
  const usual = RUN_LENGTH.tokens
  onTestFinished(() => {
    RUN_LENGTH.tokens = usual
  })
  const inOne = mount(text).vorna.domNode.querySelector('.vn-content')
  RUN_LENGTH.tokens = 1
  const inRuns = mount(text).vorna.domNode.querySelector('.vn-content')
  expect(inRuns?.querySelectorAll('.vn-run').length).toBeGreaterThan(2)
  expect(inRuns && looks(inRuns)).toEqual(inOne && looks(inOne))
})
