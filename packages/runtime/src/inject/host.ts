/**
 * Runs in a world of its own in every window: the page can neither see nor call it. It stands in for
 * what the system would do around a page: keys before the page, menus, boxes, and what happens to the
 * window.
 */
import type { ContextMenuInfo } from '../types'
import boxCss from './box.css?inline'
import { showBox } from './boxView'
import { Chooser } from './chooserView'
import { type FromHost, HOST_BINDING, type MenuChange, type MenuEntry, type ToHost } from './contract'
import { HeldKeys } from './heldKeys'
import { type KeyRoad, watchKeys } from './keys'
import menuCss from './menu.css?inline'
import { MenuBar } from './menuBar'
import { MenuStack } from './menuStack'
import { Speaker } from './speaker'
import { createSurface, element, type Surface, setScheme, whenRootExists } from './surface'

const post = (globalThis as unknown as Record<string, (message: string) => void>)[HOST_BINDING]

/** How long most files take to open. */
const OPENING = 150

if (post && window === window.top) start((message) => post(JSON.stringify(message)))

function start(tell: (message: FromHost) => void): void {
  const menus = createSurface(menuCss)
  const boxes = createSurface(boxCss)
  const speaker = new Speaker(menus)
  const stack = new MenuStack(menus, speaker)
  const bar = new MenuBar(menus, stack, speaker, (key) => tell({ t: 'menu-click', key }))
  const pointer = { x: 0, y: 0 }
  /** The last context menu was asked for by the keyboard, which then goes on in it. */
  let isByKey = false
  /** Everything that a menu shows now, by key. */
  let shown: MenuEntry[][] = []
  let chooser: Chooser | null = null

  let leaving: ReturnType<typeof setTimeout> | undefined
  const closeChooser = () => {
    clearTimeout(leaving)
    leaving = undefined
    chooser?.close()
    chooser = null
  }
  /**
   * The page shows the chosen file in the meantime. A screen reader says what the focus comes back to, which would
   * still have the name of the last file.
   */
  const leaveChooser = (isChosen: boolean) => {
    if (isChosen) leaving = setTimeout(closeChooser, OPENING)
    else closeChooser()
  }

  const receive = (message: ToHost): void => {
    if (leaving !== undefined && /^(?:box|chooser|popup|shield)$/.test(message.t)) closeChooser()
    switch (message.t) {
      case 'bar':
        shown = [message.items ?? []]
        speaker.words = message.words
        bar.show(message.items)
        return
      case 'menu-change':
        for (const entries of shown) applyChanges(entries, message.changes)
        bar.change(message.changes)
        stack.change(message.changes)
        return
      case 'popup': {
        const { id, items, x, y } = message
        const [left, top] = [x ?? pointer.x, y ?? pointer.y]
        shown = [...shown.slice(0, 1), items]
        stack.open(
          items,
          { left, top, right: left, bottom: top, side: 'below' },
          {
            chosen: ({ key }) => tell({ t: 'menu-click', key }),
            closed: () => tell({ t: 'popup-closed', id }),
          },
          isByKey,
        )
        return
      }
      case 'box': {
        const { id, options, isAlone } = message
        stack.close()
        showBox(boxes, options, {
          answer: (answer) => tell({ t: 'box-answer', id, answer }),
          ...(isAlone && { resize: (width, height) => tell({ t: 'box-size', width, height }) }),
        })
        return
      }
      case 'chooser':
        stack.close()
        chooser = new Chooser(boxes, message.id, message.options, message.isAlone ?? false, tell)
        chooser.show(message.folder)
        return
      case 'chooser-folder':
        if (chooser?.id === message.id) chooser.show(message.folder)
        return
      case 'chooser-fault':
        if (chooser?.id === message.id) chooser.fail(message.text)
        return
      case 'chooser-close':
        if (chooser?.id === message.id) leaveChooser(message.isChosen)
        return
      case 'shield':
        stack.close()
        shield(boxes, message.on)
        return
      case 'zoom':
        whenRootExists(() => {
          document.documentElement.style.zoom = String(message.factor)
        })
        return
      case 'pressed':
        held.pressNext()
        return
      case 'named-keys':
        keys.asksNamed = message.on
        return
      case 'scheme':
        setScheme(message.scheme)
    }
  }
  Object.assign(globalThis, { rtHost: { receive: (text: string) => receive(JSON.parse(text) as ToHost) } })
  tell({ t: 'hello' })
  addEventListener('DOMContentLoaded', () => tell({ t: 'loaded', hasFocus: document.hasFocus() }), { once: true })

  const held = new HeldKeys(tell)
  const keys: KeyRoad = {
    tell,
    asksNamed: false,
    modal: (event) => {
      if (!stack.isOpen) return boxes.root.querySelector('dialog[open]') !== null
      stack.key(event)
      event.preventDefault()
      event.stopImmediatePropagation()
      return true
    },
    holds: (event) => held.take(event),
    bar: (event) => bar.key(event),
  }
  watchKeys(keys)
  watchWindow(tell)
  const closeMenus = () => stack.close()
  addEventListener('blur', (event) => event.target === window && closeMenus(), true)
  addEventListener('resize', closeMenus)
  addEventListener(
    'contextmenu',
    (event) => {
      isByKey = event instanceof PointerEvent && event.pointerType === ''
    },
    true,
  )
  // After the page's own listeners: one that cancels the event shows a menu of its own, or wants none.
  addEventListener('contextmenu', (event) => {
    if (!event.defaultPrevented) reportContextMenu(event, tell)
  })
  addEventListener(
    'mousedown',
    (event) => {
      pointer.x = event.clientX
      pointer.y = event.clientY
    },
    true,
  )
  for (const type of ['click', 'auxclick', 'submit']) addEventListener(type, keepPage, true)
  addEventListener('mouseup', pasteInTextOnly)
  // The main process decides whether the window closes: the question reaches it, never the user.
  addEventListener('beforeunload', (event) => {
    event.preventDefault()
    event.returnValue = 'x'
  })
}

