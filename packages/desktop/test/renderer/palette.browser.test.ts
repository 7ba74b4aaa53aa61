/*
 * Drives the command palette and the toolbar in a real page with real keys and clicks. Commands
 * reach the palette over the bus, and what they do is recorded in arrays or read from the page.
 * The toolbar takes its state from the stores, which are filled by hand to stand for a caret in
 * text, a list, a table or code. Store, bus and page are renewed around each test, since the
 * components share them.
 */
import './fakeBridge'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type App, type Component, createApp } from 'vue'
import type { ApplicationMenuState } from '../../src/common/records'
import { bus, type PaletteCommand } from '../../src/renderer/src/bus'
import { palette } from '../../src/renderer/src/commands/palette'
import { followShortcuts } from '../../src/renderer/src/commands/shortcuts'
import CommandPalette from '../../src/renderer/src/components/commandPalette/commandPalette.vue'
import Toolbar from '../../src/renderer/src/components/toolbar/toolbar.vue'
import { keepFocus } from '../../src/renderer/src/services/keptFocus'
import { useEditorStore } from '../../src/renderer/src/store/editor'
import { useReviewStore } from '../../src/renderer/src/store/review'
import { useToolbarStore } from '../../src/renderer/src/store/toolbar'
import '../../src/renderer/src/styles/toolbar.css'
import { main } from './fakeBridge'

let app: App | undefined
function mount(view: Component): void {
  app = createApp(view)
  app.mount(document.body.appendChild(document.createElement('div')))
}
beforeEach(() => {
  main.reset()
  // The stores belong to the active Pinia, so a new one must be in place before a component is
  // mounted or a store is used.
  setActivePinia(createPinia())
})
afterEach(() => {
  app?.unmount()
  // Also drops the listeners that the tests themselves have added.
  bus.all.clear()
  document.body.replaceChildren()
})

const $ = (selector: string) => document.querySelector<HTMLElement>(selector)
const rows = () => [...document.querySelectorAll('.commands > button')].map((row) => row.textContent)
const selected = () => $('.commands > .active')?.textContent

/**
 * Three choices that report their id when run. 'Change Font' is disabled, so that the keys can be
 * tried on a row that must not run.
 */
const choices = (run: (id: string) => void): PaletteCommand => ({
  id: 'choices',
  description: '',
  choices: ['Undo', 'Underline', 'Change Font'].map((description) => ({
    id: description,
    description,
    isEnabled: () => description !== 'Change Font',
    execute: () => run(description),
  })),
})

test('a click beside the palette closes it, and what is typed next reaches the text', async () => {
  const text = document.body.appendChild(document.createElement('div'))
  text.contentEditable = 'true'
  text.focus()
  mount(CommandPalette)
  bus.emit(
    'show-command-palette',
    choices(() => {}),
  )
  await expect.poll(rows).toHaveLength(3)
  await userEvent.click(document.documentElement, { position: { x: 2, y: 2 }, force: true })
  // The keys go to whatever has the focus, so the 'a' in the text shows that the click has handed
  // the focus back.
  await userEvent.keyboard('a')
  expect([$('dialog')?.matches('[open]'), text.textContent]).toEqual([false, 'a'])
})

test('the palette runs what is typed, and gives the focus back', async () => {
  const events: unknown[] = []
  bus.on('editor-focus', () => events.push('editor-focus'))
  mount(CommandPalette)
  bus.emit(
    'show-command-palette',
    choices((id) => events.push(id)),
  )
  await expect.poll(rows).toEqual(['Undo', 'Underline', 'Change Font'])
  // Enter before anything is typed runs nothing; Undo is the marked row afterwards.
  await userEvent.keyboard('{Enter}')
  expect([selected(), events]).toEqual(['Undo', []])
  // Up from the first row goes round to the last one, and Enter there does nothing since it is
  // disabled. The palette stays open.
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect([selected(), events]).toEqual(['Change Font', []])
  // 'und' is found in Undo and in Underline whatever the case, and Down moves on to the second.
  await userEvent.keyboard('und{ArrowDown}{Enter}')
  // The focus goes back before the command runs, so a command that works on the editor finds it
  // focused.
  expect(events).toEqual(['editor-focus', 'Underline'])
  expect($('dialog')?.hasAttribute('open')).toBe(false)
})

