import type { Bounds, Screen } from './types'
import type { PageWindow } from './window'

/** The page must be allowed to manage windows, and does not need the focus for that. */
export async function readScreens(page: PageWindow): Promise<Screen[]> {
  const text = await page.evaluateFocused(`getScreenDetails().then(({ screens }) => JSON.stringify(screens.map((s) => ({
    bounds: { x: s.left, y: s.top, width: s.width, height: s.height },
    workArea: { x: s.availLeft, y: s.availTop, width: s.availWidth, height: s.availHeight },
    isPrimary: s.isPrimary,
  }))))`)
  return JSON.parse(String(text)) as Screen[]
}

/** Of another window, or of the screen that the window is on. */
export async function placeInMiddle(win: PageWindow, width: number, height: number, of?: Bounds): Promise<void> {
  const area =
    of ??
    ((await win.evaluate(
      '({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })',
    )) as Bounds)
  const [x, y] = [area.x + (area.width - width) / 2, area.y + (area.height - height) / 2]
  await win.setBounds({ x: Math.round(x), y: Math.round(y), width, height })
}
