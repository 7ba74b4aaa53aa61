/*
 * Drives the picture tools of the editor with a real mouse and keyboard, and compares the Markdown
 * they write with what is expected. A test mounts a text, clicks a picture or an empty one, works
 * the resize edges, the bar or the source field, and then reads the text, the caret or the focus.
 * The tools are plugins registered once for all tests, and their answers about paths and storing
 * come from shared mocks. Tools appear some time after the click, so a test has to wait for their
 * elements before it uses them.
 */
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Vorna } from '../../src'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'
import { middleOf, mouse } from '../../test/support/mouse'
import type { IImagePath } from '../types'
import { ImageEditTool } from './imageEditTool'
import { ImagePathPicker } from './imagePathPicker'
import { ImageResizeBar } from './imageResizeBar'
import { ImageToolBar } from './imageToolBar'

const PICTURE = 'data:image/svg+xml;utf8,<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100"/>'
/**
 * The drawing holds no comma of its own, so the part after the first comma is the whole SVG. In
 * base64 it has no spaces, quotes or brackets and can stand unchanged both in Markdown and in an
 * "img" tag.
 */
const SOURCE = `data:image/svg+xml;base64,${btoa(PICTURE.split(',')[1] ?? '')}`

/**
 * The order matters: the first entry is the one Enter takes, and one ArrowDown leads to the
 * folder. The quote and the brackets in the file name show whether it survives being written into
 * a text.
 */
const paths: IImagePath[] = [
  { file: 'a"b[1].png', type: 'image', iconClass: 'icon-image', text: 'a"b[1].png' },
  { file: 'pics', type: 'directory', iconClass: 'icon-folder', text: 'pics/' },
]
const imageAction = vi.fn(async ({ src }: { src: string }) => src)
const imagePathAutoComplete = vi.fn(async (_src: string) => paths)
/**
 * The list of plugins is static and shared by all editors, so it is copied before the four are
 * added and put back at the end.
 */
const before = [...Vorna.plugins]
Vorna.use(ImagePathPicker)
Vorna.use(ImageEditTool, { imageAction, imagePathAutoComplete, imagePathPicker: async () => '/a/chosen.png' })
Vorna.use(ImageResizeBar)
Vorna.use(ImageToolBar)
afterAll(() => {
  Vorna.plugins = before
})
afterEach(() => {
  unmountAll()
  // Clearing forgets the recorded calls, on which a later count of calls relies.
  vi.clearAllMocks()
  // Some tests let the mock answer with another list for good; without this line the next test
  // would get that list.
  imagePathAutoComplete.mockResolvedValue(paths)
})

/**
 * Polls until the element exists and fails after a timeout, so a missing tool shows up as an error
 * here and not as null later.
 */
const find = (selector: string) => vi.waitUntil(() => document.querySelector<HTMLElement>(selector))
const click = async (selector: string) => userEvent.click(await find(selector))

/**
 * Returns once the right edge of the resize bar is there, so a test can drag or press keys at
 * once.
 */
async function withPicture(): Promise<TestEditor> {
  const editor = mount(`x ![say "hi"](${SOURCE}) y|`, { caret: '|' })
  await click('.vn-inline-image img')
  await find('.vn-transformer .right')
  return editor
}

test('a dragged edge writes the width once; Escape gives the drag up', async () => {
  const editor = await withPicture()
  const original = editor.markdown
  // Leaves the button pressed and returns the last point, so that the caller can choose between
  // Escape and letting go there.
  const drag = async (by: number) => {
    const from = middleOf(await find('.vn-transformer .right'))
    await mouse('press', from)
    await nextFrame()
    await mouse('move', { x: from.x + by / 2, y: from.y })
    await mouse('move', { x: from.x + by, y: from.y })
    return { x: from.x + by, y: from.y }
  }
  const widthShown = () => document.querySelector('.vn-inline-image img')?.getAttribute('width')
  const before = widthShown()
  // The picture is 200 wide, so an edge drawn 60 to the right shows about 260.
  const given = await drag(60)
  // The runner's page scales the mouse.
  expect(Math.abs(Number(widthShown()) - 260)).toBeLessThan(3)
  await userEvent.keyboard('{Escape}')
  // The button is still down after Escape; letting it go must not write the width after all.
  await mouse('release', given)
  expect(widthShown()).toBe(before)
  expect(editor.markdown).toBe(original)

  await click('.vn-inline-image img')
  // 190 to the left would leave 10 of the 200, yet 50 is written: the width has a lower limit.
  // That is also why an exact number can be expected here, whatever the scale of the mouse.
  await mouse('release', await drag(-190))
  expect(editor.markdown).toBe(`x <img src="${SOURCE}" title="" alt="say &quot;hi&quot;" width="50" /> y\n`)
  // Selected again, with its tools.
  await find('.vn-transformer .right')
  expect(editor.vorna.editor.selection.image).not.toBeNull()
  expect(editor.disagreement()).toBeNull()
  // A single undo brings the Markdown form back, so the moves on the way made no steps of their
  // own.
  editor.vorna.undo()
  expect(editor.markdown).toBe(original)
})

