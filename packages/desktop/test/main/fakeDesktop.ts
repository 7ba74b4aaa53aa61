/**
 * A desktop without a browser: what a page would send is given to `receive`, what it would get stands
 * in `sent` of its window, and dialogs take the next prepared answer.
 * `vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))`
 */
import { EventEmitter } from 'node:events'
import { tmpdir } from 'node:os'
import type { BoxOptions, MenuTemplate, OpenOptions, SaveOptions, Win } from 'runtime'

import type { App } from '../../src/main/app'
import { setApplication } from '../../src/main/application'

import defaults from '../../static/preference.json'

type Handler = (win: Win, ...args: unknown[]) => unknown
const handlers = new Map<string, Handler>()
const register = (kind: string) => (channel: string, handler: Handler) => {
  handlers.set(`${kind} ${channel}`, handler)
}

export const receive = async (win: Win, channel: string, ...args: unknown[]): Promise<unknown> => {
  const handler = handlers.get(`send ${channel}`) ?? handlers.get(`invoke ${channel}`)
  if (!handler) throw new Error(`Nobody listens to "${channel}".`)
  return handler(win, ...args)
}

export type Asked =
  | { kind: 'open'; options: OpenOptions }
  | { kind: 'save'; options: SaveOptions }
  | { kind: 'message'; options: BoxOptions }

/** Dialogs that were shown, oldest first. */
export const asked: Asked[] = []
/** Answers by kind of dialog: paths, a path, the index of a button. Without one, the dialog is cancelled. */
export const answers = { open: [] as string[][], save: [] as string[], message: [] as number[] }

/** What the shell and the clipboard were given. */
export const done: Array<[what: string, value: string]> = []

export const runtime = {
  ipc: { on: register('send'), handle: register('invoke'), onSync: register('sync') },
  dialog: {
    open: async (_win: Win | null, options: OpenOptions) => {
      asked.push({ kind: 'open', options })
      return answers.open.shift() ?? []
    },
    save: async (_win: Win | null, options: SaveOptions) => {
      asked.push({ kind: 'save', options })
      return answers.save.shift() ?? ''
    },
    message: async (_win: Win | null, options: BoxOptions) => {
      asked.push({ kind: 'message', options })
      return { response: answers.message.shift() ?? options.cancelId ?? -1 }
    },
  },
  shell: {
    openExternal: async (url: string) => done.push(['openExternal', url]) > 0,
    openPath: async (path: string) => {
      done.push(['openPath', path])
      return ''
    },
    showItemInFolder: async (path: string) => void done.push(['showItem', path]),
  },
  clipboard: { writeText: async (text: string) => void done.push(['writeText', text]) },
  folder: (name: string) => `${tmpdir()}/${name}`,
  buildMenu: (template: MenuTemplate) => ({ items: template, getMenuItemById: () => null }),
  windows: [] as Win[],
  /** A file that holds the page's source, so that tests can read what is printed. */
  printPage: async (html: string) => Buffer.from(`%PDF-${html}`),
}

export interface FakeWin extends Win {
  /** What the page received: channel and arguments. */
  sent: unknown[][]
}

/** What the running application was asked for. */
export const requests: unknown[][] = []
const note = (what: string) => (value: unknown) => void requests.push([what, value])
/** Of the windows that open documents, and of its parts only what the roads of files need. */
export const application = {
  editorBufferStore: { discard: () => {} },
  menu: { addRecentlyUsedDocument: note('recent') },
  preferences: {
    getPreferredEol: () => 'lf',
    getItem: (key: string): unknown => defaults[key as keyof typeof defaults],
    setItem: (key: string, value: unknown) => note(key)(value),
  },
  dataCenter: { getItem: () => tmpdir() },
  windowManager: {
    close: ({ id }: Win) => note('close')(id),
    showOpen: () => false,
    getEditor: () => ({
      openTab: (path: string, { anchor }: { anchor?: string }) =>
        void requests.push(['tab', path, ...(anchor ? [anchor] : [])]),
      openTabsFromPaths: note('tabs'),
      openUntitledTab: (_selected: boolean, text: string) => note('text')(text),
      openFolder: note('folder'),
    }),
  },
}
setApplication(application as unknown as App)

let lastId = 0
export function openWindow(): FakeWin {
  const sent: unknown[][] = []
  const win = Object.assign(new EventEmitter(), {
    id: ++lastId,
    isDestroyed: false,
    sent,
    send: (...message: unknown[]) => void sent.push(message),
    isEndlessDrawing: async (drawing: string) => drawing.includes('endless'),
  })
  return win as unknown as FakeWin
}

export function forget(): void {
  asked.length = 0
  done.length = 0
  requests.length = 0
  for (const list of Object.values(answers)) list.length = 0
}
