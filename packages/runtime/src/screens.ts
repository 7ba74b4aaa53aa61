import type { Screen } from './types'
import type { PageWindow } from './window'

/** The page must be allowed to manage windows, and does not need the focus for that. */
export async function readScreens(page: PageWindow): Promise<Screen[]> {
  const text = await page.evaluateFocused(`getScreenDetails().then(({ screens }) => JSON.stringify(screens.map((s) => ({
    bounds: { x: s.left, y: s.top, width: s.width, height: s.height },
    workArea: { x: s.availLeft, y: s.availTop, width: s.availWidth, height: s.availHeight },
    scaleFactor: s.devicePixelRatio,
    isPrimary: s.isPrimary,
  }))))`)
  return JSON.parse(String(text)) as Screen[]
}
