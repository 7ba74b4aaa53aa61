import { desktop } from './bridge'

/** The lists of the control kit, which places them as if nothing were enlarged, read the factor in their styles. */
export function zoomPage(factor: number): void {
  desktop.frame.setZoomFactor(factor)
  document.documentElement.style.setProperty('--pageZoom', String(factor))
}
