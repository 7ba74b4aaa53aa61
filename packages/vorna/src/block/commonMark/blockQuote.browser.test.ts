/*
 * Checks quotes, list items and footnotes with hundreds or thousands of children, of which those
 * far from the window are replaced by `.vn-far-children` placeholders. The tests look at how many
 * elements exist, whether the reader's place holds, and whether edits near and far leave page and
 * state in agreement.
 */
import { afterEach, expect, it } from 'vitest'
import { frames, mount, pageOf, type TestEditor, unmountAll } from '../../../test/support/editor'
import { random } from '../../../test/support/random'

afterEach(unmountAll)

const SENTENCE = 'Some words that fill a line and a little more than that, so that it wraps. '
/**
 * Every tenth child is a heading, the others repeat the sentence zero to three times: number 7 has
 * it three times, number 8 not at all. So the heights differ and cannot be told from the count
 * alone.
 */
const quote = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    index % 10 === 0 ? `> ## Chapter ${index}` : `> Number ${index}. ${SENTENCE.repeat(index % 4)}`.trim(),
  ).join('\n>\n')

const shown = (editor: TestEditor) => [...editor.vorna.domNode.querySelectorAll('blockquote > :not(.vn-far-children)')]

it('has elements only near the window, and the reader keeps his place in it', async () => {
  const editor = mount(quote(2000))
  const { domNode } = editor.vorna
  const page = pageOf(editor)
  await frames()
  domNode.scrollTop = domNode.scrollHeight / 2
  await frames()
  // The first child that reaches more than 5 pixels below the upper edge counts as the one being
  // read, so a sliver of the child before it does not.
  const read = () => {
    const { top } = domNode.getBoundingClientRect()
    return shown(editor).find((element) => element.getBoundingClientRect().bottom > top + 5)?.textContent
  }
  const before = read()
  expect(shown(editor).length).toBeLessThan(500)
  const place = page.reading.readFirst()
  editor.vorna.setContent('other')
  editor.vorna.setContent(quote(2000))
  if (place) page.reading.show(place)
  await frames()
  expect(read()).toBe(before)
  domNode.style.width = '400px'
  await frames()
  expect(read()).toBe(before)
})

it.each(['- ', '- [ ] ', '> ', '[^a]: '])(
  'of thousands of paragraphs behind "%s" only those near the window have elements',
  async (marker) => {
    // What follows the marker must be indented to stay inside: two spaces for both kinds of list
    // item, four for a footnote, and "> " again for a quote, whose blank lines keep a bare ">".
    const indent = marker === '> ' ? marker : ' '.repeat(marker === '[^a]: ' ? 4 : 2)
    const editor = mount(
      marker + Array.from({ length: 2000 }, (_, at) => `a${at}`).join(`\n${indent.trimEnd()}\n${indent}`),
      { footnote: true },
    )
    await frames()
    expect(editor.vorna.domNode.querySelectorAll('p').length).toBeLessThan(300)
    // The last paragraph is far from the window when the caret is set in it, so typing also needs
    // it to get its element. Behind the "a" of "a1999" the "x" gives "ax1999".
    const last = pageOf(editor).lastContentInDescendant()
    last?.setCursor(1, 1, true)
    await editor.press('x')
    expect(editor.markdown).toContain('ax1999')
  },
)

it('is edited anywhere, near and far, and numbers its headings as if all of them were in the page', async () => {
  const editor = mount(quote(600))
  const next = random(5)
  const { vorna } = editor
  const before = editor.markdown
  const at = (count: number) => Math.floor(next() * count)
  // Looked up anew at each use, as an edit or an undo may leave another block at that place.
  const block = () => {
    const first = pageOf(editor).find(0)
    if (!first?.is('block-quote')) throw new Error('There is no quote')
    return first
  }
  for (let round = 0; round < 40; round++) {
    const child = block().find(at(block().length()))
    const content = child?.firstContentInDescendant()
    if (!child || !content) throw new Error('A child is missing')
    const change = at(5)
    if (change === 0) vorna.domNode.scrollTop = next() * vorna.domNode.scrollHeight
    else if (change === 1) child.remove()
    else if (change === 2) child.insertInto(block(), block().find(at(block().length())))
    else if (change === 3) vorna.undo()
    else {
      content.setCursor(4, 4, true)
      await editor.press('x{Enter}y{ArrowUp}z')
    }
    await frames(2)
    expect(editor.disagreement()).toBeNull()
    expect(countedHeadings(block().domNode)).toBe(editor.markdown.match(/^> ## /gm)?.length ?? 0)
  }
  // A round types at most three letters and one Enter, 160 edits in 40 rounds, so 200 undos go
  // back past the first.
  for (let steps = 200; steps > 0; steps--) vorna.undo()
  expect(editor.markdown).toBe(before)
  expect(editor.disagreement()).toBeNull()
})

/** Also those of which only the number is in the page. */
function countedHeadings(element: HTMLElement): number {
  // A placeholder with the counter "vn-h2 12" adds 12. One that does not name the counter gives
  // NaN, and the comparison fails.
  let count = element.querySelectorAll('h2').length
  for (const { style } of element.querySelectorAll<HTMLElement>('.vn-far-children'))
    count += Number(/vn-h2 (\d+)/.exec(style.counterIncrement)?.[1])
  return count
}
