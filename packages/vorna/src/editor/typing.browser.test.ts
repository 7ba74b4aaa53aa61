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
    await editor.press(text.replace(/[[{]/g, '$&$&'))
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
    await editor.press('{ArrowRight}x')
    expect(editor.marked()).toBe('👩‍🚀x|b')
  })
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
    expect(editor.marked()).toBe('{--see https://a.bc--}{>>AB<<}{++x|++}{>>AB<<}')
  })
})

describe('Control with Backspace or Delete takes the word, and not the syntax beside it', () => {
  it.each([
    ['one **two**|', 'one |'],
    ['one **two three**|', 'one **two** |'],
    ['one `two`|', 'one |'],
    ['one [two](http://a.b)|', 'one |'],
    ['one ~~*two*~~|', 'one |'],
    ['one <u>two</u>|', 'one |'],
    ['**one**|\n\ntwo', '|\n\ntwo'],
    ['one **two** |three', 'one |three'],
    ['one ![](a.png) |two', 'one ![](a.png)|two'],
    // In an address or a tag it is the word in there.
    ['one [two](http://a.b/c|) three', 'one [two](http://a.b/|) three'],
    ['one [two](http|://a.b) three', 'one [two](|://a.b) three'],
    ['one <span class="a b|">two</span>', 'one <span class="a |">two</span>'],
  ])('%s', async (before, after) => {
    const editor = mount(before)
    await editor.press('{Control>}{Backspace}{/Control}')
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })

  it.each([
    ['|**one** two', '| two'],
    ['|`one` two', '| two'],
    ['|[one](http://a.b) two', '| two'],
    ['one| **two** three', 'one| three'],
    ['one| `two`', 'one|'],
    ['one| two **three**', 'one| **three**'],
    ['one| ![](a.png) two', 'one|![](a.png) two'],
  ])('%s', async (before, after) => {
    const editor = mount(before)
    await editor.press('{Control>}{Delete}{/Control}')
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
  })

  it('also while suggesting', async () => {
    const editor = mount('one **two**|')
    editor.vorna.setSuggestMode('AB')
    await editor.press('{Control>}{Backspace}{/Control}')
    expect(editor.marked()).toBe('one **|{--two--}{>>AB<<}**')
  })
})
