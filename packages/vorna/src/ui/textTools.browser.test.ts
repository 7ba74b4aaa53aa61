/*
 * Checks the floating tools of the text in a real browser: the format bar, the pickers for
 * languages and emoji, and the tools of links, footnotes, previews and review marks. A test mounts
 * a text with its caret, calls a tool by mouse or keys, and compares the text with the caret
 * marked in it. The helpers wait for elements and read which tools are visible. Where a test is
 * about a tool that comes too late or takes the mouse too early, it waits a set time or moves a
 * stopped clock itself.
 */
import { afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import { middleOf } from '../../test/support/mouse'
import { Vorna } from '..'
import { h } from '../inlineRenderer/elements'
import {
  CodeBlockLanguageSelector,
  EmojiSelector,
  FootnoteTool,
  InlineFormatToolbar,
  LinkTools,
  PreviewToolBar,
  ReviewTools,
} from '.'
import { Emoji } from './emojis'

const hover = async (selector: string) => userEvent.hover(await find(selector))
/**
 * Shared by the whole run and not reset between tests, so its calls add up.
 */
const jumpClick = vi.fn()

beforeAll(() => {
  const tools = [
    CodeBlockLanguageSelector,
    EmojiSelector,
    InlineFormatToolbar,
    PreviewToolBar,
    FootnoteTool,
    ReviewTools,
  ]
  for (const tool of tools) Vorna.use(tool)
  Vorna.use(LinkTools, { jumpClick })
})
afterEach(unmountAll)

/**
 * Hidden tools can stay in the document, so the inline opacity decides, not whether the box
 * exists.
 */
const shownBoxes = () =>
  [...document.querySelectorAll<HTMLElement>('.vn-float-wrapper')].filter(({ style }) => style.opacity === '1')
/**
 * A tool is named by the first class of the element inside its box, and this is the name that
 * `waitForTool` expects.
 */
const shown = () => shownBoxes().map((box) => box.firstElementChild?.classList[0])
const labels = () =>
  shownBoxes().flatMap((box) =>
    [...box.querySelectorAll('[data-label]')].map((item) => item.getAttribute('data-label')),
  )
const find = async (selector: string): Promise<HTMLElement> => {
  await expect.poll(() => document.querySelector(selector)).not.toBeNull()
  return document.querySelector<HTMLElement>(selector) as HTMLElement
}
/**
 * Expects exactly this one tool, so a second one left open fails too.
 */
const waitForTool = (name: string) => expect.poll(shown).toEqual([name])
async function click(selector: string) {
  // The button of a tool that the mouse has called.
  await expect.poll(() => document.querySelector('.vn-passed')).toBeNull()
  await userEvent.click(await find(selector))
}

/** The document after one undo and after one redo more. */
function undone(editor: TestEditor): string {
  editor.vorna.undo()
  expect(editor.disagreement()).toBeNull()
  // Read between undo and redo, so the editor ends as it was before the call and the test can go
  // on.
  const text = editor.marked()
  editor.vorna.redo()
  expect(editor.disagreement()).toBeNull()
  return text
}

// ---------------------------------------------------------------------------------------------
// The bar over selected words

it('does not come for words that are no longer selected', async () => {
  const editor = mount('|one| two')
  const [block] = document.querySelectorAll('.vn-content')
  const reference = { getBoundingClientRect: () => (block as Element).getBoundingClientRect() }
  const { eventCenter, editor: core } = editor.vorna
  eventCenter.emit('vorna-format-picker', { reference, block: core.activeContentBlock! })
  // The selection collapses right after the bar was asked for, so the words are gone before it
  // could appear.
  core.activeContentBlock?.setCursor(1, 1, true)
  // That nothing appears cannot be polled for: an empty list would pass at once.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(shown()).toEqual([])
})

it.each(['# two', '**two** three'])('covers none of the words: %j', async (text) => {
  const editor = mount(`|one\n\n${text}`)
  await editor.press('{ArrowDown}{Shift>}{End}{/Shift}')
  await waitForTool('vn-format-picker')
  const words = document.querySelectorAll('.vn-content')[1] as HTMLElement
  // The bar has to end above the words; the one pixel allows for fractions in the layout.
  await expect
    .poll(() => shownBoxes()[0]?.getBoundingClientRect().bottom)
    .toBeLessThanOrEqual(words.getBoundingClientRect().top + 1)
})

it('formats selected words with its buttons, one step each, and the words stay selected', async () => {
  const editor = mount('one |two')
  await editor.press('{Shift>}{End}{/Shift}')
  await waitForTool('vn-format-picker')
  // After the click the selection covers the same words inside the new marks, so the next button
  // works on them without selecting again.
  await click('.vn-format-picker .strong')
  expect(editor.marked()).toBe('one **|two|**')
  await click('.vn-format-picker .u')
  expect(editor.marked()).toBe('one <u>**|two|**</u>')
  const pressed = [...document.querySelectorAll('.vn-format-picker [aria-pressed=true]')]
  expect(pressed.map(({ ariaLabel }) => ariaLabel)).toEqual(['Emphasize', 'Underline'])
  // A single undo takes back the underline but not the bold before it.
  expect(undone(editor)).toBe('one **|two|**')
  expect(document.activeElement).toBe(editor.vorna.domNode)

  await click('.vn-format-picker .clear')
  await click('.vn-format-picker .link')
  await editor.press('a')
  // The link button puts the caret between the round brackets, so the next key writes the address.
  expect(editor.marked()).toBe('one [two](a|)')
  expect(shown()).toEqual([])
})

it.each([
  ['{ArrowRight}', []],
  ['x', []],
  ['{Escape}{Shift}', []],
  ['{Tab}{Shift}', ['vn-format-picker']],
  ['{Escape}{Shift>}{ArrowLeft}{/Shift}', ['vn-format-picker']],
  ['{Control>}z{/Control}', ['vn-format-picker']],
])('after %s the bar over selected words is %s', async (keys, expected) => {
  // A moved caret or a typed letter closes the bar. After Escape a bare Shift does not bring it
  // back, but a changed selection does. Tab and undo leave it open.
  const editor = mount('one |two')
  await editor.press('{Shift>}{End}{/Shift}')
  await waitForTool('vn-format-picker')
  await editor.press(keys)
  await expect.poll(shown).toEqual(expected)
})

it.each([
  ['a |b| c', 'b', 'a **|b|** c'],
  ['a **b|b** c', 'b', 'a b|b c'],
  ['a |b| c', 'e', 'a `|b|` c'],
  ['a |b| c', '{Shift>}h{/Shift}', 'a <mark>|b|</mark> c'],
  ['```\na |b| c\n```', 'b', '```\na |b| c\n```'],
])('%s with Control and %s is %s', async (text, key, marked) => {
  // With a bare caret inside bold text the key takes the bold off. In a code block the format keys
  // change nothing.
  const editor = mount(text)
  await editor.press(`{Control>}${key}{/Control}`)
  expect(editor.marked()).toBe(marked)
  expect(editor.disagreement()).toBeNull()
})

it('refuses formats while edits are recorded as suggestions', async () => {
  const editor = mount('a |b| c')
  editor.vorna.setSuggestMode('AB')
  // The Shift at the end gives the bar its chance to appear, as in other tests here.
  await editor.press('{Control>}e{/Control}{Shift}')
  expect(editor.marked()).toBe('a |b| c')
  expect(shown()).toEqual([])
})

it('counts the way of scrolling from where a tool was shown, and goes with it', async () => {
  const editor = mount(`one |two|\n\n${'line\n\n'.repeat(60)}`)
  const { domNode } = editor.vorna
  // Scrolled before the tool is called, so that a limit counted from the top of the text would
  // give another result.
  domNode.scrollTop = 200
  await editor.press('{Shift}')
  await waitForTool('vn-format-picker')
  const [box] = shownBoxes()
  const { top } = box?.getBoundingClientRect() ?? { top: 0 }
  // 50 pixels are still within the limit: the tool stays and moves with the words.
  domNode.scrollTop -= 50
  await expect.poll(() => Math.round((box?.getBoundingClientRect().top ?? 0) - top)).toBe(50)
  // The 51st pixel closes it.
  domNode.scrollTop -= 1
  await expect.poll(shown).toEqual([])
})

it('goes with what it stands beside when all is drawn anew', async () => {
  const { vorna } = mount('a [link](https://example.org)')
  await hover('.vn-link')
  await waitForTool('vn-link-tools')
  // Drawing anew replaces the link's element, and the tool would be left beside nothing. It has to
  // go at once, so the check does not poll.
  vorna.setOptions({ mermaidTheme: 'dark' }, true)
  expect(shown()).toEqual([])
})

it('goes when keys lead to a field of the host, also when the last of them is released there', async () => {
  const editor = mount('one |two|')
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  await editor.press('{Shift}')
  await waitForTool('vn-format-picker')
  field.focus()
  // The tool closes together with the loss of focus, without a wait.
  expect(shown()).toEqual([])

  editor.vorna.focus()
  // The key is released in the editor just before the focus leaves. What this sets going must not
  // show the bar once the field has the focus.
  editor.vorna.domNode.dispatchEvent(new KeyboardEvent('keyup', { key: 'Shift' }))
  field.focus()
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(shown()).toEqual([])
})

// ---------------------------------------------------------------------------------------------
// Languages of code

it.each([
  ['|', '```javascr{Enter}x', '```javascript\nx|\n```'],
  ['|', '```java{ArrowDown}{ArrowUp}{Enter}x', '```java\nx|\n```'],
  // Words behind the language stay.
  ['```pytho|title="a b"', ' {ArrowLeft}n{Enter}x', '```python title="a b"\nx|\n```'],
  ['|', '```zzz a b{Enter}x', '```zzz a b\nx|\n```'],
  ['|', '```mermaid{Enter}graph', '```mermaid\ngraph|\n```'],
  ['|', '```vega-lite{Enter}', '```vega-lite\n|\n```'],
  ['- |', '```css{Enter}x', '- ```css\n  x|\n  ```'],
  // The blanks of the item are none of the code's, where they are typed before each line.
  ['- a|', '{Enter}{Enter}  ```css{Enter}  x{Enter}  ```{Enter}- b', '- a\n\n  ```css\n  x\n  ```\n\n- b|'],
  [
    '- a|',
    '{Enter}{Enter}  ```css{Enter}  x {{{Enter}  }{Enter}  ```{Enter}- b',
    '- a\n\n  ```css\n  x {\n  }\n  ```\n\n- b|',
  ],
  // Escape leaves the fence as it is, and the letters after it bring nothing back.
  ['|', '```cs{Escape}s{Enter}x', '```css\nx|\n```'],
])('%s and %s make %s', async (text, keys, marked) => {
  // Enter takes the offered language for an unfinished name, and ArrowDown with ArrowUp comes back
  // to the first offer. An unknown name stays as typed, together with the words behind it. Within
  // a list item the fence and its code keep the item's indentation.
  const editor = mount(text)
  await editor.press(keys)
  expect(editor.marked()).toBe(marked)
  expect(editor.disagreement()).toBeNull()
  await expect.poll(shown).toEqual([])
})

it('offers languages to the field of a code block, and keeps what stands behind', async () => {
  const editor = mount('```p a="1"\nprint\n```')
  const field = editor.vorna.editor.scrollPage?.firstContentInDescendant()
  // Behind the p, so the letters typed next make "pytho" while the attribute stays behind them.
  field?.setCursor(1, 1, true)
  await editor.press('ytho')
  await waitForTool('vn-list-picker')
  expect(labels()[0]).toBe('python')
  await editor.press('{Enter}')
  // Only the first word was replaced, and the caret has gone from the language field to the start
  // of the code.
  expect(editor.marked()).toBe('```python a="1"\n|print\n```')
  expect(editor.disagreement()).toBeNull()
  expect(document.activeElement).toBe(editor.vorna.domNode)
})

// ---------------------------------------------------------------------------------------------
// Emoji

it('offers emoji inside a shortcode and writes the name of the chosen one in one step', async () => {
  const editor = mount('a :tad|: b')
  await editor.press('a')
  await waitForTool('vn-emoji-picker')
  // The focus stays in the text, and this attribute names the highlighted item.
  const active = document.getElementById(editor.vorna.domNode.getAttribute('aria-activedescendant') ?? '')
  expect(active?.dataset.label).toBe('tada')
  // Four times, to empty the shortcode between its colons before the new name is typed.
  await editor.press('{Backspace}{Backspace}{Backspace}{Backspace}smile')
  await expect.poll(() => labels()[0]).toBe('smile')
  await editor.press('{ArrowDown}')
  // Read from the list instead of written down, so the test does not depend on which emoji comes
  // second.
  const [, second] = labels()
  await editor.press('{Enter}')
  expect(editor.marked()).toBe(`a :${second}:| b`)
  // The undo leads back to the typed name, so replacing it was one step.
  expect(undone(editor)).toBe('a :smile|: b')
  await expect.poll(shown).toEqual([])
})

it('closes the emoji when the caret leaves the shortcode, and Escape keeps them closed', async () => {
  const editor = mount('a :tad|: b')
  await editor.press('a')
  await waitForTool('vn-emoji-picker')
  // Over the closing colon and out of the shortcode.
  await editor.press('{ArrowRight}')
  expect(shown()).toEqual([])
  await editor.press('{ArrowLeft}{Backspace}')
  await waitForTool('vn-emoji-picker')
  // Escape holds even when typing goes on in the same shortcode.
  await editor.press('{Escape}a')
  expect(shown()).toEqual([])
})

it('finds emoji by name and by tag, each category apart', () => {
  const emoji = new Emoji()
  // Categories without a match are left out, not given as empty lists.
  expect(Object.keys(emoji.search('coffee'))).toEqual(['Food & Drink'])
  expect(emoji.search('germany').Flags?.map(({ aliases }) => aliases[0])).toEqual(['de'])
  expect(emoji.search('+1')['People & Body']?.[0]?.emoji).toBe('👍')
  expect(emoji.search('nothing like it')).toEqual({})
  // The same object and not an equal one: a repeated search is answered from what was kept, so a
  // caller must not change it.
  expect(emoji.search('coffee')).toBe(emoji.search('coffee'))
})

// ---------------------------------------------------------------------------------------------
// Links, footnotes, previews

it('takes a link off and leaves its text', async () => {
  const editor = mount('|x\n\nsee [this **page**](https://a.b) now')
  await hover('.vn-link')
  await waitForTool('vn-link-tools')
  await click('.vn-link-tools .jump')
  expect(jumpClick).toHaveBeenCalledWith(expect.objectContaining({ href: 'https://a.b' }))
  expect(shown()).toEqual([])
  // The mouse has to leave the link first, so that hovering it again calls the tool anew.
  await userEvent.hover(editor.vorna.domNode)
  await hover('.vn-link')
  await waitForTool('vn-link-tools')
  await click('.vn-link-tools .unlink')
  expect(editor.marked()).toBe('x\n\nsee this **page**| now')
  expect(undone(editor)).toContain('[this **page**](https://a.b)')
})

// A note with text, an empty one and a missing one, which is offered to be created. The last is
// named like a property that plain objects inherit, so a careless lookup would find a note that is
// not there.
it.each([
  ['x[^a]\n\n[^a]: The *note*.', 'The *note*.Go to', 'x[^a]\n\n[^a]: y|The *note*.'],
  ['x[^a]\n\n[^a]:', 'Input the footnote definition...Go to', 'x[^a]\n\n[^a]: y|'],
  ['x[^constructor]', "Can't find footnote with syntax [^constructor]:Create", 'x[^constructor]\n\n[^constructor]: y|'],
])('a click on the footnote of %s offers %s', async (text, offer, marked) => {
  const editor = mount(text, { footnote: true })
  await click('.vn-inline-footnote-identifier')
  await waitForTool('vn-footnote-tool')
  expect(shownBoxes()[0]?.textContent).toBe(offer)
  await click('.vn-footnote-tool .btn')
  // Typed to show where the button has put the caret: at the start of the note.
  await editor.press('y')
  expect(editor.marked()).toBe(marked)
  expect(editor.disagreement()).toBeNull()
  expect(shown()).toEqual([])
})

it('leads to the nearest of two footnotes, and back to where one came from', async () => {
  // The same label is defined twice. The reference after b has to lead to the definition that
  // follows it, not to the first in the document.
  const editor = mount('a[^1]\n\n[^1]: One.\n\nb[^1] c\n\n[^1]: Two.', { footnote: true })
  const references = editor.vorna.domNode.querySelectorAll<HTMLElement>('.vn-inline-footnote-identifier')
  await userEvent.click(references[1] ?? document.body)
  await waitForTool('vn-footnote-tool')
  await click('.vn-footnote-tool .btn')
  await editor.press('x')
  expect(editor.marked()).toContain('[^1]: x|Two.')
  await userEvent.click(editor.vorna.domNode.querySelectorAll('.vn-footnote-backlink')[1] ?? document.body)
  await editor.press('y')
  // The caret comes back behind the reference in b's paragraph.
  expect(editor.marked()).toContain('b[^1]y| c')
})

it('the way back from a note leads to its own reference, also to one in the notes beside it', async () => {
  // Both chapters use the same labels, and the third note is referred to from within the second.
  const chapter = (name: string) => `${name}[^1]\n\n[^1]: One.\n\n[^2]: See[^1] and[^3].\n\n[^3]: Three.`
  const editor = mount(`${chapter('a')}\n\n${chapter('b')}`, { footnote: true })
  const goBack = async (note: number) => {
    await userEvent.click(editor.vorna.domNode.querySelectorAll('.vn-footnote-backlink')[note] ?? document.body)
    await editor.press('x')
    return editor.marked()
  }
  // Notes count through the document: 0 to 2 belong to a, 3 to 5 to b. So 3 is b's first note.
  expect(await goBack(3)).toContain('\n\nb[^1]x|')
  // The part behind the changed reference is b's alone, so a match in chapter a could not pass for
  // the right one.
  expect((await goBack(5)).split('b[^1]x')[1]).toContain('and[^3]x|.')
})

it('leads by keys alone from a reference to its footnote', async () => {
  const editor = mount('|x[^a]\n\n[^a]: The note.', { footnote: true })
  // Tab after Escape leads to the reference, and Enter there opens the tool as a click does.
  await editor.press('{Escape}{Tab}{Enter}')
  await waitForTool('vn-footnote-tool')
  await editor.press('{Tab}{Enter}y')
  expect(editor.marked()).toBe('x[^a]\n\n[^a]: y|The note.')
})

it('leads from a formula to its source, or takes it away', async () => {
  const editor = mount('|x\n\n$$\na^2\n$$\n\n<div>y</div>', { disableHtml: true })
  await hover('.vn-math-block')
  await waitForTool('vn-preview-tools')
  await hover('.vn-html-block')
  // With HTML switched off this block calls no tool, and the formula's goes when the mouse is over
  // it.
  await expect.poll(shown).toEqual([])
  await hover('.vn-math-block')
  await waitForTool('vn-preview-tools')
  const { left, top, width, height } = (await find('.vn-math-block')).getBoundingClientRect()
  const place = `left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`
  // Laid exactly over the formula. The mouse is then at the same place but over another element,
  // and the tool must go.
  const dialog = h('div', [], [], { style: `position: fixed; z-index: 1; ${place}` })
  document.body.append(dialog)
  await userEvent.hover(dialog)
  await expect.poll(shown).toEqual([])
  dialog.remove()
  await hover('.vn-math-block')
  await waitForTool('vn-preview-tools')
  await click('.vn-preview-tools .edit')
  expect(editor.marked()).toContain('$$\n|a^2')

  // The edit button has put the caret into the formula, so it is taken out before the mouse calls
  // the tool again.
  editor.vorna.setCursorByOffset({ anchor: { line: 0, ch: 0 }, focus: { line: 0, ch: 0 } })
  await hover('.vn-math-block')
  await waitForTool('vn-preview-tools')
  await click('.vn-preview-tools .delete')
  expect(editor.markdown).not.toContain('a^2')
  expect(undone(editor)).toContain('a^2')
})

it.each([
  ['x {++added++}{>>AB<<}', '.vn-critic-addition', '.vn-review-button.accept'],
  ['x [link](b)', '.vn-link', '.vn-link-tools .unlink'],
  ['x\n\n$$\ny\n$$', '.vn-math-preview', '.vn-preview-tools .delete'],
])(
  'the tool of %s lets a mouse through that only passes on the way to the text below',
  async (text, caller, selector) => {
    // With the clock stopped, the tool stays in its first moments until the test moves the time
    // on.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    mount(`|${text}\n\nbelow`)
    await hover(caller)
    vi.advanceTimersByTime(1)
    await expect.poll(shown).toHaveLength(1)
    const button = await find(selector)
    const { x, y } = middleOf(button)
    // `elementFromPoint` passes over elements that take no pointer events, so this tells what a
    // click would really hit.
    const isHit = () => button.contains(document.elementFromPoint(x, y))
    expect(isHit()).toBe(false)
    // After this time the mouse can be meant for the tool, and the button takes it.
    vi.advanceTimersByTime(300)
    expect(isHit()).toBe(true)
  },
)

it('decides a review mark, but not by a click into the text below of a mouse that only passes the mark', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const editor = mount('|x {++added++}{>>AB<<}\n\nbelow')
  const { vorna } = editor
  /** From the mark to a place that the tool covers, without waiting until the mouse would reach it. */
  const passMark = async () => {
    await hover('.vn-critic-addition')
    await waitForTool('vn-review-tools')
    const page = vorna.domNode.getBoundingClientRect()
    const button = (await find('.vn-review-button.accept')).getBoundingClientRect()
    // 9 pixels inside the button, but counted from the editor's corner, as `position` is relative
    // to the hovered element.
    const position = { x: button.x + 9 - page.x, y: button.y + 9 - page.y }
    await userEvent.hover(vorna.domNode, { position, force: true })
    return position
  }
  await userEvent.click(vorna.domNode, { position: await passMark(), force: true })
  // The mark is undecided and the caret is in the paragraph below: the click went through the
  // tool.
  expect(editor.marked()).toMatch(/^x {\+\+added\+\+}{>>AB<<}\n\n\w*\|/)
  expect(shown()).toEqual([])

  // One that comes to rest on the tool keeps it there.
  await passMark()
  const isEntered = () => document.querySelector('.vn-review-tools')?.matches(':hover')
  // Now the tool takes the mouse that rests on it, and counts as hovered.
  vi.advanceTimersByTime(300)
  await expect.poll(isEntered).toBe(true)
  // A further second must not close it, since the mouse is on it.
  vi.advanceTimersByTime(1000)
  expect(shown()).toEqual(['vn-review-tools'])
  await click('.vn-review-button.accept')
  // Accepting keeps the added word and removes the marks, together with the note attached to them.
  expect(editor.markdown).toBe('x added\n\nbelow\n')
})
