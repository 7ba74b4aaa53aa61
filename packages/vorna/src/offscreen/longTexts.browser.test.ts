/*
 * Mounts texts far longer than LONG.text in a browser, moves through them by keys and scrolling,
 * and checks that only part of them is drawn while editing works as in a short one. The source is
 * compared through `markdown`, the caret through its mark in `marked()`, and the view through
 * client rects and the numbers that wordAt reads at a height. What scrolling sets off comes later,
 * so the tests wait a frame before they look. The last test takes random steps by seed and
 * compares after each of them.
 */
import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { choices } from '../../test/support/choices'
import { drawInParts, mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'

// The browser finds no text at a point outside the window.
beforeAll(() => page.viewport(800, 600))
afterEach(unmountAll)

const PIECES = ['**a** ', 'word ', '`c d` ', '[link](to/b) ', 'some *longer* words, ', '$x$ ', '~~s~~-', 'end\n']

/**
 * The length counts pieces, not characters. They average about 8 characters, so with even picks
 * 1200 of them make some 9,700, well above the 6000 of LONG.text.
 */
function mountLong(seed: number, length: number): TestEditor {
  const { pick } = choices(seed)
  return mount(`|first ${Array.from({ length }, () => pick(PIECES)).join('')}last`)
}

const scroller = ({ vorna }: TestEditor) => vorna.domNode.closest('.vn-editor') ?? vorna.domNode
/**
 * Without a selection this gives -1, which fails the check that the caret is below the top of the
 * window.
 */
const caretTop = () => document.getSelection()?.getRangeAt(0).getBoundingClientRect().top ?? -1

/** What can be seen of the text, in which each letter stands for itself: nothing here is drawn otherwise. */
function seenSource(editor: TestEditor): string[] {
  const window = scroller(editor).getBoundingClientRect()
  const texts = [...editor.vorna.domNode.querySelectorAll<HTMLElement>('.vn-plain-text')]
  return texts.flatMap((text) => {
    if (!text.textContent.includes('](')) return []
    // An inline element has one rect for each of its lines, so a text that begins far above counts
    // only if one of its lines is in the window.
    const lines = [...text.getClientRects()].filter(({ top, bottom }) => bottom > window.top && top < window.bottom)
    return lines.length > 0 ? text.textContent.slice(0, 50) : []
  })
}

it('a text of thousands of formats is drawn where somebody looks, and written in like any other', async () => {
  const editor = mount(`**|one** two\n${'**a** b\n'.repeat(3000)}**last**`)
  const drawn = () => editor.vorna.domNode.querySelectorAll('strong').length
  // The first drawing takes LONG.around characters: 1500 of them, at 8 a line, hold about 187 bold
  // words of the 3002 in the text.
  expect(drawn()).toBeGreaterThan(20)
  expect(drawn()).toBeLessThan(1000)
  await editor.press('x')
  expect(editor.markdown).toMatch(/^\*\*xone\*\* two\n/)

  // Whoever hears of a caret shows it: the window would go back to the start.
  const setCaret = vi.fn()
  editor.vorna.on('selection-change', setCaret)
  scroller(editor).scrollTop = scroller(editor).scrollHeight / 2
  await nextFrame()
  expect(seenSource(editor)).toEqual([])
  expect(setCaret).not.toHaveBeenCalled()
  expect(drawn()).toBeLessThan(1000)
  expect(editor.disagreement()).toBeNull()
  // The caret has not followed the scrolling: it still stands behind the x, far above the window.
  expect(editor.marked()).toMatch(/^\*\*x\|one\*\* two\n/)

  await editor.press('{Control>}{End}{/Control}y')
  // A letter typed at the border of a format may land on either side of it, so both results are
  // accepted.
  expect(editor.marked()).toMatch(/\*\*last\*\*y\|$|\*\*lasty\|\*\*$/)
  expect(editor.disagreement()).toBeNull()
})

/** The number in the middle of a line of the window. */
function wordAt(height: number): number {
  // The range runs from the letter found there to the end of the content, or over all the content
  // when no letter is found.
  const position = document.caretPositionFromPoint(350, height)
  const range = document.createRange()
  range.selectNodeContents(document.querySelector('.vn-content') ?? document.body)
  if (position) range.setStart(position.offsetNode, position.offset)
  // The number must follow something that is no digit, so one cut by the point is passed over:
  // from the middle of 1234 the answer is 1235. Without a match it is NaN, which fails the
  // comparisons made with it.
  return Number(/\D(\d{4})/.exec(range.toString())?.[1])
}

/**
 * From 1000 to 3999, so that each number has the four digits wordAt looks for. Written as links
 * they take 10 characters each with the blank, 29,999 in all.
 */
const numbered = (write = (number: number) => `[${number}](b)`) =>
  Array.from({ length: 3000 }, (_, index) => write(index + 1000)).join(' ')

it.each<[string, string]>([
  ['links', numbered()],
  ['two directions', numbered((number) => `\u05e9\u05dc\u05d5\u05dd ${number} abc`)],
])('nobody who scrolls sees the source of what comes, or what he reads move: %s', async (_, text) => {
  const editor = mount(`|${text}`)
  for (const step of [100, 100, 100, 400, 400, 3000, -100, -100, -900, -2000]) {
    // Scrolling down by 100 brings what stood at 115 to 15, and scrolling up by 100 does the
    // reverse. The larger steps are only checked for visible source.
    const expected = wordAt(step > 0 ? 115 : 15)
    scroller(editor).scrollTop += step
    // Before it is painted.
    await nextFrame()
    expect(seenSource(editor), `${step}`).toEqual([])
    if (Math.abs(step) === 100) expect(Math.abs(wordAt(step > 0 ? 15 : 115) - expected), `${step}`).toBeLessThan(20)
  }
})

it('the same words stay at the top of the window when lines break anew', async () => {
  const editor = mount(`|${numbered()}`)
  const { vorna } = editor
  const { style } = vorna.domNode
  scroller(editor).scrollTop = scroller(editor).scrollHeight / 2
  const settled = () => new Promise((resolve) => setTimeout(resolve, 300))
  await settled()
  const read = wordAt(15)
  // Makes sure that the window has really left the start, where staying in place would prove
  // little.
  expect(read).toBeGreaterThan(1500)

  const changes: Array<[string, () => void]> = [
    ['narrow', () => (style.width = '400px')],
    ['wide', () => (style.width = '')],
    ['large', () => vorna.setOptions({ fontSize: 28 })],
    ['small', () => vorna.setOptions({ fontSize: 12 })],
    ['spaced', () => vorna.setOptions({ lineHeight: 2.5 })],
    ['another font', () => vorna.domNode.style.setProperty('font-family', 'monospace')],
  ]
  // Each change is measured against the same first number, so small shifts that add up from one to
  // the next would show as well.
  for (const [change, run] of changes) {
    run()
    await nextFrame()
    await settled()
    // A line of them.
    expect(Math.abs(wordAt(15) - read), change).toBeLessThan(20)
  }
})

it('the keys of pages and of the document lead to what was not drawn', async () => {
  const editor = mountLong(2, 3000)
  // The caret stands at the end after the first key, so the length serves as its offset for the
  // first PageUp. No piece contains a `|`, so the one found in `marked()` is the caret.
  let before = editor.markdown.length
  await editor.press('{Control>}{End}{/Control}')
  expect(caretTop()).toBeGreaterThan(0)
  expect(caretTop()).toBeLessThan(600)
  for (let page = 0; page < 3; page++) {
    await editor.press('{PageUp}')
    const offset = editor.marked().indexOf('|')
    expect(before - offset).toBeGreaterThan(300)
    before = offset
  }
  expect(caretTop()).toBeLessThan(600)
})

// A second try would know the heights from the first one.
it('the end is in view also where it takes far more lines than its source did', async () => {
  // The 3000 breaks make 3001 lines out of some 15,000 characters, which as plain source would
  // fill far fewer.
  const editor = mount(`|first\n\n${'a<br>'.repeat(3000)}b`)
  await editor.press('{Control>}{End}{/Control}')
  const { top = 0, bottom = 0 } = document.getSelection()?.getRangeAt(0).getBoundingClientRect() ?? {}
  const window = scroller(editor).getBoundingClientRect()
  expect(top).toBeGreaterThan(window.top)
  expect(bottom).toBeLessThanOrEqual(window.bottom)
})

it('what is typed at the last line of the window stays in view, also in a cell', async () => {
  // 13 characters 400 times are 5200, and with as many behind the caret the text exceeds
  // LONG.text. The caret is marked with ¦ because a table needs the `|` for its cells.
  const words = '*some* words '.repeat(400)
  for (const text of [`${words}mid¦dle ${words}`, `| a |\n|---|\n| ${words}mid¦dle ${words}|`]) {
    const editor = mount(text, { caret: '¦' })
    const scroller = editor.vorna.domNode
    scroller.style.height = '300px'
    const window = scroller.getBoundingClientRect()
    const below = () => (document.getSelection()?.getRangeAt(0).getBoundingClientRect().bottom ?? 0) - window.bottom
    // Puts the bottom of the caret at the bottom of the window, so the next line that wraps would
    // leave it.
    scroller.scrollTop += below()
    const { scrollTop } = scroller
    for (let round = 0; round < 3; round++) await editor.press('and words which wrap the line are typed ')
    expect(scroller.scrollTop).toBeGreaterThan(scrollTop + 10)
    expect(below()).toBeLessThan(1)
    expect(editor.marked()).toContain('are typed ¦dle')
    // The second text needs a page without the first editor, and afterEach runs only when both are
    // done.
    unmountAll()
  }
})

/**
 * 14 characters 4000 times and the end: 56,003. An offset of 50,000 is thus far behind the first
 * 1500 that are drawn, and still short of the end.
 */
const LONG_TEXT = `${'**a** `b` $c$ '.repeat(4000)}end`

it.each<[string, (editor: TestEditor) => unknown, string]>([
  ['End', (editor) => editor.press('{Control>}{End}{/Control}x'), `${LONG_TEXT}x`],
  ['a letter', (editor) => editor.press('x'), `x${LONG_TEXT}`],
  ['everything marked and replaced', (editor) => editor.press('{Control>}a{/Control}x'), 'x'],
  [
    'a caret set behind the window',
    ({ vorna }) => {
      vorna.setCursorByOffset({ anchor: { line: 0, ch: 50_000 }, focus: { line: 0, ch: 50_000 } })
      expect(vorna.editor.selection.getSelection()?.focus.offset).toBe(50_000)
    },
    LONG_TEXT,
  ],
])('right after it has opened: %s', async (_, act, expected) => {
  const editor = mount(LONG_TEXT)
  await act(editor)
  // A difference would be a screenful.
  expect(editor.markdown.trimEnd() === expected).toBe(true)
  expect(editor.disagreement()).toBeNull()
})

it.each(['\u0301', '\u0628\u0633\u0645'])(
  'letters that are shaped together stand in several elements (%s)',
  async (piece) => {
    // 36,000 letters for either piece, whether it has one or three, and no blank at which they
    // could be parted.
    const text = `a${piece.repeat(36_000 / piece.length)}z`
    const editor = mount(`|${text}`)
    const lengths = [...editor.vorna.domNode.querySelectorAll('.vn-text-part')].map(
      ({ textContent }) => textContent.length,
    )
    // Without blanks a part ends after 500 characters at most, so the limit leaves room to spare.
    expect(Math.max(...lengths)).toBeLessThan(1000)
    await editor.press('x{Control>}{End}{/Control}y')
    expect(editor.markdown).toBe(`x${text}y\n`)
    expect(editor.disagreement()).toBeNull()
  },
)

// The addition alone is longer than LONG.text, so joinFar goes down into it and joins those of its
// 8000 emphases that are far, instead of drawing all for the sake of one near token.
it('a format around thousands of others is drawn in part', async () => {
  const half = '*a* b '.repeat(4000)
  const editor = mount(`{++${half}wo|rd ${half}++}`)
  const drawn = () => editor.vorna.domNode.querySelectorAll('.vn-critic-addition em').length
  expect(drawn()).toBeGreaterThan(20)
  expect(drawn()).toBeLessThan(3000)
  await editor.press('x')
  expect(editor.markdown).toBe(`{++${half}woxrd ${half}++}\n`)
  expect(editor.disagreement()).toBeNull()
})

const KEYS = ['x', 'y ', '*', '{Backspace}', '{Delete}', '{ArrowUp}', '{ArrowDown}', '{ArrowLeft}', '{Home}', '{End}']
const FAR_KEYS = ['{PageUp}', '{PageDown}', '{Control>}{End}{/Control}', '{Control>}{Home}{/Control}']

it.each([1, 2, 3, 4, 5, 6])(
  'whatever is done in a long paragraph leaves it as its text says (%i)',
  async (seed) => {
    drawInParts()
    const editor = mountLong(seed, 1200)
    const { below, pick } = choices(seed)
    const done: string[] = []
    for (let step = 0; step < 40; step++) {
      const text = pick(editor.vorna.editor.scrollPage?.drawnContents() ?? [])
      // Of 16 kinds, 0 is undo, 1 scrolling, 2 a replaced selection and 12 redo. 3 and 4 press a
      // key that goes far, 5 to 11 one of the others, and 13 to 15 a key at a chosen place.
      const kind = below(16)
      if (kind === 0) {
        editor.vorna.undo()
        done.push('undo')
      } else if (kind === 1) {
        scroller(editor).scrollTop = below(scroller(editor).scrollHeight)
        done.push('scroll')
      } else if (kind === 2) {
        const [start, end] = [below(text.text.length), below(text.text.length)].sort((a, b) => a - b)
        text.setCursor(start ?? 0, end ?? 0, below(2) === 0)
        // The offsets must come back as they were set, also where they lie in text that was not
        // drawn.
        expect(text.getCursor()).toMatchObject({ start: { offset: start }, end: { offset: end } })
        await editor.press('z')
        done.push(`${start}-${end} replaced`)
      } else if (kind === 12) {
        editor.vorna.redo()
        done.push('redo')
      } else if (kind > 12) {
        // Enter goes anywhere, Backspace to the very start and Delete to the very end, where a key
        // reaches beyond the text itself.
        const place = [below(text.text.length), 0, text.text.length][kind - 13] ?? 0
        const key = ['{Enter}', '{Backspace}', '{Delete}'][kind - 13] ?? ''
        text.setCursor(place, place, true)
        await editor.press(key)
        done.push(`${key} at ${place}`)
      } else {
        const key = pick(kind < 5 ? FAR_KEYS : KEYS)
        await editor.press(key)
        done.push(key)
      }
      await nextFrame()
      const difference = editor.disagreement()
      // The comparison follows every step, so the last one named is the first after which
      // something differed.
      if (difference) throw new Error(`After ${done.slice(-12).join(' · ')}\n${difference}`)
    }
  },
  120_000,
)
