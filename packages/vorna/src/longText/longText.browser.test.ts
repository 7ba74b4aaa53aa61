/*
 * Holds long texts to what short ones do: how they open, what is drawn of them, how they take keys
 * and where their letters stand. Some tests mount thousands of pieces and act before or after the
 * rest is drawn; others mount the same text twice, in one piece and in runs, and compare rects or
 * the elements around each letter. The markdown shows whether an edit was right, and disagreement
 * whether the page still matches it. Run lengths are set before a mount, since they decide how
 * that text is cut.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { mount, setRunLength, type TestEditor, unmountAll } from '../../test/support/editor'
import { loadTypesetter } from '../inlineRenderer/typesetter'

afterEach(unmountAll)

test('a text of thousands of pieces is drawn where somebody looks, and written in like any other', async () => {
  const editor = mount(`**|one** two\n${'**a** b\n'.repeat(3000)}**last**`)
  const drawn = () => editor.vorna.domNode.querySelectorAll('strong').length
  // Of 3,002 bold words more than a few must be drawn at once, but by no means all.
  expect(drawn()).toBeGreaterThan(20)
  expect(drawn()).toBeLessThan(2000)
  await editor.press('x')
  expect(editor.markdown).toMatch(/^\*\*xone\*\* two\n/)

  const runs = [...editor.vorna.domNode.querySelectorAll('.vn-run')]
  const middle = runs[runs.length >> 1]
  // Away from the window a run holds its source as plain text, so there is no bold element in it
  // yet.
  expect(middle?.querySelector('strong')).toBeNull()
  // Whoever hears of a caret shows it: the window would go back to the start.
  const setCaret = vi.fn()
  editor.vorna.on('selection-change', setCaret)
  middle?.scrollIntoView()
  // The same element is asked again, so the run has to be drawn in place and not replaced by
  // another.
  await vi.waitFor(() => expect(middle?.querySelector('strong')).not.toBeNull())
  expect(setCaret).not.toHaveBeenCalled()
  expect(editor.disagreement()).toBeNull()
  expect(editor.marked()).toMatch(/^\*\*x\|one\*\* two\n/)

  await editor.press('{Control>}{End}{/Control}y')
  // Behind the last format the caret may stand outside or inside the closing asterisks, and both
  // are right.
  expect(editor.marked()).toMatch(/\*\*last\*\*y\|$|\*\*lasty\|\*\*$/)
  expect(editor.disagreement()).toBeNull()
})

test('of what comes back into one only as much is drawn as can be seen', async () => {
  const half = '**a** b\n'.repeat(2000)
  const editor = mount(`${half}mid|dle\n${half}end`)
  const drawn = () => editor.vorna.domNode.querySelectorAll('strong').length
  // Some runs must be out of the flow first, or joining the halves would not meet any.
  await vi.waitFor(() => expect(editor.vorna.domNode.querySelector('[data-far]')).not.toBeNull())
  document.getSelection()?.focusNode?.parentElement?.scrollIntoView({ block: 'center' })
  await new Promise((resolve) => setTimeout(resolve, 300))
  await editor.press('{Enter}')
  await new Promise((resolve) => setTimeout(resolve, 300))
  editor.vorna.undo()
  // Asked right after the undo, with no wait: joining the halves must not draw all 4,000 formats
  // at once.
  expect(drawn()).toBeLessThan(1500)
  expect(editor.markdown).toBe(`${half}middle\n${half}end\n`)
  expect(editor.disagreement()).toBeNull()
})

test('what is typed at the last line of the window stays in view, also in a cell', async () => {
  setRunLength({ tokens: 5, characters: 0, letters: 6 })
  const words = '*some* words '.repeat(400)
  // The caret has a sign of its own here, as bars are the borders of the table's cells.
  for (const text of [`${words}mid¦dle ${words}`, `| a |\n|---|\n| ${words}mid¦dle ${words}|`]) {
    const editor = mount(text, { caret: '¦' })
    const scroller = editor.vorna.domNode
    scroller.style.height = '300px'
    const window = scroller.getBoundingClientRect()
    // How far the caret reaches below the window; above zero it is out of view.
    const below = () => (document.getSelection()?.getRangeAt(0).getBoundingClientRect().bottom ?? 0) - window.bottom
    // Brings the caret's lower edge to that of the window, so that the next line to wrap would be
    // out of view.
    scroller.scrollTop += below()
    const { scrollTop } = scroller
    // Forty letters each time, 120 in all, so that the caret's line wraps.
    for (let round = 0; round < 3; round++) await editor.press('and words which wrap the line are typed ')
    // Shows that the window followed. Without it the next check would also pass if nothing had
    // wrapped.
    expect(scroller.scrollTop).toBeGreaterThan(scrollTop + 10)
    expect(below()).toBeLessThan(1)
    expect(editor.marked()).toContain('are typed ¦dle')
    // The second text needs the page to itself, so the first editor can't wait for the end of the
    // test.
    unmountAll()
  }
})

test.each([
  ['words', 'lorem ipsum ', 11_000],
  ['marks on one letter', '\u0301', 1000],
])('so is one of nothing but %s', async (_, piece, longest) => {
  // Both pieces fill 36,000 letters: 3,000 times twelve, or 36,000 marks that all belong to the
  // one letter before them.
  const editor = mount(`|a${piece.repeat(36_000 / piece.length)}z`)
  await vi.waitFor(() => {
    const lengths = [...editor.vorna.domNode.querySelectorAll('.vn-run')].map(({ textContent }) => textContent.length)
    expect(lengths.length).toBeGreaterThan(3)
    // Words may be cut only at their borders and get a generous limit; marks on one letter offer
    // no such border and still have to be parted.
    expect(Math.max(...lengths)).toBeLessThan(longest)
  })
  await editor.press('x{Control>}{End}{/Control}y')
  expect(editor.markdown).toBe(`xa${piece.repeat(36_000 / piece.length)}zy\n`)
  expect(editor.disagreement()).toBeNull()
})

test.each([
  ['code', '`', '`'],
  ['an address', '[b](', ')'],
  ['a definition', '[b]: c', ' "d"'],
])('thousands of marks on one letter of %s stand in several elements', async (_, before, after) => {
  const marks = '\u0301'.repeat(5000)
  // A definition has to begin its line, so the letter and space before it are taken away. The
  // other two keep them.
  const editor = mount(`|e ${before}a${marks}${after}`.replace('e [b]:', '[b]:'))
  const { markdown } = editor
  const walker = document.createTreeWalker(editor.vorna.domNode, NodeFilter.SHOW_TEXT)
  const lengths: number[] = []
  while (walker.nextNode()) lengths.push(walker.currentNode.nodeValue?.length ?? 0)
  // Looks at single text nodes, as the 5,001 letters of one token would otherwise stand in one of
  // them.
  expect(Math.max(...lengths)).toBeLessThan(1000)
  await editor.press('{Control>}{End}{/Control}{ArrowLeft}{Backspace}{ArrowLeft}x')
  expect(editor.markdown).not.toBe(markdown)
  expect(editor.disagreement()).toBeNull()
  // Backspace and the letter are two edits at most, so the third undo finds nothing to take back
  // and must leave the text alone.
  for (let step = 0; step < 3; step++) editor.vorna.undo()
  expect(editor.markdown).toBe(markdown)
})

/**
 * Fourteen characters 4,000 times and three more make 56,003.
 */
