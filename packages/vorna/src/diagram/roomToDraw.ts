/**
 * A drawing that is still to come gets the room that it took the last time, at first that of most drawings. What it does
 * not need it gives back at once, but where somebody reads or writes on meanwhile, only when nobody sees it: the text
 * below stays in its place.
 */

import { findScrollContainer } from '../utils/dom'

/** By source, in pixels of the page at its own size. */
const heights = new Map<string, number>()

/** Ends with the first sign that somebody is at work since the room was reserved. */
const rests = new WeakMap<HTMLElement, AbortController>()

const heightOf = (element: HTMLElement) => element.getBoundingClientRect().height / element.currentCSSZoom

export function reserveRoom(preview: HTMLElement, source: string) {
  const height = heights.get(source)
  preview.style.setProperty('--vn-room', height ? `${height}px` : '14em')
  const rest = new AbortController()
  rests.set(preview, rest)
  for (const sign of ['beforeinput', 'pointerdown', 'wheel'])
    document.addEventListener(sign, () => rest.abort(), { capture: true, passive: true, signal: rest.signal })
}

/** After the drawing has arrived. */
export async function returnRoom(preview: HTMLElement, source: string) {
  if (!preview.style.getPropertyValue('--vn-room')) return
  await preview
    .querySelector('img')
    ?.decode()
    .catch(() => {})
  const reserved = Number.parseFloat(getComputedStyle(preview).minHeight)
  preview.style.removeProperty('--vn-room')
  const height = heightOf(preview)
  if (height) heights.set(source, height)
  const rest = rests.get(preview)
  const isAtWork = rest?.signal.aborted
  rest?.abort()
  if (height > reserved) holdTextBelow(preview, height - reserved)
  else if (isAtWork) keepUntilAway(preview, reserved)
}

function keepUntilAway(preview: HTMLElement, height: number) {
  preview.style.setProperty('--vn-room', `${height}px`)
  const observer = new IntersectionObserver(([entry]) => {
    if (entry?.isIntersecting) return
    observer.disconnect()
    preview.style.removeProperty('--vn-room')
  })
  observer.observe(preview)
}

/** What begins above the window grows upwards. */
function holdTextBelow(preview: HTMLElement, growth: number) {
  const scroller = findScrollContainer(preview.parentElement ?? preview)
  const { top, bottom } = preview.getBoundingClientRect()
  const window = scroller.getBoundingClientRect()
  const end = bottom - growth * scroller.currentCSSZoom
  if (top < window.top && window.top < end && end < window.bottom) scroller.scrollTop += growth
}
