/*
 * Types, deletes and moves with real keys, and compares the Markdown with its caret sign to what
 * is expected. Most tests also ask for a disagreement, since a right text alone does not show that
 * the rest of the editor followed. One pair of signs in a text marks a selection, a single one the
 * caret. The parts go from plain typing over deleting whole characters and addresses to moving by
 * words with Control.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

describe('typing inline syntax key by key', () => {
  it.each([
    'plain words',
    'a **bold** word',
    'an *emphasised* word',
    '***both***',
    '~~gone~~ and `code`',
    '__bold__ and _slanted_',
    '$a^2$ then text',
    'H~2~O and x^2^',
    'a :smile: here',
    'see https://example.com/path now',
    'tags <u>under</u> here',
    'one {++added++} mark',
    'quotes "here" and it\'s',
  ])('%s', async (text) => {
    const editor = mount()
    // Both { and [ open a key name in the keyboard syntax, so they are doubled to be typed once.
    // Closing signs need no such care.
    await editor.press(text.replace(/[[{]/g, '$&$&'))
    // The text must come out exactly as typed: a closing sign, quote or tag that is typed by hand
    // may not stand there twice.
    expect(editor.marked()).toBe(`${text}|`)
    expect(editor.disagreement()).toBeNull()
  })

  it('writes a link', async () => {
    const editor = mount()
    await editor.press('see [[the page](https://a.b/c "title") now')
    expect(editor.marked()).toBe('see [the page](https://a.b/c "title") now|')
    expect(editor.disagreement()).toBeNull()
  })
})

// What is seen as one character can be several code units: the astronaut has five (two, a joiner,
// two) and the flag four. One Backspace has to take them all, or half an emoji would be left.
describe('emoji, combined characters and right-to-left text', () => {
  it.each([
    ['a👩‍🚀|b', 'a|b'],
    ['a🇫🇷|b', 'a|b'],
    ['noël|', 'noë|'],
    ['שלום|', 'שלו|'],
  ])('Backspace in %s leaves %s', async (before, after) => {
    const editor = mount(before)
    await editor.press('{Backspace}')
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })

  it('steps over a whole emoji', async () => {
    const editor = mount('|👩‍🚀b')
    // One arrow key has to pass all five code units, or the x would split the emoji.
    await editor.press('{ArrowRight}x')
    expect(editor.marked()).toBe('👩‍🚀x|b')
  })
})

it.each(['x\n|![a](p.png) y', 'x |![a](p.png) y'])('Delete in %j takes the picture', async (before) => {
  const editor = mount(before)
  await editor.press('{Delete}')
  // The caret sign stays where it was, since the picture stands behind it: "x |![a](p.png) y"
  // becomes "x | y".
  expect(editor.marked()).toBe(before.replace('![a](p.png)', ''))
  expect(editor.disagreement()).toBeNull()
})

describe('a text that ends with a web address, deleted whole', () => {
  it.each(['|see https://a.bc|', '|a@b.org|'])('%s takes what is typed next', async (text) => {
    const editor = mount(text)
    await editor.press('{Delete}new')
    expect(editor.marked()).toBe('new|')
    expect(editor.disagreement()).toBeNull()
  })

  it('becomes a suggestion', async () => {
    const editor = mount('|see https://a.bc|')
    editor.vorna.setSuggestMode('AB')
    await editor.press('{Delete}x')
    // The deleted text stays in the document as a deletion, and the x becomes an addition behind
    // it. Both carry the initials.
    expect(editor.marked()).toBe('{--see https://a.bc--}{>>AB<<}{++x|++}{>>AB<<}')
  })
})

const control = (keys: string) => `{Control>}${keys}{/Control}`

// A word that goes whole takes its signs along: "one **two**|" leaves "one |". If a word stays,
// the blank moves out, as in "one **two** |", because ** behind a blank would not close. Arrows
// stop at the word itself, inside its signs: "one **|two**".
describe('Control goes by the words that are seen, and not by the syntax beside them', () => {
  it.each([
    ['one **two**|', control('{Backspace}'), 'one |'],
    ['one **two three**|', control('{Backspace}'), 'one **two** |'],
    ['one `two`|', control('{Backspace}'), 'one |'],
    ['one [two](http://a.b)|', control('{Backspace}'), 'one |'],
    ['one ~~*two*~~|', control('{Backspace}'), 'one |'],
    ['one <u>two</u>|', control('{Backspace}'), 'one |'],
    ['**one**|\n\ntwo', control('{Backspace}'), '|\n\ntwo'],
    ['one **two** |three', control('{Backspace}'), 'one |three'],
    ['one ![](a.png) |two', control('{Backspace}'), 'one |two'],
    // In an address or a tag it is the word in there.
    ['one [two](http://a.b/c|) three', control('{Backspace}'), 'one [two](http://a.b/|) three'],
    ['one [two](http|://a.b) three', control('{Backspace}'), 'one [two](|://a.b) three'],
    ['one <span class="a b|">two</span>', control('{Backspace}'), 'one <span class="a |">two</span>'],

    ['|**one** two', control('{Delete}'), '| two'],
    ['|`one` two', control('{Delete}'), '| two'],
    ['|[one](http://a.b) two', control('{Delete}'), '| two'],
    ['one| **two** three', control('{Delete}'), 'one| three'],
    ['one| `two`', control('{Delete}'), 'one|'],
    ['one| two **three**', control('{Delete}'), 'one| **three**'],
    ['one| ![](a.png) two', control('{Delete}'), 'one| two'],

    ['one **two**|', control('{ArrowLeft}'), 'one **|two**'],
    ['one **two**|', control('{ArrowLeft}{ArrowLeft}'), '|one **two**'],
    ['|**one** two', control('{ArrowRight}'), '**one|** two'],
    ['|**one** two', control('{ArrowRight}{ArrowRight}'), '**one** two|'],
    ['one [two](http://a.b)|', control('{ArrowLeft}'), 'one [|two](http://a.b)'],
    ['one [two](http://a.b/c|)', control('{ArrowLeft}'), 'one [two](http://a.b/|c)'],
    ['one ![](a.png) |**two**', control('{ArrowLeft}{ArrowLeft}'), '|one ![](a.png) **two**'],
    ['one **two**|', `${control('{Shift>}{ArrowLeft}{/Shift}')}x`, 'one x|'],
    ['one **two**|', `${control('{Shift>}{ArrowLeft}{/Shift}')}{Delete}`, 'one |'],
  ])('%s %s', async (before, keys, after) => {
    const editor = mount(before)
    await editor.press(keys)
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })

  it('also while suggesting', async () => {
    const editor = mount('one **two**|')
    editor.vorna.setSuggestMode('AB')
    await editor.press(control('{Backspace}'))
    // The signs go into the deletion with their word, and the caret stands before it, so that the
    // next Backspace meets "one".
    expect(editor.marked()).toBe('one |{--**two**--}{>>AB<<}')
  })

  it.each([
    'one **two *three*** `four five` $x^2 + y$ six',
    '**one** ![](a.png) [two three](http://a.b/c "d") ![](b.png)',
    'a :smile: b <u>c</u><br>d <!-- e --> H~2~O, x^2^ ~~f~~',
    '{++one two++}{>>AB<<} three {~~four~>five~~} {==six==}{>>note<<}',
    '**שלום** עולם *טוב*',
    '[^1] <http://a.b/c> http://d.e/f <ruby>漢<rt>kan</rt></ruby> ** *',
  ])('its arrows get through "%s" both ways', async (text) => {
    const editor = mount(`${text}‸`, { caret: '‸', footnote: true })
    // Without a selection this is NaN, which fails both comparisons below and so ends the test.
    const offset = () => editor.vorna.getSelection()?.focus.offset ?? Number.NaN
    for (const [key, end] of [
      ['ArrowLeft', 0],
      ['ArrowRight', text.length],
    ] as const) {
      // Each press has to bring the caret nearer to the end in question. One that leaves it in
      // place fails at once and does not loop until the timeout.
      while (offset() !== end) {
        const before = offset()
        await editor.press(control(`{${key}}`))
        if (end === 0) expect(offset()).toBeLessThan(before)
        else expect(offset()).toBeGreaterThan(before)
      }
    }
  })
})

it('a blank that is typed in the frame of a letter is taken back to where it was typed', () => {
  const editor = mount('a| c')
  for (const key of ['b', ' ']) {
    // A dispatched keydown writes nothing by itself, so the text is inserted by command. Nothing
    // is awaited in between, which keeps both keys within one frame.
    editor.vorna.domNode.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    document.execCommand('insertText', false, key)
  }
  editor.vorna.undo()
  // The new blank stands beside an old one, and "ab  c" does not tell which of the two was typed.
  // The caret does: it has to be behind the b, not behind the blank that was there before.
  expect(editor.marked()).toBe('ab| c')
})
