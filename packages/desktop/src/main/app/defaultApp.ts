/** Whether Markdown files open here when the user double-clicks them, and how to make it so. */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { Win } from 'runtime'
import { PRODUCT } from '../../common/product'
import { app } from '../application'
import { applicationFolder } from '../environment'
import { t } from '../i18n'
import { handleMessage } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'

/** Content types whose handler is read and set. */
const MARKDOWN_TYPES = ['net.daringfireball.markdown']

/**
 * Arguments after the script arrive in `run` as an array. The system hands back a Core Foundation
 * reference, which must be cast to an object before it can be unwrapped into a plain string.
 */
const READ_SCRIPT = `ObjC.import('CoreServices')
function run([type]) {
  const handler = $.LSCopyDefaultRoleHandlerForContentType($(type), $.kLSRolesAll)
  return handler ? ObjC.unwrap(ObjC.castRefToObject(handler)) : ''
}`
/**
 * The first argument is the application's id, the others are content types. One status for each
 * type comes back, joined by commas; 0 means success.
 */
const SET_SCRIPT = `ObjC.import('CoreServices')
function run([handler, ...types]) {
  return types.map((type) => $.LSSetDefaultRoleHandlerForContentType($(type), $.kLSRolesAll, $(handler))).join(',')
}`

/**
 * "set" means that the application can do it itself, "settings" that the user has to do it in the
 * system's own settings.
 */
function defaultAppSupport(platform = process.platform): 'none' | 'set' | 'settings' {
  if (platform === 'darwin') return 'set'
  return platform === 'win32' ? 'settings' : 'none'
}

/**
 * No shell takes part, so the arguments need no quoting. A script that fails rejects the promise.
 */
async function jxa(script: string, args: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)('osascript', ['-l', 'JavaScript', '-e', script, ...args])
  // `osascript` ends its output with a line break, which would spoil the comparison with the id.
  return stdout.trim()
}

/** Null when nobody can tell. */
async function isDefaultMarkdownApp(): Promise<boolean | null> {
  if (process.platform !== 'darwin') return null
  try {
    // The first content type alone decides.
    return (await jxa(READ_SCRIPT, MARKDOWN_TYPES.slice(0, 1))) === PRODUCT.appId
  } catch (error) {
    log.warn('Could not read the default Markdown app:', error)
    // Not false: the prompt at the start asks on a definite false, and so stays away after a
    // failed reading.
    return null
  }
}

/**
 * True once the system confirms it, false after a failure or when no confirmation comes in time,
 * null where the application cannot set it itself, also after the settings page was opened.
 */
async function makeDefaultMarkdownApp(): Promise<boolean | null> {
  const support = defaultAppSupport()
  if (support === 'settings') await runtime.shell.openExternal('ms-settings:defaultapps')
  if (support !== 'set') return null
  try {
    const status = await jxa(SET_SCRIPT, [PRODUCT.appId, ...MARKDOWN_TYPES])
    // The statuses are just logged; what counts is what the system reports below.
    log.info(`Set default Markdown app (OSStatus per type: ${status})`)
  } catch (error) {
    log.error('Could not set the default Markdown app:', error)
    return false
  }
  // The system takes a moment to agree.
  for (let attempt = 0; attempt < 10; attempt++) {
    // Looks before it waits, so a quick change costs no delay. Ten rounds of 200 ms make about 2
    // seconds, besides the time of the scripts. Null counts as "not yet".
    if (await isDefaultMarkdownApp()) return true
    await sleep(200)
  }
  return false
}

/** Only an installed application can be a default; a checkout has the sources beside it. */
const isPackaged = (): boolean => !existsSync(join(applicationFolder, 'src'))

/** Asked at most once per user. */
export async function askToBecomeDefault(win: Win): Promise<void> {
  const { preferences } = app
  // These checks cost little and come before a script is started.
  if (!isPackaged() || defaultAppSupport() !== 'set' || !preferences.getItem('askToBeDefaultMarkdownApp')) return
  // The script takes time, and the window may have closed meanwhile.
  if ((await isDefaultMarkdownApp()) !== false || win.isDestroyed) return
  const { response } = await runtime.dialog.message(win, {
    type: 'question',
    message: t('defaultApp.prompt.message'),
    detail: t('defaultApp.prompt.detail'),
    buttons: [t('defaultApp.prompt.makeDefault'), t('defaultApp.prompt.notNow')],
    defaultId: 0,
    cancelId: 1,
  })
  // Stored after either answer, and before the slow attempt. The early returns above leave the
  // setting as it is, so a later start can still ask.
  preferences.setItem('askToBeDefaultMarkdownApp', false)
  if (response === 0) await makeDefaultMarkdownApp()
}

export function registerDefaultAppHandlers(): void {
  // `isDefault` may be null, which a page must tell apart from false.
  handleMessage('ov::default-app-status', async () => ({
    support: defaultAppSupport(),
    isDefault: await isDefaultMarkdownApp(),
  }))
  handleMessage('ov::default-app-set', makeDefaultMarkdownApp)
}
