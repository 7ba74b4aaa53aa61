/*
 * Runs long documents in a real browser, where only some of the blocks are drawn and the others
 * wait in far groups. The tests edit, scroll, resize and click, then compare the elements with the
 * block tree and look at what the reader sees. The engine's `domNode` is what scrolls; the page
 * within it holds the blocks. Much of the drawing comes later, so the tests wait for a frame, or
 * longer for the surroundings of the window, before they look.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { disagreement, misplacedBlock } from '../../test/support/agree'
import { choices } from '../../test/support/choices'
import { mount, nextFrame, pageOf, type TestEditor, unmountAll } from '../../test/support/editor'
import type { IBlockState } from '../types'
import { createBlock } from './registry'

afterEach(unmountAll)

const SENTENCE = 'Some words that fill a line and a little more than that, so that it wraps. '
/**
 * One to four sentences in turn, so that heights differ. The number at the start tells which
 * paragraph is seen.
 */
const paragraphs = (count: number) =>
  Array.from({ length: count }, (_, index) => `Paragraph ${index}. ${SENTENCE.repeat(1 + (index % 4))}`).join('\n\n')

/**
 * Long enough for what is drawn a moment after the window.
 */
const surroundings = () => new Promise((resolve) => setTimeout(resolve, 120))

describe('groups', () => {
  it('hold the right elements after hundreds of edits and scrolls', async () => {
    for (const seed of [1, 2]) {
      const { below, pick } = choices(seed)
      const editor = mount(paragraphs(400))
      const { vorna } = editor
      const page = pageOf(editor)
      await surroundings()
      const newBlock = (): IBlockState =>
        pick<IBlockState>([
          { name: 'paragraph', text: SENTENCE.repeat(below(5)).trim() },
          { name: 'atx-heading', text: '## Title', meta: { level: 2 } },
          { name: 'block-quote', children: [{ name: 'paragraph', text: 'quoted' }] },
        ])
      for (let step = 0; step < 200; step++) {
        const block = page.find(below(page.length()))
        // About one step in ten inserts or removes 40 or 200 blocks at once instead of a single
        // one.
        const run = below(10) === 0 ? pick([40, 200]) : 1
        const kind = below(6)
        // Jumps, scrolls by up to 1000 pixels either way, sets the caret, inserts, removes or
        // moves. Blocks are removed only while there are more than 250, so even a run of 200
        // leaves at least 51; otherwise that step does nothing.
        if (kind === 0) vorna.domNode.scrollTop = below(vorna.domNode.scrollHeight)
        else if (kind === 1) vorna.domNode.scrollTop += below(2000) - 1000
        else if (kind === 2) block?.lastContentInDescendant()?.setCursor(0, 0, true)
        else if (kind === 3) for (let i = 0; i < run; i++) page.insertBefore(createBlock(vorna, newBlock()), block)
        else if (kind === 4 && page.length() > 250)
          for (let i = 0; i < run; i++) page.find(below(page.length()))?.remove()
        else if (kind === 5) block?.insertInto(page, page.find(below(page.length())))
        expect(misplacedBlock(vorna), `step ${step}`).toBeNull()
        // Only some steps wait, so that several changes also pile up before a frame.
        if (below(3) === 0) await nextFrame()
        expect(misplacedBlock(vorna), `step ${step} a frame later`).toBeNull()
      }
      await nextFrame()
      expect(disagreement(vorna)).toBeNull()
      // The offset of a block must be its index among the children, whatever was inserted, moved
      // or removed before it.
      expect([...page.children].map((block) => page.offset(block))).toEqual(
        Array.from({ length: page.length() }, (_, i) => i),
      )
      expect(page.domNode.querySelectorAll('.vn-paragraph').length).toBeLessThan(200)
      // The next seed mounts its own editor within the same test, before `afterEach` can clear up.
      editor.destroy()
    }
  })

  it.each(['## T\n\n| a |\n| - |', '## T\n\n```\na\n```', 'p\n\n[^1]: a'])(
    'keep the distance within %j',
    async (pair) => {
      // The tables contain "|", which would otherwise mark the caret.
      const { vorna } = mount(`one\n\n${`${pair}\n\n`.repeat(8)}`, { caret: '@', footnote: true })
      await surroundings()
      const second = [...vorna.domNode.querySelectorAll('.vn-group > figure, .vn-group > pre')]
      // Makes sure that the case occurs at all: somewhere a group ends between the two blocks of a
      // pair, and the second has no sibling before it.
      expect(second.some((element) => !element.previousElementSibling)).toBe(true)
      // One margin for all of them, whether the block before is in the same group or in the
      // previous one.
      expect(new Set(second.map((element) => getComputedStyle(element).marginTop)).size).toBe(1)
    },
  )

  it('show what is in the window, the ends and the caret', async () => {
    const editor = mount(paragraphs(1000))
    const page = pageOf(editor)
    // Puts the caret in the middle of the document, far from most of the places scrolled to below.
    page.find(500)?.firstContentInDescendant()?.setCursor(3, 3, true)
    await surroundings()
    for (const share of [0, 0.3, 0.9, 1]) {
      editor.vorna.domNode.scrollTop = share * editor.vorna.domNode.scrollHeight
      await nextFrame()
      await nextFrame()
      const { left, top, bottom, width } = editor.vorna.domNode.getBoundingClientRect()
      // Looks down the middle of the window every 20 pixels; a far group there would be a blank to
      // the reader.
      for (let y = top + 1; y < bottom; y += 20) {
        expect(document.elementFromPoint(left + width / 2, y)?.closest('.vn-far')).toBeNull()
      }
      expect([0, 500, 999].map((offset) => page.find(offset)?.isDrawn)).toEqual([true, true, true])
      // The browser's selection lives in an element, so the block with the caret must keep its own
      // while it is out of view.
      expect(getSelection()?.anchorNode?.isConnected).toBe(true)
    }
  })
})

