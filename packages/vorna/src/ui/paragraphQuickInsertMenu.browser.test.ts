/*
 * Runs the quick insert menu in a browser through real key presses and checks the resulting text,
 * the caret and whether the menu is open. Most cases sit in one table of start text, keys and
 * outcome; the tests after it cover undo, the hint, front matter, translated search, suggesting
 * and a low window. The menu is registered once for all editors, and each test's editors are
 * unmounted after it.
 */
import { afterEach, beforeAll, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'
import { Vorna } from '..'
import { de } from '../i18n'
import { ParagraphQuickInsertMenu } from './paragraphQuickInsertMenu'

beforeAll(() => Vorna.use(ParagraphQuickInsertMenu))
afterEach(unmountAll)

const isOpen = ({ vorna }: TestEditor) => vorna.ui.shownFloat.size > 0
/**
 * Searches the whole document, so only one editor with an open menu may exist when it is called.
 */
const offered = () =>
  [...document.querySelectorAll('.vn-quick-insert .item')].map((item) => item.getAttribute('data-label'))

// The bar marks the caret. In the first row '/quote' narrows the list, Enter makes the block, and
// the x shows that the caret landed inside it.
it.each([
  ['|', '/quote{Enter}x', '> x|'],
  ['|', '/h3{Enter}x', '### x|'],
  ['|', '、code{Enter}js{Enter}x', '```js\nx|\n```'],
  ['one|', '{Enter}/horiz{Enter}x', 'one\n\n---\n\nx|'],
  // Wraps around at both ends.
  ['|', '/list{ArrowUp}{Enter}x', '- [ ] x|'],
  ['|', '/list{ArrowDown}{Tab}{ArrowDown}{Enter}x', '1. x|'],
  ['- |', '/heading{Backspace}1{Backspace}{Enter}x', '- # x|'],
  // Two keys in one moment: the second is the new block's.
  ['|', '/bul{Enter}a{Enter}b', '- a\n\n- b|'],
  // The items' keys need no menu, but an empty paragraph.
  ['one|', '{Enter}{Meta>}{Alt>}q{/Alt}{/Meta}x', 'one\n\n> x|'],
  ['one|', '{Meta>}{Alt>}q{/Alt}{/Meta}', 'one|'],
  // Other texts are left alone.
  ['|', 'and/or{Enter}x', 'and/or\n\nx|'],
  ['|', '/ a{Enter}x', '/ a\n\nx|'],
  ['|', '/etc/hosts{Enter}x', '/etc/hosts\n\nx|'],
  ['|', '/he{Escape}art{Enter}x', '/heart\n\nx|'],
])('%s and %s make %s', async (text, keys, marked) => {
  const editor = mount(text)
  await editor.press(keys)
  expect(editor.marked()).toBe(marked)
  expect(editor.disagreement()).toBeNull()
  // Holds for every row, also where the text never fitted the menu or Escape closed it.
  expect(isOpen(editor)).toBe(false)
})

it('goes with the slash that is taken back', async () => {
  const editor = mount('one|')
  await editor.press('{Enter}/')
  expect(isOpen(editor)).toBe(true)
  editor.vorna.undo()
  expect(isOpen(editor)).toBe(false)
  // Closing through undo is no dismissal, so a new slash opens the menu again.
  await editor.press('/')
  expect(isOpen(editor)).toBe(true)
})

it('makes a block in one step, with its hint and without the caret leaving the text', async () => {
  const editor = mount('one|')
  await editor.press('{Enter}/')
  expect(editor.vorna.domNode.querySelector('[placeholder]')?.getAttribute('placeholder')).toBe('Search keyword...')
  await editor.press('to')
  // The hint belongs to the bare slash and goes with the first letter behind it.
  expect(editor.vorna.domNode.querySelector('[placeholder]')).toBeNull()
  expect(document.activeElement).toBe(editor.vorna.domNode)
  await editor.press('do{Enter}')
  expect(editor.marked()).toBe('one\n\n- [ ] |')
  editor.vorna.undo()
  expect(editor.marked()).toBe('one\n\n/todo|')
  expect(editor.disagreement()).toBeNull()
})

it('offers front matter only in the first paragraph, and finds words of both languages', async () => {
  const editor = mount('|', { frontMatter: true, locale: de })
  await editor.press('/')
  // Front matter is among the 22: the option is on and this is the first paragraph.
  expect(offered()).toHaveLength(22)
  await editor.press('überschr')
  expect(offered()[0]).toBe('atx-heading 1')
  // Selecting all lets the new text replace the old keyword. The English word must match although
  // the locale is German.
  await editor.press('{Control>}a{/Control}/heading')
  expect(offered()).toHaveLength(6)
  await editor.press('{Control>}a{/Control}/front{Enter}')
  expect(editor.markdown).toMatch(/^---\n\n?---\n/)
  expect(editor.disagreement()).toBeNull()
  // Removes the first editor before offered() looks through the document again.
  editor.destroy()
  const second = mount('one|', { frontMatter: true })
  await second.press('{Enter}/')
  expect(offered()).not.toContain('frontmatter')
})

it('stays closed while suggesting', async () => {
  const editor = mount('|')
  editor.vorna.setSuggestMode('ab')
  await editor.press('/')
  // Gives a menu that opens late the time to show itself.
  await nextFrame()
  expect(isOpen(editor)).toBe(false)
})

it('stays inside a window that is lower than the list', async () => {
  await page.viewport(600, 220)
  await mount('|').press('/')
  const isInside = () => {
    const menu = document.querySelector('.vn-quick-insert')?.getBoundingClientRect()
    return menu && menu.height > 0 && menu.top >= 0 && menu.bottom <= window.innerHeight
  }
  // Polled, because the menu may reach its final place only after the key press is done.
  await expect.poll(isInside).toBe(true)
  await page.viewport(900, 700)
})