// The caret starts within the words of the link, so its markers are shown. The click on the
// picture takes the caret away, the markers close, and the picture moves to the left under tools
// that were meant for its old place. The second text does the same with a source given by
// reference.
test.each([`x [wo|rd ![b](${SOURCE})](y) z`, `x [wo|rd ![b][c]](y) z\n\n[c]: ${SOURCE}`])(
  'the tools of a badge stand at it after the first click, though the link around it closes: %.24s',
  async (text) => {
    mount(text)
    await click('.vn-inline-image img')
    const rectOf = async (selector: string) => (await find(selector)).getBoundingClientRect()
    const picture = await rectOf('.vn-inline-image img')
    // The box of the left edge begins 5 pixels before the picture.
    expect(Math.abs((await rectOf('.vn-transformer .left')).x + 5 - picture.left)).toBeLessThan(2)
    await expect
      .poll(async () => Math.abs(middleOf(await find('.vn-image-toolbar')).x - picture.x - picture.width / 2))
      .toBeLessThan(2)
  },
)

// Both pictures have the same source, so the source alone cannot tell which of them was clicked.
test('a picture stays selected where the document shows it twice', async () => {
  const { vorna } = mount(`![](${SOURCE})\n\n![](${SOURCE}) y|`, { caret: '|' })
  await vi.waitUntil(() => vorna.domNode.querySelectorAll('.vn-inline-image img').length === 2)
  await userEvent.click(vorna.domNode.querySelectorAll('.vn-inline-image img')[1]!)
  const isSelected = [...vorna.domNode.querySelectorAll('.vn-inline-image')].map((image) =>
    image.classList.contains('vn-inline-image-selected'),
  )
  expect(isSelected).toEqual([false, true])
  // This takes the first match, so the selection goes from the second picture to the first.
  await click('.vn-inline-image img')
  await click('.vn-image-toolbar .right')
  await vi.waitUntil(() => document.querySelector('.vn-image-toolbar .right.active'))
})

test('brackets and quotes in the words of a picture stay what they are', async () => {
  // In the text itself this reads a\]b and it's \"so\": the backslashes are doubled for the
  // template alone.
  const image = `![a\\]b](${SOURCE} "it's \\"so\\"")`
  const editor = mount(`x ${image} y|`, { caret: '|' })
  await click('.vn-inline-image img')
  await click('.vn-image-toolbar .edit')
  await click('.vn-image-selector .description a')
  // The fields show the words without their backslashes.
  expect(await find('.vn-image-selector input.alt')).toHaveProperty('value', 'a]b')
  expect(await find('.vn-image-selector input.title')).toHaveProperty('value', 'it\'s "so"')
  await userEvent.keyboard('{Enter}')
  // Enter without a change has to put the backslashes back exactly where they were.
  expect(editor.markdown).toBe(`x ${image} y\n`)
  await click('.vn-inline-image img')
  await click('.vn-image-toolbar .right')
  // An alignment turns the picture into a tag, where the bracket needs no backslash and the quotes
  // become entities.
  expect(editor.markdown).toContain('title="it\'s &quot;so&quot;" alt="a]b"')
})

test('a click on a picture closes what was open elsewhere', async () => {
  await withPicture()
  await click('.vn-image-toolbar .edit')
  const panel = await find('.vn-image-selector')
  expect(panel.getBoundingClientRect().top).toBeGreaterThan(0)
  // The panel may lie over it.
  document.querySelector<HTMLElement>('.vn-inline-image img')?.click()
  // A closed panel stays in the page but is moved above the window. Had it been removed, its top
  // would be 0 and this would fail.
  expect(panel.getBoundingClientRect().top).toBeLessThan(0)
  await find('.vn-transformer .right')
})

