/** Size and place of the last editor window, which the next one takes. */
import { join } from 'node:path'
import type { Win, WindowState } from 'runtime'
import { readSmallFile, writeSmallFile } from '../filesystem/smallFiles'
import { log } from '../logger'
import { ignoreClosed } from './base'
import type { StoredBounds } from './placement'

interface StoredWindowState extends StoredBounds {
  state: Exclude<WindowState, 'minimized'>
}

const DEFAULT: StoredWindowState = { width: 1200, height: 800, state: 'normal' }

const fileIn = (userDataPath: string): string => join(userDataPath, 'window-state.json')

export function readWindowState(userDataPath: string): StoredWindowState {
  let stored: unknown
  try {
    stored = JSON.parse(readSmallFile(fileIn(userDataPath)))
  } catch {
    // The first start, or a file that is not worth an error.
    return DEFAULT
  }
  const { x, y, width, height, state } = (stored ?? {}) as Partial<StoredWindowState>
  if (![width, height].every((size) => Number.isInteger(size) && Number(size) > 0)) return DEFAULT
  const hasPlace = Number.isInteger(x) && Number.isInteger(y)
  return {
    ...(hasPlace && { x, y }),
    width: Number(width),
    height: Number(height),
    state: state === 'maximized' || state === 'fullscreen' ? state : 'normal',
  }
}

/** Follows the window until it closes. A maximised window keeps the bounds that it had before. */
export function keepWindowState(win: Win, userDataPath: string): void {
  let known = readWindowState(userDataPath)
  const remember = () => {
    if (win.state === 'normal') known = { ...win.bounds, state: 'normal' }
    else if (win.state !== 'minimized') known = { ...known, state: win.state }
  }
  win.on('resize', remember)
  win.on('state', remember)
  // Nothing reports that a window was moved, so ask when it may have been.
  const ask = () => win.getBounds().then(remember, ignoreClosed)
  win.on('blur', ask)
  win.on('close-request', ask)
  win.on('closed', () => {
    try {
      writeSmallFile(fileIn(userDataPath), JSON.stringify(known))
    } catch (error) {
      log.warn('The place of the window could not be stored:', error)
    }
  })
}
