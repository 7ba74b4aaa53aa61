/*
 * Measures in a real browser what happens to a long paragraph when its runs leave the flow and
 * enter it again. A test typically mounts a text cut into short runs, waits until enough of them
 * carry data-far, then scrolls, jumps, resizes or types, and reads rects, the caret or the
 * markdown. Runs leave some time after the text is drawn, so whatever a test does before that wait
 * meets runs that are still in the flow. The pixel limits below rest on the window of 800 by 600
 * that is set first.
 */
import { afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { cdp, page } from 'vitest/browser'
import { choices } from '../../test/support/choices'
import { mount, nextFrame, setRunLength, type TestEditor, unmountAll } from '../../test/support/editor'

// The browser finds no text at a point outside the window.
beforeAll(() => page.viewport(800, 600))
afterEach(unmountAll)

/**
 * No piece is a bare newline, so no order of them makes a blank line and the text stays one
 * paragraph. None holds a bar either, which leaves that sign to the caret.
 */
const PIECES = ['**a** ', 'word ', '`c d` ', '[link](to/b) ', 'some *longer* words, ', '$x$ ', '~~s~~-', 'end\n']

function mountLong(seed: number, length: number): TestEditor {
  // Has to come before the mount, which cuts the text into runs. With five tokens to a run, a
  // paragraph of more than ten tokens is already treated as long.
  setRunLength({ tokens: 5, characters: 0, letters: 6 })
  const { pick } = choices(seed)
  return mount(`|first ${Array.from({ length }, () => pick(PIECES)).join('')}last`)
}

/**
 * The selector asks for the attribute and not its value, so runs known to the browser and those
 * marked hidden both count.
 */
const farRuns = ({ vorna }: TestEditor) => vorna.domNode.querySelectorAll('.vn-run[data-far]').length
/**
 * Within one stretch of more than twenty far runs, at least one is over ten away from both ends,
 * so hidden runs are there as well as known ones.
 */
const haveLeft = (editor: TestEditor) =>
  vi.waitFor(() => expect(farRuns(editor)).toBeGreaterThan(20), { timeout: 10_000 })
const scroller = ({ vorna }: TestEditor) => vorna.domNode.closest('.vn-editor') ?? vorna.domNode

/** Where the text of each run begins. */
function view({ vorna }: TestEditor): Map<Element, DOMRect> {
  const runs = [...vorna.domNode.querySelectorAll('.vn-run')]
  const places = runs.flatMap((run): Array<[Element, DOMRect]> => {
    const range = document.createRange()
    range.selectNodeContents(run)
    // Slivers of a pixel or less are passed over, as they don't tell where the text begins.
    const first = [...range.getClientRects()].find(({ width }) => width > 1)
    // A run without such a rect is missing from the map, and expectUnmoved takes a missing run for
    // a moved one.
    return first ? [[run, first]] : []
  })
  return new Map(places)
}

/** Lines are laid out in parts of a pixel, which nobody sees. */
function expectUnmoved(editor: TestEditor, before: Map<Element, DOMRect>) {
  const now = view(editor)
  // Only what stood in the upper 500 pixels of the window is compared; farther runs may shift
  // unseen.
  const seen = [...before].filter(([, { y }]) => y > 0 && y < 500)
  // Without this an empty list would pass as unmoved.
  expect(seen.length).toBeGreaterThan(0)
  const moved = seen.filter(([run, { x, y }]) => {
    const place = now.get(run)
    // The distance counts, not each axis: 0.6 across and 0.6 down make 0.85 and pass, 0.8 and 0.8
    // make 1.13 and fail. Elements are the keys, so a run replaced by a new element fails too.
    return !place || Math.hypot(place.x - x, place.y - y) >= 1
  })
  expect(moved).toEqual([])
}

it('what is far from the window leaves the lines of its paragraph, and nothing moves', async () => {
  const editor = mountLong(1, 2000)
  const text = editor.vorna.editor.scrollPage?.firstContentInDescendant()
  const middle = (text?.text.length ?? 0) >> 1
  text?.setCursor(middle, middle, true)
  // From the middle there are runs to leave both above and below, and those above would shift the
  // window if their height were wrong.
  document.getSelection()?.focusNode?.parentElement?.scrollIntoView({ block: 'center' })
  let before = view(editor)
  let height = scroller(editor).scrollHeight
  // Measures anew in each frame until the first run has left, so that the values kept are from the
  // last look before it.
  while (farRuns(editor) === 0) {
    before = view(editor)
    height = scroller(editor).scrollHeight
    await nextFrame()
  }
  expectUnmoved(editor, before)
  expect(Math.abs(scroller(editor).scrollHeight - height)).toBeLessThan(5)

  editor.vorna.domNode.style.width = '250px'
  await nextFrame()
  await nextFrame()
  // Far runs keep the columns they had in the wide window. One that began 600px into its line must
  // not push the next beyond 250px, which is why alignRuns limits the margin to 100%.
  expect(scroller(editor).scrollWidth).toBe(scroller(editor).clientWidth)
})

it('nobody who scrolls sees the source of what comes', async () => {
  const editor = mountLong(3, 2000)
  await haveLeft(editor)
  const isSeen = (run: Element) => {
    const { top, bottom } = run.getBoundingClientRect()
    return bottom > 0 && top < innerHeight
  }
  // Small steps first, then a jump of more than three windows, then back up: the positions are
  // 100, 200, 300, 700, 1100, 3100, 3000, 2900 and 2000.
  for (const step of [100, 100, 100, 400, 400, 2000, -100, -100, -900]) {
    scroller(editor).scrollTop += step
    // Before it is painted.
    await nextFrame()
    const seen = [...editor.vorna.domNode.querySelectorAll('.vn-run[data-far]')].filter(isSeen)
    expect(seen, `${step}`).toEqual([])
  }
})

it('what a jump has drawn stays when the time comes for others to leave', async () => {
  const editor = mountLong(6, 2000)
  await haveLeft(editor)
  const text = editor.vorna.editor.scrollPage?.firstContentInDescendant()
  // Only timeouts stand still. Frames go on, so nextFrame still resolves, while the delay after
  // which runs leave passes when the test says so.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  for (const share of [0.9, 0.5, 0.2]) {
    // Others come into view, and are to leave soon.
    scroller(editor).scrollTop += 300
    await nextFrame()
    await nextFrame()
    const offset = Math.floor((text?.text.length ?? 0) * share)
    text?.setCursor(offset, offset, true)
    const around = document.getSelection()?.focusNode?.parentElement?.closest('.vn-run')
    around?.scrollIntoView({ block: 'center' })
    // In a window 600 high these are the runs that begin between 100 and 500.
    const isSeen = (run: Element) => Math.abs(run.getBoundingClientRect().top - innerHeight / 2) < 200
    const drawn = [...editor.vorna.domNode.querySelectorAll('.vn-run:not([data-far])')].filter(isSeen)
    expect(drawn.length).toBeGreaterThan(3)
    // Before the next frame.
    vi.advanceTimersByTime(200)
    expect(drawn.filter((run) => run.matches('[data-far]'))).toEqual([])
  }
})

