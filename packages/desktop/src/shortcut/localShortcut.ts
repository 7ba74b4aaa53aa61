/** Shortcuts of one window: they work while its page has the keyboard. Used by the main process. */
import { PLATFORM } from '../common/platform'
import { type KeyPress, readingsOf } from './keyboardEvent'
import { areEqual, isValidKeyBinding, type KeyEvent, toKeyEvent } from './keyEvent'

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
  /** Gives the remover. True stops the key from reaching the page. */
  onKey(listener: (input: KeyInput) => boolean): () => void
  /** Whether the window tells of keys like Enter and the arrows too, which slows them down a little. */
  askNamedKeys(on: boolean): void
  on(event: 'blur', listener: () => void): unknown
  off(event: 'blur', listener: () => void): unknown
}

/** False gives the key to the page all the same. */
export type Shortcut = [accelerator: string, run: (input: KeyInput) => boolean]

const stops = new WeakMap<ShortcutWindow, () => void>()

/** Takes the place of the shortcuts that the window had. Of two with the same keys the first one works. */
export function setShortcuts(win: ShortcutWindow, shortcuts: readonly Shortcut[], platform = PLATFORM): void {
  stops.get(win)?.()
  const known = shortcuts.map(([accelerator, run]) => ({ chord: toKeyEvent(accelerator, platform), run }))
  let isAltGrActive = false
  const stop = win.onKey((input) => {
    if (platform !== 'darwin' && input.key === 'AltGraph') isAltGrActive = input.type === 'keyDown'
    if (input.type !== 'keyDown' || isCompositionInputEvent(input)) return false
    for (const pressed of readingsOf(toKeyPress(input, isAltGrActive, platform), platform)) {
      const shortcut = isValidKeyBinding(pressed) && known.find(({ chord }) => areEqual(chord, pressed))
      if (shortcut) return shortcut.run(input)
    }
    return false
  })
  // The release of AltGr goes to whichever window has the keyboard then.
  const forgetAltGr = () => {
    isAltGrActive = false
  }
  win.on('blur', forgetAltGr)
  stops.set(win, () => {
    stop()
    win.off('blur', forgetAltGr)
  })
  // Few people have shortcuts without Control and its like, so the others do not pay for them.
  win.askNamedKeys(known.some(({ chord }) => isNamedKey(chord)))
}

const isNamedKey = ({ key, ctrl, alt, meta }: KeyEvent): boolean => !ctrl && !alt && !meta && !/^f\d+$/.test(key ?? '')

const isCompositionInputEvent = ({ isComposing, key, code }: KeyInput): boolean =>
  isComposing || (key === 'Unidentified' && code !== 'Dead' && code !== 'IntlRo')

function toKeyPress(input: KeyInput, isAltGrActive: boolean, platform: string): KeyPress {
  const { type, key, code, control, alt, shift, meta, plain, isOtherScript } = input
  const isAltGraph = platform === 'darwin' ? alt : isAltGrActive || (platform === 'win32' && control && alt)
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
    getModifierState: (name) => name === 'AltGraph' && isAltGraph,
  }
}
