/** Shortcuts of one window: they work while its page has the keyboard. Used by the main process. */
import { PLATFORM } from '../common/platform'
import { type KeyPress, readingsOf } from './keyboardEvent'
import { setKeyboardLayout } from './keyboardLayout'
import { areEqual, isValidAccelerator, isValidKeyBinding, type KeyEvent, toKeyEvent } from './keyEvent'

/** A key as the desktop tells of it before the page sees it. */
export interface KeyInput {
  type: string
  key: string
  code: string
  keyCode?: number
  control: boolean
  alt: boolean
  shift: boolean
  meta: boolean
  isComposing: boolean
  isAutoRepeat?: boolean
  plain?: string
  isOtherScript?: boolean
}

/** What is needed of a window. */
interface ShortcutWindow {
  readonly isDestroyed: boolean
  readonly title: string
  /** Gives the remover. True stops the key from reaching the page. */
  onKey(listener: (input: KeyInput) => boolean): () => void
  /** Whether the window tells of keys like Enter and the arrows too, which slows them down a little. */
  askNamedKeys(on: boolean): void
  on(event: 'blur' | 'closed', listener: () => void): unknown
  off(event: 'blur' | 'closed', listener: () => void): unknown
}

/** A truthy result keeps the key from the page. */
type ShortcutCallback = (input: KeyInput) => unknown

interface Shortcut {
  eventStamp: KeyEvent
  callback: ShortcutCallback
  enabled: boolean
}

/** In the order of registration. */
interface ShortcutList {
  shortcuts: Shortcut[]
  isAltGrActive: boolean
  removeListener(): void
}

const windowsWithShortcuts = new WeakMap<ShortcutWindow, ShortcutList>()

function convertFromInputEvent(input: KeyInput, isAltGrActive = false, platform = PLATFORM): KeyPress {
  const { type, key, code, control, alt, shift, meta, plain, isOtherScript } = input
  const isAltGraph = (): boolean => {
    if (platform === 'darwin') return alt
    return isAltGrActive || (platform === 'win32' && control && alt)
  }
  return {
    type: type.toLowerCase(),
    key,
    code,
    ctrlKey: control,
    altKey: alt,
    shiftKey: shift,
    metaKey: meta,
    plain,
    isOtherScript,
    getModifierState: (name) => name === 'AltGraph' && isAltGraph(),
  }
}

const isCompositionInputEvent = ({ isComposing, key, code }: KeyInput): boolean =>
  isComposing || (key === 'Unidentified' && code !== 'Dead' && code !== 'IntlRo')

function keyPressed(list: ShortcutList, input: KeyInput, platform: string): boolean {
  if (platform !== 'darwin' && input.key === 'AltGraph') list.isAltGrActive = input.type === 'keyDown'
  if (input.type !== 'keyDown' || isCompositionInputEvent(input)) return false
  for (const chord of readingsOf(convertFromInputEvent(input, list.isAltGrActive, platform), platform)) {
    if (!isValidKeyBinding(chord)) continue
    const shortcut = list.shortcuts.find(({ eventStamp, enabled }) => enabled && areEqual(eventStamp, chord))
    if (shortcut) return Boolean(shortcut.callback(input))
  }
  return false
}

function listen(win: ShortcutWindow, platform: string): ShortcutList {
  const stop = win.onKey((input) => keyPressed(list, input, platform))
  // The release of AltGr goes to whichever window has the keyboard then.
  const onBlur = () => {
    list.isAltGrActive = false
  }
  const list: ShortcutList = {
    shortcuts: [],
    isAltGrActive: false,
    removeListener() {
      stop()
      win.off('blur', onBlur)
      win.off('closed', list.removeListener)
    },
  }
  win.on('blur', onBlur)
  win.on('closed', list.removeListener)
  windowsWithShortcuts.set(win, list)
  return list
}

function checkAccelerator(accelerator: string, { title }: ShortcutWindow): void {
  if (isValidAccelerator(accelerator)) return
  const { stack } = new Error(`"${accelerator}" is not a valid accelerator (window "${title}").`)
  console.error(stack)
}

const isFunctionKey = (key: string | null): boolean => /^f\d+$/.test(key ?? '')

/** Few people have shortcuts without Control and its like, so the others do not pay for them. */
function askForKeys(win: ShortcutWindow, { shortcuts }: ShortcutList): void {
  const isNamedKey = ({ key, ctrl, alt, meta }: KeyEvent) => !ctrl && !alt && !meta && !isFunctionKey(key)
  win.askNamedKeys(shortcuts.some(({ eventStamp }) => isNamedKey(eventStamp)))
}

const isText = (value: unknown): value is string => typeof value === 'string'

/** The same chord twice gives two shortcuts, of which the first works. Throws when it names no chord here. */
function register(
  win: ShortcutWindow,
  accelerator: string | readonly unknown[],
  callback: ShortcutCallback,
  platform = PLATFORM,
): void {
  if (!win || !accelerator || !callback) throw new Error('Invalid state: all arguments must be non-null.')
  if (!isText(accelerator)) {
    for (const one of accelerator.filter(isText)) register(win, one, callback, platform)
    return
  }
  checkAccelerator(accelerator, win)
  const list = windowsWithShortcuts.get(win) ?? listen(win, platform)
  list.shortcuts.push({ eventStamp: toKeyEvent(accelerator, platform), callback, enabled: true })
  askForKeys(win, list)
}

/** Takes one shortcut away, the first of those with this chord. */
function unregister(win: ShortcutWindow, accelerator: string | readonly unknown[], platform = PLATFORM): void {
  if (!win) throw new Error('Invalid state: "win" must be non-null.')
  if (win.isDestroyed) return
  if (!isText(accelerator)) {
    for (const one of accelerator.filter(isText)) unregister(win, one, platform)
    return
  }
  checkAccelerator(accelerator, win)
  const list = windowsWithShortcuts.get(win)
  if (!list) return
  const chord = toKeyEvent(accelerator, platform)
  const at = list.shortcuts.findIndex(({ eventStamp }) => areEqual(eventStamp, chord))
  if (at === -1) return
  list.shortcuts.splice(at, 1)
  askForKeys(win, list)
  if (list.shortcuts.length === 0) unregisterAll(win)
}

function isRegistered(win: ShortcutWindow, accelerator: string, platform = PLATFORM): boolean {
  checkAccelerator(accelerator, win)
  const list = windowsWithShortcuts.get(win)
  if (!list) return false
  const chord = toKeyEvent(accelerator, platform)
  return list.shortcuts.some(({ eventStamp }) => areEqual(eventStamp, chord))
}

function unregisterAll(win: ShortcutWindow): void {
  windowsWithShortcuts.get(win)?.removeListener()
  windowsWithShortcuts.delete(win)
}

const setEnabled = (win: ShortcutWindow, enabled: boolean): void => {
  for (const shortcut of windowsWithShortcuts.get(win)?.shortcuts ?? []) shortcut.enabled = enabled
}

export const localShortcut = {
  register,
  unregister,
  isRegistered,
  unregisterAll,
  enableAll: (win: ShortcutWindow): void => setEnabled(win, true),
  disableAll: (win: ShortcutWindow): void => setEnabled(win, false),
  setKeyboardLayout,
}
