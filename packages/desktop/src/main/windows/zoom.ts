import type { Win } from 'runtime'
import { push } from '../ipc'

const STEP = 0.125

/** The page applies the factor and stores it. */
export async function zoomWindow(win: Win, direction: 'in' | 'out'): Promise<void> {
  const factor = (await win.getZoom()) + (direction === 'in' ? STEP : -STEP)
  push(win, 'ov::window-zoom', Math.min(2, Math.max(0.5, factor)))
}
