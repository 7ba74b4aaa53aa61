import { cdp } from 'vitest/browser'
import { nextFrame } from './editor'

export interface IPoint {
  x: number
  y: number
}

/** The real mouse at a point of the test's own frame. */
export async function mouse(
  step: 'press' | 'move' | 'release',
  { x, y }: IPoint,
  isHeld = step !== 'release',
  count = 1,
) {
  // The runner shows the frame somewhere in its page, and scales it.
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth, innerHeight)
  const scale = frame.width / innerWidth
  await cdp().send('Input.dispatchMouseEvent', {
    type: ({ press: 'mousePressed', move: 'mouseMoved', release: 'mouseReleased' } as const)[step],
    x: frame.x + x * scale,
    y: frame.y + y * scale,
    button: step === 'move' && !isHeld ? 'none' : 'left',
    buttons: isHeld ? 1 : 0,
    clickCount: count,
  })
  await nextFrame()
}

/** Nobody waits between the two: on a busy machine a press would become a hold. */
export const click = (point: IPoint) => Promise.all([mouse('press', point), mouse('release', point)])

export const hover = (point: IPoint) => mouse('move', point, false)

/** A point inside an element, from its upper left corner. */
export function pointOf(element: Element, right = 10, down = 5): IPoint {
  const { x, y } = element.getBoundingClientRect()
  return { x: x + right, y: y + down }
}

export function middleOf(element: Element): IPoint {
  const { width, height } = element.getBoundingClientRect()
  return pointOf(element, width / 2, height / 2)
}
