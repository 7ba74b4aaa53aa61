/**
 * For tests of an application: drives a window the way a person would, with real keys and clicks that go
 * through the browser, headless or visible.
 */
import { writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Params } from './pipe'
import type { Win } from './types'
import { PageWindow } from './window'

type KeyEvent = Params<'Input.dispatchKeyEvent'>

/** The window with its protocol session, for what the functions below do not do. */
export function asPage(win: Win): PageWindow {
  if (win instanceof PageWindow) return win
  throw new TypeError('Only windows of this layer can be driven.')
}

/** Value of an expression in the page's own world; a promise is awaited. */
export async function evaluate<T = unknown>(win: Win, expression: string): Promise<T> {
  return (await asPage(win).evaluate(expression)) as T
}

/** What stands in the window now, menus and boxes included. */
export async function screenshot(win: Win, file?: string): Promise<Buffer> {
  const { data } = await asPage(win).session.send('Page.captureScreenshot', { format: 'png' })
  const png = Buffer.from(data, 'base64')
  if (file) writeFileSync(file, png)
  return png
}

export interface Holdings {
  heapBytes: number
  nodes: number
  listeners: number
}

/** What the page holds once its garbage is collected: the same again after work that should leave nothing behind. */
export async function holdings(win: Win): Promise<Holdings> {
  const { session } = asPage(win)
  // What the first one finalizes is freed by the second.
  for (let round = 0; round < 2; round++) await session.send('HeapProfiler.collectGarbage')
  const { nodes, jsEventListeners } = await session.send('Memory.getDOMCounters')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  return { heapBytes: usedSize, nodes, listeners: jsEventListeners }
}

/** Any request of the browser's protocol for the window's page. */
export function ask(win: Win, method: string, params: object = {}): Promise<unknown> {
  return asPage(win).session.send(method as 'Page.captureScreenshot', params)
}

/** As if the system had changed its light or dark mode, which the page then tells. */
export async function setSystemDark(win: Win, isDark: boolean): Promise<void> {
  const features = [{ name: 'prefers-color-scheme', value: isDark ? 'dark' : 'light' }]
  await asPage(win).session.send('Emulation.setEmulatedMedia', { features })
}

// ---------------------------------------------------------------------------------------------
// Keys of an American keyboard

interface Key {
  key: string
  code: string
  keyCode: number
  text?: string
}

const MODIFIERS: Record<string, Key & { bit: number }> = {
  Alt: { key: 'Alt', code: 'AltLeft', keyCode: 18, bit: 1 },
  Control: { key: 'Control', code: 'ControlLeft', keyCode: 17, bit: 2 },
  Meta: { key: 'Meta', code: 'MetaLeft', keyCode: 91, bit: 4 },
  Shift: { key: 'Shift', code: 'ShiftLeft', keyCode: 16, bit: 8 },
}
const OTHER_NAMES: Record<string, string> = {
  Ctrl: 'Control',
  CmdOrCtrl: process.platform === 'darwin' ? 'Meta' : 'Control',
  Cmd: 'Meta',
}

const NAMED: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
}

/** Each sign with the one that Shift gives, its code and its legacy code. */
const SIGNS: [plain: string, shifted: string, code: string, keyCode: number][] = [
  [' ', ' ', 'Space', 32],
  [';', ':', 'Semicolon', 186],
  ['=', '+', 'Equal', 187],
  [',', '<', 'Comma', 188],
  ['-', '_', 'Minus', 189],
  ['.', '>', 'Period', 190],
  ['/', '?', 'Slash', 191],
  ['`', '~', 'Backquote', 192],
  ['[', '{', 'BracketLeft', 219],
  ['\\', '|', 'Backslash', 220],
  [']', '}', 'BracketRight', 221],
  ["'", '"', 'Quote', 222],
  ...[...')!@#$%^&*('].map((shifted, digit): [string, string, string, number] => [
    String(digit),
    shifted,
    `Digit${digit}`,
    48 + digit,
  ]),
]

function findKey(name: string, isShifted: boolean): Key {
  if (name in MODIFIERS) return MODIFIERS[name]!
  if (name === 'Enter') return { key: 'Enter', code: 'Enter', keyCode: 13, text: '\r' }
  if (name in NAMED) return { key: name, code: name, keyCode: NAMED[name]! }
  const functionKey = /^F(\d+)$/.exec(name)
  if (functionKey) return { key: name, code: name, keyCode: 111 + Number(functionKey[1]) }
  if (/^[a-z]$/i.test(name)) {
    const upper = name.toUpperCase()
    const key = isShifted ? upper : name.toLowerCase()
    return { key, code: `Key${upper}`, keyCode: upper.charCodeAt(0), text: key }
  }
  const sign = SIGNS.find(([plain, shifted]) => name === plain || name === shifted)
  if (!sign) throw new Error(`There is no key "${name}".`)
  const key = isShifted ? sign[1] : sign[0]
  return { key, code: sign[2], keyCode: sign[3], text: key }
}

