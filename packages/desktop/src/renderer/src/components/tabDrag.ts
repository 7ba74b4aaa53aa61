/**
 * Reordering tabs with the mouse: the pressed one follows the pointer, the others make room. Nothing moves in the
 * page but by transforms, so the list stays the store's, and a drop outside changes nothing.
 */
import { onBeforeUnmount, type Ref, shallowRef } from 'vue'
import { ignoreReleaseClick } from './releaseClick'

/** A press that moves less is a click. */
const TOLERANCE = 4
/** So far above or below the strip, a drop is meant for nobody. */
const REACH = 60
const SCROLL_EDGE = 20
const SCROLL_SPEED = 6

interface Drag {
  /** Places in the list. */
  from: number
  to: number
  /** All lengths are pixels of the list, which a zoomed window draws larger. */
  width: number
  shift: number
}

export function useTabDrag(strip: Ref<HTMLElement | undefined>, move: (from: number, to: number) => void) {
  const drag = shallowRef<Drag | null>(null)
  let gesture = new AbortController()

  function press(event: PointerEvent, from: number): void {
    const tab = event.currentTarget
    const list = strip.value
    if (event.button !== 0 || !(tab instanceof HTMLElement) || !list) return
    const tabs = [...(tab.parentElement?.querySelectorAll<HTMLElement>(':scope > li') ?? [])]
    const others = tabs.filter((other) => other !== tab)
    const { offsetLeft, offsetWidth: width } = tab
    const start = { x: event.clientX, scroll: list.scrollLeft }
    let pointer = event
    let frame = 0

    const follow = () => {
      const shift = (pointer.clientX - start.x) / (tab.currentCSSZoom ?? 1) + list.scrollLeft - start.scroll
      if (!drag.value && Math.abs(shift) < TOLERANCE) return
      const { top, bottom } = list.getBoundingClientRect()
      const isOutside = pointer.clientY < top - REACH || pointer.clientY > bottom + REACH
      // Whichever tab is passed by half gives way.
      let end = 0
      const passed = others.filter((other) => {
        end += other.offsetWidth
        return offsetLeft + shift > end - other.offsetWidth / 2
      })
      drag.value = { from, to: isOutside ? from : passed.length, width, shift }
    }
    /** While the pointer rests near an end of the strip. */
    const scroll = () => {
      frame = requestAnimationFrame(scroll)
      if (!drag.value) return
      const { left, right, top, bottom } = list.getBoundingClientRect()
      const { clientX: x, clientY: y } = pointer
      if (x < left || x > right || y < top || y > bottom) return
      const into = x < left + SCROLL_EDGE ? x - left - SCROLL_EDGE : Math.max(0, x - right + SCROLL_EDGE)
      if (into === 0) return
      list.scrollLeft += (into / SCROLL_EDGE) * SCROLL_SPEED
      follow()
    }
    const end = (isDrop: boolean) => {
      gesture.abort()
      const dropped = drag.value
      drag.value = null
      if (!dropped) return
      ignoreReleaseClick()
      if (isDrop && dropped.to !== from) move(from, dropped.to)
    }

    gesture.abort()
    gesture = new AbortController()
    const { signal } = gesture
    signal.addEventListener('abort', () => cancelAnimationFrame(frame))
    frame = requestAnimationFrame(scroll)
    window.addEventListener(
      'pointermove',
      (moved) => {
        pointer = moved
        follow()
      },
      { signal },
    )
    window.addEventListener('pointerup', () => end(true), { signal })
    window.addEventListener('pointercancel', () => end(false), { signal })
    window.addEventListener('blur', () => end(false), { signal })
  }
  onBeforeUnmount(() => gesture.abort())

  /** How far the tab at this place is moved while one is dragged. */
  function shiftOf(place: number): number {
    if (!drag.value) return 0
    const { from, to, width, shift } = drag.value
    if (place === from) return shift
    if (place > from && place <= to) return -width
    return place < from && place >= to ? width : 0
  }

  return { drag, press, shiftOf }
}
