/*
 * Drives a mounted editor in a real browser with clicks, drags and keys, and checks where the
 * caret or selection ends up. Most tests type a letter afterwards and compare the source text,
 * because the letter replaces what was selected or lands where the caret stands. A mark in the
 * text, `|` by default, stands for the caret, and two of them enclose a selection. Points are
 * measured from drawn letters and elements, so layout decides what is hit. The page settles a
 * click a frame later, which is why frames are awaited between the mouse and the keyboard.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'
import { click, type IPoint, mouse, pointOf } from '../../test/support/mouse'

afterEach(unmountAll)

/**
 * The number counts the texts that are drawn, not characters or blocks: a table brings one for
 * each cell. Only what is drawn can be found, so a missing one throws here and not later at a
 * click.
 */
function content(editor: TestEditor, offset: number): HTMLElement {
  const found = editor.vorna.editor.scrollPage?.drawnContents()[offset]
  if (!found) throw new Error(`There is no text ${offset}`)
  return found.domNode
}

// The typed letter shows how far the selection reached. Had it run into the next block, that block
// would be joined to the first one or lose its marker.
it.each([
  ['one *two*\n\nthree', 'x|\n\nthree'],
  ['one\n\n```js\ntwo\n```', 'x|\n\n```js\ntwo\n```'],
  ['- one\n- two', '- x|\n- two'],
])('a triple click takes one text: %j', async (before, after) => {
  const editor = mount(before)
  await userEvent.tripleClick(content(editor, 0), { position: { x: 5, y: 8 } })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
})

// The point at 200 pixels lies to the right of these short lines, so no word is hit and the letter
// is added without replacing anything. In the last case it must come behind the hidden address,
// yet before the line break.
it.each([
  ['one\n\n# two', 'onex|\n\n# two'],
  ['one\n\n- [ ] two', 'onex|\n\n- [ ] two'],
  ['one **two**', 'one **two**x|'],
  ['[one](two)\nthree', '[one](two)x|\nthree'],
])('a double click behind a line leaves its syntax and the next block alone: %j', async (before, after) => {
  const editor = mount(before)
  // At a hand's pace the syntax shows between the two clicks.
  for (const delay of [0, 40]) {
    await userEvent.dblClick(content(editor, 0), { position: { x: 200, y: 8 }, delay })
    await nextFrame()
    await editor.press('x')
    expect(editor.marked()).toBe(after)
    // Takes the letter away again, so that the second round, with its slower clicks, begins with
    // the same text.
    await editor.press('{Backspace}')
  }
})

// Two clicks select only the word inside its markers, which stay around the new letter. Three take
// the line with its markers, so `**two**` becomes a bare `x`. With the caret in a link at first,
// the first click can change how much of the link shows, and so where the text below it stands.
it.each([
  ['one|\n\n**two** three', 'strong', 2, 'one\n\n**x|** three'],
  ['one|\n\n<kbd>two</kbd> three', 'kbd', 2, 'one\n\n<kbd>x|</kbd> three'],
  ['[one|](https://example.com/one)\n\n**two** three', 'strong', 2, '[one](https://example.com/one)\n\n**x|** three'],
  [
    '[one|](https://example.com/one)\n\n**two**\n\n3\n\n4',
    'strong',
    3,
    '[one](https://example.com/one)\n\nx|\n\n3\n\n4',
  ],
])(
  'clicks at a hand’s pace take what the first one met: %j, %s, %i clicks',
  async (before, selector, clicks, after) => {
    const editor = mount(before)
    // In so narrow an editor an address that shows can take further lines and push the next block
    // down.
    editor.vorna.domNode.style.width = '120px'
    const element = editor.vorna.domNode.querySelector(selector)
    if (!element) throw new Error('It is not there')
    const click = clicks === 2 ? userEvent.dblClick : userEvent.tripleClick
    await click(element, { position: { x: 2, y: 8 }, delay: 40 })
    await nextFrame()
    await nextFrame()
    await editor.press('x')
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  },
)

