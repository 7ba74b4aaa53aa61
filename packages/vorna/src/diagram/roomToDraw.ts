/**
 * The text below a drawing that is still to come is being read meanwhile. So the drawing gets the room that it took the
 * last time, at first that of most drawings. What it does not need it gives back when nobody sees it.
 */

import { findScrollContainer } from '../utils/dom'

/** By source, in pixels of the page at its own size. */
const heights = new Map<string, number>()

const heightOf = (element: HTMLElement) => element.getBoundingClientRect().height / element.currentCSSZoom

export function reserveRoom(preview: HTMLElement, source: string) {
  const height = heights.get(source)
  preview.style.setProperty('--vn-room', height ? `${height}px` : '14em')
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
  if (height < reserved) keepUntilAway(preview, reserved)
  else holdTextBelow(preview, height - reserved)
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
