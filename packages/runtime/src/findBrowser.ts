/** Finds the Chromium-family browser that draws the windows. */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { findInstalled, hasDisplay, isProgram, NO_DISPLAY } from './browsers.mjs'
import { findProgram } from './programs'
import { XServer } from './x11'

/** The pages are built for it; style and script features of later versions are not used. */
const OLDEST_VERSION = 130

export class BrowserMissing extends Error {
  override name = 'BrowserMissing'
}

/** Without one the browser ends at once and does not say why. */
export function requireDisplay(): void {
  if (!hasDisplay()) throw new BrowserMissing(NO_DISPLAY)
}

/** Why the browser has not started, in a sentence for the user. */
export async function explainFailure(path: string, isHeadless: boolean, reason: string): Promise<BrowserMissing> {
  const { DISPLAY, WAYLAND_DISPLAY, XDG_RUNTIME_DIR = '' } = process.env
  if (!isHeadless && process.platform === 'linux') {
    const hasWayland = WAYLAND_DISPLAY && existsSync(resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY))
    const isReached = hasWayland || (DISPLAY && (await canReach(DISPLAY)))
    if (!isReached) return new BrowserMissing(`The display ${DISPLAY || WAYLAND_DISPLAY} cannot be reached.`)
  }
  return new BrowserMissing(isBrowser(path) ? reason : `${path} is no Chromium-family browser.`)
}

const canReach = (display: string): Promise<boolean> => XServer.visit(display, async () => true).catch(() => false)

/** All of the family number their versions in four parts. Of those of Windows only the folder tells. */
export const isBrowser = (path: string): boolean =>
  process.platform === 'win32' || /\d+(?:\.\d+){3}/.test(installedVersion(path))

/** `named` (an option or the variable FOLIVANE_BROWSER) is a path, or a name that the system finds. */
export function findBrowser(named = process.env.FOLIVANE_BROWSER): string {
  if (named) {
    const path = isProgram(named) ? named : findProgram(named)
    if (path) return path
    throw new BrowserMissing(`The browser named in the settings, ${named}, is not a program that can be started.`)
  }
  const found = findInstalled()
  if (found) return found
  throw new BrowserMissing(
    'No Chromium-family browser was found. Install Chromium, Google Chrome or Microsoft Edge, or name the program in the variable FOLIVANE_BROWSER.',
  )
}

/** "Chrome/156.0.1.2" or "Chromium 156.0.1.2 built on …" as a record of name and version. */
export function readProduct(text: string): Record<string, string> {
  const [, name, version] = /([\w ]+?)[ /](\d+(?:\.\d+)+)/.exec(text) ?? []
  return name && version ? { [name]: version } : {}
}

/** Starts the program, so it costs some 50 ms. */
export function installedVersion(path: string): string {
  if (process.platform === 'win32') {
    // There the program would open a window; its folder is named after the version.
    const folder = readdirSync(dirname(path)).find((name) => /^\d+(\.\d+){3}$/.test(name))
    return folder ? `${basename(path, '.exe')} ${folder}` : ''
  }
  try {
    return execFileSync(path, ['--version'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], timeout: 3000 })
  } catch {
    return ''
  }
}

/** Throws a message for the user when the running browser, "Chrome/156.0.1.2", is too old. */
export function checkVersion(product: string, path: string): void {
  const major = Number(/\/(\d+)\./.exec(product)?.[1] ?? 0)
  if (major >= OLDEST_VERSION) return
  throw new BrowserMissing(
    `${path} is ${product || 'an unknown browser'}; version ${OLDEST_VERSION} or later of a Chromium-family browser is needed.`,
  )
}
