/** Shortcuts for any keyboard layout. Both processes load this; each has a layout of its own. */
export { getAcceleratorFromKeyboardEvent, isCompositionEvent } from './keyboardEvent'
export { setKeyboardLayout } from './keyboardLayout'
export { canBePressed, isEqualAccelerator, isValidAccelerator } from './keyEvent'
export { type KeyInput, type Shortcut, setShortcuts } from './localShortcut'
