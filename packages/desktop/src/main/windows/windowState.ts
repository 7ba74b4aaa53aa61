/** Size and place of each editor window, for the next start. Those of the last one also count for new windows. */
import { join } from 'node:path'
import { isPlainObject } from 'es-toolkit'
import type { Win, WindowState } from 'runtime'
import { readSmallFile, writeSmallFile } from '../filesystem/smallFiles'
import { ignoreClosed } from '../ipc'
import { log } from '../logger'
import type { StoredBounds } from './placement'

interface StoredWindowState extends StoredBounds {
  state: Exclude<WindowState, 'minimized'>
}

const DEFAULT: StoredWindowState = { width: 1200, height: 800, state: 'normal' }

const fileIn = (userDataPath: string): string => join(userDataPath, 'window-state.json')

interface StoredStates extends StoredWindowState {
  /** By the names under which windows keep their tabs; the last one to close comes last. */
  windows: Record<string, StoredWindowState>
}

/** Windows that nobody brings back are forgotten after a while. */
const MOST_WINDOWS = 50

function readStates(userDataPath: string): StoredStates {
  let stored: unknown
  try {
    stored = JSON.parse(readSmallFile(fileIn(userDataPath)))
  } catch {
    // The first start, or a file that is not worth an error.
  }
  const { windows } = (stored ?? {}) as Partial<StoredStates>
  return { ...check(stored), windows: isPlainObject(windows) ? windows : {} }
}

function check(stored: unknown): StoredWindowState {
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

/** Of the window of that name, else what a new one takes. */
export function readWindowState(userDataPath: string, id = ''): StoredWindowState {
  const { windows, ...last } = readStates(userDataPath)
  return Object.hasOwn(windows, id) ? check(windows[id]) : last
}

function storeWindowState(userDataPath: string, id: string, state: StoredWindowState): void {
  const { [id]: _old, ...others } = readStates(userDataPath).windows
  const windows = Object.fromEntries([...Object.entries(others), [id, state]].slice(-MOST_WINDOWS))
  try {
    writeSmallFile(fileIn(userDataPath), JSON.stringify({ ...state, windows }))
  } catch (error) {
    log.warn('The place of the window could not be stored:', error)
  }
}

/** Follows the window until it closes. A maximised window keeps the bounds that it had before. */
export function keepWindowState(win: Win, userDataPath: string, id: string): void {
  let known = readWindowState(userDataPath, id)
  const remember = () => {
    if (win.state === 'normal') known = { ...win.bounds, state: 'normal' }
    else if (win.state !== 'minimized') known = { ...known, state: win.state }
  }
  win.on('resize', remember)
  win.on('state', remember)
  // Nothing reports that a window was moved, so ask when it may have been.
  const ask = () => win.getBounds().then(remember, ignoreClosed)
  const store = () => storeWindowState(userDataPath, id, known)
  // The application may be killed before the window closes.
  win.on('blur', () => ask().then(store))
  win.on('close-request', ask)
  win.on('closed', store)
}
