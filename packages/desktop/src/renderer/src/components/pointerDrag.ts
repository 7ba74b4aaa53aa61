import { onBeforeUnmount } from 'vue'

/** Pixels from the end of a list within which it scrolls, and the most that it does so in one frame. */
const EDGE = 24
const SPEED = 8

interface Gesture {
  /** The pointer has moved, or what lies under it has scrolled. True once the press has become a drag. */
  follow(pointer: PointerEvent): boolean
  /** Only for a drag. One that is given up is no drop. */
  end(isDrop: boolean): void
  /** Scrolls along the axis while the pointer is near an end of it. */
  scroller?: HTMLElement
  axis?: 'x' | 'y'
}

function scrollNear({ clientX: x, clientY: y }: PointerEvent, scroller: HTMLElement, axis: 'x' | 'y'): boolean {
  const { left, right, top, bottom } = scroller.getBoundingClientRect()
  if (x < left || x > right || y < top || y > bottom) return false
  const [at, start, end] = axis === 'x' ? [x, left, right] : [y, top, bottom]
  const into = at < start + EDGE ? at - start - EDGE : Math.max(0, at - end + EDGE)
  scroller[axis === 'x' ? 'scrollLeft' : 'scrollTop'] += (into / EDGE) * SPEED
  return into !== 0
}

/** After a drag, the release of the pointer is no click. */
function ignoreReleaseClick(): void {
  const stop = (click: MouseEvent): void => click.stopPropagation()
  window.addEventListener('click', stop, { capture: true, once: true })
  // Over another element than the pressed one, none follows.
  setTimeout(() => window.removeEventListener('click', stop, { capture: true }))
}

/** Follows the pointer from a press on, wherever it goes. */
export function usePointerDrag() {
  let listening = new AbortController()
  onBeforeUnmount(() => listening.abort())

  return (press: PointerEvent, { follow, end, scroller, axis = 'y' }: Gesture): void => {
    let pointer = press
    let isDrag = false
    let frame = 0
    const scroll = () => {
      frame = requestAnimationFrame(scroll)
      if (isDrag && scroller && scrollNear(pointer, scroller, axis)) isDrag = follow(pointer)
    }
    const finish = (isDrop: boolean) => {
      listening.abort()
      if (!isDrag) return
      ignoreReleaseClick()
      end(isDrop)
    }

    listening.abort()
    listening = new AbortController()
    const { signal } = listening
    signal.addEventListener('abort', () => cancelAnimationFrame(frame))
    frame = requestAnimationFrame(scroll)
    const listen = <Type extends keyof WindowEventMap>(type: Type, handle: (event: WindowEventMap[Type]) => void) =>
      window.addEventListener(type, handle, { signal, capture: true })
    listen('pointermove', (moved) => {
      pointer = moved
      isDrag = follow(moved)
    })
    listen('pointerup', () => finish(true))
    listen('pointercancel', () => finish(false))
    listen('blur', () => finish(false))
    listen('keydown', (key) => {
      if (key.key !== 'Escape' || !isDrag) return
      key.preventDefault()
      key.stopPropagation()
      finish(false)
    })
  }
}
