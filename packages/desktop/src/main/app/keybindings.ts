/** What pages ask about shortcuts, and those that are recorded but not saved. */
import type { Win } from 'runtime'
import type { Keybindings } from '../../common/records'
import { app } from '../application'
import { askToSave } from '../documents/save'
import { t } from '../i18n'
import { handleMessage, onMessage, push } from '../ipc'
import { runtime } from '../runtime'

/**
 * Answers pages that ask for the shortcuts, stores edited ones and keeps those recorded in a
 * window until they are settled. A recorded message fills or clears that window's entry in
 * `unsaved`; settleRecordedKeys reads the entry later and saves through the same store function as
 * a direct save request. The handlers take `app.keybindings` once, at registration, so the
 * application must be set before.
 */
type Bindings = Map<string, string>

const toRecord = (bindings: Bindings): Keybindings => Object.fromEntries(bindings)

/** By the window in which they were recorded. */
const unsaved = new WeakMap<Win, Bindings>()

async function store(bindings: Bindings): Promise<boolean> {
  const { keybindings, menu, windowManager } = app
  const editors = windowManager.editorWindows
  const isSaved = await keybindings.setUserKeybindings(bindings, editors)
  // Menu and editor pages are refreshed whether or not saving succeeded, from the keys that are
  // active now; only the result tells the caller of a failure.
  menu.update()
  for (const win of editors) push(win, 'ov::keybindings-response', toRecord(keybindings.keys))
  return isSaved
}

export function registerKeybindings(): void {
  const { keybindings } = app
  onMessage('ov::request-keybindings', (win) => push(win, 'ov::keybindings-response', toRecord(keybindings.keys)))
  onMessage('ov::keybindings-recorded', (win, bindings) => {
    // A message without bindings withdraws what was recorded, so settling this window then asks
    // nothing.
    if (bindings) unsaved.set(win, bindings)
    else unsaved.delete(win)
  })
  handleMessage('ov::keybinding-get-pref-keybindings', () => ({
    defaultKeybindings: keybindings.getDefaultKeybindings(),
    userKeybindings: keybindings.getUserKeybindings(),
  }))
  handleMessage('ov::keybinding-save-user-keybindings', (_win, bindings) => store(bindings))
}

/** False when somebody wants to go on with shortcuts that are not saved, or they cannot be saved. */
export async function settleRecordedKeys(win: Win): Promise<boolean> {
  const bindings = unsaved.get(win)
  if (!bindings) return true
  const answer = await askToSave(win, t('preferences.keybindings.title'), t('dialog.saveChanges'))
  // Discarding lets the caller go on; any other answer than saving stops it.
  if (answer !== 'save') return answer === 'discard'
  if (await store(bindings)) return true
  await runtime.dialog.message(win, {
    type: 'error',
    message: t('preferences.keybindings.failedToSave'),
    detail: t('preferences.keybindings.saveError'),
    buttons: [t('dialog.ok')],
  })
  return false
}
