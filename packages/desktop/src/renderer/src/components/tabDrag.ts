/**
 * Reordering tabs with the mouse: the pressed one follows the pointer, the others make room. Nothing moves in the
 * page but by transforms, so the list stays the store's, and a drop outside changes nothing.
 */
import { type Ref, shallowRef } from 'vue'
import { usePointerDrag } from './pointerDrag'

/** A press that moves less is a click. */
const TOLERANCE = 4
/** So far above or below the strip, a drop is meant for nobody. */
const REACH = 60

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
  const followPointer = usePointerDrag()

  function press(event: PointerEvent, from: number): void {
    const tab = event.currentTarget
    const list = strip.value
    if (event.button !== 0 || !(tab instanceof HTMLElement) || !list) return
    const tabs = [...(tab.parentElement?.querySelectorAll<HTMLElement>(':scope > li') ?? [])]
    const others = tabs.filter((other) => other !== tab)
    const { offsetLeft, offsetWidth: width } = tab
    const start = { x: event.clientX, scroll: list.scrollLeft }

    followPointer(event, {
      scroller: list,
      axis: 'x',
      follow({ clientX, clientY }) {
        const shift = (clientX - start.x) / (tab.currentCSSZoom ?? 1) + list.scrollLeft - start.scroll
        if (!drag.value && Math.abs(shift) < TOLERANCE) return false
        const { top, bottom } = list.getBoundingClientRect()
        const isOutside = clientY < top - REACH || clientY > bottom + REACH
        // Whichever tab is passed by half gives way.
        let end = 0
        const passed = others.filter((other) => {
          end += other.offsetWidth
          return offsetLeft + shift > end - other.offsetWidth / 2
        })
        drag.value = { from, to: isOutside ? from : passed.length, width, shift }
        return true
      },
      end(isDrop) {
        const to = drag.value?.to ?? from
        drag.value = null
        if (isDrop && to !== from) move(from, to)
      },
    })
  }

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
