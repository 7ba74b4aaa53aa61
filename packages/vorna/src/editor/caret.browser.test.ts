import { afterEach, describe, expect, it } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
const IMAGE = `![p](${PICTURE})`

describe('composition', () => {
  it.each([
    ['Chinese', ['n', 'ni', 'ni h', 'ni hao'], '你好'],
    ['Japanese', ['k', 'か', 'かn', 'かん', '漢'], '漢字'],
    ['Korean', ['ㅎ', '하', '한'], '한'],
    ['a dead key', ['´'], 'é'],
  ])('%s', async (_name, steps, committed) => {
    const editor = mount('some **bold** |text')
    await editor.compose(steps, committed)
    expect(editor.marked()).toBe(`some **bold** ${committed}|text`)
    expect(editor.disagreement()).toBeNull()
    await editor.press('x')
    expect(editor.marked()).toBe(`some **bold** ${committed}x|text`)
  })

  it('in an empty paragraph, inside syntax and in code', async () => {
    for (const [before, after] of [
      ['|', '你好|'],
      ['**bo|ld**', '**bo你好|ld**'],
      ['```js\na|b\n```', '```js\na你好|b\n```'],
    ] as const) {
      const editor = mount(before)
      await editor.compose(['n', 'ni'], '你好')
      expect(editor.marked()).toBe(after)
      expect(editor.disagreement()).toBeNull()
      editor.destroy()
    }
  })

  it('given up leaves the text alone', async () => {
    const editor = mount('some |text')
    await cdp().send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
    await cdp().send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 })
    await nextFrame()
    await editor.press('x')
    expect(editor.marked()).toBe('some x|text')
  })
})

describe('arrows, Home and End', () => {
  it.each([
    ['a **b|old** c', '{ArrowLeft}{ArrowLeft}x', 'a x|**bold** c'],
    ['a| **bold** c', '{End}x', 'a **bold** cx|'],
    ['a **bold** c|', '{Home}x', 'xa **bold** c|'],
    ['a **bold**|', '{Home}{End}x', 'a **bold**x|'],
    ['**bold** a|', '{Home}x', 'x**bold** a|'],
    ['## a\n\nb|', '{Control>}{Home}{/Control}x', '## x|a\n\nb'],
    ['a $x^2$ b|', '{Home}{End}x', 'a $x^2$ bx|'],
    ['a $x^2$|', '{Home}{End}x', 'a $x^2$x|'],
    ['a|\n\nb', '{ArrowRight}x', 'a\n\nx|b'],
    ['a\n\n|b', '{ArrowLeft}x', 'ax|\n\nb'],
    ['a|\n\n## b', '{ArrowDown}x', 'a\n\n## x|b'],
  ])('%s with %s', async (before, keys, after) => {
    const editor = mount(before)
    await editor.press(keys)
    const [text, marked] = [after.replace('|', ''), editor.marked().replace('|', '')]
    expect(marked).toBe(text)
    expect(editor.disagreement()).toBeNull()
  })
})

it('shows the syntax to a caret that a held arrow moves', async () => {
  const editor = mount('a| [b](https://a.b/c) d')
  await editor.press('{ArrowRight>6}')
  expect(editor.vorna.domNode.querySelector('.vn-gray')?.textContent).toBe('[')
  await editor.press('{/ArrowRight}')
  expect(editor.marked()).toBe('a [b](h|ttps://a.b/c) d')
})

