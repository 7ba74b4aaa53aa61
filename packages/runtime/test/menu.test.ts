/*
 * Checks menus in the bar and as pop-ups, by keyboard and by mouse, and which keys the
 * application, the page and the browser get. Before each test a new menu is built and set on the
 * one shared window, and its items note their clicks in `chosen`. A click comes back from the page
 * as a message, so tests wait for `chosen` to fill before they compare. What a test changes in the
 * window itself, such as its height or the page's zoom, it has to put back.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { KeyInput, Menu, MenuItem, Win } from '../src'
import { acceleratorText } from '../src'
import { asPage, click, clickDrawn, drawnItems, evaluate, hover, press, type, waitFor } from '../src/testing'
import { type Started, start } from './harness'

let started: Started
let win: Win
let menu: Menu
const chosen: string[] = []

beforeAll(async () => {
  started = await start()
  win = await started.open()
})

afterAll(() => started.end())

beforeEach(async () => {
  // Emptied in place, because the array is a constant that all tests share.
  chosen.length = 0
  // The note is taken after the item has changed: a click on an unchecked Bold gives `Bold on`, on
  // a checked one `Bold`. A click from another window would add ` elsewhere`.
  const note = (item: MenuItem, from: Win | null) => {
    chosen.push(`${item.label}${item.checked ? ' on' : ''}${from === win ? '' : ' elsewhere'}`)
  }
  // Built anew each time, so that checks and enabled states do not pass from one test to the next.
  menu = started.runtime.buildMenu([
    {
      label: 'File',
      submenu: [
        { label: 'New', click: note },
        { type: 'separator' },
        {
          label: 'Recent',
          submenu: [
            { label: 'One', click: note },
            { label: 'Two', click: note },
          ],
        },
        { id: 'save', label: 'Save', enabled: false, click: note },
        { label: 'Print', click: note },
      ],
    },
    {
      label: 'Format',
      submenu: [
        { id: 'bold', label: 'Bold', type: 'checkbox', click: note },
        { type: 'separator' },
        { id: 'lf', label: 'LF', type: 'radio', checked: true, click: note },
        { id: 'crlf', label: 'CRLF', type: 'radio', click: note },
      ],
    },
    { label: '&Theme', submenu: [{ label: 'Li&ght', click: note }] },
  ])
  win.setMenu(menu)
  // Keys are quicker than messages, but what is asked of the page comes after what it was told.
  await waitFor(() => evaluate(win, `document.documentElement.style.getPropertyValue('--rt-menu-height') === '30px'`))
  await click(win, '#text')
})

/** Gives the page another height, waits until it has heard of that, which closes open menus, and tells the old one. */
async function resize(height: number): Promise<number> {
  // The comma makes the expression yield `innerHeight` as it was, while the listener notes later
  // heights.
  const hear = `addEventListener('resize', () => { window.heardOf = innerHeight })`
  const before = await evaluate<number>(win, `${hear}, innerHeight`)
  const bounds = await win.getBounds()
  // The window keeps what it has beyond the page: if it were 630 high with a page of 600, asking
  // for 120 would set 150.
  await win.setBounds({ height: bounds.height + height - before })
  await waitFor(() => evaluate(win, `window.heardOf === ${height}`))
  return before
}

// In the first row Alt marks File, ArrowRight goes on to Format, ArrowDown opens it at Bold and
// Enter checks it. ArrowUp from New goes round to Print, and ArrowLeft from File goes round to
// Theme. Labels keep their `&`, so the note says `Li&ght`.
test.each([
  ['Alt walks the bar', ['Alt', 'ArrowRight', 'ArrowDown', 'Enter'], 'Bold on'],
  ['F10 opens downwards', ['F10', 'Enter', 'Enter'], 'New'],
  ['an access key opens a menu, another chooses', ['Alt+t', 'g'], 'Li&ght'],
  ['a first letter serves where none is marked', ['Alt+f', 'p'], 'Print'],
  ['into a submenu and past a disabled item', ['Alt+f', 'ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter'], 'Two'],
  ['around the end of the menu', ['Alt+f', 'ArrowUp', 'Enter'], 'Print'],
  ['from a menu to its neighbour', ['Alt+f', 'ArrowLeft', 'Enter'], 'Li&ght'],
])('by keyboard: %s', async (_name, keys, expected) => {
  await press(win, ...keys)
  await waitFor(() => chosen.length)
  expect(chosen).toEqual([expected])
})