// Offsets tell the case: in `a **b**` the letter b ends at 5, but the caret has to come to 7,
// behind the hidden asterisks and before the break. Spaces that make a hard break are the
// exception: the caret stays in front of them.
it.each([
  ['see [it](a.b)', 'see [it](a.b)x|'],
  ['a **b**\nc', 'a **b**x|\nc'],
  ['a $b$', 'a $b$x|'],
  ['one  \ntwo', 'onex|  \ntwo'],
  ['*one*  \ntwo', '*one*x|  \ntwo'],
])('what is typed after a click behind a line comes last in it: %j', async (text, after) => {
  // The caret begins in another paragraph, so it does not stand in the syntax of the line before
  // the click.
  const editor = mount(`|first\n\n${text}`)
  const line = content(editor, 1)
  // Without a name it would be looked for by its text, which a formula changes once it is drawn.
  line.dataset.testid = 'line'
  await userEvent.click(line, { position: { x: 300, y: 14 } })
  await nextFrame()
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe(`first\n\n${after}`)
})

/** The rectangle of the first letter of what stands once in the document. */
function letterRect(editor: TestEditor, letter: string): DOMRect {
  const texts = document.createTreeWalker(editor.vorna.domNode, NodeFilter.SHOW_TEXT)
  // The walk begins at the editor's own element, whose `nodeValue` is null, so the first round
  // only steps on to the first text. The first match in document order is taken.
  while (!texts.currentNode.nodeValue?.includes(letter)) if (!texts.nextNode()) throw new Error('It is not there')
  const start = texts.currentNode.nodeValue.indexOf(letter)
  const range = document.createRange()
  range.setStart(texts.currentNode, start)
  range.setEnd(texts.currentNode, start + 1)
  return range.getBoundingClientRect()
}

it('a double click on the last letter of a Chinese word takes that word, and not the next', async () => {
  const editor = mount('|first\n\n我们喜欢音乐')
  const [{ right, top }, page] = [letterRect(editor, '欢'), editor.vorna.domNode.getBoundingClientRect()]
  // Three pixels inside the right edge is still on the letter 欢, but the nearest caret place is
  // the one behind it, where the next word begins. The editor's corner is subtracted because
  // `position` counts from the clicked element.
  const position = { x: right - page.left - 3, y: top - page.top + 5 }
  await userEvent.dblClick(editor.vorna.domNode, { position, delay: 40 })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe('first\n\n我们x|音乐')
})

it('a double click by a hand that trembles takes one word', async () => {
  const editor = mount('one-two')
  const { right, top } = letterRect(editor, '-')
  // The press is one pixel inside the hyphen and the movement ends one pixel beyond it. These 2
  // pixels are within the `CLICK_SLACK` of 3, so it still counts as one click though the mouse is
  // over the next word.
  const point = { x: right - 1, y: top + 8 }
  await click(point)
  await mouse('press', point, true, 2)
  await mouse('move', { ...point, x: right + 1 })
  await mouse('release', point, false, 2)
  expect(editor.marked()).toBe('one|-|two')
})

it('a click beside a formula that goes on in the next line means the letter under it', async () => {
  const editor = mount('|first\n\nsome words and $a+b+c+d+e$ more')
  editor.vorna.domNode.style.width = '300px'
  // Waits until the formula is drawn and broken over more than one line. Only then does the
  // rectangle around the whole of it also cover words beside it, which is what this test needs.
  await expect
    .poll(() => editor.vorna.domNode.querySelector('.vn-math-render')?.getClientRects().length)
    .toBeGreaterThan(1)
  const { left, top } = letterRect(editor, 'more')
  await mouse('press', { x: left + 1, y: top + 5 })
  await mouse('release', { x: left + 1, y: top + 5 })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe('first\n\nsome words and $a+b+c+d+e$ x|more')
})

it('a drag over nothing but a hidden marker marks nothing', async () => {
  const editor = mount('|first\n\nx^2^ y', { superSubScript: true })
  // Between the end of x at offset 1 and the start of 2 at offset 2 there is only the hidden `^`.
  // Were it selected, typing would delete it and break the superscript; instead the letter lands
  // behind it.
  const [from, to] = [letterRect(editor, 'x'), letterRect(editor, '2')]
  await mouse('press', { x: from.right - 1, y: from.top + 5 })
  await mouse('move', { x: to.left + 1, y: from.top + 5 })
  await mouse('release', { x: to.left + 1, y: from.top + 5 })
  await nextFrame()
  await editor.press('a')
  expect(editor.marked()).toBe('first\n\nx^a|2^ y')
})

