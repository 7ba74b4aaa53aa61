/**
 * Files and folders that are dragged within the tree, or onto the text, which gets a link. The pointer is followed
 * and not the browser's own drag: that begins with the smallest movement and takes the caret from the text.
 */
import { onBeforeUnmount, shallowRef } from 'vue'
import { path } from '../../services/bridge'
import { ignoreReleaseClick } from '../releaseClick'

/** A press that moves less is a click. */
const TOLERANCE = 10
const SCROLL_EDGE = 24
const SCROLL_SPEED = 8
/** Over a folder that is closed, it opens after this time in milliseconds. */
const OPENING_DELAY = 700

interface Dragged {
  pathname: string
  name: string
}
interface DragActions {
  /** The folder that would take the entry if it were dropped on this element. */
  folderAt(element: Element): string | null
  open(folder: string): void
  move(from: string, folder: string): void
}

/** As the text wants it: from the folder of its own document, if that has one. */
function linkTo({ pathname, name }: Dragged): string {
  const address = globalThis.DIRNAME ? path.relative(globalThis.DIRNAME, pathname) : pathname
  const title = name.replace(/\.[^.]+$/, '').replace(/[[\]\\]/g, '\\$&')
  return `[${title}](${encodeURI(address).replace(/[()]/g, (sign) => (sign === '(' ? '%28' : '%29'))})`
}

function dropOnText(element: Element, entry: Dragged, { clientX, clientY }: PointerEvent): void {
  const dataTransfer = new DataTransfer()
  dataTransfer.setData('text/plain', linkTo(entry))
  element.dispatchEvent(new DragEvent('drop', { dataTransfer, clientX, clientY, bubbles: true, cancelable: true }))
}

export function useEntryDrag({ folderAt, open, move }: DragActions) {
  /** `x` and `y` are the pointer's place, for styles. */
  const drag = shallowRef<(Dragged & { x: number; y: number; target: string | null }) | null>(null)
  let gesture = new AbortController()

  function press(event: PointerEvent, { pathname, name }: Dragged, scroller: HTMLElement | undefined): void {
    if (event.button !== 0) return
    const start = event
    let pointer = event
    let opening: ReturnType<typeof setTimeout> | undefined

    const canTake = (folder: string | null): folder is string =>
      folder !== null && folder !== path.dirname(pathname) && folder !== pathname && !folder.startsWith(`${pathname}/`)
    const below = () => document.elementFromPoint(pointer.clientX, pointer.clientY)
    function follow(): void {
      const { clientX: x, clientY: y } = pointer
      if (!drag.value && Math.hypot(x - start.clientX, y - start.clientY) < TOLERANCE) return
      const element = below()
      const folder = element && folderAt(element)
      const target = canTake(folder) ? folder : null
      if (target !== drag.value?.target) {
        clearTimeout(opening)
        if (target !== null) opening = setTimeout(() => open(target), OPENING_DELAY)
      }
      const zoom = scroller?.currentCSSZoom ?? 1
      drag.value = { pathname, name, x: x / zoom, y: y / zoom, target }
    }
    let frame = 0
    /** While the pointer rests near the upper or the lower end. */
    function scroll(): void {
      frame = requestAnimationFrame(scroll)
      if (!drag.value || !scroller) return
      const { left, right, top, bottom } = scroller.getBoundingClientRect()
      const { clientX: x, clientY: y } = pointer
      if (x < left || x > right || y < top || y > bottom) return
      const into = y < top + SCROLL_EDGE ? y - top - SCROLL_EDGE : Math.max(0, y - bottom + SCROLL_EDGE)
      if (into === 0) return
      scroller.scrollTop += (into / SCROLL_EDGE) * SCROLL_SPEED
      follow()
    }
    function end(isDrop: boolean): void {
      gesture.abort()
      const dropped = drag.value
      drag.value = null
      if (!dropped) return
      ignoreReleaseClick()
      if (!isDrop) return
      const text = below()?.closest('.source-code, .editor-component')
      if (dropped.target !== null) move(pathname, dropped.target)
      else if (text) dropOnText(below() ?? text, dropped, pointer)
    }

    gesture.abort()
    gesture = new AbortController()
    const { signal } = gesture
    signal.addEventListener('abort', () => {
      cancelAnimationFrame(frame)
      clearTimeout(opening)
    })
    frame = requestAnimationFrame(scroll)
    const listen = <Type extends keyof WindowEventMap>(type: Type, handle: (event: WindowEventMap[Type]) => void) =>
      window.addEventListener(type, handle, { signal, capture: true })
    listen('pointermove', (moved) => {
      pointer = moved
      follow()
    })
    listen('pointerup', () => end(true))
    listen('pointercancel', () => end(false))
    listen('blur', () => end(false))
    listen('keydown', (key) => {
      if (key.key !== 'Escape' || !drag.value) return
      key.preventDefault()
      key.stopPropagation()
      end(false)
    })
  }
  onBeforeUnmount(() => gesture.abort())

  return { drag, press }
}
