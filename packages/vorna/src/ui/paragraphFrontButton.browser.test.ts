/*
 * Tests the handle beside a block with a real mouse: dragging a block to another place, and the
 * menu that a click on the handle opens. Blocks are named by their offset among the top blocks of
 * the page. A test first brings the handle to a block, then holds or clicks it, and compares the
 * text, the caret and the history. The waits follow the pauses of the handle, so they cannot
 * simply be left out.
 */
import { afterEach, beforeAll, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import { click, hover, type IPoint, middleOf, mouse, pointOf } from '../../test/support/mouse'
import { Vorna } from '..'
import { ParagraphFrontButton } from './paragraphFrontButton'
import { canTurnIntoMenu, ParagraphFrontMenu } from './paragraphFrontMenu'

beforeAll(() => {
  Vorna.use(ParagraphFrontButton)
  Vorna.use(ParagraphFrontMenu)
})
afterEach(unmountAll)

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))
const find = (selector: string) => document.querySelector<HTMLElement>(selector)
const blockAt = ({ vorna }: TestEditor, offset: number) => vorna.editor.scrollPage!.find(offset)!.domNode

async function showHandle(editor: TestEditor, offset: number): Promise<IPoint> {
  const { top } = blockAt(editor, offset).getBoundingClientRect()
  // The handle looks at the pointer at most once in 300 milliseconds. Waiting a little longer lets
  // the next move count at once.
  await pause(310)
  await hover(pointOf(blockAt(editor, offset)))
  // A handle that does not exist yet is taken to be far away, so the poll goes on until it stands
  // level with the block.
  await expect
    .poll(() => Math.abs((find('.vn-front-button')?.getBoundingClientRect().top ?? -9999) - top))
    .toBeLessThan(2)
  return middleOf(find('.vn-front-button')!)
}

/** Holds the handle of a block until it can be moved, and drags it to a point. */
async function drag(editor: TestEditor, offset: number, to: IPoint) {
  const handle = await showHandle(editor, offset)
  await mouse('press', handle)
  // The shadow tells that the hold has become a drag; a move before that would come too early. The
  // button stays down, and the caller lets it go.
  await expect.poll(() => find('.vn-shadow')).not.toBeNull()
  await mouse('move', to)
}

/**
 * Two pixels inside the upper edge asks for the place above the block, two inside the lower edge
 * for the place below it.
 */
const upper = (editor: TestEditor, offset: number) => pointOf(blockAt(editor, offset), 10, 2)
function lower(editor: TestEditor, offset: number): IPoint {
  const element = blockAt(editor, offset)
  return pointOf(element, 10, element.getBoundingClientRect().height - 2)
}

