/*
 * Loads the bridge once over a fake runtime and checks the globals that it leaves on a plain
 * object standing in for the window. Messages to the page are played by `push`, which calls the
 * listeners gathered through `runtime.on`. Calls in the other direction land in spies, so a test
 * can also count what the bridge asked.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest'
import type { BridgeGlobals } from '../../src/common/bridge'

type Listener = (...args: unknown[]) => void

const listeners = new Map<string, Set<Listener>>()
const push = (channel: string, ...args: unknown[]) => {
  // The copy settles who hears this message: a listener that is added or removed meanwhile changes
  // only the next push.
  for (const listener of [...(listeners.get(channel) ?? [])]) listener(...args)
}
const runtime = {
  boot: {
    platform: 'linux',
    home: '/home/ada',
    cwd: '/home/ada',
  },
  send: vi.fn(),
  invoke: vi.fn(async (channel: string) => channel),
  sync: vi.fn((_channel: string, ..._paths: string[]) => true),
  on(channel: string, listener: Listener) {
    const all = listeners.get(channel) ?? new Set()
    listeners.set(channel, all.add(listener))
    return () => all.delete(listener)
  },
  pathForFile: () => '',
  setZoom: () => {},
  holdKeys: () => {},
  refuseDrawings: () => {},
}
const page = { __runtime: runtime } as unknown as BridgeGlobals & { __runtime: unknown }

beforeAll(async () => {
  // The bridge publishes while its module loads, so the stubs come first and the import is a
  // dynamic one.
  vi.stubGlobal('window', page)
  vi.stubGlobal('location', { search: '?type=editor' })
  await import('../../src/bridge')
  vi.unstubAllGlobals()
})

describe('the bridge', () => {
  it('publishes globals that a page cannot change', () => {
    // Keys come in the order of their creation, so this holds the order of publishing too.
    expect(Object.keys(page).filter((name) => name !== '__runtime')).toEqual([
      'desktop',
      'process',
      'fileUtils',
      'path',
      'commandExists',
      'i18nUtils',
      'ripgrep',
      'uploader',
      'fonts',
    ])
    // `Object.assign` throws on a property that cannot be written.
    expect(() => Object.assign(page.desktop.shell, { openExternal: null })).toThrow()
    expect(() => Object.assign(page, { fileUtils: null })).toThrow()
  })

  it('hands each listener its messages until that one is removed', () => {
    const heard: string[] = []
    const { ipc } = page.desktop
    // `push` sends no event, so the first argument comes from the bridge.
    const remove = ipc.on('ov::set-line-ending', (_event, ending) => heard.push(`on ${ending}`))
    push('ov::set-line-ending', 'lf')
    remove()
    push('ov::set-line-ending', 'lf')
    expect(heard).toEqual(['on lf'])
  })

  it('gives the results of a search alone', () => {
    const heard = vi.fn()
    page.ripgrep.onMatch(heard)
    push('ov::rg::match', { searchId: '1', payload: '/a.md' })
    // Whole argument lists are compared: an event passed along with the result would fail here.
    expect(heard.mock.calls).toEqual([[{ searchId: '1', payload: '/a.md' }]])
  })

  // The last column counts the questions to the runtime, whose fake answer is always true. Only
  // the first pair differs by case alone.
  it.each([
    ['/a/B.md', '/a/b.md', true, 1],
    ['/a/b.md', '/a/../a/b.md', true, 0],
    ['/a/b.md', '/a/b.md/', false, 0],
    ['/a/b.md', '/a/c.md', false, 0],
    ['', '', false, 0],
  ])('compares %s with %s, and asks only about letter case', (a, b, isSame, asked) => {
    // Clears the calls of earlier rows but keeps the answer.
    runtime.sync.mockClear()
    expect(page.fileUtils.isSamePathSync(a, b)).toBe(isSame)
    expect(runtime.sync).toHaveBeenCalledTimes(asked)
  })

  it('tells by itself what pages ask in loops', () => {
    const { isChildOfDirectory, hasMarkdownExtension } = page.fileUtils
    // A folder is no child of itself, and "/ab/c" merely begins with the same letters.
    expect(['/a', '/ab/c', '/a/b/c', ''].map((path) => isChildOfDirectory('/a', path))).toEqual([
      false,
      false,
      true,
      false,
    ])
    expect(['NOTES.MD', 'md', 'notes.markdown.bak'].map(hasMarkdownExtension)).toEqual([true, false, false])
    expect(page.path.resolve('notes.md')).toBe('/home/ada/notes.md')
    expect(page.process.env).toEqual({ HOME: '/home/ada' })
  })
})
