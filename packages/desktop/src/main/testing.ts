/**
 * The way in for end-to-end tests, loaded only when a variable names a socket: one JSON request a line,
 * one JSON answer a line. Windows are driven as a person would, and dialogs take the answers given before.
 */
import { createServer } from 'node:net'
import { createInterface } from 'node:readline'
import type { Dialogs, Win } from 'runtime'
import {
  ask,
  type ClickOptions,
  click,
  clickDrawn,
  type DrawnItem,
  drag,
  drawnItems,
  dropFiles,
  evaluate,
  type Holdings,
  holdings,
  holdMouse,
  hover,
  press,
  screenshot,
  setSystemDark,
  type,
} from 'runtime/testing'
import { runtime } from './runtime'

export interface TestRequests {
  windows: { args: []; answer: Array<{ id: number; type: string; state: Win['state'] }> }
  evaluate: { args: [windowId: number, expression: string]; answer: unknown }
  /** Keys with their modifiers: "Control+Shift+P". */
  press: { args: [windowId: number, keys: string]; answer: void }
  type: { args: [windowId: number, text: string]; answer: void }
  click: { args: [windowId: number, selector: string, options?: ClickOptions]; answer: void }
  /** From the middle of one element to that of another, or to a place in the window. */
  drag: { args: [windowId: number, from: string, to: string | { x: number; y: number }]; answer: void }
  hover: { args: [windowId: number, at: string | { x: number; y: number }]; answer: void }
  /** One step of a drag whose pace matters. */
  holdMouse: {
    args: [windowId: number, step: 'press' | 'move' | 'release', at: string | { x: number; y: number }]
    answer: void
  }
  /** Files of the disk, as from the file manager. */
  drop: { args: [windowId: number, selector: string, files: string[]]; answer: void }
  /** What the page holds once its garbage is collected. */
  holdings: { args: [windowId: number]; answer: Holdings }
  screenshot: { args: [windowId: number, file: string]; answer: void }
  /** A title or item of the menus, or a button of a message box. */
  clickDrawn: { args: [windowId: number, text: string]; answer: void }
  /** Of the menus that are open. */
  menuItems: { args: [windowId: number]; answer: DrawnItem[] }
  /** A request of the browser's protocol. */
  ask: { args: [windowId: number, method: string, params?: object]; answer: unknown }
  /** As if the system had changed its mode. */
  systemDark: { args: [windowId: number, isDark: boolean]; answer: void }
  /** As by the button of the window's frame. */
  close: { args: [windowId: number]; answer: void }
  /** For the next dialogs, in their order. */
  answerDialogs: { args: [answers: unknown[]]; answer: void }
  /** Dialogs that were asked so far. */
  dialogs: { args: []; answer: Array<{ kind: string; options: unknown }> }
  quit: { args: []; answer: void }
}

type Handlers = {
  [Name in keyof TestRequests]: (
    ...args: TestRequests[Name]['args']
  ) => TestRequests[Name]['answer'] | Promise<TestRequests[Name]['answer']>
}

function findWindow(id: number): Win {
  const win = runtime.windows.find((candidate) => candidate.id === id)
  if (!win) throw new Error(`There is no window ${id}.`)
  return win
}

const answers: unknown[] = []
const asked: Array<{ kind: string; options: unknown }> = []

const answerDialog: Dialogs['answer'] = (kind, options) => {
  asked.push({ kind, options })
  return answers.shift()
}

export async function serveTests(socketPath: string, app: { quit(): void }): Promise<void> {
  runtime.dialog.answer = answerDialog
  const handlers: Handlers = {
    windows: () =>
      Promise.all(
        runtime.windows.map(async (win) => ({
          id: win.id,
          type: String(await evaluate(win, 'new URLSearchParams(location.search).get("type")')),
          state: win.state,
        })),
      ),
    evaluate: (id, expression) => evaluate(findWindow(id), expression),
    press: (id, keys) => press(findWindow(id), keys),
    type: (id, text) => type(findWindow(id), text),
    click: (id, selector, options) => click(findWindow(id), selector, options ?? {}),
    drag: (id, from, to) => drag(findWindow(id), from, to),
    hover: (id, at) => hover(findWindow(id), at),
    holdMouse: (id, step, at) => holdMouse(findWindow(id), step, at),
    drop: (id, selector, files) => dropFiles(findWindow(id), selector, files),
    screenshot: async (id, file) => {
      await screenshot(findWindow(id), file)
    },
    holdings: (id) => holdings(findWindow(id)),
    ask: (id, method, params) => ask(findWindow(id), method, params),
    systemDark: (id, isDark) => setSystemDark(findWindow(id), isDark),
    clickDrawn: (id, text) => clickDrawn(findWindow(id), text),
    menuItems: (id) => drawnItems(findWindow(id)),
    close: (id) => findWindow(id).close(),
    answerDialogs: (next) => {
      answers.push(...next)
    },
    dialogs: () => asked,
    quit: () => app.quit(),
  }
  const call = async (name: string, args: unknown[]): Promise<unknown> => {
    const handler = Object.hasOwn(handlers, name) && handlers[name as keyof Handlers]
    if (!handler) throw new Error(`Tests cannot ask for "${name}".`)
    return (handler as (...args: unknown[]) => unknown)(...args)
  }
  const server = createServer((socket) => {
    socket.on('error', () => socket.destroy())
    // A test that listens must not keep the application alive.
    socket.unref()
    createInterface({ input: socket }).on('line', async (line) => {
      const { id, name, args } = JSON.parse(line) as { id: number; name: string; args: unknown[] }
      const reply = await call(name, args).then(
        (answer) => ({ id, answer }),
        (error) => ({ id, error: error instanceof Error ? error.message : String(error) }),
      )
      socket.write(`${JSON.stringify(reply)}\n`)
    })
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.unref().listen(socketPath, resolve)
  })
}