test('a menu takes the keys and leaves the caret', async () => {
  await evaluate(win, `document.querySelector('#text').textContent = ''`)
  await click(win, '#text')
  await type(win, 'a')
  await press(win, 'Alt+f')
  // No item of File begins with z, and the letters must not reach the text either.
  await type(win, 'zz')
  await press(win, 'Escape')
  await type(win, 'b')
  await press(win, 'Alt', 'Escape')
  await type(win, 'c')
  // Each letter stands behind the one before, so the caret has not moved while the bar or a menu
  // had the keys.
  expect(await evaluate(win, `document.querySelector('#text').textContent`)).toBe('abc')
  expect(chosen).toEqual([])
})

test('by mouse, and items change in place while they show', async () => {
  const bold = menu.getMenuItemById('bold')!
  const [lf, crlf] = [menu.getMenuItemById('lf')!, menu.getMenuItemById('crlf')!]
  bold.checked = true
  // Checking one radio item unchecks its neighbour, without a click.
  crlf.checked = true
  expect([lf.checked, crlf.checked]).toEqual([false, true])
  // y 15 lies in the bar, which is 30 high; the points at y 50 lie in the menu below it. Bold was
  // checked above, so the click unchecks it.
  await click(win, { x: 70, y: 15 })
  await hover(win, { x: 80, y: 50 })
  await click(win, { x: 90, y: 50 })
  await waitFor(() => chosen.length)
  expect(chosen).toEqual(['Bold'])
  await press(win, 'Alt+f')
  // It gives undefined while Save is not drawn, so the check for false also proves that the menu
  // is open.
  const isSaveEnabled = async () => (await drawnItems(win)).find(({ label }) => label === 'Save')?.isEnabled
  expect(await isSaveEnabled()).toBe(false)
  menu.getMenuItemById('save')!.enabled = true
  // The key must not overtake the change, since a disabled Save would not be chosen.
  await waitFor(isSaveEnabled)
  await press(win, 's')
  await waitFor(() => chosen.length === 2)
  expect(chosen[1]).toBe('Save')
})

test.each(['ArrowRight', 'Enter'])('%s leads into a submenu that the mouse has opened', async (key) => {
  await clickDrawn(win, 'File')
  await clickDrawn(win, 'Recent')
  // The mouse opens the submenu without marking an item there; the first key marks One and Enter
  // chooses it.
  await press(win, key, 'Enter')
  await waitFor(() => chosen.length)
  expect(chosen).toEqual(['One'])
})

test('a menu that is taller than the window scrolls, and chooses nothing by opening', async () => {
  // Resizing closes open menus, so it comes before the menu is opened.
  const height = await resize(120)
  await clickDrawn(win, 'File')
  await clickDrawn(win, 'Print')
  await waitFor(() => chosen.length)
  // Put back before the check, so that a wrong choice does not leave a low window to the tests
  // below.
  await resize(height)
  expect(chosen).toEqual(['Print'])
})

test('menus of an enlarged page open where they belong', async () => {
  await evaluate(win, `void (document.documentElement.style.zoom = '1.75')`)
  await clickDrawn(win, 'File')
  await clickDrawn(win, 'Recent')
  await clickDrawn(win, 'Two')
  await waitFor(() => chosen.length)
  expect(chosen).toEqual(['Two'])
  // Ten pixels from the corner of an 800 by 600 window there is no room to the right or below, so
  // the menu has to open elsewhere to be clicked.
  win.popup(menu, 790, 590)
  await clickDrawn(win, 'Format')
  await clickDrawn(win, 'CRLF')
  await waitFor(() => chosen.length === 2)
  // Later tests click at fixed points, which a zoomed page would shift.
  await evaluate(win, `void (document.documentElement.style.zoom = '')`)
})

