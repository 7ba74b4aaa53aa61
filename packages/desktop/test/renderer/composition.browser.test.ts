/*
 * Feeds synthetic composition and key events to the real browser page and checks what gets
 * through. The listeners that followCompositions puts up serve both tests, so it runs once, ahead
 * of them, and each test has to leave no composition open for the next.
 */
import { expect, test } from 'vitest'
import { afterComposition, followCompositions } from '../../src/renderer/src/util/composition'

const tell = (type: string) => dispatchEvent(new CompositionEvent(type))
const nextTask = () => new Promise((resolve) => setTimeout(resolve))

followCompositions()

test('a change waits for the last syllable of those that begin in the moment in which another ends', async () => {
  let isChanged = false
  tell('compositionstart')
  afterComposition(() => {
    isChanged = true
  })
  tell('compositionend')
  tell('compositionstart')
  // A start follows the end within the same task, so one full task must pass before the change may
  // count as held back.
  await nextTask()
  expect(isChanged).toBe(false)
  tell('compositionend')
  await nextTask()
  expect(isChanged).toBe(true)
})

test('the Escape that gives up a composition closes nothing, the next one does', () => {
  const heard: string[] = []
  for (const type of ['keydown', 'keyup']) document.addEventListener(type, () => heard.push(type))
  const press = (type: string, isComposing: boolean) =>
    document.body.dispatchEvent(new KeyboardEvent(type, { code: 'Escape', isComposing, bubbles: true }))
  press('keydown', true)
  // This keyup no longer says that it is composing, yet it must stay unheard, since it belongs to
  // the swallowed keydown.
  press('keyup', false)
  expect(heard).toEqual([])
  press('keydown', false)
  press('keyup', false)
  expect(heard).toEqual(['keydown', 'keyup'])
})
