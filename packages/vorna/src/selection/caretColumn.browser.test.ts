/*
 * Presses real keys in a mounted editor and checks where the caret lands when it moves by lines or
 * pages. Each text holds a sign for the caret, and marked() gives the text back with that sign at
 * the new place, or with two signs around a selection. Several tests type an "x" after the keys,
 * which shows that the place is also one to write at. Where lines wrap, offsets do not tell one
 * line from the next, so those tests compare positions on the screen or set a fixed width.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(() => {
  // The zoom is set on the document itself, so unmounting the editors would not remove it and the
  // next test would run zoomed.
  document.documentElement.style.removeProperty('zoom')
  unmountAll()
  // Places beside the window are not found, and a zoomed text has scrolled it.
  scrollTo(0, 0)
})

/** Fills two lines. */
const WORDS = 'some words of a text '.repeat(7).trim()

// Each row leads away and back, so the text with its caret is both the start and the expected end.
// In the second row the caret starts behind six letters and passes "ab", which has only two: the
// column has to be remembered from the start and not taken anew from each line.
it.each([
  [
    'Up and Down return to the same place',
    'abc def\n\na|bc def\n\nabc def',
    '{ArrowDown}{ArrowUp}{ArrowUp}{ArrowDown}',
  ],
  ['over a shorter text', 'abcdefgh\n\nabcdef|gh\n\nab\n\nabcdefgh', '{ArrowDown}{ArrowDown}{ArrowUp}{ArrowUp}'],
  ['over syntax that shows at the caret', 'a **b** c d e|f\n\n**a** *b* c d e f', '{ArrowDown}{ArrowUp}'],
  ['from the end of the last text', 'one\n\ntwo\n\nthree and more|', '{ArrowUp}{ArrowUp}{ArrowDown}{ArrowDown}'],
  [
    'over a shorter line of code',
    '```\nabcd|ef\na\n\nabcdef\n```',
    '{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}{ArrowUp}{ArrowUp}',
  ],
  [
    'over code',
    'abcdefgh|i\n\n```\na\nabcdefghi\n```\n\nabcdefghi',
    '{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}{ArrowUp}{ArrowUp}',
  ],
  ['from an empty text', 'one\n\n- two\n- |', '{ArrowUp}{ArrowDown}'],
  ['from the start of a text', 'abc\n\n|def\n\nghi', '{ArrowUp}{ArrowDown}{ArrowDown}{ArrowUp}'],
  [
    'through the lines of a text',
    `ab|c\n\n${WORDS}\n\nabc`,
    '{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}{ArrowUp}{ArrowUp}',
  ],
])('%s', async (_name, text, keys) => {
  const editor = mount(text)
  await editor.press(keys)
  expect(editor.marked()).toBe(text)
})

// Emoji, ruby, comments and tags are things the caret must not enter. In the first row Down ends
// behind ":smile:" and before the blanks of the break. Up in the first line of a document goes to
// the start of its words, behind the marker of a heading.
it.each([
  ['a| link<br/>:smile:  \nb', '{ArrowDown}x', 'a link<br/>:smile:x|  \nb'],
  ['# on|e', '{ArrowUp}x', '# x|one'],
  ['|a\n\n**b** c', '{ArrowDown}x', 'a\n\nx|**b** c'],
  ['one<br/>two wo|rds', '{ArrowUp}x', 'onex|<br/>two words'],
  [
    'abo|ve\n\nit {>>AB: one two\nthree four<<} below',
    '{ArrowDown}x',
    'above\n\nit x|{>>AB: one two\nthree four<<} below',
  ],
  ['|it <ruby>漢<rt>kan</rt></ruby> &amp; :smile:', '{End}x', 'it <ruby>漢<rt>kan</rt></ruby> &amp; :smile:x|'],
  ['|it {++by++}{>>AB<<} a', '{End}x', 'it {++by++}{>>AB<<} ax|'],
])('keys that go by lines stop beside things, not in them: %j', async (text, keys, after) => {
  const editor = mount(text)
  await editor.press(keys)
  expect(editor.marked()).toBe(after)
})

// The end of "two" is far left of the end of "one and more". Up still leads to the end of that
// line, not behind its third letter, and Down from there leads to the start of "two".
it('from the end of a text Up leads to an end and Down to a start', async () => {
  const editor = mount('one and more\n\ntwo|\n\nthree')
  await editor.press('{ArrowUp}')
  expect(editor.marked()).toBe('one and more|\n\ntwo\n\nthree')
  await editor.press('{End}{ArrowDown}')
  expect(editor.marked()).toBe('one and more\n\n|two\n\nthree')
})

