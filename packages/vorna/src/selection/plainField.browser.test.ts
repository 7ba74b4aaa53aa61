import { afterEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { choices } from '../../test/support/choices'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'
import { mouse } from '../../test/support/mouse'
import type { Content } from '../block/base/content'
import { lineAt } from './lines'
import { isThing, THING } from './seenText'

afterEach(unmountAll)

const PIECES =
  'word|two words|**bold**|**bold *and* more**|~~gone~~|`code`|[a link](b.c)|$x^2$|[^1]|:smile:|<u>under</u>|<ruby>漢<rt>kan</rt></ruby>|H~2~O|{++new++}|中文文字|\n|<br/>'.split(
    '|',
  )
const WAYS = {
  '{ArrowLeft}': ['backward', 'character'],
  '{ArrowRight}': ['forward', 'character'],
  '{Control>}{ArrowLeft}{/Control}': ['backward', 'word'],
  '{Control>}{ArrowRight}{/Control}': ['forward', 'word'],
  '{Home}': ['backward', 'lineboundary'],
  '{End}': ['forward', 'lineboundary'],
} as const

/** What is read, letter by letter; to a plain field a thing is a word. */
const lettersOf = (content: Content) =>
  content
    .seenBetween(0, content.text.length)
    .flatMap((piece) =>
      isThing(piece)
        ? [{ ...piece, text: piece.text === THING ? '囧' : piece.text }]
        : Array.from(piece.text, (text, at) => ({ start: piece.start + at, end: piece.start + at + 1, text })),
    )

const textOf = (content: Content) =>
  lettersOf(content)
    .map(({ text }) => text)
    .join('')

/** Where the browser's own command for a key leads in a field with that text. */
function inField(text: string, place: number, [way, unit]: readonly [string, string]): number {
  const field = document.createElement('div')
  field.contentEditable = 'plaintext-only'
  field.style.whiteSpace = 'pre'
  field.textContent = text
  document.body.append(field)
  const selection = document.getSelection()
  selection?.collapse(field.firstChild, place)
  selection?.modify('move', way, unit)
  const found = selection?.focusOffset ?? 0
  field.remove()
  return found
}

function begin(seed: number) {
  const { below, pick } = choices(seed)
  below(2)
  const pieces = Array.from({ length: 5 }, () => pick(PIECES))
  const editor = mount(`a ${pieces.join(' ')} b\n\n[^1]: note`, { footnote: true, superSubScript: true, caret: '‸' })
  const content = editor.vorna.editor.scrollPage?.firstContentInDescendant()
  if (!content) throw new Error('There is no text')
  return { below, pick, editor, content, letters: lettersOf(content) }
}

it('a key leads to where it leads in a plain field', async () => {
  for (let seed = 1; seed <= 150; seed++) {
    const { below, pick, editor, content, letters } = begin(seed)
    const place = 1 + below(letters.length - 1)
    const offset = (below(2) ? letters[place]?.start : letters[place - 1]?.end) ?? 0
    const [key, way] = pick(Object.entries(WAYS))
    const expected = inField(textOf(content), place, way)
    editor.vorna.focus()
    content.setCursor(offset, offset, true)
    const here = () => letters.filter(({ end }) => end <= (content.getCursor()?.focus.offset ?? 0)).length
    // Arrows also stop at the syntax that shows there.
    const most = way[1] === 'character' ? 30 : 1
    for (let press = 0; press < most && (press === 0 || here() === place); press++) await editor.press(key)
    expect(here(), `${seed}: ${key} at ${offset} in ${content.text}`).toBe(expected)
    editor.destroy()
  }
})

it('what is typed over a drag stands in the place of what was marked', async () => {
  await page.viewport(900, 700)
  for (let seed = 1; seed <= 30; seed++) {
    const { pick, editor, content, letters } = begin(seed)
    editor.vorna.focus()
    editor.vorna.domNode.style.width = '300px'
    await nextFrame()
    const words = letters.filter(({ text }) => /[a-z]/.test(text))
    const [from, to] = [pick(words), pick(words)]
    const pointOf = ({ start, end }: (typeof words)[0]) => {
      const part = lineAt(content, { offset: end, isAtLineEnd: true })?.parts.find((each) => each.end >= end)
      const range = document.createRange()
      const { node, start: first } = part?.letters ?? { node: content.domNode, start }
      range.setStart(node, start - first)
      range.setEnd(node, end - first)
      const { left, top, height } = range.getBoundingClientRect()
      return { x: left + 1, y: top + height / 2 }
    }
    const [press, release] = [pointOf(from), pointOf(to)]
    await mouse('press', press)
    await mouse('move', release)
    await mouse('release', release)
    await nextFrame()
    await editor.press('x')
    const [start, end] = [Math.min(from.start, to.start), Math.max(from.start, to.start)]
    const left = letters.map((each) => (each.start >= start && each.start < end ? '' : each.text))
    left.splice(
      letters.findIndex((each) => each.start === start),
      0,
      'x',
    )
    expect(
      textOf(content),
      `${seed}: from ${from.start} to ${to.start} in ${letters.map(({ text }) => text).join('')}`,
    ).toBe(left.join(''))
    editor.destroy()
  }
})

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
    expect(editor.vorna.getMarkdown().replaceAll('`', '').trim(), side).toBe(expected)
    editor.destroy()
  }
})
