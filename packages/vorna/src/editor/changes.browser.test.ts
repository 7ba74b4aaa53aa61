import { afterEach, describe, expect, test } from 'vitest'
import { testKeys } from '../../test/support/cases'
import { copy, paste } from '../../test/support/clipboard'
import { mount, unmountAll } from '../../test/support/editor'
import { Format } from '../block/base/format'

afterEach(unmountAll)

describe('what is left reads as it is shown', () => {
  testKeys([
    // The last letter between two formats.
    ['**foo**a|**bar**', '{Backspace}', '**foo|bar**'],
    ['**foo**|a**bar**', '{Delete}', '**foo|bar**'],
    ['`a`| b |`c`', '{Delete}', '`a|c`'],
    ['$\\alpha$| and |$x$', '{Backspace}', '$\\alpha$| $x$'],
    ['a |b **one [l](http://a.org) t|wo** b', '{Delete}', 'a |**wo** b'],
    ['a **b ![c](d.png) $e$ |f** g| h', '{Delete}', 'a **b ![c](d.png) $e$** | h'],
    ['## Install <a name="install"></a>|', '{Enter}x', '## Install <a name="install"></a>\n\nx|'],
    ['_|_init__', '{Backspace}', '|_init__'],
    ['|', '*args, **kwargs.{Enter}x', '*args, **kwargs.\n\nx|'],
  ])
})

test.each([
  ['two **bold |words** here', '**x** y', 'two **bold x y|words** here'],
  ['two **bold |words** here', 'first\n\nsecond ', 'two **bold** first\n\nsecond |**words** here'],
  ['**|**', 'x', '**x|**'],
  ['a [b](|)', 'c.d', 'a [b](c.d|)'],
])('into %j goes %j', async (before, text, after) => {
  const editor = mount(before)
  await paste(editor, { text })
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
})

test('a link that is removed leaves its pictures and formulas as they are', () => {
  const editor = mount('a [![b](c.png) $x$ **d**](e) |f')
  const content = editor.vorna.editor.scrollPage?.firstContentInDescendant()
  if (content instanceof Format) content.unlink({ range: { start: 2, end: 28 }, text: 'x' })
  expect(editor.marked()).toBe('a ![b](c.png) $x$ **d**| f')
})

test('what was copied out of a line stays characters', async () => {
  const editor = mount('a |- b| c\n\nd')
  const { text } = copy(editor)
  editor.vorna.editor.scrollPage?.lastContentInDescendant()?.setCursor(0, 0, true)
  await paste(editor, { text })
  expect(editor.marked()).toBe('a - b c\n\n\\- b|d')
})