const LONG = `${'**a** `b` $c$ '.repeat(4000)}end`

test('a very long text opens with what fills the window, and is all there soon after', async () => {
  const { vorna } = mount(LONG)
  const content = vorna.domNode.querySelector('.vn-content')
  const rest = content?.lastElementChild
  // The host tells some options only once the document is there.
  vorna.setOptions({ hideQuickInsertHint: true })
  // Right after opening, the last element holds the source of all that is not yet drawn. It takes
  // no room, but its text is in the page.
  expect(rest?.checkVisibility()).toBe(false)
  expect(rest?.textContent?.length).toBeGreaterThan(LONG.length / 2)
  expect(content?.getBoundingClientRect().bottom).toBeGreaterThan(innerHeight)
  await vi.waitFor(() => expect(content?.lastElementChild?.checkVisibility()).toBe(true))
  // The element is gone once its text has been drawn as runs, and not merely shown.
  expect(rest?.isConnected).toBe(false)
})

test.each<[string, (editor: TestEditor) => unknown, string]>([
  ['End', (editor) => editor.press('{Control>}{End}{/Control}x'), `${LONG}x`],
  ['a letter', (editor) => editor.press('x'), `x${LONG}`],
  ['everything marked and replaced', (editor) => editor.press('{Control>}a{/Control}x'), 'x'],
  [
    'everything marked by a command',
    ({ vorna }) => {
      vorna.selectAll()
      // A caret in an element that is not displayed has no place on the screen. The text is
      // therefore laid out as far as the farthest end of the selection before it is set.
      expect(document.getSelection()?.focusNode?.parentElement?.checkVisibility()).toBe(true)
      expect(vorna.editor.selection.getSelection()?.focus.offset).toBe(LONG.length)
    },
    LONG,
  ],
  [
    'a caret set behind the window',
    ({ vorna }) => {
      // Of the 56,003 characters this is far behind what fills the window, but not at the end, so
      // the place has to be found inside the rest.
      vorna.setCursorByOffset({ anchor: { line: 0, ch: 50_000 }, focus: { line: 0, ch: 50_000 } })
      expect(document.getSelection()?.focusNode?.parentElement?.checkVisibility()).toBe(true)
      expect(vorna.editor.selection.getSelection()?.focus.offset).toBe(50_000)
    },
    LONG,
  ],
])('right after it has opened: %s', async (_, act, expected) => {
  const editor = mount(LONG)
  // Nothing waits between the mount and this, so the act meets a text that has only begun to be
  // drawn.
  await act(editor)
  // A difference would be a screenful.
  expect(editor.markdown.trimEnd() === expected).toBe(true)
  expect(editor.disagreement()).toBeNull()
})

