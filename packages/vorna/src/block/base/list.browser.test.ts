/*
 * Real-browser checks that a list or quote with very many items behaves like a short one although
 * items far from the window are not laid out or drawn. The tests mount generated Markdown, act by
 * keys, scrolling or direct calls on blocks, then compare geometry, caret places, attributes or
 * the Markdown. Waiting for frames after a scroll or change matters, since what is drawn follows
 * the window only later. Several tests also ask for a disagreement, which has to be null after the
 * edits.
 */
import { afterEach, expect, it } from 'vitest'
import { frames, mount, pageOf, type TestEditor, unmountAll } from '../../../test/support/editor'
import { random } from '../../../test/support/random'
import { LongBlock } from '../../offscreen/longBlock'
import { isList } from './lists'

afterEach(unmountAll)

const SENTENCE = 'Some words that fill a line and a little more than that, so that it wraps. '
/**
 * Lengths cycle through zero to three sentences, so heights differ and an expected height is often
 * wrong. Item 4 is just "Item 4.", item 7 has three sentences.
 */
const item = (index: number) => `Item ${index}. ${SENTENCE.repeat(index % 4)}`.trim()
const list = (count: number, marker = '-') => Array.from({ length: count }, (_, i) => `${marker} ${item(i)}`).join('\n')

/**
 * The offset counts the blocks of the page: 1 where a paragraph stands before the list.
 */
function longList(editor: TestEditor, offset = 0) {
  const block = pageOf(editor).find(offset)
  if (!isList(block)) throw new Error('There is no list')
  return block
}
const items = (editor: TestEditor) => [...editor.vorna.domNode.querySelectorAll('li')]
/**
 * The child is asked, not the item, because an element with skipped contents still has a box of
 * its own. An item without a child gives undefined and counts as not laid out.
 */
const isLaidOut = (element: Element) => element.firstElementChild?.checkVisibility({ contentVisibilityAuto: true })

it('lays out only what is near the window, also in a list that has grown', async () => {
  const editor = mount(`${list(1000)}|`)
  await frames()
  expect(items(editor).filter(isLaidOut).length).toBeLessThan(200)
  // One item below the length at which the class appears: Enter makes the sixtieth.
  const short = mount(`${list(59)}|`)
  expect(short.vorna.domNode.querySelector('.vn-long-list')).toBeNull()
  await short.press('{Enter}x')
  expect(short.vorna.domNode.querySelector('.vn-long-list')).not.toBeNull()
  expect(short.disagreement()).toBeNull()
})

it('opens with more items than a call takes arguments', () => {
  expect(longList(mount('- a\n'.repeat(200_000))).length()).toBe(200_000)
})

it('leads a jump to its place, although the heights above were expected ones', async () => {
  const editor = mount(`First|\n\n${list(800)}\n\nLast`)
  const page = pageOf(editor)
  const { domNode } = editor.vorna
  const { top, bottom } = domNode.getBoundingClientRect()
  // Far down, back up, then the last item, so heights both above and below the target have been
  // guesses.
  for (const index of [402, 33, 799]) {
    const target = longList(editor, 1).find(index)?.firstContentInDescendant()
    if (!target) throw new Error(`Item ${index} is missing`)
    page.jumpTo(target)
    await frames()
    const box = target.domNode.getBoundingClientRect()
    // Half the difference of the sums is the distance between the two centres. Item 799 has too
    // little below it to reach the middle, hence the wide tolerance.
    expect(Math.abs((box.top + box.bottom - top - bottom) / 2), `${index}`).toBeLessThan(index === 799 ? 250 : 3)
  }
  await editor.press('{Control>}{Home}{/Control}')
  await frames()
  await editor.press('{Control>}{End}{/Control}')
  await frames()
  const last = page.lastChild?.domNode.getBoundingClientRect()
  expect(last?.bottom).toBeLessThan(bottom + 1)
  expect(last?.bottom).toBeGreaterThan(top)
})

it('keeps the reader at his item', async () => {
  const editor = mount(list(1000))
  const { domNode } = editor.vorna
  const page = pageOf(editor)
  await frames()
  domNode.scrollTop = domNode.scrollHeight / 2
  await frames()
  const read = () => {
    const { top } = domNode.getBoundingClientRect()
    // An item with 5 pixels or less left in view does not count. Nine letters hold a whole
    // three-digit label such as "Item 500.", so neighbours differ.
    const first = items(editor).find((element) => element.getBoundingClientRect().bottom > top + 5)
    return first?.textContent?.slice(0, 9)
  }
  const before = read()
  // The place has to be read before the content is replaced, as it is what leads back afterwards.
  const place = page.reading.readFirst()
  editor.vorna.setContent('other')
  editor.vorna.setContent(list(1000))
  if (place) page.reading.show(place)
  await frames()
  expect(read()).toBe(before)
  // A narrower page wraps the sentences anew, which changes the heights above the reader.
  domNode.style.width = '400px'
  await frames()
  expect(read()).toBe(before)
  editor.vorna.setOptions({ codeBlockLineNumbers: true }, true)
  await frames()
  expect(read()).toBe(before)
})

it('lets the caret go through as through a short one', async () => {
  const walk = async (isLong: boolean) => {
    const editor = mount(`|${list(100, '1.')}`)
    // Without the class the same list serves as the short one to compare with.
    if (!isLong) editor.vorna.domNode.querySelector('.vn-long-list')?.classList.remove('vn-long-list')
    await frames()
    const way: string[] = []
    for (const key of ['ArrowDown', 'ArrowUp', 'PageDown', 'PageDown', 'ArrowDown', 'PageUp', 'End', 'ArrowRight']) {
      for (let times = key.startsWith('Page') ? 1 : 30; times > 0; times--) await editor.press(`{${key}}`)
      const { anchor } = editor.vorna.editor.selection.getSelection() ?? {}
      way.push(`${key} ${anchor?.block.text.slice(0, 8)} ${anchor?.offset}`)
    }
    editor.destroy()
    return way
  }
  expect(await walk(true)).toEqual(await walk(false))
})