/** Hands are never quite still: the page tells of a movement between press and release. */
async function clickAt(point: IPoint, count = 1) {
  // Each press and release carries the number of its click, since a double click is told from two
  // single ones by that count.
  for (let click = 1; click <= count; click++) {
    await mouse('press', point, true, click)
    await mouse('move', point)
    await mouse('release', point, false, click)
  }
  await nextFrame()
}

// In the first case the second click must still select `Zink`, in the others a single click puts
// the caret right before the Z.
it.each([
  // What the first click shows brings another word under the mouse.
  ['|first\n\n[**bold** Zink](https://example.com)', 2, 'first\n\n[**bold** x|](https://example.com)'],
  // In text that is selected over several blocks.
  ['fi|rst\n\nseZo|nd', 1, 'first\n\nsex|Zond'],
  // The parts of a fraction hang from the line above.
  ['|first\n\nZero\n$\\frac{a}{b}$ one', 1, 'first\n\nx|Zero\n$\\frac{a}{b}$ one'],
])('a click on a letter means that letter: %j, %i clicks', async (text, clicks, after) => {
  const editor = mount(text)
  // A drawn formula has another height than its source, so the letter may be measured only once it
  // is there.
  if (text.includes('$')) await expect.poll(() => editor.vorna.domNode.querySelector('.katex')).not.toBeNull()
  const { left, top, height } = letterRect(editor, 'Z')
  await clickAt({ x: left + 1, y: top + height / 2 }, clicks)
  await editor.press('x')
  expect(editor.marked()).toBe(after)
})

it('a click with Shift marks up to a letter of a link', async () => {
  const editor = mount('a |word and [Zink](https://example.com)')
  // The selection runs from offset 2 to the bracket at 11, not to the Z at 12. So the link keeps
  // its hidden `[` when the typed letter replaces `word and `.
  const [{ left, top }, page] = [letterRect(editor, 'Z'), editor.vorna.domNode.getBoundingClientRect()]
  const position = { x: left - page.left + 1, y: top - page.top + 5 }
  await userEvent.click(editor.vorna.domNode, { position, modifiers: ['Shift'] })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe('a x|[Zink](https://example.com)')
})

it('behind a line that wraps the caret belongs to that line', async () => {
  const editor = mount('|first\n\none two three four five six seven')
  editor.vorna.domNode.style.width = '200px'
  const { right, top } = content(editor, 1).getBoundingClientRect()
  // The place where the first line wraps is also the start of the second. Home tells which line
  // the caret is on: from the second one, the letter would not come before `one`.
  await clickAt({ x: right - 2, y: top + 8 })
  await editor.press('{Home}x')
  expect(editor.marked()).toBe('first\n\nx|one two three four five six seven')
})

it('a triple click on a formula takes its line', async () => {
  const editor = mount('|first\n\none $x$ two')
  await expect.poll(() => editor.vorna.domNode.querySelector('.katex')).not.toBeNull()
  // The click hits the drawn formula and not a letter of the text, yet the selection has to cover
  // its source and the words on both sides.
  await userEvent.tripleClick(editor.vorna.domNode.querySelector('.katex')!, { delay: 40 })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe('first\n\nx|')
})

it('a click beside a table puts the caret into the row there', async () => {
  // The caret has a mark of its own here, as `|` already divides the cells.
  const editor = mount('‸one\n\n| a | b |\n| --- | --- |\n| c | d |', { caret: '‸' })
  const table = editor.vorna.domNode.querySelector('figure')
  if (!table) throw new Error('There is no table')
  table.style.marginInline = '50px'
  const { domNode } = editor.vorna
  const { left, top } = domNode.getBoundingClientRect()
  const { left: x, bottom: y } = table.getBoundingClientRect()
  // The margin leaves room inside the editor, and the point is 20 pixels to the left of the table
  // and 20 above its lower edge, at the height of the last row.
  await userEvent.click(domNode, { position: { x: x - left - 20, y: y - top - 20 } })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toContain('| x‸c ')
})

it('End leads before the spaces that break a line', async () => {
  const editor = mount('|one  \ntwo')
  // The first End must stop before the two spaces: a letter behind them would undo the hard break.
  // Home and Shift with End then select `onex`, which the y replaces, while the spaces stay.
  await editor.press('{End}x{Home}{Shift>}{End}{/Shift}y')
  expect(editor.marked()).toBe('y|  \ntwo')
})