async function send(win: PageWindow, type: 'down' | 'up', key: Key, modifiers: number): Promise<void> {
  // Control and its like make no text, only Shift does.
  const text = type === 'down' && (modifiers & ~8) === 0 ? key.text : undefined
  const event: KeyEvent = {
    type: type === 'up' ? 'keyUp' : text === undefined ? 'rawKeyDown' : 'keyDown',
    key: key.key,
    code: key.code,
    windowsVirtualKeyCode: key.keyCode,
    nativeVirtualKeyCode: key.keyCode,
    modifiers,
    ...(text !== undefined && { text, unmodifiedText: text }),
  }
  await win.session.send('Input.dispatchKeyEvent', event)
}

/** Presses keys one after another: "Enter", "Ctrl+Shift+P", "Alt", "a", "F10", "+". */
export async function press(win: Win, ...combinations: string[]): Promise<void> {
  const page = asPage(win)
  for (const combination of combinations) {
    const names = combination.split(/\+(?!$)/).map((name) => OTHER_NAMES[name] ?? name)
    const last = names.pop() ?? ''
    let modifiers = 0
    const held = names.map((name) => {
      const modifier = MODIFIERS[name]
      if (!modifier) throw new Error(`"${name}" in "${combination}" is no modifier.`)
      return modifier
    })
    for (const modifier of held) {
      modifiers |= modifier.bit
      await send(page, 'down', modifier, modifiers)
    }
    const key = findKey(last, names.includes('Shift'))
    const own = MODIFIERS[last]?.bit ?? 0
    await send(page, 'down', key, modifiers | own)
    await send(page, 'up', key, modifiers)
    for (const modifier of held.toReversed()) {
      modifiers &= ~modifier.bit
      await send(page, 'up', modifier, modifiers)
    }
  }
}

/** Types text key by key; signs that the keyboard lacks arrive as an input method would send them. */
export async function type(win: Win, text: string): Promise<void> {
  const page = asPage(win)
  for (const char of text) {
    const isTyped = /^[\x20-\x7e\n]$/.test(char)
    if (!isTyped) await page.session.send('Input.insertText', { text: char })
    else if (char === '\n') await press(win, 'Enter')
    else {
      const sign = SIGNS.find(([, shifted]) => shifted === char && char !== ' ')
      const isShifted = sign !== undefined || /[A-Z]/.test(char)
      const key = findKey(char, isShifted)
      await send(page, 'down', key, isShifted ? 8 : 0)
      await send(page, 'up', key, isShifted ? 8 : 0)
    }
  }
}

interface Point {
  x: number
  y: number
}

export interface ClickOptions {
  button?: 'left' | 'middle' | 'right'
  count?: number
  /** Milliseconds between the clicks; a hand needs some 100, in which the page can move. */
  pause?: number
  /** "Ctrl", "Shift" … held meanwhile. */
  modifiers?: string[]
}

/** Clicks the middle of the first element that matches, scrolled into view, or a point of the window. */
export async function click(win: Win, at: string | { x: number; y: number }, o: ClickOptions = {}): Promise<void> {
  const page = asPage(win)
  const point = typeof at === 'string' ? await findMiddle(win, at) : at
  const bits = (o.modifiers ?? []).map((name) => MODIFIERS[OTHER_NAMES[name] ?? name]?.bit ?? 0)
  const modifiers = bits.reduce((all, bit) => all | bit, 0)
  const { button = 'left', count = 1, pause = 0 } = o
  await page.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point, modifiers })
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    if (clickCount > 1 && pause > 0) await sleep(pause)
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await page.session.send('Input.dispatchMouseEvent', { type, ...point, button, clickCount, modifiers })
  }
}

/** Presses the button at one place, moves as a hand does, and releases it at the other. */
export async function drag(win: Win, from: string | Point, to: string | Point, steps = 10): Promise<void> {
  const { session } = asPage(win)
  const [start, end] = await Promise.all(
    [from, to].map((place) => (typeof place === 'string' ? findMiddle(win, place) : place)),
  )
  if (!start || !end) return
  const button = 'left'
  await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...start })
  await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...start, button, clickCount: 1 })
  for (let step = 1; step <= steps; step++) {
    const share = step / steps
    const point = { x: start.x + (end.x - start.x) * share, y: start.y + (end.y - start.y) * share }
    await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point, button, buttons: 1 })
  }
  await session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...end, button, clickCount: 1 })
}

export async function hover(win: Win, at: string | { x: number; y: number }): Promise<void> {
  const point = typeof at === 'string' ? await findMiddle(win, at) : at
  await asPage(win).session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point })
}