/** The number in the middle of a line of the window. */
function wordAt(height: number): number {
  // Is null where there is no text. The range then starts with the content and yields its first
  // number, which the check on the first reading refuses.
  const position = document.caretPositionFromPoint(350, height)
  const range = document.createRange()
  range.selectNodeContents(document.querySelector('.vn-content') ?? document.body)
  if (position) range.setStart(position.offsetNode, position.offset)
  // The sign before the digits skips a number that the point has cut: from "23](b) [1024](b)" it
  // reads 1024. Without a match the result is NaN, which fails any comparison.
  return Number(/\D(\d{4})/.exec(range.toString())?.[1])
}

it('the same words stay at the top of the window when lines break anew', async () => {
  setRunLength({ tokens: 20, characters: 0 })
  // The numbers run from 1000 to 3999, so each has the four digits that wordAt looks for.
  const editor = mount(`|${Array.from({ length: 3000 }, (_, index) => `[${index + 1000}](b)`).join(' ')}`)
  const { vorna } = editor
  const { style } = vorna.domNode
  await haveLeft(editor)
  scroller(editor).scrollTop = scroller(editor).scrollHeight / 2
  const settled = () => new Promise((resolve) => setTimeout(resolve, 300))
  await settled()
  const read = wordAt(15)
  // Half of the way down should be near 2500; a number near 1000 would mean that the scrolling had
  // no effect.
  expect(read).toBeGreaterThan(1500)

  const changes: Array<[string, () => void]> = [
    ['narrow', () => (style.width = '400px')],
    ['wide', () => (style.width = '')],
    ['large', () => vorna.setOptions({ fontSize: 28 })],
    ['small', () => vorna.setOptions({ fontSize: 12 })],
    ['spaced', () => vorna.setOptions({ lineHeight: 2.5 })],
    ['another font', () => vorna.domNode.style.setProperty('font-family', 'monospace')],
  ]
  // The changes build on one another and the first reading is kept, so small shifts would add up
  // over the six of them.
  for (const [change, run] of changes) {
    run()
    await nextFrame()
    await settled()
    // A line of them.
    expect(Math.abs(wordAt(15) - read), change).toBeLessThan(20)
  }
})