// The heading has no words, only its marker. An "x" written before the marker would turn the
// heading into a plain text.
it.each([
  ['|one\n\n## \n\ntwo', '{ArrowDown}'],
  ['one\n\n## \n\n|two', '{ArrowUp}'],
])('%j: %s leads into an empty heading, not before its marker', async (text, key) => {
  const editor = mount(text)
  await editor.press(`${key}x`)
  expect(editor.marked()).toBe('one\n\n## x|\n\ntwo')
})

it('from the start of a wrapped line Up leads to the line before it', async () => {
  // Two lines in any font.
  const words = WORDS.slice(0, 110)
  const editor = mount(`above\n\n${words}|`)
  // Home goes to the start of the second line, an offset that is also the end of the first. Up has
  // to count from the second line and reach the start of the first; counted from the first, it
  // would land in "above".
  await editor.press('{Home}{ArrowUp}')
  expect(editor.marked()).toBe(`above\n\n|${words}`)
})

// The blank at the wrap belongs to the upper line. End stops before it and Home behind the one
// before, so the "x" joins a word on either side and never stands alone between two blanks.
it.each([
  ['{Home}', ' x|word'],
  ['{End}', 'wordx| '],
])('the blank at which code wraps ends its line: %s', async (key, written) => {
  const editor = mount(`\`${'word '.repeat(60)}end\` of it|`)
  await editor.press(`{ArrowUp}${key}x`)
  expect(editor.marked()).toContain(written)
})

it('a caret that was put elsewhere has a column of its own', async () => {
  const editor = mount('one two\nthree four\nfive six se|ven')
  await editor.press('{ArrowUp}')
  // Lines count from 0, so this is behind the "f" of "five". The column of the first Up, behind
  // eleven letters, has to be forgotten: the next Up lands behind the "t" of "three".
  editor.vorna.setCursorByOffset({ anchor: { line: 2, ch: 1 }, focus: { line: 2, ch: 1 } })
  await editor.press('{ArrowUp}x')
  expect(editor.marked()).toBe('one two\ntx|hree four\nfive six seven')
})

it('from the start of a line behind a break Up leads to the line before it', async () => {
  const editor = mount('above\n\none\ntwo  \n|three')
  await editor.press('{ArrowUp}')
  expect(editor.marked()).toBe('above\n\none\n|two  \nthree')
})

// What counts is the end of the selection that moved, not where it began. From behind "ab", Shift
// with Right moves that end to column 3 and Shift with Left to column 1, and Up keeps to it
// through both texts above.
it.each([
  ['{Shift>}{ArrowRight}{/Shift}{ArrowUp}{ArrowUp}', 'abc|defgh\n\nabcdefgh\n\nabcdefgh'],
  ['{Shift>}{ArrowLeft}{/Shift}{ArrowUp}{ArrowUp}', 'a|bcdefgh\n\nabcdefgh\n\nabcdefgh'],
])('from a selection Up goes on in the column where that was drawn to: %s', async (keys, after) => {
  const editor = mount('abcdefgh\n\nabcdefgh\n\nab|cdefgh')
  await editor.press(keys)
  expect(editor.marked()).toBe(after)
})

it.each([0.5, 0.875, 2])('takes one line after another in a window that is zoomed: %f', async (zoom) => {
  document.documentElement.style.zoom = String(zoom)
  const editor = mount('ab|ove\n\none two\nthree four\n\nbelow')
  const lines = ['above', 'one two', 'three four', 'below']
  // Gives the index of the line the caret is in. The caret sign splits that line, so it is the one
  // that is no longer found whole.
  const seen = async (key: string) => {
    await editor.press(key)
    return lines.findIndex((line) => !editor.marked().split('\n').includes(line))
  }
  // Down has to pass 1, 2 and 3, and Up 2, 1 and 0. A line that is skipped or taken twice at some
  // zoom breaks the row.
  for (const line of [1, 2, 3]) expect(await seen('{ArrowDown}')).toBe(line)
  for (const line of [2, 1, 0]) expect(await seen('{ArrowUp}')).toBe(line)
})

// The letters of "ill" are narrow, so a column only a little too far right would already put the
// caret behind the first of them.
it('leads from the start of a line of code to the start of the text below', async () => {
  const editor = mount('```\na\n|b\n```\n\nill')
  await editor.press('{ArrowDown}')
  expect(editor.marked()).toBe('```\na\nb\n```\n\n|ill')
})

