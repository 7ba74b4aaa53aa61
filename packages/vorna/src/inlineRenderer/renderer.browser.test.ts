/*
 * Checks in a real browser what inline rendering puts into the page. A small document is mounted
 * before each test, the text of its first block is overwritten, and the block is updated with or
 * without a caret; the tests then look at the resulting elements. Some read the element back as
 * source text, others take the hidden parts out and compare what is left to see. Renders within
 * one test go to the same block, so a later one starts from the elements of the one before.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import { HTML_PIECES, random, randomInlineText } from '../../test/support/random'
import type { Content } from '../block/base/content'
import { getTextContent, PREVIEW_CLASSES } from '../selection/dom'
import { loadTypesetter } from './typesetter'

beforeAll(loadTypesetter)

let editor: TestEditor
// The two definitions give `[foo]` and `[^1]` in the tests something to refer to. The first
// paragraph is only a place to write in: `render` replaces its text.
beforeEach(() => {
  editor = mount('text\n\n[foo]: /bar "Title"\n\n[^1]: Note.', { footnote: true })
})
afterEach(unmountAll)

function firstContent(): Content {
  const content = editor.vorna.editor.scrollPage?.firstContentInDescendant()
  if (!content) throw new Error('no content')
  return content
}

/** Renders a text as the document's first paragraph would, with the caret at an offset or elsewhere. */
function render(text: string, anchor?: number, focus = anchor): HTMLElement {
  const block = firstContent()
  // The text is set directly, so nothing is drawn until `update` runs. Without an anchor there is
  // no cursor at all, which leaves the syntax hidden.
  block._text = text
  block.update(anchor === undefined ? undefined : { anchor: { offset: anchor }, focus: { offset: focus ?? 0 }, block })
  return block.domNode
}
const find = (text: string, selector: string, caret?: number) =>
  render(text, caret).querySelector<HTMLElement>(selector)
const textOf = (element: HTMLElement) => getTextContent(element, PREVIEW_CLASSES)

test('shows HTML in a line as it is written when none is to be drawn', () => {
  editor.vorna.setOptions({ disableHtml: true })
  const text = 'a <b>*c*</b><br><img src="a.png"> <ruby>漢<rt>kan</rt></ruby>'
  const element = render(text)
  expect(textOf(element)).toBe(text)
  expect(element.querySelector('em')?.textContent).toBe('c')
  // With HTML off the tags are plain text, so the two asterisks around `c` are all that may be
  // hidden.
  const drawnOrHidden = [...element.querySelectorAll('b, br, img, ruby, .vn-hide')]
  expect(drawnOrHidden.map(({ textContent }) => textContent)).toEqual(['*', '*'])
})

describe('the element holds the text character for character', () => {
  test.each([
    '**a** _b_ ~~c~~ `d` $e^2$ f^2^ H~2~O :smile: :nope:',
    '[a](b "c") [](b) [a\\\\](b\\\\) [foo] [a][foo] [foo][] ![foo] ![a](b.png) <http://a.b> www.a.bc a[^1]',
    '&amp; \\* a\nb  \nc\n',
    '<u class="x y">a</u> <br> <img src="a.png"> <ruby>漢<rt>kan</rt></ruby> <b>',
    '{++a++}{>>AB<<} {--b--} {~~c~>d~~} {==e==}{>>note<<}',
    '## a ##',
    '---',
    '```js x',
    '$$',
    '[a]: <b> "c"  ',
    '$\\frac$',
  ])('%s', (text) => {
    expect(textOf(render(text))).toBe(text)
    // Goes up to and including the length, since a caret can also stand behind the last character.
    for (let caret = 0; caret <= text.length; caret++) expect(textOf(render(text, caret))).toBe(text)
  })

  test('of any text at all, whatever stood there before', () => {
    for (let seed = 0; seed < 3000; seed++) {
      const next = random(seed)
      // Odd seeds leave HTML out, even ones mix it in. About three in ten renders have no caret.
      const text = seed % 2 ? randomInlineText(next) : randomInlineText(next, HTML_PIECES)
      const caret = next() < 0.3 ? undefined : Math.floor(next() * (text.length + 1))
      const shown = textOf(render(text, caret))
      if (shown !== text) throw new Error(`seed ${seed}: ${JSON.stringify({ text, shown })}`)
    }
  })
})