it('a heading that becomes a paragraph stays above the very long text that follows it', async () => {
  const long = 'word '.repeat(3000).trim()
  const editor = mount(`First\n\n## Title\n\n${long}`)
  const heading = pageOf(editor).find(1)?.lastContentInDescendant()
  heading?.setCursor(0, 0, true)
  // With a letter before its "#" the line is no heading any more, so the block is replaced by a
  // paragraph.
  await editor.press('x')
  // Compared outside of `expect`, so that a failure does not print a text of 15,000 letters twice.
  expect(editor.markdown.trim() === `First\n\nx## Title\n\n${long}`).toBe(true)
  expect(misplacedBlock(editor.vorna)).toBeNull()
})

it('draws a window first and its surroundings a moment later', async () => {
  const editor = mount(paragraphs(500))
  const page = pageOf(editor)
  const drawn = () => [...page.children].filter((block) => block.isDrawn).length
  // Read without waiting after the mount, so it counts only what is drawn at once.
  const atFirst = drawn()
  expect(atFirst).toBeLessThan(40)
  await expect.poll(drawn).toBeGreaterThan(atFirst)
  await expect.poll(() => page.lastChild?.isDrawn).toBe(true)
})

it('draws few of a thousand blocks that come at once', async () => {
  const editor = mount('first\n\nlast|')
  const page = pageOf(editor)
  // No frame passes within the loop, so the blocks arrive together. They go before the last one,
  // which holds the caret.
  for (let i = 0; i < 1000; i++)
    page.insertBefore(createBlock(editor.vorna, { name: 'paragraph', text: `${i}` }), page.lastChild)
  expect([...page.children].filter((block) => block.isDrawn).length).toBeLessThan(200)
  await nextFrame()
  expect(misplacedBlock(editor.vorna)).toBeNull()
  await editor.press('x')
  // The letter lands behind "last", so the caret stayed with its block.
  expect(editor.marked()).toMatch(/999\n\nlastx\|$/)
})

