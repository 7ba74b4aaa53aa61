/**
 * A drawing that is still to come gets the room that it took the last time, at first what its source lets expect. The
 * text below stays in its place: what differs a little is put right only when nobody sees it, and much only where nobody
 * reads or writes on meanwhile.
 */

import type { DiagramType } from '../types'
import { findScrollContainer } from '../utils/dom'
import { likelyHeight } from './likelyHeight'

/** The part of its room that a drawing can miss, or leave, and still looks well in it. */
const LITTLE = 0.25

/** By source, in pixels of the page at its own size. */
const heights = new Map<string, number>()

/** Ends with the first sign that somebody is at work since the room was reserved. */
const rests = new WeakMap<HTMLElement, AbortController>()

const heightOf = (element: HTMLElement) => element.getBoundingClientRect().height / element.currentCSSZoom

export function reserveRoom(preview: HTMLElement, type: DiagramType, source: string) {
  const height = heights.get(source) ?? likelyHeight(type, source, preview.clientWidth || 600)
  preview.style.setProperty('--vn-room', `${height}px`)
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
  const isNear = Math.abs(height - reserved) < reserved * LITTLE
  if (isNear || (isAtWork && height < reserved)) keepUntilAway(preview, reserved)
  else if (height > reserved) holdTextBelow(preview, height - reserved)
}

function keepUntilAway(preview: HTMLElement, height: number) {
  preview.style.setProperty('--vn-room', `${height}px`)
  preview.classList.add('vn-keeps-room')
  const observer = new IntersectionObserver(([entry]) => {
    if (entry?.isIntersecting) return
    observer.disconnect()
    preview.classList.remove('vn-keeps-room')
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
