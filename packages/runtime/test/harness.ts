/** One running layer with the fixture page, headless unless a display is given. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { createRuntime, type Runtime, type StartOptions, type Win, type WindowOptions } from '../src'
import { evaluate, waitFor } from '../src/testing'

export const fixture = join(import.meta.dirname, 'fixture')
export const pageUrl = pathToFileURL(join(fixture, 'page.html')).href

export function makeFolder(): string {
  return mkdtempSync(join(tmpdir(), 'runtime-test-'))
}

export interface Started {
  runtime: Runtime
  userData: string
  open(o?: Partial<WindowOptions>): Promise<Win>
  end(): Promise<void>
}

export async function start(o: Partial<StartOptions> = {}): Promise<Started> {
  const runtime = createRuntime()
  const userData = makeFolder()
  runtime.ipc.on('started', () => {
    // The fixture page says so of its own accord.
  })
  await runtime.start({
    userData,
    appFolder: fixture,
    bridgeScript: 'window.runtime = window.__runtime',
    boot: { language: 'de' },
    appName: 'Fixture',
    headless: true,
    ...o,
  })
  const open = async (options: Partial<WindowOptions> = {}) => {
    const win = await runtime.openWindow({
      url: () => pageUrl,
      title: 'Fixture',
      backgroundColor: '#ffffff',
      width: 800,
      height: 600,
      ...options,
    })
    await loaded(win)
    return win
  }
  return {
    runtime,
    userData,
    open,
    end: async () => {
      await runtime.quit()
      // The browser's helpers write for a moment longer.
      rmSync(userData, { recursive: true, force: true, maxRetries: 20 })
    },
  }
}

/** The next page that begins in the window, with all its elements. */
export async function loaded(win: Win): Promise<void> {
  await once(win, 'ready')
  await waitFor(() => evaluate(win, `document.readyState === 'complete'`))
}

export function once(win: Win | Runtime, event: string): Promise<unknown[]> {
  return new Promise((resolve) => win.once(event, (...args: unknown[]) => resolve(args)))
}

/** Everything that the window says of itself from now on, in order. */
export function listen(win: Win, ...events: string[]): string[] {
  const heard: string[] = []
  for (const event of events) win.on(event, (detail?: unknown) => heard.push(detail ? `${event} ${detail}` : event))
  return heard
}
