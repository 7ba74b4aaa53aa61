/*
 * Mounts preference panes and the key recorder in a real browser, works them with user input and
 * checks both the page and the messages that reach the fake main process. Each test starts from a
 * reset bridge and a new Pinia, mounts a component through show, and leaves its teardown in the
 * shared variable end for the closing hook. Many expectations poll, because the page follows a
 * change only after Vue has rendered. The bridge is imported first, since modules are evaluated in
 * the order of their imports.
 */
import './fakeBridge'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type Component, createApp, h, nextTick, shallowReactive } from 'vue'
import { i18n, locale } from '../../src/renderer/src/i18n'
import KeybindingsPane from '../../src/renderer/src/prefComponents/keybindingsPane.vue'
import KeyInputDialog from '../../src/renderer/src/prefComponents/keyInputDialog.vue'
import Pane from '../../src/renderer/src/prefComponents/pane.vue'
import PreferenceContainer from '../../src/renderer/src/prefComponents/preferenceContainer.vue'
import { usePreferencesStore } from '../../src/renderer/src/store/preferences'
import { main } from './fakeBridge'

/**
 * A no-op until show is called for the first time, so the closing hook can call it without a
 * check.
 */
let end = () => {}
beforeEach(() => {
  main.reset()
  // Has to happen before a store is used or a pane is mounted: show installs only i18n in the app,
  // so stores are found through the active Pinia.
  setActivePinia(createPinia())
})
// The arrow function reads end when the test is over. Passing end itself would register the
// initial no-op for good.
afterEach(() => end())

/**
 * Spreads the props inside the render function, so a reactive object is read at each render and a
 * later change reaches the component. Only the latest teardown is kept: a second call in one test
 * would leave the first app mounted.
 */
function show(view: Component, props: object): HTMLElement {
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(() => h(view, { ...props })).use(i18n)
  app.mount(root)
  end = () => {
    app.unmount()
    root.remove()
  }
  return root
}

it("offers a width of one's own, and knows a preset again when it is typed", async () => {
  const preferences = usePreferencesStore()
  const root = show(Pane, { name: 'editor' })
  const field = () => root.querySelector<HTMLInputElement>('input[aria-label="Max width"]')
  const choice = () => root.querySelector('.pref-select-item .el-select__placeholder')?.textContent
  await expect.poll(() => [choice(), field()]).toEqual(['Standard', null])
  preferences.editorLineWidth = '85%'
  await expect.poll(() => [choice(), field()?.value]).toEqual(['Custom', '85%'])

  // This text is refused with a hint. The single message expected at the end shows that neither it
  // nor the direct assignment of 85% to the store was sent.
  await userEvent.fill(field() as HTMLElement, '12 p')
  await expect.poll(() => root.textContent).toContain('Write a whole number with its unit')
  await userEvent.fill(field() as HTMLElement, '1000px')
  await expect.poll(() => [choice(), field()]).toEqual(['Wide', null])
  expect(main.messages('ov::set-user-preference')).toEqual([[{ editorLineWidth: '1000px' }]])
})

it('stores the style sheet when it is left, also by closing the window or the pane', async () => {
  const root = show(Pane, { name: 'theme' })
  const box = () => root.querySelector('textarea') as HTMLTextAreaElement
  await userEvent.fill(box(), 'a {}')
  expect(main.messages('ov::set-user-preference')).toEqual([])
  // Closing a window fires pagehide. It is dispatched by hand here, because the page has to live
  // on for the rest of the test.
  dispatchEvent(new Event('pagehide'))
  await userEvent.fill(box(), 'b {}')
  end()
  // The app is already unmounted, which was the second way to leave the box, so the closing hook
  // must find nothing to do.
  end = () => {}
  expect(main.messages('ov::set-user-preference')).toEqual([[{ customCss: 'a {}' }], [{ customCss: 'b {}' }]])
})

it('records chords, with Enter and Escape among them, and takes the plain ones for itself', async () => {
  const committed: Array<string | null> = []
  // An id opens the dialog and null closes it. Committing sets null, as the dialog's owner would,
  // so the next recording starts from a closed dialog.
  const props = shallowReactive({
    showWithId: null as string | null,
    onCommit: (accelerator: string | null) => {
      committed.push(accelerator)
      props.showWithId = null
    },
    findHolder: (accelerator: string) => (accelerator === 'ctrl+s' ? 'Save' : undefined),
  })
  show(KeyInputDialog, props)
  // Collects keys that bubble up to the window. It has to stay empty, or a shortcut that is being
  // recorded could also set off something outside the dialog.
  const leaked: string[] = []
  const listen = ({ key }: KeyboardEvent) => leaked.push(key)
  addEventListener('keydown', listen)
  const field = () => document.querySelector<HTMLInputElement>('.key-input-wrapper input')
  // Waits for the focus before it presses anything, because userEvent.keyboard types into whatever
  // element is focused and early keys would miss the field.
  const record = async (...chords: string[]) => {
    props.showWithId = 'file.print'
    await nextTick()
    await expect.poll(() => document.activeElement === field()).toBe(true)
    for (const chord of chords) await userEvent.keyboard(chord)
  }

  await record('{Enter}')
  // With Shift, Enter is recorded; alone, it confirms, which commits shift+enter. Likewise
  // Control+Escape is recorded on the next line, but the bare Escape gives it up and commits null.
  await record('{Shift>}{Enter}{/Shift}', '{Enter}')
  await record('{Control>}{Escape}{/Control}', '{Escape}')
  // A plain letter is no valid shortcut, so Enter commits nothing and the dialog stays open for
  // the keys below. The fourth commit, a null, comes from the last Escape.
  await record('a', '{Enter}')
  expect(document.body.textContent).toContain('Invalid key combination')
  await userEvent.keyboard('{Control>}s{/Control}')
  expect(field()?.value).toBe('ctrl+s')
  locale.value = 'de'
  await expect.poll(() => field()?.value).toBe('Strg+s')
  // English is needed for the message below, and the locale is module state that later tests would
  // otherwise inherit.
  locale.value = 'en'
  await nextTick()
  expect(document.body.textContent).toContain('Shortcut in use: Save')
  await userEvent.keyboard('{Escape}')
  removeEventListener('keydown', listen)
  expect(committed).toEqual([null, 'shift+enter', null, null])
  expect(leaked).toEqual([])
})

