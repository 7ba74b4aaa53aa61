// @ts-check
/**
 * The Chromium-family browsers of this machine. Plain JavaScript without packages: a fresh clone looks for one before
 * anything is installed or built.
 */
import { accessSync, closeSync, constants, openSync, readSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, join } from 'node:path'

const COMMANDS = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'chromium-browser',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
]
const LINUX_FILES = ['/usr/lib/chromium/chromium', '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge']
const FLATPAKS = ['org.chromium.Chromium', 'com.google.Chrome', 'com.microsoft.Edge', 'com.brave.Browser']

/**
 * The system hands a clicked link to the browser of that name that runs, be it ours. So those that people seldom have
 * for the web come first.
 */
const MAC_APPS = ['Chromium', 'Google Chrome for Testing', 'Google Chrome', 'Microsoft Edge', 'Brave Browser']

const WINDOWS_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA']
const WINDOWS_FILES = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
]

/** @returns {string[]} */
function candidates() {
  const { env, platform } = process
  if (platform === 'win32')
    return WINDOWS_FILES.flatMap((file) =>
      WINDOWS_FOLDERS.flatMap((name) => (env[name] ? `${env[name]}\\${file}` : [])),
    )
  if (platform === 'darwin')
    return MAC_APPS.flatMap((app) =>
      ['/', homedir()].map((folder) => join(folder, `Applications/${app}.app/Contents/MacOS/${app}`)),
    )
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  return [
    ...COMMANDS.flatMap((command) => folders.map((folder) => join(folder, command))),
    ...LINUX_FILES,
    '/snap/bin/chromium',
    ...FLATPAKS.flatMap((id) =>
      ['/var/lib', join(homedir(), '.local/share')].map((folder) => join(folder, 'flatpak/exports/bin', id)),
    ),
  ]
}

/** @param {string} path */
export function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/**
 * The start of a program that is a script; of any other nothing.
 *
 * @param {string} path
 */
function readScript(path) {
  // Most are programs of some hundred megabytes: only a script tells more in its first lines.
  const start = Buffer.alloc(2000)
  try {
    const file = openSync(path, 'r')
    readSync(file, start)
    closeSync(file)
  } catch {
    // It may be started but not read, which no script allows.
  }
  const text = start.toString('latin1')
  return text.startsWith('#!') ? text : ''
}

/**
 * Some browsers are packaged in a confinement: of the user's hidden folders they see only their own, and of the rest
 * not all. Gives that folder; null for a browser that sees what its user sees. Some distributions hide a confined one
 * behind a small script under the usual name.
 *
 * @param {string} path
 */
export function ownFolder(path) {
  const real = realpathSync(path)
  const script = readScript(real)
  const snap = /^\/snap\/|\/snapd?$/.test(real) ? basename(path) : /\/snap\/bin\/([\w-]+)/.exec(script)?.[1]
  if (snap) return join(homedir(), 'snap', snap, 'common')
  const flatpak = /flatpak run\b.*?\s(\w+(?:\.[\w-]+){2,})/.exec(script)?.[1]
  return flatpak ? join(homedir(), '.var/app', flatpak, 'data') : null
}

/** Undefined when there is none. One in a confinement is taken only when there is no other. */
export function findInstalled() {
  const found = candidates().filter(isProgram)
  return found.find((path) => !ownFolder(path)) ?? found[0]
}

export const NO_DISPLAY =
  'There is no display to open a window on: neither DISPLAY nor WAYLAND_DISPLAY is set. Start the application from a desktop session.'

/** Whether windows can be seen somewhere. */
export function hasDisplay({ DISPLAY, WAYLAND_DISPLAY } = process.env) {
  return process.platform !== 'linux' || Boolean(DISPLAY || WAYLAND_DISPLAY)
}
