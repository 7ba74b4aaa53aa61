/**
 * Files and folders that are dragged within the tree, or onto the text, which gets a link. The pointer is followed
 * and not the browser's own drag: that begins with the smallest movement and takes the caret from the text.
 */
import { shallowRef } from 'vue'
import { path } from '../../services/bridge'
import { usePointerDrag } from '../pointerDrag'

/** A press that moves less is a click. */
const TOLERANCE = 10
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
  const followPointer = usePointerDrag()

  function press(start: PointerEvent, { pathname, name }: Dragged, scroller: HTMLElement | undefined): void {
    if (start.button !== 0) return
    let pointer = start
    let opening: ReturnType<typeof setTimeout> | undefined

    const canTake = (folder: string | null): folder is string =>
      folder !== null && folder !== path.dirname(pathname) && folder !== pathname && !folder.startsWith(`${pathname}/`)
    const below = () => document.elementFromPoint(pointer.clientX, pointer.clientY)
    followPointer(start, {
      scroller,
      follow(moved) {
        pointer = moved
        const { clientX: x, clientY: y } = moved
        if (!drag.value && Math.hypot(x - start.clientX, y - start.clientY) < TOLERANCE) return false
        const element = below()
        const folder = element && folderAt(element)
        const target = canTake(folder) ? folder : null
        if (target !== drag.value?.target) {
          clearTimeout(opening)
          if (target !== null) opening = setTimeout(() => open(target), OPENING_DELAY)
        }
        const zoom = scroller?.currentCSSZoom ?? 1
        drag.value = { pathname, name, x: x / zoom, y: y / zoom, target }
        return true
      },
      end(isDrop) {
        clearTimeout(opening)
        const dropped = drag.value
        drag.value = null
        if (!isDrop || !dropped) return
        const text = below()?.closest('.source-code, .editor-component')
        if (dropped.target !== null) move(pathname, dropped.target)
        else if (text) dropOnText(below() ?? text, dropped, pointer)
      },
    })
  }

  return { drag, press }
}