it('a drag into the blank below selects to the end and adds nothing', async () => {
  const editor = mount('one\n\ntwo\n\nthree')
  const page = editor.vorna.editor.scrollPage?.domNode
  if (!page) throw new Error('There is no page')
  await userEvent.dragAndDrop(content(editor, 1), page, {
    sourcePosition: { x: 1, y: 8 },
    targetPosition: { x: 100, y: page.clientHeight - 10 },
  })
  await nextFrame()
  expect(editor.marked()).toBe('one\n\n|two\n\nthree|')
})

it('a click marks nothing while the text is still being scrolled under it', async () => {
  const editor = mount('one\n\ntwo\n\nthree\n\nfour\n\nfive')
  const { domNode } = editor.vorna
  Object.assign(domNode.style, { height: '60px', overflowY: 'auto' })
  const point = pointOf(content(editor, 0), 1)
  await mouse('press', point)
  // Scrolls by the distance between the first and the third text, so that `three` is under the
  // mouse at the release. The mouse has not moved but the scroll position has, so the caret goes
  // back to where the press was.
  domNode.scrollTop += content(editor, 2).offsetTop - content(editor, 0).offsetTop
  await nextFrame()
  await mouse('move', point)
  await mouse('release', point)
  await editor.press('x')
  expect(editor.marked()).toBe('x|one\n\ntwo\n\nthree\n\nfour\n\nfive')
})

it('a drag out of a table leaves the caret where it began', async () => {
  const editor = mount('one\n\n| a   | b   |\n| --- | --- |\n| c   | d   |\n\ntwo', { caret: '‸' })
  const send = (type: string, offset: number) =>
    content(editor, offset).dispatchEvent(new MouseEvent(type, { bubbles: true, buttons: 1 }))
  // The texts count across the table: `one` is 0, the cells are 1 to 4 and `two` is 5. So this
  // presses in cell c and moves over d to the paragraph below. Events made by a script do not move
  // the browser's own caret.
  send('mousedown', 3)
  for (const offset of [4, 5]) send('mousemove', offset)
  send('mouseup', 5)
  await editor.press('x')
  expect(editor.marked()).toBe('one\n\n| a   | b   |\n| --- | --- |\n| cx‸  | d   |\n\ntwo')
})

it('a click or Home before the words of a heading leaves its marker alone', async () => {
  const editor = mount('one|\n\n## two')
  await userEvent.click(content(editor, 1), { position: { x: 0, y: 8 } })
  await nextFrame()
  await nextFrame()
  await editor.press('x{End}y{Home}z')
  expect(editor.marked()).toBe('one\n\n## z|xtwoy')
  // Home twice and then Backspace removes the marker and leaves a plain paragraph with its words
  // intact.
  await editor.press('{Home}{Home}{Backspace}')
  expect(editor.marked()).toBe('one\n\n|zxtwoy')
})

it('a letter typed at once after a click in the margin of a heading stands before its words', async () => {
  const editor = mount('one|\n\n## two')
  const held: FrameRequestCallback[] = []
  // While frames are held back, what a click leaves for the next frame can be done only by the
  // `keydown` that follows. `push` returns a number, which passes for the handle of a frame.
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockImplementation((act) => held.push(act))
  const clicked = new Promise((resolve) => document.addEventListener('click', resolve, { once: true }))
  void click(pointOf(content(editor, 1), -4, 8))
  await clicked
  await userEvent.keyboard('x')
  frames.mockRestore()
  // The held callbacks run late, after the letter is written. One whose work the key has already
  // done must find that out and not move the caret again.
  for (const act of held) act(0)
  await nextFrame()
  expect(editor.marked()).toBe('one\n\n## x|two')
})

it('what is selected by keys, and given up with a click, is told like everything else', async () => {
  const editor = mount('|one\n\ntwo\n\nthree')
  const told = () => editor.vorna.editor.selection
  await editor.press('{Shift>}{ArrowDown}{/Shift}')
  expect(told().focus?.path).toEqual([1, 'text'])
  await editor.press('{Shift>}{ArrowUp}{/Shift}')
  expect([told().focus?.path, told().focus?.offset]).toEqual([[0, 'text'], 0])

  told().selectAll()
  told().selectAll()
  expect(told().isSelectionInSameBlock).toBe(false)
  await userEvent.click(content(editor, 1), { position: { x: 1, y: 8 } })
  await nextFrame()
  await nextFrame()
  expect([told().anchor?.path, told().isSelectionInSameBlock]).toEqual([[1, 'text'], true])
})

