/** Where a new window appears. */
import type { Bounds, Screen } from 'runtime'
import { log } from '../logger'
import { runtime } from '../runtime'

export type StoredBounds = Pick<Bounds, 'width' | 'height'> & Partial<Pick<Bounds, 'x' | 'y'>>

/** A window opens where it may when nobody can tell the screens. */
export async function knownScreens(): Promise<Screen[]> {
  try {
    return await runtime.screens()
  } catch (error) {
    log.warn('The screens are not known:', error)
    return []
  }
}

/** Linux reports work areas that panels do not respect, so there the whole display counts. */
const areaOf = (screen: Screen, platform: NodeJS.Platform): Bounds =>
  platform === 'linux' ? screen.bounds : screen.workArea

const center = (area: Bounds, { width, height }: Pick<Bounds, 'width' | 'height'>): Bounds => ({
  x: Math.ceil(area.x + (area.width - width) / 2),
  y: Math.ceil(area.y + (area.height - height) / 2),
  width,
  height,
})

/** The edges of a display belong to it. */
const contains = ({ bounds }: Screen, x: number, y: number): boolean =>
  bounds.x <= x && x <= bounds.x + bounds.width && bounds.y <= y && y <= bounds.y + bounds.height

const primary = (screens: Screen[]): Screen | undefined => screens.find((screen) => screen.isPrimary) ?? screens[0]

/** On the display that holds the given point (the window in front), else on the primary one. */
export function centerWindowOptions(
  size: Pick<Bounds, 'width' | 'height'>,
  screens: Screen[],
  near?: Pick<Bounds, 'x' | 'y'>,
  platform = process.platform,
): StoredBounds {
  const screen = (near && screens.find((candidate) => contains(candidate, near.x, near.y))) ?? primary(screens)
  return screen ? center(areaOf(screen, platform), size) : size
}

/** So far a new window stands off the one that it would cover. */
const STEP = 32

/** Beside the windows that are open: one that lies exactly over another looks like that one. */
export function besideOthers<Place extends StoredBounds>(place: Place, others: readonly Bounds[]): Place {
  const isTaken = others.some(({ x, y }) => x === place.x && y === place.y)
  if (!isTaken || place.x === undefined || place.y === undefined) return place
  return besideOthers({ ...place, x: place.x + STEP, y: place.y + STEP }, others)
}

/** Keeps a stored position unless it lies on no display any more. */
export function ensureWindowPosition(
  stored: StoredBounds,
  screens: Screen[],
  platform = process.platform,
): StoredBounds {
  const screen = primary(screens)
  if (!screen) return stored
  const area = areaOf(screen, platform)
  const { x, y, width, height } = stored
  if (x === undefined || y === undefined)
    return center(area, { width: Math.min(width, area.width), height: Math.min(height, area.height) })
  return screens.some((candidate) => contains(candidate, x, y)) ? stored : center(area, { width, height })
}
