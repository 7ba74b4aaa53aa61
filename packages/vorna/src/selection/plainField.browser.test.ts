/*
 * Checks in a real browser where keys and clicks put the caret. One test fills documents with
 * pieces of inline syntax and compares the editor with a plain field, the other clicks just inside
 * either edge of inline code and types a letter there. Each round mounts its own editor and
 * destroys it before the next.
 */
import { afterEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { choices } from '../../test/support/choices'
import { keysOf, mount, nextFrame, unmountAll } from '../../test/support/editor'
import { type IPoint, mouse } from '../../test/support/mouse'
import { compareWithField } from '../../test/support/plainField'

afterEach(unmountAll)

const PIECES =
  'word|two words|**bold**|**bold *and* more**|~~gone~~|`code`|[a link](b.c)|$x^2$|[^1]|:smile:|<u>under</u>|<ruby>漢<rt>kan</rt></ruby>|H~2~O|{++new++}|中文文字|\n|<br/>'.split(
    '|',
  )

it('keys and the mouse do what they do in a plain field that shows the same', async () => {
  await page.viewport(900, 700)
  for (let seed = 1; seed <= 8; seed++) {
    const { pick } = choices(seed)
    const pieces = Array.from({ length: 24 }, () => pick(PIECES))
    const text = `a ${pieces.join(' ')} b\n\n[^1]: note`
    const editor = mount(text, { footnote: true, superSubScript: true, caret: '‸' })
    await nextFrame()
    const press = (key: string) => editor.press(keysOf(key))
    // The seed goes into the comparison and is also the message of the expectation, so a failure
    // names its round.
    expect(await compareWithField(editor.vorna, seed, 8, { press, click }), `${seed}`).toEqual([])
    editor.destroy()
  }
})

/** The last press is held until the second point. */
async function click(count: number, from: IPoint, to: IPoint) {
  // With a count of 2 the button goes down, up and down at the first point, then moves and comes
  // up at the second.
  for (let step = 1; step <= count; step++) {
    await mouse('press', from, true, step)
    if (step === count) await mouse('move', to)
    await mouse('release', step === count ? to : from, false, step)
  }
  await nextFrame()
}

it('a click into the margin of code leads to the letter beside it, whatever else the line holds', async () => {
  for (const [side, expected] of [
    ['left', 'one xcode two'],
    ['right', 'one codex two'],
  ] as const) {
    const editor = mount('one `code` two‸', { caret: '‸' })
    const code = editor.vorna.domNode.querySelector('code')?.getBoundingClientRect() ?? new DOMRect()
    const at = { x: code[side] + (side === 'left' ? 1 : -1), y: code.top + code.height / 2 }
    await mouse('press', at)
    await mouse('release', at)
    await nextFrame()
    await editor.press('x')
    // Backticks are dropped first, so the letter may land on either side of them, as long as it is
    // next to the c or the e.
    expect(editor.vorna.getMarkdown().replaceAll('`', '').trim(), side).toBe(expected)
    editor.destroy()
  }
})
