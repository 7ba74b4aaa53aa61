/*
 * Drives an editor in a real browser and compares the Markdown and the caret that come out. In the
 * texts a `|` marks the caret, or two of them the ends of a selection; a table row holds the text
 * before, the keys or the command, and the text after. Most cases go through keys, while those for
 * commands and floating tools call the methods of the content that `formatted` finds. Some effects
 * come a frame later, so these tests wait for `nextFrame` before they look or go on.
 */
import { afterEach, beforeAll, describe, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { testKeys } from '../../../test/support/cases'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../../test/support/editor'
import { shownToken } from '../../inlineRenderer/shownToken'
import { loadTypesetter } from '../../inlineRenderer/typesetter'
import type { Format } from './format'

// Loaded once beforehand, so that the click on a formula finds its `.katex` element.
beforeAll(loadTypesetter)
afterEach(unmountAll)

/**
 * Without an active content it takes the first one of the page. The check of `autoPairType` is
 * what the cast rests on: `Format` answers "format" there.
 */
function formatted({ vorna }: TestEditor): Format {
  const content = vorna.editor.activeContentBlock ?? vorna.editor.scrollPage?.firstContentInDescendant()
  if (content?.autoPairType !== 'format') throw new Error('No formatted text')
  return content as Format
}

describe('Backspace beside syntax', () => {
  // A bracket pair goes as one only when it has just been typed: "(" and Backspace leave nothing,
  // but in "(|)" that stood there before, the closing one stays. An emoji of several code points
  // goes with one press, and the bold word behind it stays bold.
  testKeys([
    ['a **b**|', '{Backspace}', 'a **b*|'],
    ['a |**b**', '{Backspace}', 'a|**b**'],
    ['a *|*b**', '{Backspace}', 'a |*b**'],
    ['`a`|', '{Backspace}', '`a|'],
    ['a 👩‍🚀|**b**', '{Backspace}', 'a |**b**'],
    ['a\n|b', '{Backspace}', 'a|b'],
    ['a |', '({Backspace}', 'a |'],
    ['a (|)', '{Backspace}', 'a |)'],
    ['$|$', '{Backspace}', '|$'],
    ['## |b', '{Backspace}', '|b'],
    ['a![b](c.png)|', '{Backspace}{Backspace}', 'a|'],
    ['a![b](c.png)|d', '{Backspace}{Backspace}', 'a|d'],
    ['a <img src="c.png">|', '{Backspace}{Backspace}', 'a |'],
  ])

  test('a reference image goes whole', async () => {
    const editor = mount('a ![foo]|\n\n[foo]: b.png')
    await editor.press('{Backspace}')
    expect(editor.marked()).toBe('a |\n\n[foo]: b.png')
  })
})

describe('a link without words waits for others while the caret is in it, and goes with it', () => {
  // Leaving drops the empty link but not an empty anchor with a name, which is still a target. For
  // `End` in the first text the link lay from 2 to 11 and the caret at 13; `follow` takes the 9
  // lost characters off, which gives 4, the end of "a  d".
  testKeys([
    ['a [b|](c.org) d', '{Backspace}x', 'a [x|](c.org) d'],
    ['a [b|](c.org) d', '{Backspace}{End}', 'a  d|'],
    ['a <a href="c.org">b|</a> d', '{Backspace}{ArrowLeft}', 'a | d'],
    ['a <a name="c">b|</a> d', '{Backspace}{End}', 'a <a name="c"></a> d|'],
    ['a <a name="c">word|</a> d', '{Control>}{Backspace}{/Control}{End}', 'a <a name="c"></a> d|'],
    ['a| <a name="c"></a>b d', '{Control>}{Delete}{/Control}{End}', 'a<a name="c"></a> d|'],
    ['a [b|] d\n\n[b]: /u', '{Backspace}x', 'a [x|][b] d\n\n[b]: /u'],
    ['a [b|] d\n\n[b]: /u', '{Backspace}{End}', 'a  d|\n\n[b]: /u'],
    ['a\n[**b|**](c.org)\nd', '{Backspace}{ArrowUp}{Home}', '|a\nd'],
  ])

  test('also when the text is saved meanwhile', async () => {
    const editor = mount('a [b|](c.org) d')
    await editor.press('{Backspace}')
    editor.vorna.settle()
    expect(editor.marked()).toBe('a [|](c.org) d')
  })
})

describe('a line that has lost its words parts the others as every reader has it, and takes new ones', () => {
  // In Markdown an empty line ends the paragraph, so the lines around it become blocks of their
  // own until a new word makes them one again. Bold that ran across all three lines has to be
  // closed and opened anew on either side.
  testKeys([
    ['one\n|two\nthree', '{Control>}{Delete}{/Control}', 'one\n\n|three'],
    ['one\n|two|\nthree', '{Control>}x{/Control}new', 'one\nnew|\nthree'],
    ['one  \nt|  \nthree', '{Backspace}new', 'one  \nnew|  \nthree'],
    ['one\nt|\nthree', '{Backspace}{Backspace}', 'one|\nthree'],
    ['- one\n  t|\n  three\n- four', '{Backspace}{Delete}', '- one\n  |three\n- four'],
    ['**one\n|two|\nthree**', '{Delete}new', '**one**\nnew|\n**three**'],
  ])

  test('also when those are undone', async () => {
    const editor = mount('one\n|two\nthree')
    await editor.press('{Control>}{Delete}{/Control}')
    // What comes in one frame is one step.
    await nextFrame()
    await editor.press('new')
    // The new word has joined the two blocks, so undoing it has to part them again.
    editor.vorna.undo()
    expect(editor.marked()).toBe('one\n\n|three')
    expect(editor.disagreement()).toBeNull()
  })
})

describe('Tab leaves a format', () => {
  // In a link the first stop is its address, and the list item is not indented meanwhile.
  testKeys([
    ['**bold|**', '{Tab}', '**bold**|'],
    ['a <u>b|</u>', '{Tab}', 'a <u>b</u>|'],
    ['- a\n- [b|](c)', '{Tab}', '- a\n- [b](|c)'],
  ])
})

describe('formats', () => {
  // Strong over a part that begins inside a link and ends behind it is written twice, since one
  // pair of markers cannot cross the link's edge.
  test.each([
    ['a |word|', 'strong', 'a **|word|**'],
    ['a <u>b|c</u>', 'u', 'a b|c'],
    ['# a |b|', 'em', '# a *|b|*'],
    ['[a |b][c] d|\n\n[c]: e', 'strong', '[a **|b**][c] **d|**\n\n[c]: e'],
  ])('%s %s', async (before, type, after) => {
    const editor = mount(before)
    formatted(editor).format(type)
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
    editor.vorna.undo()
    expect(editor.markdown.trim()).toBe(before.replaceAll('|', ''))
  })

  // An underscore between letters closes nothing, but it would before the asterisks of a
  // neighbour: "_a_b" is plain, "_a_**b**" has emphasis. So taking off markers is not enough to be
  // back, and `formatRange` hands the last toggle on to the next.
  test.each([
    ['_a_|b|', 'strong'],
    ['__|漢|字__', 'strong'],
    ['a _|50%|_ b\n\nc', 'em'],
    ['*a |b*\n\n__c__ d\n\ne|f', 'del'],
    ['`a|b`|', 'inline_math'],
  ])('the same command again leaves the text as it was: %j, %s', async (text, type) => {
    const editor = mount(text)
    const { markdown } = editor
    editor.vorna.format(type)
    await nextFrame()
    // Otherwise a command that does nothing at all would pass.
    expect(editor.markdown).not.toBe(markdown)
    editor.vorna.format(type)
    expect(editor.markdown).toBe(markdown)
  })

  test('a new image asks for its source', async () => {
    const editor = mount('a |word|')
    const asked: unknown[] = []
    editor.vorna.on('vorna-image-selector', (request) => asked.push(request))
    formatted(editor).format('image')
    // `format` asks for the source in the next animation frame, not at once.
    await nextFrame()
    expect(editor.markdown).toBe('a ![word]()\n')
    expect(asked).toMatchObject([{ imageInfo: { token: { type: 'image', range: { start: 2, end: 11 } } } }])
  })
})

describe('edits of the floating tools', () => {
  test('an image is replaced, and its tag keeps its quotes', () => {
    const editor = mount('a ![b](c.png)')
    const content = formatted(editor)
    const image = () => content.getFormatsInRange().tokens.find(({ type }) => type === 'image' || type === 'html_tag')
    const token = image()
    if (token?.type !== 'image') throw new Error('No image')
    content.replaceImage({ token, imageId: '' }, { src: 'my (1) #2.png', alt: 'x', title: 'y' })
    // A bare space would end the address, and "#2.png" would be read as a fragment.
    expect(editor.markdown).toBe('a ![x](my%20%281%29%20%232.png "y")\n')

    const tag = mount('a <img loading="lazy" src="c.png" height="3" width="2">')
    const other = formatted(tag)
    // Looked up anew for each edit, since the one before has changed the length of the tag and
    // with it the token's range.
    const found = () => {
      const token = other.inlineRenderer.tokensOf(other).find(({ type }) => type === 'html_tag')
      if (token?.type !== 'html_tag') throw new Error('No tag')
      return { token, imageId: '' }
    }
    other.replaceImage(found(), { src: 'd.png', title: 'say "a > b"' })
    const title = 'title="say &quot;a &gt; b&quot;"'
    expect(tag.markdown).toBe(`a <img loading="lazy" src="d.png" height="3" width="2" ${title} />\n`)
    // The height follows in proportion: the width goes from 2 to 4, so 3 becomes 6.
    other.updateImage(found(), 'width', '4')
    expect(tag.markdown).toBe(`a <img loading="lazy" src="d.png" height="6" width="4" ${title} />\n`)
    expect(other.domNode.querySelectorAll('.vn-inline-image')).toHaveLength(1)
    expect(tag.disagreement()).toBeNull()
  })

  test('a shortcode gets another name, a link leaves its text', async () => {
    const editor = mount('a :smi|: b')
    formatted(editor).setEmoji('smile')
    expect(editor.marked()).toBe('a :smile:| b')
    // The range is that of ":smile:", seven characters from 2 to 9.
    formatted(editor).unlink({ range: { start: 2, end: 9 }, text: 'x' })
    expect(editor.marked()).toBe('a x| b')
  })

  test('what is typed before a link moves its place', async () => {
    const editor = mount('ab| cd [x](y)')
    await editor.press('123{Backspace}')
    const link = editor.vorna.domNode.querySelector('.vn-link')
    // The link stood at 6 to 12. Three digits less one move it by two, though nothing in its own
    // element has changed.
    expect(link && shownToken(link, ({ type }) => type === 'link')?.range).toEqual({ start: 8, end: 14 })
  })
})

// The second text has the caret in another paragraph, so the click also has to change the active
// content. The selection leaves out the dollar signs: from 8 to 11 in "a then $x^2$".
test.each([
  ['a| then $x^2$ and more', 'a then $|x^2|$ and more'],
  ['the caret is els|ewhere\n\na then $x^2$', 'the caret is elsewhere\n\na then $|x^2|$'],
])('a click on a formula selects its source: %j', async (text, marked) => {
  const editor = mount(text)
  const formula = editor.vorna.domNode.querySelector('.vn-math-render .katex')
  if (!formula) throw new Error('No formula')
  await userEvent.click(formula)
  await nextFrame()
  expect(editor.marked()).toBe(marked)
})

test('composing in an empty table cell leaves the composed text alone', async () => {
  // Another caret mark, since `|` already draws the table.
  const editor = mount('| ^ |\n| - |', { caret: '^' })
  await editor.compose(['k', 'か', '漢'], '漢字')
  // An exact text: the invisible sign that an empty cell gets for composing must not be left in
  // the state.
  expect(editor.vorna.getState()).toMatchObject([{ children: [{ children: [{ text: '漢字' }] }] }])
  await editor.press('x')
  expect(editor.vorna.getState()).toMatchObject([{ children: [{ children: [{ text: '漢字x' }] }] }])
  expect(editor.disagreement()).toBeNull()
})

// The image lies once at the end and once at the start of the selection; in both places it has to
// go whole.
test.each(['a |b ![c](d.png)| e', 'a |![c](d.png) b| e'])('what is composed over %j replaces it', async (text) => {
  const editor = mount(text)
  await editor.compose(['k', '漢'])
  expect(editor.marked()).toBe('a 漢| e')
})

// Such a link finds its definition by its words, so changing them would lose it: the old label is
// written behind them. It stays there even when the words are restored, as in the last case. A
// letter typed at the very end of "[jones]" adds no label.
test.each([
  ['see [jo|nes] now', 'x', 'see [jox|nes][jones] now'],
  ['see [jones|][] now', '{Backspace}', 'see [jone|][jones] now'],
  ['see [**jo|nes**][Jones] now', 'x', 'see [**jox|nes**][Jones] now'],
  ['see [jones|] now', 's', 'see [joness|] now'],
  ['see [jo|nes] now', '{Backspace}o', 'see [jo|nes][jones] now'],
])('a link whose words are its label leads on where it did: %s %s', async (text, keys, expected) => {
  const definition = '\n\n[jones]: /u'
  const editor = mount(text + definition)
  await editor.press(keys)
  expect(editor.marked()).toBe(expected + definition)
  expect(editor.disagreement()).toBeNull()
})

// The definition stays, as other links may still use it.
test('the command for links takes off one by reference', () => {
  const editor = mount('see [the |archive][arch] now\n\n[arch]: /u')
  editor.vorna.format('link')
  expect(editor.marked()).toBe('see the |archive now\n\n[arch]: /u')
})