test.each([
  ['a <b>c<b>d</b>e</b></b>', 'a cde'],
  ['</div> a <sup> b</img>', ' a  b'],
  ['a <T> b <your-name>', 'a <T> b <your-name>'],
  ['a <img alt="b > c"> <!-- d -->', 'a  '],
  ['a[^1] b[^a-z]', 'a1 b[^a-z]'],
])('away from the caret nothing shows as source where nothing is to be read: %s', (text, seen) => {
  const element = render(text)
  // Images go too: they keep their source inside, which `textContent` would count as seen.
  for (const hidden of element.querySelectorAll('.vn-hide, .vn-inline-image')) hidden.remove()
  expect(element.textContent).toBe(seen)
})

test.each([
  ['<ul><li>a</li><li>b</li></ul>', 'a\nb'],
  ['a<ul><li>b</li></ul>', 'a\nb'],
  ['a <div>b</div> c', 'a \nb\n c'],
  ['<p>a</p>', 'a'],
])('what has its own line on any page has one in the text, too: %s', (text, seen) => {
  const element = render(text)
  for (const hidden of element.querySelectorAll('.vn-hide')) hidden.remove()
  // `textContent` gives nothing for a `br`, so each becomes a newline that can be compared.
  for (const lineBreak of element.querySelectorAll('br')) lineBreak.replaceWith('\n')
  expect(element.textContent).toBe(seen)
})

test.each([
  'note.[^1]',
  '**note**.',
  '(*note*)',
  '[note](http://a.b/c-d),',
  '"`note`"',
  '==note==;',
  'n<u>ot</u>e.',
  'H<sub>2</sub>O',
  '<mark>note</mark>.',
])('hidden syntax breaks no line in %s', (text) => {
  const element = render(text)
  // At a width of one pixel the line breaks wherever the browser allows it, so a break that hidden
  // syntax makes possible does show.
  element.style.cssText = 'width: 1px; overflow-wrap: normal; word-break: normal'
  const range = document.createRange()
  range.selectNodeContents(element)
  // Leaves out the boxes of syntax at zero size, which say nothing about where the words stand.
  const seen = [...range.getClientRects()].filter(({ width }) => width > 1)
  const middles = seen.map(({ top, bottom }) => (top + bottom) / 2)
  // Lowered or raised characters, as in `H<sub>2</sub>O`, move the middles a little; a second line
  // would move them further than this.
  expect(Math.max(...middles) - Math.min(...middles)).toBeLessThan(15)
})

// The strong text takes up offsets 2 to 9, and both edges count as touching. A selection from 0 to
// 11 has neither end there, so the markers stay hidden, while one from 0 to 5 ends inside and
// shows them.
describe('syntax shows at the caret', () => {
  test.each([
    ['elsewhere', undefined, undefined, 'vn-hide'],
    ['one character before', 1, 1, 'vn-hide'],
    ['at the start', 2, 2, 'vn-gray'],
    ['at the end', 9, 9, 'vn-gray'],
    ['a selection around it', 0, 11, 'vn-hide'],
    ['a selection that ends in it', 0, 5, 'vn-gray'],
  ])('%s', (_, anchor, focus, state) => {
    const element = render('a **bcd** e', anchor, focus)
    expect([...element.querySelectorAll('.vn-remove')].map(({ className }) => className)).toEqual(
      Array(2).fill(`${state} vn-remove`),
    )
  })

  test('but never the braces of a review mark', () => {
    // Offset 5 is right before the `b`, inside the mark, where other markers would be dimmed
    // instead.
    expect(find('a {++b++}', '.vn-remove', 5)?.className).toBe('vn-hide vn-remove')
  })
})