it('screen readers find the text that is far', async () => {
  const editor = mountLong(4, 1000)
  await haveLeft(editor)
  // The one before the last far run is within ten of the paragraph's last run, which counts as
  // shown, so it is known to the browser and not hidden.
  const far = [...editor.vorna.domNode.querySelectorAll('.vn-run[data-far]')].at(-2)
  far?.append('a word that is nowhere else')
  // The editor is in a frame of the test page, and the tree has to be asked for by that frame's
  // id.
  const { childFrames = [] } = (await cdp().send('Page.getFrameTree')).frameTree
  const frameId = childFrames.at(-1)?.frame.id
  await vi.waitFor(async () => {
    const { nodes } = await cdp().send('Accessibility.getFullAXTree', { frameId })
    expect(nodes.some(({ name }) => String(name?.value).includes('nowhere else'))).toBe(true)
  }, 10_000)
})

it('the keys of pages and of the document lead to what had left the lines', async () => {
  const editor = mountLong(2, 2000)
  await haveLeft(editor)
  // Without a selection this is -1, which the checks for a place inside the window refuse.
  const caret = () => document.getSelection()?.getRangeAt(0).getBoundingClientRect().top ?? -1
  let before = editor.markdown.length
  await editor.press('{Control>}{End}{/Control}')
  expect(caret()).toBeGreaterThan(0)
  expect(caret()).toBeLessThan(500)
  for (let page = 0; page < 3; page++) {
    await editor.press('{PageUp}')
    const offset = editor.marked().indexOf('|')
    // Each press has to lead more than 300 characters back. A caret stuck at the edge of what is
    // laid out would fail here.
    expect(before - offset).toBeGreaterThan(300)
    before = offset
  }
  expect(caret()).toBeLessThan(500)
})

// A second try would know the heights from the first one.
it('the end is in view also where it takes far more lines than its source did', { retry: 0 }, async () => {
  // The source is one line of 15,001 characters that wraps many to a line, but drawn it takes
  // 3,001 lines. The height guessed from the source is thus far too small.
  const editor = mount(`|first\n\n${'a<br>'.repeat(3000)}b`)
  await editor.press('{Control>}{End}{/Control}')
  const { top = 0, bottom = 0 } = document.getSelection()?.getRangeAt(0).getBoundingClientRect() ?? {}
  const window = scroller(editor).getBoundingClientRect()
  expect(top).toBeGreaterThan(window.top)
  expect(bottom).toBeLessThanOrEqual(window.bottom)
})