test('a button pressed by key gives the keys back to the text', async () => {
  const editor = await withPicture()
  // Tab goes from the text to the bar, and two steps to the right lead to the button for the left
  // side.
  await editor.press('{Tab}{ArrowRight}{ArrowRight}{Enter}')
  expect(editor.markdown).toContain('data-align="left"')
  expect(document.activeElement).toBe(editor.vorna.domNode)
  // The picture is still selected, so one Backspace removes it whole; the spaces on both sides of
  // it remain.
  await editor.press('{Backspace}')
  expect(editor.markdown).toBe('x  y\n')
})

test('the bar lays the picture out, and removes it', async () => {
  const editor = await withPicture()
  // A picture without an alignment counts as inline.
  expect((await find('.vn-image-toolbar .inline')).getAttribute('aria-pressed')).toBe('true')
  await click('.vn-image-toolbar .right')
  expect(editor.markdown).toContain('alt="say &quot;hi&quot;" data-align="right" />')
  expect(editor.disagreement()).toBeNull()
  await vi.waitUntil(() => document.querySelector('.vn-image-toolbar .right.active'))
  // A step to the left from where Tab enters goes round to the button that removes the picture.
  await userEvent.keyboard('{Tab}{ArrowLeft}')
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Remove Image')
  await userEvent.keyboard('{Enter}')
  expect(editor.marked()).toBe('x | y')
  // One step back for the removal and one for the alignment, which returns the picture to its
  // Markdown form.
  editor.vorna.undo()
  editor.vorna.undo()
  expect(editor.markdown).toContain('![say "hi"]')
})

test('a path is completed with the keys, and the picture stands behind the caret', async () => {
  const editor = mount('x ![]() y|')
  await click('.vn-empty-image')
  await find('.vn-image-selector input.src')
  expect(document.activeElement?.className).toBe('src')
  await userEvent.keyboard('~/p')
  await find('.vn-image-picker-wrapper .item')
  // ArrowDown passes the file and reaches the folder. Its name replaces the unfinished "p" after
  // the slash, so "~/p" becomes "~/pics/".
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(document.activeElement).toHaveProperty('value', '~/pics/')
  // The folder lists what it holds at once.
  expect(imagePathAutoComplete).toHaveBeenLastCalledWith('~/pics/')
  await nextFrame()
  // The mock answers with the same two entries for the folder, and the first is the file.
  await userEvent.keyboard('{Enter}')
  expect(document.activeElement).toHaveProperty('value', '~/pics/a"b[1].png')
  await userEvent.keyboard('{Enter}{Enter}')
  await vi.waitUntil(() => editor.vorna.hasFocus())
  // The typed character shows where the caret is: directly behind the picture, before the space.
  await editor.press('!')
  expect(editor.marked()).toBe('x ![](~/pics/a"b[1].png)!| y')
  // Enter was pressed twice after the file was chosen, yet the source is stored once.
  expect(imageAction).toHaveBeenCalledTimes(1)
  expect(editor.disagreement()).toBeNull()
})

// A chosen name is a file name, so its percent sign is encoded too: "%20" becomes "%2520", which
// decodes to the name again. Typed text is taken as an address that is already encoded.
test('a file whose name looks encoded is found once it was chosen, and what is typed stays as it is', async () => {
  const name = 'my%20owl.png'
  imagePathAutoComplete.mockResolvedValue([{ file: name, type: 'image', iconClass: 'icon-image', text: name }])
  const editor = mount('x ![]() y|')
  await click('.vn-empty-image')
  await userEvent.keyboard('m')
  await find('.vn-image-picker-wrapper .item')
  await userEvent.keyboard('{Enter}{Enter}')
  await vi.waitUntil(() => editor.markdown === 'x ![](my%2520owl.png) y\n')

  editor.vorna.setContent('x ![]() y')
  // With nothing to choose from, Enter takes what was typed.
  imagePathAutoComplete.mockResolvedValue([])
  await click('.vn-empty-image')
  await userEvent.keyboard(`${name}{Enter}`)
  await vi.waitUntil(() => editor.markdown === 'x ![](my%20owl.png) y\n')
})