/** One step of a drag whose pace matters: presses the left button, moves with it or releases it. */
export async function holdMouse(win: Win, step: 'press' | 'move' | 'release', at: string | Point): Promise<void> {
  const point = typeof at === 'string' ? await findMiddle(win, at) : at
  const type = ({ press: 'mousePressed', move: 'mouseMoved', release: 'mouseReleased' } as const)[step]
  const buttons = step === 'release' ? 0 : 1
  await asPage(win).session.send('Input.dispatchMouseEvent', { type, ...point, button: 'left', buttons, clickCount: 1 })
}

/** Drops files of the disk, as from the file manager. */
export async function dropFiles(win: Win, at: string | { x: number; y: number }, files: string[]): Promise<void> {
  const point = typeof at === 'string' ? await findMiddle(win, at) : at
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await asPage(win).session.send('Input.dispatchDragEvent', { type, ...point, data })
}

async function findMiddle(win: Win, selector: string): Promise<{ x: number; y: number }> {
  const point = await evaluate<{ x: number; y: number } | null>(
    win,
    `(() => {
      const element = document.querySelector(${JSON.stringify(selector)})
      if (!element) return null
      element.scrollIntoView({ block: 'nearest' })
      const { x, y, width, height } = element.getBoundingClientRect()
      return { x: x + width / 2, y: y + height / 2 }
    })()`,
  )
  if (!point) throw new Error(`Nothing in the page matches "${selector}".`)
  return point
}

// ---------------------------------------------------------------------------------------------
// Menus, boxes and choosers, which the page itself cannot see

/** Runs a function on each part of the window that the layer draws, and gives what was not empty. */
async function callDrawn<T>(win: Win, declaration: string, argument = ''): Promise<T[]> {
  const { session } = asPage(win)
  const { root } = await session.send('DOM.getDocument', { depth: 2, pierce: true })
  const surfaces = (root.children ?? []).flatMap(({ children = [] }) =>
    children.filter(({ localName }) => localName === 'runtime-surface'),
  )
  const answers: T[] = []
  for (const { nodeId } of surfaces.flatMap(({ shadowRoots = [] }) => shadowRoots)) {
    const { object } = await session.send('DOM.resolveNode', { nodeId })
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId: object.objectId,
      functionDeclaration: declaration,
      arguments: [{ value: argument }],
      returnByValue: true,
    })
    if (result.value) answers.push(result.value as T)
  }
  return answers
}

/** What menus, boxes and choosers say now. */
export async function drawnText(win: Win): Promise<string> {
  const texts = await callDrawn<string>(
    win,
    `function () { return [...this.children].map((c) => c.innerText).join('\\n') }`,
  )
  return texts.join('\n').trim()
}

/** What stands in the field of a box or chooser that the keys go to. */
export async function drawnField(win: Win): Promise<string> {
  const [text = ''] = await callDrawn<string>(win, 'function () { return this.activeElement?.value }')
  return text
}

export interface DrawnItem {
  label: string
  accelerator: string
  isChecked: boolean
  isEnabled: boolean
}

/** Items of the menus that are open, those of the last one at the end. */
export async function drawnItems(win: Win): Promise<DrawnItem[]> {
  const items = await callDrawn<DrawnItem[]>(
    win,
    `function () {
      return [...this.querySelectorAll('.item')].filter((item) => item.checkVisibility()).map((item) => ({
        label: item.querySelector('.label').innerText,
        accelerator: item.querySelector('.accelerator').innerText,
        isChecked: item.classList.contains('checked'),
        isEnabled: !item.classList.contains('disabled'),
      }))
    }`,
  )
  return items.flat()
}

/** Clicks the title, menu item, button or file with this text, once it is there. */
export async function clickDrawn(win: Win, text: string, o?: ClickOptions): Promise<void> {
  const point = await waitFor(async () => {
    const [found] = await callDrawn<{ x: number; y: number }>(
      win,
      `function (text) {
        // What was opened last lies above the rest.
        const parts = ['.item', 'dialog .row, dialog button, dialog label', '.title']
          .flatMap((kind) => [...this.querySelectorAll(kind)].reverse())
        const part = parts.find((part) => part.checkVisibility() && (part.querySelector('.label') ?? part).innerText.trim() === text)
        if (!part) return null
        part.scrollIntoView({ block: 'nearest' })
        const { x, y, width, height } = part.getBoundingClientRect()
        return { x: x + width / 2, y: y + height / 2 }
      }`,
      text,
    )
    return found ?? null
  })
  if (point) await click(win, point, o)
}

/** Asks again and again until the answer is true or full; throws with the last one when the time is up. */
export async function waitFor<T>(ask: () => Promise<T> | T, time = 20_000): Promise<T> {
  const end = Date.now() + time
  for (;;) {
    const answer = await ask()
    if (answer) return answer
    if (Date.now() > end) throw new Error(`Waited ${time} ms in vain; the last answer was ${JSON.stringify(answer)}.`)
    await sleep(30)
  }
}