test('Enter waits for the list that belongs to the query, and late answers change nothing', async () => {
  const answers = new Map<string, (found: PaletteCommand[]) => void>()
  const opened: string[] = []
  mount(CommandPalette)
  bus.emit('show-command-palette', {
    id: 'search',
    description: '',
    choices: [{ id: 'old', description: 'old' }],
    // Keeps each search open until the test answers it, so that answers can come late and in a
    // chosen order.
    search: (query) => new Promise((resolve) => answers.set(query, resolve)),
  })
  await expect.poll(rows).toEqual(['old'])
  // Enter is pressed while neither search has an answer and the list still belongs to an older
  // query.
  await userEvent.keyboard('ab{Enter}')
  const answer = (id: string) => [{ id, description: id, execute: () => opened.push(id) }]
  answers.get('a')?.(answer('wrong'))
  // One frame, in which a wrongly accepted answer would have the time to run.
  await new Promise(requestAnimationFrame)
  expect(opened).toEqual([])
  // The Enter from before still counts: the right command runs without a second press.
  answers.get('ab')?.(answer('right'))
  await expect.poll(() => opened).toEqual(['right'])
})

test('a command that cannot be prepared leaves the palette closed, and the next one opens', async () => {
  mount(CommandPalette)
  bus.emit('show-command-palette', { id: 'broken', description: '', list: () => Promise.reject() })
  await new Promise(requestAnimationFrame)
  expect($('dialog')?.hasAttribute('open')).toBe(false)
  // Without a command the general palette opens. It shows that the failure before has left nothing
  // stuck.
  bus.emit('show-command-palette')
  await expect.poll(() => rows().length).toBeGreaterThan(70)
  expect(selected()).toBeUndefined()
})

/**
 * Starts from plain text with nothing special about it, so that a test names just what differs.
 */
const selection = (state: Partial<ApplicationMenuState>): ApplicationMenuState => ({
  isMultiline: false,
  isLooseListItem: false,
  isCodeFences: false,
  isTable: false,
  hasFrontMatter: false,
  affiliation: {},
  ...state,
})

// The last column holds which of the five tried labels are enabled. A list adds Loose List Item,
// and a document that has front matter is not offered it again. Code loses Bold, but a table's
// cell keeps it although isCodeFences is set there too.
test.each([
  ['text', {}, ['Bold', 'Code Fence', 'Heading 1', 'Front Matter']],
  [
    'a list',
    { affiliation: { ul: true }, hasFrontMatter: true },
    ['Bold', 'Code Fence', 'Heading 1', 'Loose List Item'],
  ],
  ['code', { affiliation: { fencecode: true }, isCodeFences: true }, ['Code Fence', 'Heading 1', 'Front Matter']],
  ['a cell', { isTable: true, isCodeFences: true }, ['Bold', 'Code Fence', 'Heading 1', 'Front Matter']],
] satisfies [string, Partial<ApplicationMenuState>, string[]][])(
  'the palette offers in %s what the menus offer',
  async (_where, state, offered) => {
    useEditorStore().NEW_UNTITLED_TAB({ markdown: '' })
    useToolbarStore().SET_SELECTION(selection(state))
    const all = (await palette.list?.()) ?? []
    const tried = ['Bold', 'Code Fence', 'Heading 1', 'Loose List Item', 'Front Matter']
    // Filters the tried labels rather than the palette, so the result keeps their order whatever
    // the palette's own order is.
    const found = tried.filter((label) => all.find(({ description }) => description === label)?.isEnabled?.())
    expect(found).toEqual(offered)
  },
)

const button = (id: string) => $(`[data-toolbar-id="${id}"]`) as HTMLButtonElement

