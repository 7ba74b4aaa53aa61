/** The keyboard layout of the system, read when it is first needed and after each change. */
import { rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { Worker } from 'node:worker_threads'
import type { KeyMap, LayoutRecord } from '../../shortcut/keyboardLayout'
import { handleMessage, onMessage } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'

export interface KeyboardInfo {
  layout: LayoutRecord | null
  /** Empty where the system tells no layout: without a display, or without the native reader. */
  keymap: KeyMap
}

type LayoutService = typeof import('native-keymap')

const load = createRequire(import.meta.url)
let service: LayoutService | null | undefined

/** Compiled where the application is installed, so it can be missing. */
function layoutService(): LayoutService | null {
  if (service !== undefined) return service
  try {
    service = load('native-keymap') as LayoutService
  } catch {
    log.info('The keyboard layout cannot be read: keys are taken for those of the US layout.')
    service = null
  }
  return service
}

/** In a thread of its own: the reader would keep the process from ending for as long as it listens. */
function followLayoutService(changed: () => void): void {
  if (!layoutService()) return
  const source = `const { parentPort } = require('node:worker_threads')
    require(${JSON.stringify(load.resolve('native-keymap'))}).onDidChangeKeyboardLayout(() => parentPort.postMessage(null))`
  new Worker(source, { eval: true })
    .on('message', changed)
    .on('error', (error) => log.warn('Changes of the keyboard layout are not followed:', error))
    .unref()
}

let currentKeyboardInfo: KeyboardInfo | null = null

function loadKeyboardInfo(): KeyboardInfo {
  const reader = layoutService()
  currentKeyboardInfo = { layout: reader?.getCurrentKeyboardLayout() ?? null, keymap: reader?.getKeyMap() ?? {} }
  return currentKeyboardInfo
}

export const getKeyboardInfo = (): KeyboardInfo => currentKeyboardInfo ?? loadKeyboardInfo()

/** One switch of the layout can be reported several times. */
const SETTLE_TIME = 150

let follow: ((info: KeyboardInfo) => void) | undefined
let settling: NodeJS.Timeout | undefined

function layoutChanged(): void {
  clearTimeout(settling)
  settling = setTimeout(() => {
    settling = undefined
    follow?.(loadKeyboardInfo())
  }, SETTLE_TIME)
}

/** The callback gets each new layout once it has settled. */
export function followKeyboardLayout(changed: (info: KeyboardInfo) => void): void {
  if (!follow) followLayoutService(layoutChanged)
  follow = changed
}

/**
 * Looks for changes that the system does not report: on X11 only a switch between the layouts of one map
 * is told, not a new map. Call when a window gets the focus.
 */
export function checkKeyboardLayout(): void {
  if (!follow || settling) return
  const layout = layoutService()?.getCurrentKeyboardLayout() ?? null
  if (!isDeepStrictEqual(layout, getKeyboardInfo().layout)) layoutChanged()
}

export function registerKeyboardListeners(): void {
  handleMessage('ov::keybinding-get-keyboard-info', () => ({ ...getKeyboardInfo() }))
  onMessage('ov::keybinding-debug-dump-keyboard-info', async () => {
    const file = join(tmpdir(), 'orvella_keyboard_info.json')
    try {
      // Everybody may write into that folder: what stands there under the name could be a link to another file.
      await rm(file, { force: true })
      await writeFile(file, JSON.stringify(getKeyboardInfo(), null, 2), { flag: 'wx' })
      await runtime.shell.openPath(file)
    } catch (error) {
      log.error('Error dumping keyboard information:', error)
    }
  })
}