test('what is chosen or stored after the document was replaced goes nowhere', async () => {
  const editor = mount('x ![]() y|')
  await click('.vn-empty-image')
  imagePathAutoComplete.mockResolvedValue([])
  let stored = (_src: string) => {}
  // Keeps the promise open, so that the test decides when the answer arrives.
  imageAction.mockImplementationOnce(() => new Promise((resolve) => (stored = resolve)))
  await userEvent.keyboard('a.png{Enter}')
  // The given source is written at once, while the answer is still awaited.
  expect(editor.markdown).toBe('x ![](a.png) y\n')
  editor.vorna.setContent('x ![]() y')
  // The answer comes for a picture that is gone. The new text has an empty picture at the same
  // place, which must not receive it.
  stored('b.png')
  await nextFrame()
  expect(editor.markdown).toBe('x ![]() y\n')
})

test('an answer that fails keeps the given source', async () => {
  const editor = mount('x ![]() y|')
  imagePathAutoComplete.mockResolvedValue([])
  // Fails for one call; the space in the given source is encoded all the same.
  imageAction.mockRejectedValueOnce(new Error('offline'))
  await click('.vn-empty-image')
  await userEvent.keyboard('a b.png{Enter}')
  await nextFrame()
  expect(editor.markdown).toBe('x ![](a%20b.png) y\n')
  expect(editor.vorna.getState()).toEqual([{ name: 'paragraph', text: 'x ![](a%20b.png) y' }])
})

test('nothing is offered while suggesting', async () => {
  const editor = mount(`![](${SOURCE}) ![]()|`)
  editor.vorna.setSuggestMode('AB')
  await click('.vn-inline-image img')
  await click('.vn-empty-image')
  // Gives a tool that would open the time to do so before the shown ones are counted.
  await nextFrame()
  expect(editor.vorna.ui.shownFloat.size).toBe(0)
  expect(editor.vorna.hasFocus()).toBe(true)
})

test('a picture and its tools are reached by keys alone', async () => {
  const editor = mount(`x| ![say "hi"](${SOURCE}) y`, { caret: '|' })
  await find('.vn-inline-image img')
  await editor.press('{Escape}{Tab}')
  expect(document.activeElement?.matches('.vn-inline-image')).toBe(true)
  await editor.press('{Enter}')
  // A wrapper that is not shown is inert, so this waits for the bar that keys can reach.
  await find('.vn-float-wrapper:not([inert]) .vn-image-toolbar')
  // One step more than leads to the left side.
  await editor.press('{Tab}{ArrowRight}{ArrowRight}{ArrowRight}{Enter}')
  expect(editor.markdown).toContain('data-align="center"')
  expect(editor.disagreement()).toBeNull()
})

// The typed "x" marks where the keys have put the caret: before the picture in its own paragraph,
// or at either end of the document.
test.each([
  ['{Home}', `one\n\nx![a](${SOURCE})\n\nlast`],
  ['{Control>}{End}{/Control}', `one\n\n![a](${SOURCE})\n\nlastx`],
  ['{Control>}{Home}{/Control}', `xone\n\n![a](${SOURCE})\n\nlast`],
])('a selected picture is left with %s as a caret there would be', async (keys, expected) => {
  const editor = mount(`one\n\n![a](${SOURCE})\n\nlast`)
  await click('.vn-inline-image img')
  await editor.press(`${keys}x`)
  expect(editor.markdown).toBe(`${expected}\n`)
})

// The bar in these texts stands for the picture, not for the caret. Typing at once lands behind
// the link, ArrowLeft leads before it, and ArrowRight leads behind the link but still within the
// bold text.
test.each([
  ['[|](/b) c', 'x', '[|](/b)x c'],
  ['[|](/b) c', '{ArrowLeft}x', 'x[|](/b) c'],
  ['**[|][b]** c\n\n[b]: /b', '{ArrowRight}x', '**[|][b]x** c\n\n[b]: /b'],
])('beside the selected picture of %j, %s does not become part of the link', async (text, keys, expected) => {
  const withPicture = (text: string) => text.replace('|', `![a](${SOURCE})`)
  const editor = mount(withPicture(text))
  await click('.vn-inline-image img')
  await editor.press(keys)
  expect(editor.markdown).toBe(`${withPicture(expected)}\n`)
})