test('review marks name their author', () => {
  const addition = find('The {++big++}{>>AB<<} dog', '.vn-critic-addition')
  expect(addition).toMatchObject({ title: 'Added by AB', role: 'insertion' })
  const replaced = [...render('{~~a~>b~~}').querySelectorAll('.vn-critic')]
  expect(replaced.map(({ role }) => role)).toEqual(['deletion', 'insertion'])
  expect(addition?.style.getPropertyValue('--critic-author')).not.toBe('')
  const tag = find('The {++big++}{>>AB<<} dog', '.vn-critic-tag.vn-critic-collapsed')
  expect(tag?.dataset).toMatchObject({ label: 'AB' })

  const text = '{==Held X.==}{>>XY: cite?<<}'
  expect(find(text, '.vn-critic-note.vn-critic-collapsed')?.dataset.label).toBe('💬 XY')
  // Offset 18 lies in the comment, just behind `XY`, so it is unfolded while the caret is there.
  expect(find(text, '.vn-critic-comment', 18)?.matches('.vn-critic-collapsed')).toBe(false)
  expect(find('{++a++}', '.vn-critic')?.title).toBe('Added')
  expect(find('{>>look<<}', '.vn-critic')).toMatchObject({ title: 'look', dataset: { label: '💬' } })
})

test('links lead somewhere safe and know their source', () => {
  expect(find('x [a](/b "c")', '.vn-link')?.dataset).toMatchObject({ raw: '[a](/b "c")' })
  expect(find('[a](javascript:alert(1))', '.vn-link')?.getAttribute('href')).toBe('')
  expect(find('<a href="javascript:alert(1)">x</a>', 'a')?.hasAttribute('href')).toBe(false)
  // The label is found whatever its case: `[foo]` is how the mounted document defines it.
  expect(find('[FOO]', 'a.vn-reference-link')).toMatchObject({ title: 'Title' })
  expect(find('[FOO]', 'a.vn-reference-link')?.getAttribute('href')).toBe('/bar')
})

test('nothing in ruby text runs', () => {
  const ruby = render('<ruby>a<img src=x onerror=alert(1)><rt>b</rt></ruby>').querySelector('.vn-ruby-render')
  expect(ruby?.querySelector('rt')?.textContent).toBe('b')
  expect(ruby?.innerHTML).not.toContain('onerror')
})

test('formulas are typeset, also after an error', () => {
  expect(find('$x^2$', '.vn-math-render .katex')).not.toBeNull()
  expect(find('$\\frac$', '.vn-math-error')?.title).toContain('KaTeX')
})

test('an unknown emoji is marked', () => {
  expect(find(':smile:', '.vn-emoji-marked-text')?.dataset.emoji).toBe('😄')
  // Every plain object inherits a `constructor`, so a bare lookup by name would find something
  // that is no emoji.
  expect(find(':constructor:', '.vn-emoji-marked-text.vn-warn')?.dataset.emoji).toBeUndefined()
})

test('search matches are marked across markers', () => {
  const block = firstContent()
  block._text = 'ab**cd**'
  // The match covers `b**c`. It crosses from the text into the strong token, and each piece is
  // marked within its own element, hence three marks for one match.
  block.update(undefined, [{ start: 1, end: 5, active: true }])
  const marked = [...block.domNode.querySelectorAll('.vn-highlight')].map(({ textContent }) => textContent)
  expect(marked).toEqual(['b', '**', 'c'])
})

test('what stays the same keeps its elements', () => {
  const strong = find('a **b** c', 'strong')
  // `toBe` asks for the very same element, not an equal one. First only the text behind it
  // changes, then two characters before it move its range.
  expect(find('a **b** cd *e*', 'strong')).toBe(strong)
  expect(find('x a **b** cd *e*', 'strong')).toBe(strong)
})