test('a pop-up tells the click before it tells that it has closed', async () => {
  const order: string[] = []
  const popup = started.runtime.buildMenu([
    { label: 'First', click: () => order.push('first') },
    { label: 'Second', click: () => order.push('second') },
  ])
  const isShown = async () => (await drawnItems(win)).length === 2
  win.popup(popup, 300, 300, () => order.push('closed'))
  await waitFor(isShown)
  await press(win, 's')
  await waitFor(() => order.includes('closed'))
  expect(order).toEqual(['second', 'closed'])
  win.popup(popup, 799, 599, () => order.push('closed again'))
  await waitFor(isShown)
  // A click outside chooses nothing, so `order` grows by the closing alone.
  await click(win, { x: 20, y: 400 })
  await waitFor(() => order.length === 3)
  expect(order[2]).toBe('closed again')
})

test('the application sees its keys first, the page the rest, the browser none', async () => {
  const asked: string[] = []
  const stop = win.onKey(({ key, control, isAutoRepeat }: KeyInput) => {
    asked.push(`${control ? 'Ctrl+' : ''}${key}`)
    // Returning true keeps the key from the page.
    return key === 's' && !isAutoRepeat
  })
  await evaluate(
    win,
    `(() => {
      window.keys = []
      addEventListener('keydown', (event) => {
        if (!['Control', 'Shift'].includes(event.key)) keys.push(event.key + (event.defaultPrevented ? ' prevented' : ''))
      })
    })()`,
  )
  await press(win, 'a', 'Ctrl+s', 'Ctrl+n', 'F5', 'Ctrl+r', 'Ctrl+a', 'ArrowLeft')
  // Ctrl+s is missing because it was taken. Ctrl+n, F5 and Ctrl+r arrive prevented, so the browser
  // neither opens a window nor reloads, while Ctrl+a keeps its effect in the page.
  expect(await evaluate(win, 'keys')).toEqual(['a', 'n prevented', 'F5 prevented', 'r prevented', 'a', 'ArrowLeft'])
  win.askNamedKeys(true)
  // A round trip to the page, so that it has heard of the new setting before the keys come.
  await evaluate(win, '1')
  await press(win, 'a', 'ArrowLeft')
  win.askNamedKeys(false)
  // Neither plain `a` is asked about, and ArrowLeft appears once, from the round in which named
  // keys were asked for.
  expect(asked).toEqual(['Ctrl+s', 'Ctrl+n', 'F5', 'Ctrl+r', 'Ctrl+a', 'ArrowLeft'])
  stop()
  await press(win, 'Ctrl+s')
  expect(asked).toHaveLength(6)
  expect(started.runtime.windows).toHaveLength(1)
})

test('what a shortcut does comes before the key that was typed after it', async () => {
  const stop = win.onKey(({ key, control }: KeyInput) => {
    const isShortcut = control && key === 'k'
    if (isShortcut) win.send('log', 'shortcut')
    return isShortcut
  })
  // The message and the key both end up in `log`, which makes their order visible.
  await evaluate(win, `void (log.length = 0, window.onkeydown = ({ key }) => log.push([key]))`)
  const send = (type: 'rawKeyDown' | 'keyUp', key: string, modifiers = 0) =>
    asPage(win).session.send('Input.dispatchKeyEvent', {
      type,
      key,
      windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0),
      modifiers,
    })
  // A typist does not wait until the page has dealt with a key.
  await Promise.all([send('rawKeyDown', 'k', 2), send('rawKeyDown', 'x'), send('keyUp', 'x')])
  await waitFor(() => evaluate(win, 'log.length === 2'))
  expect(await evaluate(win, 'log')).toEqual([['shortcut'], ['x']])
  stop()
})

// The plus sign both separates and names a key, so `Ctrl++` has to be read as Ctrl with plus.
test.runIf(process.platform === 'linux').each([
  ['CmdOrCtrl+Shift+P', 'Ctrl+Shift+P'],
  ['Ctrl++', 'Ctrl++'],
  ['CommandOrControl+Plus', 'Ctrl++'],
  ['F3', 'F3'],
])('the shortcut %s is shown as %s', (accelerator, text) => {
  expect(acceleratorText(accelerator)).toBe(text)
})