it('keeps the reader in place when all lines break anew', async () => {
  const editor = mount(paragraphs(600))
  const { domNode } = editor.vorna
  await surroundings()
  domNode.scrollTop = domNode.scrollHeight / 2
  // The start of the paragraph just below the upper edge. "Paragraph 299." is exactly 14 letters
  // long, enough to tell it from its neighbours. Undefined when no paragraph is drawn at that
  // point.
  const read = () => {
    const { left, top, width } = domNode.getBoundingClientRect()
    return document
      .elementFromPoint(left + width / 2, top + 5)
      ?.closest('p')
      ?.textContent?.slice(0, 14)
  }
  // What was far is drawn first.
  await expect.poll(read).toBeDefined()
  await nextFrame()
  const before = read()
  // Narrower lines break more often, so the text above the reader grows and the same `scrollTop`
  // would show another paragraph.
  domNode.style.width = '400px'
  await nextFrame()
  await nextFrame()
  expect(read()).toBe(before)
  // The lines change here while the editor itself keeps its width.
  pageOf(editor).domNode.style.paddingInline = '100px'
  await nextFrame()
  await nextFrame()
  expect(read()).toBe(before)
  editor.vorna.setOptions({ fontSize: 24 })
  await nextFrame()
  expect(read()).toBe(before)
  // Builds the tree anew.
  editor.vorna.setOptions({ codeBlockLineNumbers: true }, true)
  await nextFrame()
  expect(read()).toBe(before)
})

it.for(['a book', 'one paragraph'])(
  'the end of %s stays in view while the room for its lines still changes',
  async (kind) => {
    const editor = mount(kind === 'a book' ? paragraphs(600) : SENTENCE.repeat(300))
    const { domNode } = editor.vorna
    const page = pageOf(editor)
    await surroundings()
    page.firstContentInDescendant()?.setCursor(0, 0, true)
    const narrow = async () => {
      // Fifty widths, one in each frame, so that the lines still break anew while the key is
      // handled.
      for (let padding = 0; padding < 200; padding += 4) {
        page.domNode.style.paddingInline = `${padding}px`
        await nextFrame()
      }
    }
    // Both at once: the jump to the end must hold although heights go on changing after it.
    await Promise.all([narrow(), userEvent.keyboard('{Control>}{End}{/Control}')])
    await surroundings()
    const end = document.createRange()
    end.selectNodeContents(page.lastContentInDescendant()?.domNode as Element)
    // The last rectangle of the text is its last line. Its lower edge must be in the window; the
    // top of a long paragraph may be far above.
    const { bottom } = [...end.getClientRects()].at(-1) as DOMRect
    const window = domNode.getBoundingClientRect()
    expect(bottom).toBeLessThanOrEqual(window.bottom)
    expect(bottom).toBeGreaterThan(window.top)
  },
)

it('finds back to where the reader was when the document is shown again', async () => {
  const editor = mount(paragraphs(600))
  const { domNode } = editor.vorna
  const page = pageOf(editor)
  await surroundings()
  // The very start, a little below it, and the middle.
  for (const scrollTop of [0, 30, domNode.scrollHeight / 2]) {
    domNode.scrollTop = scrollTop
    await nextFrame()
    await nextFrame()
    const place = page.reading.readFirst()
    // Finds the block by its index each time, because `setContent` puts other blocks in place of
    // those seen before.
    const top = () => place && page.find(Number(place.path[0]))?.domNode.getBoundingClientRect().top
    const shownAt = top()
    // Three paragraphs leave no room for the old scroll position, so only the remembered place can
    // bring it back.
    editor.vorna.setContent(paragraphs(3))
    editor.vorna.setContent(paragraphs(600))
    if (place) page.reading.show(place)
    await nextFrame()
    // Zero digits allow less than half a pixel of difference. Nothing is close to NaN, so a
    // missing place fails too.
    expect(top()).toBeCloseTo(shownAt ?? Number.NaN, 0)
    await surroundings()
    // Once more, since drawing the surroundings can replace expected heights with real ones.
    expect(top()).toBeCloseTo(shownAt ?? Number.NaN, 0)
  }
})

