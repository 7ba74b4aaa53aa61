/*
 * Checks both halves of the bus: page listeners with their ids, and engine events whose list of
 * listeners changes during a call.
 */
import { expect, it, vi } from 'vitest'
import { EventCenter } from './eventCenter'

it('attaches a page listener once, and detaches it by its id', () => {
  const center = new EventCenter()
  const listener = vi.fn()
  const id = center.attachDOMEvent(document, 'click', listener)
  // The same four values again register nothing; with capture added it is another registration, so
  // one click calls the listener twice.
  expect(center.attachDOMEvent(document, 'click', listener)).toBe('')
  expect(center.attachDOMEvent(document, 'click', listener, true)).not.toBe('')
  expect(new EventCenter().attachDOMEvent(document, 'keydown', listener)).not.toBe(id)
  document.body.click()
  expect(listener).toHaveBeenCalledTimes(2)

  expect(center.detachDOMEvent('')).toBe(false)
  center.detachDOMEvent(id)
  document.body.click()
  // Two calls from before and one from the capturing registration that is left.
  expect(listener).toHaveBeenCalledTimes(3)
  center.detachAllDomEvents()
  document.body.click()
  expect(listener).toHaveBeenCalledTimes(3)
})

it('calls those who listened when an event began', () => {
  const center = new EventCenter()
  const calls: string[] = []
  const late = () => calls.push('late')
  const leaving = () => calls.push('leaving')
  center.on('focus', () => {
    calls.push('first')
    center.on('focus', late)
    center.off('focus', leaving)
  })
  center.on('focus', leaving)
  center.once('focus', () => calls.push('once'))
  center.emit('focus')
  // "leaving" is still called though "first" has taken it off, and "late" has to wait for the next
  // event.
  expect(calls).toEqual(['first', 'leaving', 'once'])
  calls.length = 0
  center.emit('focus')
  expect(calls).toEqual(['first', 'late'])
})
