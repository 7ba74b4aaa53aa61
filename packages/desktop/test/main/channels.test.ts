/*
 * Compares the channels declared in the source with those that the main process registers on a
 * fake runtime, so that neither side can have a name that the other lacks.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { App } from '../../src/main/app'
import { registerDocumentHandlers } from '../../src/main/documents'
import { setupEnvironment } from '../../src/main/environment'
import { setupExceptionHandler } from '../../src/main/exceptionHandler'
import { runtime } from '../../src/main/runtime'
import { registerServices } from '../../src/main/services'
import type { FakeRuntime } from './fakeRuntime'

// Vitest lifts this call above the imports, so the factory loads the fake by itself.
vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())

const source = readFileSync(join(import.meta.dirname, '../../src/common/channels.ts'), 'utf8')
/** Types are gone when a program runs, so their names are read from the source. */
function membersOf(type: string): string[] {
  // The lazy match ends at the first closing brace in column one. An interface that is not found
  // gives an empty list.
  const [, members = ''] = new RegExp(`interface ${type} \\{\\n(.*?)\\n\\}`, 's').exec(source) ?? []
  // Takes quoted names indented by exactly two spaces.
  return [...members.matchAll(/^ {2}'([^']+)'/gm)].map(([, name = '']) => name).sort()
}

it('has a handler for every message of a page', () => {
  const folder = mkdtempSync(join(tmpdir(), 'folivane-channels-'))
  registerDocumentHandlers()
  setupExceptionHandler()
  registerServices()
  new App(setupEnvironment({ _: [], '--user-data-dir': folder }))
  // Removed before the comparisons, so that a failing one leaves no folder behind.
  rmSync(folder, { recursive: true })

  const { send, invoke, sync } = (runtime as unknown as FakeRuntime).channels
  expect([...send].sort()).toEqual(membersOf('SendChannels'))
  expect([...invoke].sort()).toEqual(membersOf('InvokeChannels'))
  expect([...sync].sort()).toEqual(membersOf('SyncChannels'))
})