it('leads into the source of what was drawn', async () => {
  const editor = mount('some words that are| read\n\n<!-- a comment that is as long -->\n\nend')
  const left = () => document.getSelection()?.getRangeAt(0).getBoundingClientRect().left ?? 0
  const before = left()
  await editor.press('{ArrowDown}')
  // The comment is drawn as something else until the caret enters. That the block of the focus
  // holds its words shows that the caret is in the source, and the distance below shows that it
  // kept its column, within 8 pixels.
  expect(editor.vorna.getSelection()?.focus.block.text).toContain('comment')
  expect(Math.abs(left() - before)).toBeLessThan(8)
})

// Lines of pictures hold no text for the caret to aim at, so Up could get stuck there. Eight
// presses are more than there are lines above, and the spare ones have to end at the start of
// "above".
it('gets past lines of images', async () => {
  const line = '[![Build][badge]][badge]'
  const badge = '[badge]: data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
  const editor = mount(`above\n\n${line}\n${line}\n${line}\n\nbe|low\n\n${badge}`)
  for (let key = 0; key < 8; key++) await editor.press('{ArrowUp}')
  expect(editor.marked()).toMatch(/^\|above/)
})

// The last column is how many presses lead to the marked text, and as many have to lead back. A
// rule or a drawn block takes one press, and so does each row of the table, but not the line of
// dashes. The table has no marked text of its own: its caret sign is "^", as "|" divides the
// cells, and the expected end is made from the text the editor gives.
it.each([
  ['a nested item', '- a\n  - |one\n- two', '- a\n  - |one\n- |two', 1],
  ['two items', '- |one\n- two three\n- four', '- |one\n- two three\n- |four', 2],
  ['a rule', 'a|bc\n\n---\n\ndef', 'a|bc\n\n---\n\nd|ef', 2],
  ['drawn blocks', 'a|bc\n\n<!-- x -->\n\n$$\nx\n$$\n\ndef', 'a|bc\n\n<!-- x -->\n\n$$\nx\n$$\n\nd|ef', 3],
  ['code with its language', 'a|bc\n\n```js\nx\n```\n\ndef', 'a|bc\n\n```js\nx\n```\n\nd|ef', 2],
  ['the rows of a table', '|a\n\n| b   | c   |\n| --- | --- |\n| d   | e   |\n\nf', null, 3],
])('Shift+Down marks line by line, and Shift+Up leads back: %s', async (_name, text, marked, times) => {
  const editor = mount(marked ? text : text.replace('|a', '^a'), { caret: marked ? '|' : '^' })
  const before = editor.marked()
  await editor.press('{Shift>}{ArrowDown}{/Shift}'.repeat(times))
  expect(editor.marked()).toBe(marked ?? before.replace('\n\nf', '\n\n^f'))
  await editor.press('{Shift>}{ArrowUp}{/Shift}'.repeat(times))
  expect(editor.marked()).toBe(before)
})

it('Shift+Down gets past a line that ends with ruby, and Shift+Up back to a text where the selection began', async () => {
  const editor = mount(`on|e\n\na note <ruby>漢<rt>kan</rt></ruby> ${'words '.repeat(20)}end\n\ntwo`)
  editor.vorna.domNode.style.width = '300px'
  // Nine presses are more than the narrow lines need, so a selection that gets stuck at the ruby
  // shows. On the way back the focus passes the place where the selection began and ends at the
  // start of "one", while the anchor stays behind "on".
  await editor.press('{Shift>}{ArrowDown}{/Shift}'.repeat(9))
  expect(editor.marked()).toMatch(/^on\|e[^|]*\n\ntwo\|$/)
  await editor.press('{Shift>}{ArrowUp}{/Shift}'.repeat(9))
  expect(editor.marked()).toMatch(/^\|on\|e/)
})

it('Page Up and Page Down keep the column over shorter lines', async () => {
  const lines = Array.from({ length: 60 }, (_, at) =>
    at === 0 ? 'some words|' : at === 1 ? 'and more of them here' : 'a',
  )
  // Between the first and the last text are only lines of one letter, so the column behind "some
  // wo" can come back only if it was remembered. The second Page Up has no page left above and
  // must not lose it either.
  const editor = mount(`some wo|rds here\n\n${lines.slice(2).join('\n\n')}\n\nsome words here`)
  const before = editor.marked()
  await editor.press('{PageDown}{PageUp}{PageUp}')
  expect(editor.marked()).toBe(before)
})

