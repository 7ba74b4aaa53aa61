/*
 * Turns the pointer's height over a block into a place above or below it, and moves a line element
 * to that edge of the block.
 */
import type { Parent } from '../block/base/parent'
import { verticalPositionInRect } from '../utils'

/** Where something that is dragged will stand: above or below a block. */
export interface IDropPlace {
  target: Parent
  position: 'up' | 'down'
}

export const dropPlaceAt = (event: MouseEvent, target: Parent): IDropPlace => ({
  target,
  position: verticalPositionInRect(event, target.domNode.getBoundingClientRect()),
})

export function showDropPlace(line: HTMLElement, place: IDropPlace | null) {
  if (!place) return line.remove()
  if (!line.isConnected) document.body.append(line)
  const { left, top, bottom, width } = place.target.domNode.getBoundingClientRect()
  // Read after the append, since a detached element reports no zoom; at zoom 2 a left of 100 is
  // written as 50px.
  const zoom = line.currentCSSZoom
  Object.assign(line.style, {
    left: `${left / zoom}px`,
    width: `${width / zoom}px`,
    top: `${(place.position === 'up' ? top : bottom) / zoom}px`,
  })
}
