/** The caret keeps in view, and the menus follow it. */
import { watch } from 'vue'
import { usePreferencesStore } from '../../../store/preferences'
import { followCaret, holdLine, scrollToCursor } from '../scrolling'
import type { ViewPlugin } from '../view'

/** Milliseconds that may lie between its clicks. */
const DOUBLE_CLICK = 500

export const caret: ViewPlugin = ({ vorna, menuState }) => {
  const preferences = usePreferencesStore()
  watch(
    () => preferences.typewriter,
    (on) => on && scrollToCursor(vorna),
  )
  watch(
    () => preferences.focus,
    () => holdLine(vorna),
    { flush: 'sync' },
  )
  // The text must not move away under the second click of a double click. With a key there is none to come.
  let pressedAt = Number.NEGATIVE_INFINITY
  const isPressed = () => performance.now() - pressedAt < DOUBLE_CLICK
  vorna.domNode.addEventListener('pointerdown', () => {
    pressedAt = performance.now()
  })
  const endPress = (event: Event) => {
    const isHeld = event instanceof KeyboardEvent && event.repeat
    if (!isHeld) pressedAt = Number.NEGATIVE_INFINITY
  }
  vorna.domNode.addEventListener('keydown', endPress, true)
  vorna.domNode.addEventListener('paste', endPress, true)
  // A dialog that closes gives the focus back, and the browser sets the caret at the start of the document.
  vorna.on('focus', () => {
    const { selection } = vorna.editor
    const live = vorna.getSelection()
    const isLost = live && selection.anchorBlock?.outMostBlock && !selection.isAt(live.anchor, live.focus)
    if (isLost && !isPressed() && selection.type === 'text') vorna.focus()
  })
  vorna.on('selection-change', (change) => {
    if (!isPressed()) followCaret(vorna, change, preferences.typewriter)
    menuState.follow(change)
  })
  return () => menuState.stop()
}