describe('an image beside the caret', () => {
  it.each([
    [`ab${IMAGE}|`, 'xy', `ab${IMAGE}xy|`],
    [`|${IMAGE}ab`, 'xy', `xy|${IMAGE}ab`],
    [`${IMAGE}|ab`, 'xy', `${IMAGE}xy|ab`],
    [`${IMAGE}|ab **c**`, 'xy', `${IMAGE}xy|ab **c**`],
    [`ab|${IMAGE}`, 'xy', `abxy|${IMAGE}`],
    [`${IMAGE}|`, 'xy', `${IMAGE}xy|`],
    [`|ab${IMAGE}`, '{End}xy', `ab${IMAGE}xy|`],
    [`ab|${IMAGE}`, '{ArrowRight}xy', `ab${IMAGE}xy|`],
    [`ab\n\n${IMAGE}|${IMAGE}`, '{ArrowLeft}xy', `ab\n\nxy|${IMAGE}${IMAGE}`],
    [`ab ${IMAGE}|`, '{Control>}{ArrowLeft}{/Control}xy', `ab xy|${IMAGE}`],
    [`|${IMAGE}\n\ncd`, '{ArrowRight}xy', `${IMAGE}xy|\n\ncd`],
    [`ab${IMAGE}|`, '{ArrowLeft}xy', `abxy|${IMAGE}`],
    [`ab${IMAGE}|cd`, '{ArrowLeft}xy', `abxy|${IMAGE}cd`],
    [`ab|${IMAGE}cd`, '{ArrowRight}xy', `ab${IMAGE}xy|cd`],
  ])('%s with %s', async (before, keys, after) => {
    const editor = mount(before)
    await expect.poll(() => editor.vorna.domNode.querySelector('.vn-image-success')).not.toBeNull()
    await expect.poll(() => editor.vorna.domNode.querySelector('.vn-image-loading')).toBeNull()
    await editor.press(keys)
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })
})

describe('the picture of a formula or of ruby below its source', () => {
  it.each([
    ['a $b|$ c', '{ArrowRight}', 'a $b$x| c'],
    ['a $b$| c', '{ArrowLeft}{ArrowLeft}', 'a $x|b$ c'],
    ['a $b|$ c', '{Shift>}{ArrowRight}{ArrowRight}{/Shift}', 'a $bx|$c'],
    ['a $b|c$ d', '{Shift>}{ArrowRight}{/Shift}{ArrowRight}', 'a $bcx|$ d'],
    ['a <ruby>b<rt>c</rt></ruby|> d', '{ArrowRight}{ArrowRight}', 'a <ruby>b<rt>c</rt></ruby> x|d'],
    ['a <ruby>b<rt>c</rt></ruby>|', '{ArrowRight}', 'a <ruby>b<rt>c</rt></ruby>\n\nx|'],
  ])('is no place for the caret: %s with %s', async (before, keys, after) => {
    const editor = mount(before)
    await expect.poll(() => editor.vorna.domNode.querySelector('.katex, ruby')).not.toBeNull()
    await editor.press(keys)
    await editor.press('x')
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })
})

describe('the edges of a text', () => {
  it.each([
    ['one|', '{Shift>}{Enter}{/Shift}x', 'one\nx|'],
    ['one|', '{Shift>}{Enter}{/Shift}{ArrowUp}{ArrowDown}xy{Backspace}', 'one\nx|'],
    ['one\ntw|', '{Backspace}{Backspace}x', 'one\nx|'],
    ['```js\none|\n```', '{Enter}x', '```js\none\nx|\n```'],
  ])('%j with %s opens a line', async (before, keys, after) => {
    const editor = mount(before)
    await editor.press(keys)
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })

  it('hold for deletions that would reach beyond them', async () => {
    const editor = mount('one\n\n```|js\ntwo\n```\n\nthree')
    await editor.press('{Control>}{Backspace}{/Control}')
    expect(editor.disagreement()).toBeNull()
    await editor.press('{ArrowDown}{End}{Control>}{Delete}{/Control}')
    expect(editor.disagreement()).toBeNull()
    expect(editor.markdown).toBe('one\n\n```js\ntwo\n```\n\nthree\n')
  })

  it('stay where they are while Tab leads to the link of a heading', async () => {
    const editor = mount('# on|e')
    await editor.press('{Tab}x')
    expect(editor.marked()).toBe('# onx|e')
  })

  it.each([
    ['- [ ] a\n- [ ] |b', '{Shift>}{ArrowLeft}{/Shift}x', '- [ ] ax|b'],
    ['a|\n\n- [ ] b', '{Shift>}{ArrowRight}{ArrowRight}{/Shift}x', 'ax|'],
    ['a\n\n**b**|', '{Shift>}{ArrowLeft>8/}{/Shift}x', 'x|'],
  ])('let a selection out, past what is no text: %j', async (before, keys, after) => {
    const editor = mount(before)
    await editor.press(keys)
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })

  it('let the caret go on, past what is no text', async () => {
    const editor = mount('a\n\n[^1]: b\n\n|c', { footnote: true })
    await editor.press('{Control>}{ArrowLeft}{/Control}')
    await editor.press('x')
    expect(editor.marked()).toBe('a\n\n[^1]: bx|\n\nc')
  })

  it('hold for a selection over several blocks', async () => {
    const editor = mount('on|e\n\nt|wo')
    await editor.press('x')
    expect(editor.disagreement()).toBeNull()
  })
})