describe('a dragged block', () => {
  const TEXT = 'a|a\n\nb\n\n- c\n\n> d'

  // The numbers are the block that is dragged and the one it is dropped at. Block 1 dropped below
  // block 0 or above block 2 is back in its own place, so the text stays as it is.
  it.each([
    ['to the end', 0, 3, lower, 'b\n\n- c\n\n> d\n\na|a'],
    ['to the start', 3, 0, upper, '> d\n\na|a\n\nb\n\n- c'],
    ['above a list', 3, 2, upper, 'a|a\n\nb\n\n> d\n\n- c'],
    ['where it is', 1, 0, lower, TEXT],
    ['where it is, from the other side', 1, 2, upper, TEXT],
  ])('goes %s in one step', async (_, from, to, at, marked) => {
    const editor = mount(TEXT)
    const before = editor.vorna.getHistory().stack.undo.length
    await drag(editor, from, at(editor, to))
    await mouse('release', at(editor, to))
    expect(editor.marked()).toBe(marked)
    expect(editor.disagreement()).toBeNull()
    // A drop that moves nothing must not leave an empty step in the history.
    expect(editor.vorna.getHistory().stack.undo.length - before).toBe(marked === TEXT ? 0 : 1)
    editor.vorna.undo()
    expect(editor.markdown.trim()).toBe(TEXT.replace('|', ''))
    expect(editor.disagreement()).toBeNull()
  })

  it('stays where it is after Escape, and when it is let go beside the text', async () => {
    const editor = mount(TEXT)
    await drag(editor, 0, lower(editor, 3))
    await expect.poll(() => find('.vn-line-ghost')).not.toBeNull()
    await editor.press('{Escape}')
    expect(find('.vn-shadow, .vn-line-ghost')).toBeNull()
    // The drag ended with Escape, so letting go over a valid place moves nothing.
    await mouse('release', lower(editor, 3))
    await drag(editor, 0, { x: 100, y: -50 })
    await mouse('release', { x: 100, y: -50 })
    expect(editor.marked()).toBe(TEXT)
  })

  // The blocks are the front matter, a list, a paragraph and another list. With the paragraph
  // moved above the first list, nothing separates the two lists any more.
  it('is never front matter, nor above it, and lists that meet become one', async () => {
    const editor = mount('---\na: b\n---\n\n- a\n\nb|\n\n- c', { frontMatter: true })
    const handle = await showHandle(editor, 0)
    await mouse('press', handle)
    await pause(350)
    // The handle was held, but front matter gives it nothing to drag.
    expect(find('.vn-shadow')).toBeNull()
    await mouse('release', handle)
    await drag(editor, 2, upper(editor, 0))
    await pause(120)
    // No line is drawn above the front matter, as nothing may be dropped there.
    expect(find('.vn-line-ghost')).toBeNull()
    await mouse('move', upper(editor, 1))
    await mouse('release', upper(editor, 1))
    expect(editor.marked()).toBe('---\na: b\n---\n\nb|\n\n- a\n- c')
    expect(editor.disagreement()).toBeNull()
  })
})

describe('the menu of a block', () => {
  async function choose(editor: TestEditor, offset: number, item: string) {
    await click(await showHandle(editor, offset))
    // A menu that is not shown lies out of sight above the window, so its existence alone would
    // prove nothing.
    await expect.poll(() => find('.vn-front-menu ul')?.getBoundingClientRect().top).toBeGreaterThan(0)
    await userEvent.click(find(`.vn-front-menu ${item}`)!)
  }

  // The class of the fifth case is "1", which a selector has to escape because it begins with a
  // digit. Removing the last block leaves an empty paragraph for the caret, and choosing the kind
  // a list already has turns its items into paragraphs.
  it.each([
    ['a\n\nb|', 0, '.duplicate', 'a\n\n|a\n\nb'],
    ['a\n\nb|', 0, '.delete', '|b'],
    ['a|', 0, '.delete', '|'],
    ['a\n\n## b\n\nc|', 1, '.paragraph', 'a\n\nb|\n\nc'],
    ['a\n\n### b\n\nc|', 1, '.\\31', 'a\n\n# b|\n\nc'],
    ['a|\n\nb\nc', 1, '.block-quote', 'a\n\n> b\n> c|'],
    ['3. a\n4. b|', 0, '.bullet-list', '- a\n- b|'],
    ['- a\n- b|', 0, '.bullet-list', 'a\n\nb|'],
    ['- [x] a\n- [ ] b|', 0, '.order-list', '1. a\n2. b|'],
  ])('%s, at %i %s: %s', async (text, offset, item, marked) => {
    const editor = mount(text)
    await choose(editor, offset, item)
    expect(editor.marked()).toBe(marked)
    expect(editor.disagreement()).toBeNull()
    editor.vorna.undo()
    expect(editor.markdown.trim()).toBe(text.replace('|', ''))
  })

  it('offers what the block can become, and nothing while suggesting', async () => {
    const editor = mount('a|\n\n# b\n\n- c\n\n> d')
    const { scrollPage } = editor.vorna.editor
    // The numbers belong to a paragraph, a heading, a list and a quote, in this order.
    expect(scrollPage?.map((block) => canTurnIntoMenu(block).length)).toEqual([11, 7, 3, 0])
    editor.vorna.setSuggestMode('ab')
    await click(await showHandle(editor, 0))
    await pause(50)
    expect(editor.vorna.ui.shownFloat.size).toBe(0)
  })
})
