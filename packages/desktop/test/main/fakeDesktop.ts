/**
 * The fake desktop with an application on it, for tests of what pages ask of the main process.
 * `vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))`
 */
import { tmpdir } from 'node:os'
import type { Win } from 'runtime'
import type { App } from '../../src/main/app'
import { setApplication } from '../../src/main/application'
import defaults from '../../static/preference.json'
import { FakeRuntime, FakeWin as Page } from './fakeRuntime'

export type { Asked } from './fakeRuntime'
export type FakeWin = Page & Win

export const runtime = new FakeRuntime()
export const { asked, answers, done } = runtime

export const receive = async (win: FakeWin, channel: string, ...args: unknown[]): Promise<unknown> =>
  runtime.receive(win, channel, ...args)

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
export const openWindow = (): FakeWin => new Page(++lastId, '') as FakeWin

export function forget(): void {
  for (const list of [asked, done, requests, ...Object.values(answers)]) list.length = 0
}