it('numbers headings and equations across far groups', async () => {
  // Sixty chapters of twelve blocks each: two headings, nine paragraphs and an equation of three
  // lines, one of which has its own tag and takes no number.
  const editor = mount(
    Array.from(
      { length: 60 },
      () => `## Chapter\n\n${paragraphs(9)}\n\n### Part\n\n$$\n\\begin{align}x\\\\y\\tag{a}\\\\z\\end{align}\n$$`,
    ).join('\n\n'),
  )
  const page = pageOf(editor)
  await surroundings()
  // The end of a long document is read and drawn after its start.
  const lastGroup = () => page.domNode.lastElementChild?.lastElementChild as Element
  await expect.poll(() => editor.vorna.editor.jsonState.isRead).toBe(true)
  await expect.poll(() => getComputedStyle(lastGroup()).counterReset).not.toBe('none')
  const last = lastGroup()
  const numbersBefore = getComputedStyle(last).counterReset
  const blocks = [...page.children]
  // The blocks before the last group, since each element in a group stands for one block. The
  // group must start counting from what these add up to.
  const before = blocks.slice(0, blocks.length - last.childElementCount)
  const chapters = before.filter((block) => block.domNode.tagName === 'H2').length
  expect(numbersBefore).toContain(`vn-h2 ${chapters}`)
  expect(numbersBefore).toContain(`vn-equation ${before.filter((block) => block.is('math-block')).length}`)
  // Two lines of each.
  expect(numbersBefore).toContain(`katexEqnNo ${2 * before.filter((block) => block.is('math-block')).length}`)
  // The first block is a chapter's heading, so the count at the other end of the document must
  // fall by one.
  blocks[0]?.remove()
  await nextFrame()
  expect(getComputedStyle(last).counterReset).toContain(`vn-h2 ${chapters - 1}`)
})

describe('a click', () => {
  const clickAt = async (editor: TestEditor, x: number, y: number) => {
    const { left, top } = editor.vorna.domNode.getBoundingClientRect()
    // The position counts from the element's corner, while the tests reckon in coordinates of the
    // window.
    await userEvent.click(editor.vorna.domNode, { position: { x: x - left, y: y - top } })
    await nextFrame()
  }

  // The last number is the count of blocks afterwards: below a heading a paragraph is added, while
  // an empty one at the end is used as it is.
  it.each([
    ['text\n\n# Title', 'text\n\n# Title\n\nx|', 3],
    // Only the engine's own commands leave an empty paragraph at the end.
    ['text\n\n|', 'text\n\nx|', 2],
  ])('below %j goes on writing there', async (markdown, expected, blocks) => {
    const editor = mount(markdown)
    const page = pageOf(editor)
    if (markdown.endsWith('|')) page.append(createBlock(editor.vorna, { name: 'paragraph', text: '' }), 'user')
    const { bottom, left, width } = page.domNode.getBoundingClientRect()
    await clickAt(editor, left + width / 2, bottom - 10)
    await editor.press('x')
    expect(page.length()).toBe(blocks)
    expect(editor.marked()).toBe(expected)
    expect(editor.disagreement()).toBeNull()
  })

  it('beside the blocks adds nothing', async () => {
    const editor = mount('one\n\ntwo')
    const { top, left } = pageOf(editor).domNode.getBoundingClientRect()
    await clickAt(editor, left + 5, top + 60)
    expect(editor.markdown).toBe('one\n\ntwo\n')
  })

  it.each([
    ['one\n\n# two', 'onex|\n\n# two'],
    ['one\n\n<div>\n<b>two</b>\n</div>', 'onex|\n\n<div>\n<b>two</b>\n</div>'],
  ])('into the gap of %j ends a selection of everything', async (text, expected) => {
    const editor = mount(text)
    editor.vorna.editor.selection.selectAll()
    editor.vorna.editor.selection.selectAll()
    await nextFrame()
    // Four pixels below the first block is the gap, and 300 to the right is past its word, so the
    // caret belongs at the end of "one".
    const { left, bottom } = pageOf(editor).find(0)!.domNode.getBoundingClientRect()
    await clickAt(editor, left + 300, bottom + 4)
    await editor.press('x')
    expect(editor.marked()).toBe(expected)
  })

  it('between previews leaves the caret where it is', async () => {
    const previews = '<div>\n<b>two</b>\n</div>\n\n<div>\n<b>three</b>\n</div>\n\n$$\na^2\n$$'
    const editor = mount(`one|\n\n${previews}`)
    await nextFrame()
    const last = pageOf(editor).lastChild?.domNode.getBoundingClientRect()
    // Just above the last preview, where no text is near to take the caret.
    await clickAt(editor, (last?.left ?? 0) + 300, (last?.top ?? 0) - 5)
    await editor.press('x')
    expect(editor.marked()).toBe(`onex|\n\n${previews}`)
  })
})

