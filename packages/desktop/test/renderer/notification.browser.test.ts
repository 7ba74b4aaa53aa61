/*
 * Shows toasts in a real page and looks at their cards, their order and what becomes of their
 * promises. notify() adds a card, and a click or the clock takes it away again. The clock is a
 * fake one that wait() moves on, so times can be checked exactly. Each test leaves an empty page
 * behind for the next.
 */
import './fakeBridge'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NotificationOptions } from '../../src/common/records'
import { notification } from '../../src/renderer/src/services/notification'

/** Of the toasts' own clock. */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const cards = () => [...document.querySelectorAll<HTMLElement>('.ov-notification')]
const click = (card: HTMLElement, selector: string) => card.querySelector<HTMLElement>(selector)?.click()

/** What became of the toast's promise. */
function show(options: NotificationOptions) {
  // An object, so that the caller sees the value change after show() has returned. It stays 'open'
  // as long as the promise is unsettled.
  const outcome = { value: 'open' }
  notification.notify(options).then(
    () => (outcome.value = 'confirmed'),
    () => (outcome.value = 'closed'),
  )
  // The newest card comes first in the document, so this is the one just shown.
  return { card: cards()[0]!, outcome }
}

beforeEach(() => {
  // Only these two are replaced; animation frames and the rest of the page keep real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(async () => {
  notification.clear()
  // Runs while the clock is still fake, giving closing cards the time they need to leave the page.
  await wait(120)
  vi.useRealTimers()
})

test.for([
  ['the card', false, '.left-text', 'confirmed'],
  ['the close icon', false, '.close', 'closed'],
  ['the card of a toast with a confirm button', true, '.left-text', 'open'],
  ['its confirm button', true, '.confirm', 'confirmed'],
  ['its close icon', true, '.close', 'closed'],
] as const)('a click on %s', async ([, showConfirm, selector, expected]) => {
  const { card, outcome } = show({ title: 'Title', message: 'Message', showConfirm })
  // It must be cancelable, or defaultPrevented would stay false whatever the toast does.
  const press = new MouseEvent('mousedown', { bubbles: true, cancelable: true })
  card.querySelector(selector)?.dispatchEvent(press)
  // Else the document would lose the focus.
  expect(press.defaultPrevented).toBe(true)
  click(card, selector)
  await wait(0)
  expect(outcome.value).toBe(expected)
  await wait(120)
  expect(cards()).toHaveLength(expected === 'open' ? 1 : 0)
})

test('the pointer keeps a toast open; without it the time runs in full', async () => {
  const { card, outcome } = show({ message: 'Message', time: 150 })
  await wait(100)
  card.dispatchEvent(new MouseEvent('mousemove'))
  // 300 ms have now passed, twice the toast's time, yet the pointer has kept it open.
  await wait(200)
  expect(cards()).toHaveLength(1)
  card.dispatchEvent(new MouseEvent('mouseleave'))
  // Another 100 ms after leaving. Had the time gone on from the 100 ms before the pointer came, it
  // would have ended by now.
  await wait(100)
  expect(cards()).toHaveLength(1)
  await wait(150)
  expect(cards()).toHaveLength(0)
  // Running out of time settles the promise neither way.
  expect(outcome.value).toBe('open')
})

test.for([1, 2])('older toasts stand above the newest, ten pixels apart, in a window zoomed by %d', async (zoom) => {
  document.documentElement.style.zoom = `${zoom}`
  for (const message of ['first', 'second', 'third']) show({ message, time: 0 })
  const gaps = () => {
    const [newest, second, oldest] = cards().map((card) => card.getBoundingClientRect())
    // Each gap runs from the bottom of the older card to the top of the newer one below it. The
    // page's zoom scales it, so 10 becomes 20 at a zoom of 2.
    return [newest!.top - second!.bottom, second!.top - oldest!.bottom]
  }
  await expect.poll(gaps).toEqual([expect.closeTo(10 * zoom), expect.closeTo(10 * zoom)])
  document.documentElement.style.zoom = ''
})

test('markup stays, scripts and foreign addresses go', () => {
  const { card } = show({
    message:
      '<b onclick="x()">bold</b><script>x()</script><a href="javascript:x()">bad</a><a href="https://a.b">good</a>',
  })
  expect(card.querySelector('.left-text b')?.outerHTML).toBe('<b>bold</b>')
  expect(card.querySelector('script')).toBeNull()
  // The bad link keeps its element but loses its href, hence the null.
  expect([...card.querySelectorAll('a')].map((link) => link.getAttribute('href'))).toEqual([null, 'https://a.b'])
})

test('what is told again takes the place of the first notice, and a question does not', async () => {
  for (const showConfirm of [false, false, true, true]) show({ message: 'Message', showConfirm })
  show({ message: 'Another' })
  await wait(120)
  // One for the repeated notice, two for the questions and one for the other message.
  expect(cards()).toHaveLength(4)
})

test('a newer toast on the same topic takes the place of the older one', async () => {
  show({ message: 'There is an update', topic: 'update', showConfirm: true })
  show({ message: 'Something else' })
  show({ message: 'There is none', topic: 'update' })
  await wait(120)
  // The newest stands first. The older update notice is gone although it had a confirm button,
  // because the topic decides here.
  expect(cards().map((card) => card.querySelector('.left-text')?.textContent)).toEqual([
    'There is none',
    'Something else',
  ])
})
