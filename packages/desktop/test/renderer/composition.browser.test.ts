import { expect, test } from 'vitest'
import { afterComposition, followCompositions } from '../../src/renderer/src/util/composition'

const tell = (type: string) => dispatchEvent(new CompositionEvent(type))
const nextTask = () => new Promise((resolve) => setTimeout(resolve))

test('a change waits for the last syllable of those that begin in the moment in which another ends', async () => {
  followCompositions()
  let isChanged = false
  tell('compositionstart')
  afterComposition(() => {
    isChanged = true
  })
  tell('compositionend')
  tell('compositionstart')
  await nextTask()
  expect(isChanged).toBe(false)
  tell('compositionend')
  await nextTask()
  expect(isChanged).toBe(true)
})
