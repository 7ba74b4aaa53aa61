/** Keys before the page sees them. */
import type { KeyInput } from '../types'
import { type FromHost, SYNC_URL, UNREAD_EVENT } from './contract'
import { followLayout, layoutOf } from './layout'

const isMac = /^Mac/.test(navigator.platform)

/**
 * Keys that would make the browser act around the page: open windows, reload, print, search, walk the
 * history. They keep reaching the page. No editing key stands here, because it would lose its effect.
 * Named by the legacy key code, as the browser itself looks them up; the code of a letter or digit is
 * its character.
 */
const CODES: Record<string, number> = {
  Tab: 9,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  Home: 36,
  Left: 37,
  Right: 39,
  Delete: 46,
  Plus: 187,
  Minus: 189,
  NumPlus: 107,
  NumMinus: 109,
  Comma: 188,
  OpenBracket: 219,
  CloseBracket: 221,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`F${at + 1}`, 112 + at])),
}

const BROWSER_KEYS: Record<string, string> = isMac
  ? {
      '': 'F1 F3 F5 F6 F7 F11 F12',
      meta: 'N T W R P S O F G J D U L K E Y 0 1 2 3 4 5 6 7 8 9 Plus Minus NumPlus NumMinus OpenBracket CloseBracket',
      'shift+meta': 'N T W R P S O F G J D B A Delete OpenBracket CloseBracket',
      'alt+meta': 'I J C U B F L R',
      ctrl: 'Tab PageUp PageDown',
      'ctrl+shift': 'Tab',
    }
  : {
      '': 'F1 F3 F5 F6 F7 F10 F11 F12',
      ctrl: 'N T W R P S O F G H J D U L K E M Tab PageUp PageDown 0 1 2 3 4 5 6 7 8 9 Plus Minus NumPlus NumMinus F4 F5',
      'ctrl+shift': 'N T W R P S O G I J C B A D M Q E H Tab Delete Plus Minus NumPlus NumMinus F5',
      shift: 'Escape F3 F5 F6 F7',
      alt: 'Left Right Home D E F',
      'alt+shift': 'A B I T',
    }

const browserKeys = new Set(
  Object.entries(BROWSER_KEYS).flatMap(([modifiers, keys]) =>
    keys.split(' ').map((key) => `${modifiers}:${CODES[key] ?? key.charCodeAt(0)}`),
  ),
)

/** Keys of some keyboards that say "back", "reload", "search" …, whatever is held with them. */
const isNavigationKey = ({ keyCode }: KeyboardEvent): boolean => keyCode >= 166 && keyCode <= 172

function isBrowserKey(event: KeyboardEvent): boolean {
  if (isNavigationKey(event)) return true
  const modifiers = [
    event.ctrlKey && 'ctrl',
    event.altKey && 'alt',
    event.shiftKey && 'shift',
    event.metaKey && 'meta',
  ].filter(Boolean)
  return browserKeys.has(`${modifiers.join('+')}:${event.keyCode}`)
}

function toInput(event: KeyboardEvent): KeyInput {
  return {
    type: event.type === 'keyup' ? 'keyUp' : 'keyDown',
    key: event.key,
    code: event.code,
    keyCode: event.keyCode,
    control: event.ctrlKey,
    shift: event.shiftKey,
    alt: event.altKey,
    meta: event.metaKey,
    isAutoRepeat: event.repeat,
    isComposing: event.isComposing,
    ...layoutOf(event),
  }
}

/** The page waits for the answer, so only keys that can be shortcuts are asked about. */
function isStopped(event: KeyboardEvent): boolean {
  const request = new XMLHttpRequest()
  try {
    request.open('POST', `${SYNC_URL}key`, false)
    request.send(JSON.stringify(toInput(event)))
    if (request.responseText === 'null') return false
    dispatchEvent(new CustomEvent(UNREAD_EVENT, { detail: request.responseText }))
    return true
  } catch (error) {
    console.error(`Shortcuts need ${SYNC_URL} among the page's connect-src:`, error)
    return false
  }
}

const MODIFIERS = new Set([
  'Control',
  'Shift',
  'Alt',
  'Meta',
  'AltGraph',
  'CapsLock',
  'NumLock',
  'OS',
  'Hyper',
  'Super',
])

export interface KeyRoad {
  tell(message: FromHost): void
  /** The application has shortcuts among the keys that are no characters. */
  asksNamed: boolean
  /** A menu or box that is open takes every key. */
  modal?(event: KeyboardEvent): boolean
  /** The page cannot take it yet. */
  holds?(event: KeyboardEvent): boolean
  /** Keys of the menu bar, after the application's own. */
  bar?(event: KeyboardEvent): boolean
}

export function watchKeys(road: KeyRoad): void {
  const stop = (event: KeyboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const onKey = (event: KeyboardEvent) => {
    if (event.type === 'keydown') followLayout(event)
    if (event.key === 'AltGraph') road.tell({ t: 'key', input: toInput(event) })
    // An editing command of a menu arrives as a key without a name. The page shall hear of the command alone.
    if (event.key === '') {
      event.stopImmediatePropagation()
      return
    }
    if (event.type === 'keydown' && isBrowserKey(event)) event.preventDefault()
    if (road.modal?.(event)) return
    if (road.holds?.(event)) {
      stop(event)
      return
    }
    const isShortcut =
      event.type === 'keydown' &&
      !MODIFIERS.has(event.key) &&
      (event.ctrlKey ||
        event.altKey ||
        event.metaKey ||
        /^F\d+$/.test(event.key) ||
        (road.asksNamed && (event.key.length > 1 || /^(Numpad\d|Space)$/.test(event.code))))
    if ((isShortcut && isStopped(event)) || road.bar?.(event)) stop(event)
  }
  addEventListener('keydown', onKey, true)
  addEventListener('keyup', onKey, true)
  watchZoomGesture(road.tell)
}

/**
 * Control and the wheel would zoom the page in the browser's own way as well. The listener is always there:
 * one that is set when Control goes down comes too late while the page is busy, and never when that happened
 * in another window. Only the first step of each scrolling waits for it.
 */
function watchZoomGesture(tell: (message: FromHost) => void): void {
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey) return
    event.preventDefault()
    if (event.deltaY !== 0) tell({ t: 'zoom-gesture', direction: event.deltaY < 0 ? 'in' : 'out' })
  }
  addEventListener('wheel', onWheel, { capture: true, passive: false })
}