it('what is chosen from the menu of a right click happens where it was', async () => {
  const editor = mount('o|ne\n\n> two\n\nthree')
  const { vorna } = editor
  const [, two, three] = vorna.domNode.querySelectorAll('.vn-content')
  if (!two || !three) throw new Error('Texts are missing')
  await userEvent.click(two, { button: 'right' })
  vorna.insertParagraph('before', 'new', true)
  await userEvent.click(three, { button: 'right' })
  expect(vorna.replaceCurrentWordInlineUnsafe('three', 'four')).toBe(true)
  expect(vorna.getMarkdown()).toBe('one\n\nnew\n\n> two\n\nfour\n')
  expect(editor.disagreement()).toBeNull()
})

it('a field that the menu of a right click opened gives the keys back to where that was', async () => {
  const editor = mount('o|ne\n\ntwo')
  const [, two] = editor.vorna.domNode.querySelectorAll('.vn-content')
  if (!two) throw new Error('A text is missing')
  await userEvent.click(two, { button: 'right' })
  editor.vorna.domNode.blur()
  getSelection()?.removeAllRanges()
  editor.vorna.focus()
  await editor.press('x')
  expect(editor.marked()).toBe('one\n\ntwox|')
})

it.each([
  ['x |**Spe**ling| y', 'Speling', 'Spelling', 'x **Spe**lling| y'],
  ['|te**h**|', 'teh', 'the', 'th**e|**'],
  ['|wr**onn**g|', 'wronng', 'wrong', 'wr**on**g|'],
  ['|no**x**w| *then*', 'noxw', 'now', 'now| *then*'],
  ['|[Germn](a.md)s| b', 'Germns', 'Germans', '[German](a.md)s| b'],
  ['|wor**x**| b', 'worx', 'wor', 'wor| b'],
  ['|<b>Sp</b>eling|', 'Speling', 'Spelling', '<b>Sp</b>elling|'],
])('a word that is partly formatted keeps its formats when it is replaced: %j', (before, word, right, after) => {
  const editor = mount(before)
  expect(editor.vorna.replaceCurrentWordInlineUnsafe(word, right)).toBe(true)
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
  editor.vorna.undo()
  expect(editor.vorna.getMarkdown().trim()).toBe(before.replaceAll('|', ''))
})

it('a suggestion for such a word tears no format', () => {
  const editor = mount('|te**h**|')
  const { vorna } = editor
  vorna.setSuggestMode('AB')
  expect(vorna.replaceCurrentWordInlineUnsafe('teh', 'the')).toBe(true)
  expect(vorna.getMarkdown().trim()).toBe('{~~te**h**~>th**e**~~}{>>AB<<}')
  expect(editor.disagreement()).toBeNull()
  vorna.undo()
  expect(vorna.getMarkdown().trim()).toBe('te**h**')
})

it.each([
  ['words', 'some words '.repeat(2000)],
  ['the source of HTML', `Words\n\n<div>\n${'<p>a</p>\n'.repeat(100)}</div>`],
])('the end of a text that is longer than the window comes into view with the caret: %s', async (_, text) => {
  const editor = mount(`|${text}`)
  await editor.press('{Control>}{End}{/Control}')
  // What the caret enters unfolds in the next frame.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  const { bottom = 0 } = document.getSelection()?.getRangeAt(0).getBoundingClientRect() ?? {}
  expect(bottom).toBeGreaterThan(0)
  expect(bottom).toBeLessThan(500)
})
