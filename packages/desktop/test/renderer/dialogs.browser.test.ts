/*
 * Mounts the initials dialog afresh for each test and drives it as a user would, by bus prompts
 * and real key presses. The bridge is imported first because modules of the page may need its
 * globals as they load. Focus in the field is the sign that the dialog is open, and keys typed
 * before that would go elsewhere.
 */
import './fakeBridge'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type App, createApp } from 'vue'
import { bus } from '../../src/renderer/src/bus'
import ReviewInitials from '../../src/renderer/src/components/dialogs/reviewInitials.vue'
import { i18n } from '../../src/renderer/src/i18n'
import '../../src/renderer/src/styles/controlKit.css'
import { main } from './fakeBridge'

let app: App
beforeEach(() => {
  main.reset()
  setActivePinia(createPinia())
  app = createApp(ReviewInitials).use(i18n)
  app.mount(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  app.unmount()
  bus.all.clear()
  document.body.replaceChildren()
})

const $ = (selector: string) => document.querySelector<HTMLElement>(selector)
const hasFocus = () => document.activeElement?.className

test('initials that cannot be saved say why', async () => {
  const chosen: string[] = []
  bus.emit('review-initials-prompt', (initials: string) => chosen.push(initials))
  await expect.poll(hasFocus).toBe('field initials-input')
  const reasons: boolean[] = []
  // The field holds a space, then " a", " a ", " a b", and " a " again. A space alone and a space
  // between letters bring up the alert; spaces at the ends do not, and Enter hands over "A".
  for (const key of [' ', 'a', ' ', 'b', '{Backspace}']) {
    await userEvent.keyboard(key)
    reasons.push($('[role=alert]') !== null)
  }
  expect(reasons).toEqual([true, false, false, true, false])
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => chosen).toEqual(['A'])
})

test('the menu bar is bright again after a dialog that opened twice in a moment', async () => {
  // It hangs on the root element, beyond the reach of the clean-up that empties the body, so the
  // test removes it itself.
  const menuBar = document.documentElement.appendChild(document.createElement('runtime-surface'))
  const isDimmed = () => getComputedStyle(menuBar).getPropertyValue('--rt-bar-filter') !== ''
  for (const _ of [1, 2]) {
    bus.emit('review-initials-prompt', undefined)
    await expect.poll(hasFocus).toBe('field initials-input')
    expect(isDimmed()).toBe(true)
    await userEvent.keyboard('{Escape}')
  }
  await expect.poll(isDimmed).toBe(false)
  menuBar.remove()
})