it('writes recorded keys as it writes all others', async () => {
  main.invoke['ov::keybinding-get-keyboard-info'] = () => ({ layout: null, keymap: {} })
  main.invoke['ov::keybinding-get-pref-keybindings'] = () => ({
    defaultKeybindings: new Map([['file.save', 'Ctrl+S']]),
    userKeybindings: new Map(),
  })
  const root = show(KeybindingsPane, {})
  await expect.poll(() => root.querySelector('kbd')?.textContent).toBe('Ctrl+S')
  root.querySelector<HTMLElement>('td button')?.click()
  await expect.poll(() => document.activeElement?.matches('.key-input-wrapper input')).toBe(true)
  // The recorder commits lower case, as in shift+enter above, yet the table must show these keys
  // in the same form as the default Ctrl+S.
  await userEvent.keyboard('{Control>}{Shift>}{F7}{/Shift}{/Control}{Enter}')
  await expect.poll(() => root.querySelector('kbd')?.textContent).toBe('Ctrl+Shift+F7')
})

it('chooses the language of the spell checker, and keeps an own word that cannot be removed', async () => {
  const preferences = usePreferencesStore()
  // The pane shows the words without being asked to, so the answers have to be in place before it
  // is mounted.
  Object.assign(main.invoke, {
    'ov::spellchecker-get-available-dictionaries': () => ['de-DE', 'en-US', 'x'],
    'ov::spellchecker-get-custom-dictionary-words': () => ['Folivane', 'stays'],
    'ov::spellchecker-remove-word': (word: string) => word !== 'stays',
  })
  const root = show(Pane, { name: 'spelling' })
  const words = () => [...root.querySelectorAll('td:first-child')].map((cell) => cell.textContent)
  await expect.poll(words).toEqual(['Folivane', 'stays'])
  // The first removal answers true and its row goes. The second answers false, so its row stays
  // and the failure is told.
  for (const word of ['Folivane', 'stays'])
    await userEvent.click(root.querySelector(`[aria-label="Delete: ${word}"]`) as HTMLElement)
  await expect.poll(() => document.body.textContent).toContain('Failed to remove word from dictionary')
  expect(words()).toEqual(['stays'])

  await userEvent.click(root.querySelector('.el-select') as HTMLElement)
  const languages = () => [...document.querySelectorAll<HTMLElement>('.el-select-dropdown__item')]
  await expect
    .poll(() => languages().map((item) => item.textContent))
    .toEqual(['Deutsch (de-DE)', 'English (en-US)', 'x'])
  languages()[0]?.click()
  await expect.poll(() => main.messages('ov::set-user-preference')).toEqual([[{ spellcheckerLanguage: 'de-DE' }]])

  preferences.spellcheckerEnabled = false
  await expect.poll(words).toEqual([])
})

it('shows no control before it knows the value', async () => {
  const root = show(PreferenceContainer, {})
  await nextTick()
  const pane = () => root.querySelector('.pref-setting .value')?.textContent
  // A default shown this early could be taken for the stored setting, so the value is left out
  // until the preferences arrive.
  expect(pane()).toBeUndefined()
  main.push('ov::user-preference', { autoSaveDelay: 1234 })
  await nextTick()
  expect(pane()).toBe('1234 ms')
})

it('leads to what is searched for, and says when nothing is found', async () => {
  const root = show(PreferenceContainer, {})
  main.push('ov::user-preference', {})
  const field = root.querySelector<HTMLElement>('.search-wrapper input') as HTMLElement
  const suggested = () =>
    [...document.querySelectorAll('.pref-autocomplete .addr')].map((each) => each.textContent).join()
  await userEvent.fill(field, 'no such setting')
  await expect.poll(suggested).toBe('No results found.')
  await userEvent.fill(field, 'css')
  await expect.poll(suggested).toBe('Custom CSS')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => document.activeElement?.matches('textarea')).toBe(true)
})

it('tells about the application over the preferences too', async () => {
  show(PreferenceContainer, {})
  const isShown = () => document.querySelector('.about-dialog')?.checkVisibility() ?? false
  // Opened twice, since a dialog that kept its state after Escape would pass the first round and
  // stay hidden in the second.
  for (const _time of ['first', 'second']) {
    main.push('ov::about-dialog')
    await expect.poll(isShown).toBe(true)
    await userEvent.keyboard('{Escape}')
    await expect.poll(isShown).toBe(false)
  }
  // Escape is meant for the dialog alone and must not close the preferences window beneath it.
  expect(main.messages('ov::win::close')).toEqual([])
})