/** By letter: in a long text fewer elements hold them, in another order. */
function lettersIn(element: Element): DOMRect[] {
  const letters: Array<[string, DOMRect]> = []
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    // In a long text the style writes the annotation.
    if (text.parentElement?.closest('rt')) continue
    // White space and zero-width spaces are left out, as they may differ between the two ways of
    // drawing without anybody seeing it.
    for (const { 0: letter, index } of text.data.matchAll(/[^\s\u200b]/g)) {
      const range = document.createRange()
      range.setStart(text, index)
      range.setEnd(text, index + 1)
      letters.push([letter, range.getBoundingClientRect()])
    }
  }
  // Sorting is stable, so equal letters keep their order in the page: from "b a b" come the a, the
  // first b and the second b.
  return letters.sort(([a], [b]) => (a < b ? -1 : Number(a > b))).map(([, place]) => place)
}

test.each([
  ['formulas', 'So $x$, ($f$) or $a+b$ and עברית $y$ של. ', '.katex'],
  [
    'fractions, roots and matrices',
    String.raw`$\frac{a_1}{b^2}$ $\sqrt{\frac{a}{b}}$ $\hat x$ $\begin{pmatrix}a&b\\c&d\end{pmatrix}$ $\binom{n}{k+1}$ $\frac{1}{f}$ $x_1^2$ $\frac{}{a}$ `,
    '.katex',
  ],
  ['ruby', 'A <ruby>letter<rt>up</rt></ruby> and <ruby>漢<rt>かん</rt></ruby><ruby>字<rt>じ</rt></ruby> too. ', 'ruby'],
])('%s stand where they do in a short text', async (_, piece, selector) => {
  // Loaded before either text is mounted, so that both are measured with their formulas set.
  await loadTypesetter()
  const places = (count: number) => {
    // The caret is in a paragraph of its own, so no syntax shows in the one that is measured.
    const { vorna } = mount(`|Start\n\n${piece.repeat(count)}`)
    // Even six repetitions have twelve of each kind: the ruby piece, with the fewest, gives
    // eighteen.
    const shown = [...vorna.domNode.querySelectorAll(selector)].slice(0, 12)
    const { left, top } = shown[0]!.closest('.vn-content')!.getBoundingClientRect()
    const letters = shown.flatMap(lettersIn)
    // The rects are already taken, and the next text has to start from the same empty page.
    unmountAll()
    return letters.flatMap((letter) => [letter.left - left, letter.bottom - top])
  }
  const short = places(6)
  // A letter that the short text lacks gives NaN, which is not less than 1 and fails as well.
  for (const [index, place] of places(400).entries()) expect(Math.abs(place - short[index]!)).toBeLessThan(1)
})