/**
 * On Linux the middle button pastes what was selected last. The browser does so wherever it is released, at the caret:
 * a tab that is closed with it would write into the text.
 */
function pasteInTextOnly(event: MouseEvent): void {
  const { button, target } = event
  const isText = target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))
  if (button === 1 && !isText) event.preventDefault()
}

/**
 * Where a link or a form leads, the page decides. The browser would open a window of its own for a middle click and
 * for one with Shift or Ctrl, and load it before anybody can look at it.
 */
function keepPage(event: Event): void {
  if (event.isTrusted && (event.type === 'submit' || event.composedPath().some(isLink))) event.preventDefault()
}

/** Also in a drawing, and an area of a picture. */
function isLink(node: EventTarget): boolean {
  return node instanceof Element && /^(?:a|area)$/i.test(node.localName)
}

/** An empty dialog makes the page inert while a dialog of the system is open for its window. */
function shield({ root }: Surface, on: boolean): void {
  const old = root.querySelector<HTMLDialogElement>('.shield')
  if (old && !on) {
    // Gives the focus back to where somebody was typing; removing alone would lose it.
    old.close()
    old.remove()
  } else if (on && !old) {
    const cover = element('dialog', { class: 'shield' })
    cover.addEventListener('cancel', (event) => event.preventDefault())
    root.append(cover)
    cover.showModal()
  }
}

function applyChanges(entries: MenuEntry[], changes: MenuChange[]): void {
  for (const entry of entries) {
    const change = changes.find(({ key }) => key === entry.key)
    if (change) Object.assign(entry, change)
    if (entry.submenu) applyChanges(entry.submenu, changes)
  }
}

function watchWindow(tell: (message: FromHost) => void): void {
  const place = () => `${screenX},${screenY}`
  let lastPlace = place()
  // Nothing reports that a window was moved; the pointer comes back to the page after most moves.
  const checkPlace = () => {
    if (lastPlace === place()) return
    lastPlace = place()
    tell({ t: 'resize' })
  }
  addEventListener('focus', (event) => event.target === window && tell({ t: 'focus', on: true }), true)
  addEventListener('blur', (event) => event.target === window && tell({ t: 'focus', on: false }), true)
  addEventListener('resize', () => tell({ t: 'resize' }))
  document.addEventListener('visibilitychange', () => tell({ t: 'resize' }))
  document.addEventListener('mouseover', checkPlace, { passive: true })
  if (document.hasFocus()) tell({ t: 'focus', on: true })

  addEventListener('beforeprint', () => tell({ t: 'printing', on: true }))
  addEventListener('afterprint', () => tell({ t: 'printing', on: false }))

  const dark = matchMedia('(prefers-color-scheme: dark)')
  tell({ t: 'dark', on: dark.matches })
  dark.addEventListener('change', () => tell({ t: 'dark', on: dark.matches }))
}

function reportContextMenu(event: MouseEvent, tell: (message: FromHost) => void): void {
  if (!event.isTrusted) return
  event.preventDefault()
  const path = event.composedPath().filter((node): node is Element => node instanceof Element)
  const field = path.find((node) => node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement)
  const target = path[0]
  const isEditable = field
    ? !(field as HTMLInputElement).readOnly
    : target instanceof HTMLElement && target.isContentEditable
  const selectionText = field
    ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
    : String(getSelection() ?? '')
  const info: ContextMenuInfo = {
    x: event.clientX,
    y: event.clientY,
    isEditable,
    isFormField: field !== undefined,
    isSpellchecked: target instanceof HTMLElement && target.spellcheck,
    selectionText,
    classPath: path.flatMap((node) => [...node.classList]),
    hasImage: target instanceof HTMLImageElement,
    // A page can have more to copy than selected text: it says so when it is asked.
    canCut: isEditable && (selectionText !== '' || document.queryCommandEnabled('cut')),
    canCopy: selectionText !== '' || document.queryCommandEnabled('copy'),
  }
  tell({ t: 'context-menu', info })
}