it('a double click on what is selected takes the word there', async () => {
  const editor = mount('|**two** three|')
  await nextFrame()
  const text = content(editor, 0)
  const range = document.createRange()
  range.selectNodeContents(text)
  const { width } = range.getBoundingClientRect()
  // Twenty pixels before the end of the text is within `three`. The press falls into a selection,
  // which the page gives up only afterwards, so the old one must not be what the letter replaces.
  await userEvent.dblClick(text, { position: { x: width - 20, y: 8 }, delay: 40 })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe('**two** x|')
})

// Three clicks take a formula along but stop at line breaks. Two clicks on `three` leave the
// closing asterisks and the footnote behind it in place.
it.each([
  ['one two $x^2$ three', 3, 'x|'],
  ['one\ntwo three\nfour', 3, 'one\nx|\nfour'],
  ['one **two three**[^1] four', 2, 'one **two x|**[^1] four'],
])('what is not seen goes with its line, or stays beside its word: %j, %i clicks', async (text, clicks, after) => {
  const editor = mount(`|first\n\n${text}`, { footnote: true })
  const range = document.createRange()
  const letters = document.createTreeWalker(content(editor, 1), NodeFilter.SHOW_TEXT)
  // The element at the root also has `three` in its `textContent`, so the walk must go on until it
  // stands on a text itself.
  while (!letters.currentNode.textContent?.includes('three') || !(letters.currentNode instanceof Text))
    letters.nextNode()
  const start = letters.currentNode.data.indexOf('three')
  range.setStart(letters.currentNode, start)
  range.setEnd(letters.currentNode, start + 3)
  const [{ right, top }, page] = [range.getBoundingClientRect(), editor.vorna.domNode.getBoundingClientRect()]
  const click = clicks === 2 ? userEvent.dblClick : userEvent.tripleClick
  await click(editor.vorna.domNode, { position: { x: right - page.left - 2, y: top - page.top + 5 }, delay: 40 })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe(`first\n\n${after}`)
})

// The number is a share of the element's width: 0.2 and 0.8 are the two halves of the emoji, and
// the caret goes to the nearer side of its source. Below 0 or above 1 the point lies outside, in
// the margin of the heading or beside the table. The last cell grows by the typed letter, hence
// the tenth dash.
it.each([
  ['zz|\n\none :smile: two', '.vn-emoji-marked-text', 0.2, 'zz\n\none x|:smile: two'],
  ['zz|\n\none :smile: two', '.vn-emoji-marked-text', 0.8, 'zz\n\none :smile:x| two'],
  ['zz\n\n# Head |words', '.vn-atxheading-content', -0.02, 'zz\n\n# x|Head words'],
  [
    '| a   | last word |\n| --- | --------- |\n\nend^',
    '.vn-table',
    1.03,
    '| a   | last wordx^ |\n| --- | ---------- |\n\nend',
  ],
])('a click comes to a place that is seen: %j, %s at %d', async (before, selector, at, after) => {
  const editor = mount(before, { caret: before.includes('^') ? '^' : '|' })
  const element = editor.vorna.domNode.querySelector(selector)
  if (!element) throw new Error('It is not there')
  const { width, height } = element.getBoundingClientRect()
  // Without `force` the click would be refused where the point lies outside the element and
  // something else receives it.
  await userEvent.click(element, { position: { x: at * width, y: height / 2 }, force: true })
  await nextFrame()
  await editor.press('x')
  expect(editor.marked()).toBe(after)
})

it('keeps the order of what an input method writes in the moment after a click', async () => {
  const editor = mount('# one|\n\ntwo')
  const { right, top } = content(editor, 1).getBoundingClientRect()
  const write = (text: string) => cdp().send('Input.insertText', { text })
  // Nothing is awaited between the three, so the text can arrive before the click is settled. Text
  // sent in this way brings no `keydown`, and so cannot rely on what a key would settle.
  await Promise.all([click({ x: right - 5, y: top + 5 }), write('漢'), write('字')])
  await nextFrame()
  expect(editor.marked()).toBe('# one\n\ntwo漢字|')
})
