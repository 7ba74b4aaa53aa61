/*
 * Checks in a browser what clicks on previews do to the caret, the selection and the scroll
 * position, and which styles and attributes of a document reach the page. Each test mounts an
 * editor from Markdown. Where the caret matters, the test types a "y" and looks for it in the
 * Markdown that comes back. Previews are drawn with a delay, so the formula tests poll for the
 * drawing before they click it.
 */
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, nextFrame, unmountAll } from '../../../test/support/editor'

afterEach(unmountAll)

test('a right click on a formula leaves the caret where keys work', async () => {
  const { vorna } = mount('a\n\n$$\nx^2\n$$\n')
  const preview = vorna.domNode.querySelector<HTMLElement>('.vn-math-preview') ?? document.body
  await expect.poll(() => preview.querySelector('.katex')).not.toBeNull()
  await userEvent.click(preview, { button: 'right' })
  await userEvent.keyboard('y')
  // Opening the source sets the caret to offset 0, so the letter stands before `x^2`.
  expect(vorna.getMarkdown()).toBe('a\n\n$$\nyx^2\n$$\n')
})

test('a click on a formula takes the keys from a selected image', async () => {
  const picture = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
  const { vorna } = mount(`![a](${picture})\n\n$$\nx^2\n$$\n`)
  // A miss gives the body, so `not.toBe(document.body)` means found, and a poll can repeat it
  // until the element is there.
  const find = (selector: string) => vorna.domNode.querySelector<HTMLElement>(selector) ?? document.body
  await expect.poll(() => find('.vn-inline-image img')).not.toBe(document.body)
  await expect.poll(() => find('.vn-math-preview .katex')).not.toBe(document.body)
  find('.vn-inline-image img').style.cssText = 'width: 40px; height: 40px'
  await userEvent.click(find('.vn-inline-image img'))
  // Without a selected image the click below would prove nothing about who gets the keys.
  expect(vorna.editor.selection.image).not.toBeNull()
  await userEvent.click(find('.vn-math-preview'))
  await userEvent.keyboard('y')
  expect(vorna.getMarkdown()).toContain('yx^2')
})

test.each([
  ['in selected HTML opens its source', '.vn-html-preview', 'a[^1]\n\ny<p>b</p>\n\n[^1]: c\n'],
  [
    'on the way back from a note leads behind its reference',
    '.vn-footnote-backlink',
    'a[^1]y\n\n<p>b</p>\n\n[^1]: c\n',
  ],
])('a click %s, where the next letter goes', async (_, clicked, expected) => {
  const { vorna } = mount('a[^1]\n\n<p>b</p>\n\n[^1]: c\n', { footnote: true })
  // Offset 5 is the end of `a[^1]`. From there the keys below select to the end of the document,
  // so both clicks meet a selection that is not collapsed.
  vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(5, 5)
  await userEvent.keyboard('{Control>}{Shift>}{End}{/Shift}{/Control}')
  await userEvent.click(vorna.domNode.querySelector(clicked) ?? document.body)
  await userEvent.keyboard('y')
  expect(vorna.getMarkdown()).toBe(expected)
})

test('a click that unfolds something in HTML leaves the caret in the text', async () => {
  const { vorna } = mount('a\n\n<details><summary>b</summary>c</details>\n')
  vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(1, 1)
  await userEvent.click(vorna.domNode.querySelector('summary') ?? document.body)
  expect(vorna.domNode.querySelector('details')?.open).toBe(true)
  await userEvent.keyboard('y')
  // The caret was set behind the "a" and must still be there: had the click opened the source, the
  // letter would stand in the HTML.
  expect(vorna.getMarkdown()).toContain('ay\n')
})