test('the toolbar shows what the caret allows, and says why not', async () => {
  // Has to listen before the key bindings are pushed, or the shortcut would be missing from the
  // button's title.
  followShortcuts()
  mount(Toolbar)
  main.push('ov::keybindings-response', { 'format.strong': 'Ctrl+B', 'review.toggle-suggest': '' })
  const state = useToolbarStore()
  state.SET_FORMATS({ strong: true })
  // The caret is in a heading inside a quote; the style box names the quote.
  state.SET_SELECTION(selection({ affiliation: { blockquote: true, h5: true } }))
  await expect.poll(() => button('bold').title).toBe('Bold (Ctrl+B)')
  // Bold and italic are switches and say whether they are on. Undo is a plain action, so it has no
  // pressed state at all.
  expect([button('bold').ariaPressed, button('italic').ariaPressed, button('undo').ariaPressed]).toEqual([
    'true',
    'false',
    null,
  ])
  expect($('.tb-style')?.textContent).toBe('Quote')
  expect([button('accept').disabled, button('accept').title]).toEqual([true, 'Put the cursor on a change first.'])

  // While changes are suggested, formatting and tables are off, but comments stay possible.
  useReviewStore().SET_SUGGESTING('AB')
  await expect.poll(() => button('bold').disabled).toBe(true)
  expect(button('table').title).toMatch(/^Not available while suggesting/)
  expect(button('comment').disabled).toBe(false)
  useReviewStore().SET_SUGGESTING(null)
  // In a table's cell.
  state.SET_SELECTION(selection({ isCodeFences: true, isTable: true }))
  // A cell cannot take another table, though it also reports isCodeFences. Bold, images and
  // comments must still work there, unlike in real code below.
  await expect.poll(() => button('table').disabled).toBe(true)
  expect(['bold', 'image', 'comment'].map((id) => button(id).disabled)).toEqual([false, false, false])
  state.SET_SELECTION(selection({ isCodeFences: true }))
  await expect.poll(() => button('comment').disabled).toBe(true)
  expect([button('bold').disabled, button('bold').title]).toEqual([true, 'Bold (Ctrl+B)'])
})

test('the toolbar is one tab stop with arrows inside, and no press takes the focus', async () => {
  // Wide enough for the whole toolbar, so that the keys meet the same buttons each time.
  await page.viewport(1200, 800)
  // Stands before the toolbar in the page, so one Tab leads from it into the toolbar.
  const text = document.body.appendChild(document.createElement('input'))
  mount(Toolbar)
  keepFocus()
  const focused = () => (document.activeElement as HTMLElement).dataset.toolbarId
  text.focus()
  const asked: string[] = []
  bus.on('format', (type) => asked.push(type))
  await userEvent.click(button('italic'))
  // The button is disabled, and force skips the wait for it to become clickable. Even such a press
  // must leave the focus in the input.
  await userEvent.click(button('accept'), { force: true })
  expect([asked, document.activeElement]).toEqual([['em'], text])

  await userEvent.keyboard('{Tab}')
  expect(focused()).toBe('undo')
  // Left from the first button goes round to the last.
  await userEvent.keyboard('{ArrowLeft}')
  expect(focused()).toBe('exportWord')
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  expect(focused()).toBe('comment')
  // From the last button the first Right goes round to undo, and two more reach the style box,
  // whose menu opens with the focus on its first entry.
  await userEvent.keyboard('{End}{ArrowRight}{ArrowRight}{ArrowRight}{Enter}')
  await expect.poll(() => document.activeElement?.textContent?.trim()).toBe('Normal text')
  const styles: string[] = []
  bus.on('paragraph', (type) => styles.push(type))
  // Two steps down from 'Normal text' pass heading 1 and reach heading 2.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}')
  expect(styles).toEqual(['heading 2'])
})

test('whatever a narrow toolbar has no room for is found in its More menu', async () => {
  mount(Toolbar)
  const visible = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter((element) => element.checkVisibility())
  // Reads the label, or else the text, so that a button in the bar and its entry in the menu can
  // be compared by name.
  const names = (selector = '.tb-button[data-toolbar-id], .tb-mode-option') =>
    visible(selector).map((one) => one.ariaLabel ?? one.textContent?.trim())
  await page.viewport(1200, 600)
  // Taken while there is room for everything; it is the measure for the narrower widths.
  const all = names()
  for (const width of [1200, 840, 690, 630, 550, 390, 360, 320, 270]) {
    await page.viewport(width, 300)
    const shown = names()
    const more = $('[aria-label="More"]')
    const isFull = !more?.checkVisibility()
    if (!isFull) await userEvent.click(more as HTMLElement)
    const listed = names('.tb-menu > button')
    // Sorted lists rather than sets, so that a button shown in both places would fail as well as
    // one that is missing.
    expect([...shown, ...listed].sort(), `${width}`).toEqual([...all].sort())
    // Only at 1200 does everything fit. A scrollWidth equal to the viewport means that nothing
    // sticks out at the side.
    expect([isFull, $('.editor-toolbar')?.scrollWidth], `${width}`).toEqual([width === 1200, width])
    // Closes the menu before the next width, where its entries would otherwise be counted again.
    if (!isFull) await userEvent.keyboard('{Escape}')
  }
  await page.viewport(840, 600)
  await userEvent.click($('[aria-label="More"]') as HTMLElement)
  expect(names('.tb-menu > button')).toEqual([...['Bullets', 'Numbering', 'Checklist', 'Insert table', 'Insert image']])
})
