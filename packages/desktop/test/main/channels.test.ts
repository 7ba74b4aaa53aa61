import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import table from '../../src/common/data/channels.json'
import { App } from '../../src/main/app'
import { Accessor } from '../../src/main/app/accessor'
import { registerDocumentHandlers } from '../../src/main/documents'
import { setupEnvironment } from '../../src/main/environment'
import { setupExceptionHandler } from '../../src/main/exceptionHandler'
import { runtime } from '../../src/main/runtime'
import { registerSandboxIpcHandlers } from '../../src/main/services'
import { buildBootInfo } from '../../src/main/services/bootInfo'
import { registerImagePathHandlers } from '../../src/main/services/imagePaths'
import type { FakeRuntime } from './fakeRuntime'

vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())

const namesOf = (kind: string) =>
  table
    .filter((row) => row.kind.startsWith(kind))
    .map(({ name }) => name)
    .sort()

it('has one type for every channel', () => {
  const source = readFileSync(join(import.meta.dirname, '../../src/common/channels.ts'), 'utf8')
  const typed = (name: string) => {
    const [, members = ''] = new RegExp(`interface ${name} \\{\\n(.*?)\\n\\}`, 's').exec(source) ?? []
    return [...members.matchAll(/^ {2}(?:'([^']+)'|\[imagePaths: `([^$]+))/gm)].map(
      ([, name, prefix]) => name ?? prefix,
    )
  }
  expect(typed('SendChannels').sort()).toEqual(namesOf('send'))
  expect(typed('InvokeChannels').sort()).toEqual(namesOf('invoke'))
  expect(typed('SyncChannels').sort()).toEqual(namesOf('sync'))
  expect(typed('PushChannels').sort()).toEqual(namesOf('push'))
})

it('has a handler for every message of a page', () => {
  const folder = mkdtempSync(join(tmpdir(), 'folivane-channels-'))
  const env = setupEnvironment({ _: [], '--user-data-dir': folder })
  registerImagePathHandlers()
  registerDocumentHandlers()
  setupExceptionHandler()
  registerSandboxIpcHandlers(buildBootInfo(folder), () => null)
  new App(new Accessor(env))
  rmSync(folder, { recursive: true })

  const { send, invoke, sync } = (runtime as unknown as FakeRuntime).channels
  const missing = (kind: string, handled: Set<string>) => namesOf(kind).filter((name) => !handled.has(name))
  const unknown = (kind: string, handled: Set<string>) => [...handled].filter((name) => !namesOf(kind).includes(name))
  expect([...missing('send', send), ...missing('invoke', invoke), ...missing('sync', sync)]).toEqual([])
  expect([...unknown('send', send), ...unknown('invoke', invoke), ...unknown('sync', sync)]).toEqual([])
})