it('marks the blocks around the caret, wherever it went in between', async () => {
  const editor = mount('- one\n- two\n\nthree')
  const page = pageOf(editor)
  const contents = page.drawnContents()
  const marked = () => [...page.domNode.querySelectorAll('.vn-active')].map(({ tagName }) => tagName).join(' ')
  contents[0]?.setCursor(0, 0)
  await nextFrame()
  expect(marked()).toBe('UL LI P')
  // Two moves within one frame: only the place where the caret ends up may be marked, and "three"
  // must not keep a mark.
  contents[2]?.setCursor(0, 0)
  contents[1]?.setCursor(0, 0)
  await nextFrame()
  expect(marked()).toBe('UL LI P')
  expect(page.domNode.querySelector('.vn-active .vn-active .vn-active')?.textContent).toBe('two')
  // Asked separately, since `querySelectorAll` finds only what is inside the page's element.
  expect(page.domNode.classList.contains('vn-active')).toBe(true)
  editor.vorna.editor.activeContentBlock = null
  await nextFrame()
  expect(marked()).toBe('')
  expect(page.domNode.classList.contains('vn-active')).toBe(false)
})

it('shows a changed reference where it is used, and no definition twice', async () => {
  const editor = mount('See [Here (a)].\n\n[here (a)]: old|\n\n[b]: x[here (a)]\n\n[here (a)]: https://a.b/[b]')
  const page = pageOf(editor)
  const updates: string[] = []
  for (const content of page.drawnContents()) {
    const update = content.update.bind(content)
    // Records each update by the first letters of its text, and asks for another label in the
    // middle of it, as a nested call must not set off further updates.
    content.update = (...args) => {
      updates.push(content.text.slice(0, 6))
      update(...args)
      page.updateRefLinkAndImage('b')
    }
  }
  page.updateRefLinkAndImage('here (a)')
  // "Here (a)" counts although its capital differs, and the definition of "b" because it uses the
  // label. The two blocks that define "here (a)" are left alone.
  expect(updates).toEqual(['See [H', '[b]: x'])
})

it('a link that is drawn again for its definition does not call the reader back to the caret', async () => {
  const { vorna } = mount('se|e [a]\n\n[a]: b')
  await expect.poll(() => vorna.domNode.querySelector('.vn-reference-link')).not.toBeNull()
  // Listens only once the link is drawn, so that events from the mount do not count.
  const told = vi.fn()
  vorna.on('selection-change', told)
  vorna.editor.scrollPage!.updateRefLinkAndImage('a')
  expect(told).not.toHaveBeenCalled()
  expect(vorna.getSelection()?.focus.offset).toBe(2)
})