// Plain quotes need a line with only ">" between them, or they would join into one text; items are
// divided by the line break alone.
it.each(['- ', '> ', '> - '])('Page Down goes on through texts behind "%s"', async (marker) => {
  const lines = Array.from({ length: 60 }, (_, at) => `${marker}${at} words`)
  const editor = mount(`|some words\n\n${lines.join(marker === '> ' ? '\n>\n' : '\n')}`)
  // Reads the number right behind the caret. If the caret is anywhere but at the start of such a
  // text this is NaN, and the comparisons below fail.
  const place = () => Number(/\|(\d+) words/.exec(editor.marked())?.[1])
  await editor.press('{PageDown}')
  const first = place()
  expect(first).toBeGreaterThan(1)
  await editor.press('{PageDown}')
  expect(place()).toBeGreaterThan(first + 1)
})

it('Page Down does not look for text all over a window full of formulas', async () => {
  const editor = mount(`|a\n\n${'$$\nx\n$$\n\n'.repeat(60)}b`)
  // The spy still calls the real function and only counts. Formulas fill the window and offer no
  // text, so a search point by point over the whole window would go far beyond the limit.
  const looks = vi.spyOn(document, 'elementFromPoint')
  await editor.press('{PageDown}')
  expect(looks.mock.calls.length).toBeLessThan(1000)
  looks.mockRestore()
})

/** A caret where a line wraps has a place on either line. */
const caretTop = () => Math.round([...(document.getSelection()?.getRangeAt(0).getClientRects() ?? [])].at(-1)?.top ?? 0)

it.each(['ArrowDown', 'ArrowUp'])('%s leads to another line, whatever syntax hides and shows', async (key) => {
  for (const step of [1, 3]) {
    // With a step of 1 each word is bold, with 3 each third one. Markers show near the caret and
    // hide again when it leaves, which can change where the lines wrap during the very key press.
    const words = Array.from({ length: 90 }, (_, index) => (index % step ? `word${index}` : `**word${index}**`)).join(
      ' ',
    )
    const editor = mount(key === 'ArrowDown' ? `|${words}\n\nend` : `start\n\n${words}|`)
    await editor.press('{Home}')
    for (let line = 0; line < 5; line++) {
      const before = caretTop()
      await editor.press(`{${key}}`)
      // The sign is 0 if the caret stayed on its line and has the wrong value if it went the other
      // way, so both are caught.
      expect(Math.sign(caretTop() - before), `line ${line}`).toBe(key === 'ArrowDown' ? 1 : -1)
    }
    editor.destroy()
  }
})

it('Home stays on a line that begins with a format', async () => {
  const editor = mount(`|${Array.from({ length: 90 }, (_, index) => `**word${index}**`).join(' ')}`)
  for (let line = 0; line < 5; line++) {
    // Two steps to the right take the caret off the start of the line, so that Home has a way to
    // go. The place at the wrap also belongs to the line above, and Home must not end up there.
    await editor.press('{ArrowDown}{ArrowRight}{ArrowRight}')
    const before = caretTop()
    await editor.press('{Home}')
    expect(caretTop(), `line ${line}`).toBe(before)
  }
})

it.each(['{Home}', '{End}{ArrowDown}{ArrowUp}'])(
  'the caret is seen before the words of a heading (%s)',
  async (keys) => {
    const editor = mount('## Title|\n\ntext')
    await editor.press(keys)
    expect(editor.marked()).toBe('## |Title\n\ntext')
    // The text alone cannot show this: a caret at the right offset but inside the hidden marker
    // would have no height and not be seen.
    expect(document.getSelection()?.getRangeAt(0).getBoundingClientRect().height).toBeGreaterThan(10)
  },
)

it.each(['$\\frac{abcdef}{ghijkl}$', ':smile:'])('Home and End stay beside %s where a line wraps', async (thing) => {
  const drawn = mount('$x$ a|')
  // Waits until a first formula is drawn, so that the formulas below have their final width when
  // the lines wrap.
  await expect.poll(() => drawn.vorna.domNode.querySelector('.katex')).not.toBeNull()
  drawn.destroy()
  // Moves the thing by two letters at a time across the edge of the narrow editor, so that it lies
  // before, at and behind the wrap in some of the runs.
  for (let length = 26; length < 42; length += 2) {
    for (const keys of ['{Home}x', '{ArrowUp}{Home}{End}x']) {
      const editor = mount(`first\n\n${'a'.repeat(length)} ${thing} tail| it`)
      editor.vorna.domNode.style.width = '440px'
      await editor.press(keys)
      // An "x" written into the thing would break up its source. The first text may get the "x"
      // only at its end, where Up and End can lead.
      expect(editor.markdown).toContain(thing)
      expect(editor.markdown).toMatch(/^firstx?\n\n/)
      editor.destroy()
    }
  }
})