it('numbers its items as if all of them were in the page', async () => {
  const editor = mount(`|First\n\n${list(1000, '3.')}`)
  const { domNode } = editor.vorna
  const numbers = () => {
    const counted = items(editor).map((element) => {
      const step = Number(/list-item (\d+)/.exec(element.style.counterIncrement)?.[1] ?? 1)
      return { step, text: element.textContent }
    })
    let number = 2
    return counted.map(({ step, text }) => {
      number += step
      return text ? [number - 3, Number(/\d+/.exec(text)?.[0])] : []
    })
  }
  for (const share of [0, 0.5, 0.3, 1]) {
    domNode.scrollTop = share * domNode.scrollHeight
    await frames()
    for (const [number, expected] of numbers()) expect(number).toBe(expected)
    expect(items(editor).length).toBeLessThan(400)
  }
})

it.each([
  ['list', list(600)],
  ['quote', list(600).replaceAll(/^- /gm, '> ').replaceAll('\n', '\n>\n')],
])('is edited anywhere, near and far: %s', async (_, text) => {
  const editor = mount(text)
  const next = random(3)
  const { vorna } = editor
  const before = editor.markdown
  const at = (count: number) => Math.floor(next() * count)
  expect(vorna.domNode.querySelectorAll('p').length).toBeLessThan(400)
  for (let round = 0; round < 40; round++) {
    // Looked up anew in each round, since the round before may have changed or undone anything.
    const block = pageOf(editor).find(0)
    if (!(block instanceof LongBlock)) throw new Error('The block is missing')
    const item = block.find(at(block.length()))
    const content = item?.firstContentInDescendant()
    if (!item || !content) throw new Error('An item is missing')
    // 0 scrolls, 1 removes, 2 moves an item before a random one, 3 undoes and 4 types.
    const change = at(5)
    if (change === 0) vorna.domNode.scrollTop = next() * vorna.domNode.scrollHeight
    else if (change === 1) item.remove()
    else if (change === 2) item.insertInto(block, block.find(at(block.length())))
    else if (change === 3) vorna.undo()
    else {
      content.setCursor(4, 4, true)
      // Enter splits the text after the "x", "y" goes into the new part, and the arrow must lead
      // back into the first part, where "z" lands.
      await editor.press('x{Enter}y{ArrowUp}z')
      expect(content.text).toContain('z')
    }
    await frames(2)
    expect(editor.disagreement()).toBeNull()
  }
  // More undos than rounds, because typing can leave several steps. Those left over at the
  // beginning must change nothing.
  for (let steps = 200; steps > 0; steps--) vorna.undo()
  expect(editor.markdown).toBe(before)
  expect(editor.disagreement()).toBeNull()
})

it('tells screen readers the place of each item among all, also when it has grown long', async () => {
  const editor = mount(`|First\n\n${list(20)}`)
  // Elements that stand in for far items are no items and are left out.
  const places = () => items(editor).filter((item) => !item.matches('.vn-far-children'))
  const told = () => places().map((item) => [item.getAttribute('aria-posinset'), item.getAttribute('aria-setsize')])
  expect(told().flat()).not.toContain('20')
  const block = longList(editor, 1)
  editor.vorna.editor.history.asOneStep(() => {
    for (let count = 0; count < 980; count++) {
      // Each clone goes before whatever is tenth from zero at that moment, so 20 items become 1000
      // with the growth in the middle.
      block.find(10)?.clone().insertInto(block, block.find(10))
    }
  })
  await expect.poll(() => places().length).toBeLessThan(400)
  await frames()
  // Only drawn items are expected, each with its place among all children counted from one.
  const offsets = [...block.children].flatMap((item, offset) => (item.isDrawn ? [[`${offset + 1}`, '1000']] : []))
  expect(told()).toEqual(offsets)
  block.find(0)?.remove()
  await frames()
  expect(told()[0]).toEqual(['1', '999'])
  expect(told().at(-1)).toEqual(['999', '999'])
  expect(editor.disagreement()).toBeNull()
  // The first undo brings back the removed item, the second takes away all 980 clones at once.
  editor.vorna.undo()
  editor.vorna.undo()
  await frames()
  expect(told().every(([number]) => number === null)).toBe(true)
})

it('keeps the column of a caret that is out of view, and every page of keys that come at once', async () => {
  const editor = mount('- some words\n'.repeat(100))
  const block = longList(editor)
  const caretIn = () => {
    const { focusBlock, focus } = editor.vorna.editor.selection
    return `${focusBlock?.path.join('/')}:${focus?.offset}`
  }
  block.find(5)?.firstContentInDescendant()?.setCursor(3, 3, true)
  await frames()
  editor.vorna.domNode.scrollTop = 3000
  await frames()
  await editor.press('{ArrowDown}')
  expect(caretIn()).toBe('0/children/6/children/0/text:3')

  const pages = async (pause: () => Promise<void> | undefined) => {
    await editor.press('{Control>}{Home}{/Control}{ArrowRight}{ArrowRight}')
    await frames()
    for (let count = 0; count < 3; count++) {
      // Events are dispatched directly so that only the pause lies between them: without one, all
      // three come before a frame is drawn.
      editor.vorna.domNode.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown', bubbles: true }))
      await pause()
    }
    return caretIn()
  }
  expect(await pages(() => undefined)).toBe(await pages(frames))
})