it('Enter, the keys that join again and undoing draw little anew, and lay out nothing that was far', async () => {
  const editor = mountLong(5, 3000)
  const { vorna } = editor
  const contents = () => vorna.editor.scrollPage?.drawnContents() ?? []
  const middle = (contents()[0]?.text.length ?? 0) >> 1
  contents()[0]?.setCursor(middle, middle, true)
  document.getSelection()?.focusNode?.parentElement?.scrollIntoView({ block: 'center' })
  await haveLeft(editor)
  const before = farRuns(editor)
  // The renderer's output is called for each run that is drawn, so its calls count the runs drawn
  // anew.
  const output = vi.spyOn(vorna.editor.inlineRenderer.renderer, 'output')
  // Beside each edit stands the number of paragraphs after it: Enter makes two, Backspace joins
  // them, undo parts them again and redo joins them once more.
  const edits: Array<[string, number, () => unknown]> = [
    ['Enter', 2, () => editor.press('{Enter}')],
    ['Backspace', 1, () => editor.press('{Backspace}')],
    ['undo', 2, () => vorna.undo()],
    ['redo', 1, () => vorna.redo()],
  ]
  for (const [name, count, edit] of edits) {
    output.mockClear()
    await edit()
    // Of some sixty runs in the window.
    expect(output.mock.calls.length, name).toBeLessThan(25)
    expect(contents().length, name).toBe(count)
    // At least nine tenths of the far runs must have stayed out of the flow, also those that moved
    // to another paragraph.
    expect(farRuns(editor), name).toBeGreaterThan(0.9 * before)
    expect(editor.disagreement(), name).toBeNull()
  }
})

it('what becomes shorter far from the window takes less room', async () => {
  const editor = mount(`|${'编辑器保存每一个字符。'.repeat(4000)}`)
  const { vorna } = editor
  await editor.press('{Control>}{End}{/Control}')
  await vi.waitFor(() => expect(farRuns(editor)).toBeGreaterThan(5), { timeout: 10_000 })
  const before = scroller(editor).scrollHeight
  vorna.search('保存每一个字')
  vorna.replace('', { isSingle: false })
  vorna.search('')
  // The runs are still far, so their height comes from retextFar and not from a new layout.
  expect(farRuns(editor)).toBeGreaterThan(0)
  // Six of the eleven letters of a sentence go and five stay. A far run of 1,100 letters and 220px
  // becomes one of 500 letters and 100px. The ratio may be off by less than 0.05.
  expect(scroller(editor).scrollHeight / before).toBeCloseTo(5 / 11, 1)
})

const KEYS = ['x', 'y ', '*', '{Backspace}', '{Delete}', '{ArrowUp}', '{ArrowDown}', '{ArrowLeft}', '{Home}', '{End}']
const FAR_KEYS = ['{PageUp}', '{PageDown}', '{Control>}{End}{/Control}', '{Control>}{Home}{/Control}']

it.each([1, 2, 3])(
  'whatever is done in a long paragraph leaves it as its text says (%i)',
  async (seed) => {
    const editor = mountLong(seed, 1200)
    const { below, pick } = choices(seed)
    await haveLeft(editor)
    const done: string[] = []
    for (let step = 0; step < 80; step++) {
      // Only replacing and the edits at a chosen place use this text; the other keys go to
      // wherever the caret is.
      const text = pick(editor.vorna.editor.scrollPage?.drawnContents() ?? [])
      // Of sixteen kinds, 3 and 4 press a key that leads far, and 5 to 11 one of the common keys.
      const kind = below(16)
      if (kind === 0) {
        editor.vorna.undo()
        done.push('undo')
      } else if (kind === 1) {
        scroller(editor).scrollTop = below(scroller(editor).scrollHeight)
        done.push('scroll')
      } else if (kind === 2) {
        // The two offsets come in any order, but a cursor starts at the smaller one.
        const [start, end] = [below(text.text.length), below(text.text.length)].sort((a, b) => a - b)
        text.setCursor(start ?? 0, end ?? 0, below(2) === 0)
        expect(text.getCursor()).toMatchObject({ start: { offset: start }, end: { offset: end } })
        await editor.press('z')
        done.push(`${start}-${end} replaced`)
      } else if (kind === 12) {
        editor.vorna.redo()
        done.push('redo')
      } else if (kind > 12) {
        // Kind 13 presses Enter anywhere, 14 Backspace at the very start and 15 Delete at the very
        // end, where paragraphs join.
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
      // One step in four gives runs time to leave; the others follow at once and meet a text in
      // between.
      if (below(4) === 0) await new Promise((resolve) => setTimeout(resolve, 150))
      await nextFrame()
      const difference = editor.disagreement()
      // Names the last twelve steps, enough to see what led to the difference.
      if (difference) throw new Error(`After ${done.slice(-12).join(' · ')}\n${difference}`)
    }
  },
  120_000,
)