test('a formula that is opened moves nothing below it, and is tinted within selected text', async () => {
  const { vorna } = mount('a $x$ b\n\n$$\n\\frac{\\frac{1}{2}}{\\frac{3}{4}}\n$$\n\nbelow\n')
  const find = (selector: string) => vorna.domNode.querySelector<HTMLElement>(selector) ?? document.body
  await expect.poll(() => find('.vn-math-preview .katex')).not.toBe(document.body)
  const place = () => vorna.domNode.querySelector('.vn-group > :last-child')?.getBoundingClientRect().top
  const before = place()
  await userEvent.click(find('.vn-math-preview'))
  expect(find('.vn-math-block.vn-active')).not.toBe(document.body)
  // Exactly equal, because the figure takes the height of the preview as its minimum while the
  // source is open.
  expect(place()).toBe(before)

  // The first plain text belongs to the paragraph with the inline formula: Home and Shift+End
  // select that line, and the arrow key ends the selection.
  await userEvent.click(find('.vn-plain-text'))
  await userEvent.keyboard('{Home}{Shift>}{End}{/Shift}')
  await expect.poll(() => find('.vn-math-render').className).toContain('vn-selected')
  await userEvent.keyboard('{ArrowRight}')
  await expect.poll(() => find('.vn-math-render').className).not.toContain('vn-selected')
})

test('HTML higher than the window moves nothing that is read, whether it is opened, left or shown as text', async () => {
  const rows = '<tr><td>\ncell</td></tr>\n'.repeat(100)
  const { vorna } = mount(`<table>\n${rows}</table>\n\n${'below\n\n'.repeat(200)}`)
  const { domNode } = vorna
  const table = domNode.querySelector('.vn-html-block')!
  // Measured from the top of the editor, so that its own place in the window does not count.
  const topOf = (element: Element) => element.getBoundingClientRect().top - domNode.getBoundingClientRect().top
  domNode.scrollTop = 800
  await nextFrame()
  const place = topOf(table)
  vorna.showLineInSight(vorna.getLineInSight()!)
  await nextFrame()
  // Reading the line in sight and showing it again must lead back to the same place, to within
  // half a pixel.
  expect(topOf(table)).toBeCloseTo(place, 0)

  await userEvent.click(domNode, { position: { x: 100, y: 200 } })
  expect(table.className).toContain('vn-active')
  expect(Math.abs(topOf(table))).toBeLessThan(30)

  // Scrolls past the end of the table, so that the click lands in a paragraph and the table above
  // closes.
  domNode.scrollTop = table.clientHeight + 1000
  await nextFrame()
  await userEvent.click(domNode, { position: { x: 100, y: 200 } })
  const read = vorna.getSelection()!.focus.block
  expect(read.text).toBe('below')
  await expect.poll(() => table.className).not.toContain('vn-active')
  await nextFrame()
  // The click was 200 pixels below the editor's top. The paragraph it hit must still be about
  // there, though the table above it has changed its height.
  expect(topOf(read.domNode)).toBeGreaterThan(150)
  expect(topOf(read.domNode)).toBeLessThan(250)
})

test('nothing of a document lies over the window, or takes minutes to be drawn', () => {
  // The property name holds a CSS escape that the browser reads as `text-shadow`, so a search for
  // the plain word would miss it.
  const wide = 'text-sh\\61 dow: 0 0 900px red'
  const { vorna } = mount(
    [
      `<div><b style="color: red; ${wide}">a</b><i style="text-shadow: 0 0 9px red">b</i></div>`,
      `a <u style="color: red; ${wide}; filter: ${'blur(9px) '.repeat(200)}">b</u>`,
      'a <span style="background: url(//host/share/a.png)">b</span>',
      '<div><button popovertarget="a" commandfor="b" command="show-modal">c</button><p id="a" popover>d</p></div>',
    ].join('\n\n'),
  )
  const find = (selector: string) => vorna.domNode.querySelector<HTMLElement>(selector)
  for (const name of ['b', 'u']) {
    // Only the wide shadow goes; the colour from the same attribute stays.
    expect(find(name)?.style.color).toBe('red')
    expect(find(name)?.style.textShadow).toBe('')
  }
  expect(find('u')?.style.filter).toBe('')
  // Here the address in the background leaves no style attribute at all, while the small shadow of
  // 9 pixels below is kept.
  expect(find('span.vn-raw-html')?.getAttribute('style')).toBeNull()
  expect(find('i[style]')?.style.textShadow).toContain('9px')
  expect(find('.vn-html-preview button')?.attributes).toHaveLength(0)
  expect(find('[popover]')).toBeNull()
})