test('ruby in runs breaks lines as it does in a short text', () => {
  const places = () => {
    const { vorna } = mount(`|Start\n\n${'a '.repeat(150)}${'<ruby>word<rt>b</rt></ruby> '.repeat(60)}`)
    return [...vorna.domNode.querySelectorAll('ruby')].map((ruby) => {
      const { left, top } = ruby.getBoundingClientRect()
      return [Math.round(left), Math.round(top)]
    })
  }
  const short = places()
  unmountAll()
  // Now the text has far more than twenty tokens and is cut into runs, within whose lines the ruby
  // has to wrap as before.
  setRunLength({ tokens: 10 })
  expect(places()).toEqual(short)
})

test.each(['{End}', '{Shift>}{End}{/Shift}{Delete}', '{Control>}{ArrowRight}{ArrowRight}{ArrowRight}{/Control}'])(
  'ruby near the caret takes keys as it does in a short text (%s)',
  async (keys) => {
    const line = 'c d <ruby>a<rt>b</rt></ruby>\n'
    const written = async (count: number) => {
      const editor = mount(`${line.repeat(count)}c| d <ruby>a<rt>b</rt></ruby>\n${line.repeat(count)}d`)
      // Makes sure that the ruby around the caret is drawn and not left as source, or the keys
      // would meet plain text in the long case.
      expect(
        document.getSelection()?.focusNode?.parentElement?.closest('.vn-content')?.querySelector('rt'),
      ).toBeTruthy()
      await editor.press(`${keys}x`)
      expect(editor.disagreement()).toBeNull()
      // Skips the lines before the caret's and takes the length of two, 58 characters, so that 400
      // lines around it compare with 2.
      return editor.marked().slice(line.length * count, line.length * (count + 2))
    }
    expect(await written(400)).toBe(await written(2))
  },
)

test('a key in a long insertion draws what stands around it', async () => {
  const half = '*a* b '.repeat(2000)
  const editor = mount(`{++${half}wo|rd ${half}++}`)
  // Set after the mount, so the first drawing does not count.
  const output = vi.spyOn(editor.vorna.editor.inlineRenderer.renderer, 'output')
  await editor.press('x')
  // Of 4,000 formats; the run around the caret may still have to be drawn.
  expect(output.mock.calls.length).toBeLessThan(100)
  expect(editor.markdown).toBe(`{++${half}woxrd ${half}++}\n`)
  expect(editor.disagreement()).toBeNull()
})

/** Each letter with the elements around it that say how it looks. */
function looks(content: Element): string[] {
  const letters: string[] = []
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const around: string[] = []
    for (let at = node.parentElement; at && at !== content; at = at.parentElement) {
      // Wrappers that only cut a text into runs or hold plain text say nothing of its look. The
      // pattern matches the whole class, so an element with a further class still counts.
      if (!/^vn-(?:run|plain-text)$/.test(at.className)) around.push(`${at.localName}.${at.className}`)
    }
    // An entry is the letter and then its elements from the inside out, so a format nested in the
    // wrong order shows as a difference.
    letters.push(...Array.from(node.textContent ?? '', (letter) => [letter, ...around].join(' ')))
  }
  return letters
}

test.each([
  '**a *b* c `d` e|**',
  '*a **b `c` d ~~e `f` g~~ h** i\\\\* |j',
  '[a *b* c `d` e\\\\](f "g") |h',
  '<u class="x">a *b* |c `d` e</u> {++f *g* h `i`++}{>>AB<<}',
  '# *a `b` c **d** e `f`* |g',
])('a format around many others looks as it does around few: %s', (text) => {
  const inOne = mount(text).vorna.domNode.querySelector('.vn-content')
  // With one token to a run, more than two tokens make a text long, and a format's children are
  // spread over several runs. The first editor is already drawn and keeps its shape.
  setRunLength({ tokens: 1 })
  const inRuns = mount(text).vorna.domNode.querySelector('.vn-content')
  // Without several runs the comparison would set a short text against itself.
  expect(inRuns?.querySelectorAll('.vn-run').length).toBeGreaterThan(2)
  expect(inRuns && looks(inRuns)).toEqual(inOne && looks(inOne))
})
