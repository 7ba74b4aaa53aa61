/*
 * Plays whole updates against a small HTTP server on this machine, from reading the feed's address
 * in app-update.yml to swapping the program file. A check asks the feed and reports to the window,
 * the window's answer starts the download, and the installation waits for the exit of the process.
 * The tests share one window, one folder and the registered handlers; the first must run before
 * the others, since it begins without a feed file.
 */
import { createHash } from 'node:crypto'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { App } from '../../src/main/app'
import { setApplication } from '../../src/main/application'
import { log } from '../../src/main/logger'
import { runtime } from '../../src/main/runtime'
import { checkUpdates, registerUpdateHandlers } from '../../src/main/update'
import type { FakeRuntime, FakeWin } from './fakeRuntime'

vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())
/**
 * Calls of vi.mock run before the ordinary imports, and the one below needs this folder. It is
 * therefore made in a hoisted block, which has to import its own modules.
 */
const folder = await vi.hoisted(async () => {
  const [fs, os, path] = await Promise.all([import('node:fs'), import('node:os'), import('node:path')])
  return fs.mkdtempSync(path.join(os.tmpdir(), 'folivane-update-'))
})
vi.mock('../../src/main/environment', async (load) => ({
  ...(await load<object>()),
  applicationFolder: folder,
}))

const desktop = runtime as unknown as FakeRuntime
const PROGRAM = 'the new program'
const sha256 = createHash('sha256').update(PROGRAM).digest('hex')
let release: object = {}
/**
 * The start of the path selects a kind of broken feed; anything else is the healthy one. The
 * release is turned into JSON at each request, so a test changes the offer by assigning to the
 * variable.
 */
const server = createServer((request, response) => {
  if (request.url?.startsWith('/login/')) return response.end('<html>Log in first</html>')
  if (request.url?.startsWith('/moved/'))
    return response.writeHead(302, { location: 'http://example.org/feed/latest-linux.json' }).end()
  // The connection is destroyed only once the first byte has been written, so the client has a
  // good status and then loses the body.
  if (request.url?.startsWith('/cut/')) return response.writeHead(200).write('{', () => response.destroy())
  response.end(request.url === '/feed/new.AppImage' ? PROGRAM : JSON.stringify(release))
})

let win: FakeWin
beforeAll(async () => {
  vi.spyOn(log, 'error').mockReturnValue()
  win = (await desktop.openWindow({ url: '' } as never)) as FakeWin
  // Port 0 lets the system pick a free one; the tests ask the server for it afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterAll(() => {
  server.close()
  rmSync(folder, { recursive: true })
})
/**
 * Takes the messages out as it returns them, so each call yields just what came since the last
 * one.
 */
const reports = () => win.sent.splice(0)

it('ends in an error without a feed, and asks before it fetches what a feed offers', async () => {
  process.env.APPIMAGE = join(folder, 'Folivane.AppImage')
  writeFileSync(process.env.APPIMAGE, 'the old program')
  registerUpdateHandlers()
  const quit = vi.fn()
  setApplication({ quit } as unknown as App)

  // The second one gets no answer.
  await Promise.all([checkUpdates(win as never), checkUpdates(win as never)])
  expect(reports()).toEqual([['ov::UPDATE_ERROR', 'This installation has no release feed.']])

  const { port } = server.address() as AddressInfo
  writeFileSync(join(folder, 'app-update.yml'), `provider: generic\nurl: http://127.0.0.1:${port}/feed\n`)
  release = { version: '0.0.1', file: 'new.AppImage', sha256 }
  await checkUpdates(win as never)
  expect(reports()).toEqual([['ov::UPDATE_NOT_AVAILABLE', 'Current version is up-to-date.']])

  const answer = async (needUpdate: boolean) => desktop.receive(win, 'ov::NEED_UPDATE', { needUpdate })
  // No file can have this checksum. The first round declines the offer, which must leave the way
  // open for another check; the second accepts it and has to end in the report of damage.
  release = { version: '99.0.0', file: 'new.AppImage', sha256: 'another' }
  for (const needUpdate of [false, true]) {
    await checkUpdates(win as never)
    expect(reports().map(([channel]) => channel)).toEqual(['ov::UPDATE_AVAILABLE'])
    const answered = answer(needUpdate)
    // Nor does a check while the update arrives: a second download would write into the same file.
    if (needUpdate) await checkUpdates(win as never)
    await answered
  }
  await vi.waitFor(() => expect(win.sent).toHaveLength(1))
  expect(reports()).toEqual([['ov::UPDATE_ERROR', 'The update arrived damaged.']])

  release = { version: '99.0.0', file: 'new.AppImage', sha256 }
  await checkUpdates(win as never)
  // Remembered so that the listener which the download adds can be told from those that were
  // there.
  const exits = process.listeners('exit')
  await answer(true)
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  expect(reports().map(([channel]) => channel)).toEqual(['ov::UPDATE_AVAILABLE', 'ov::UPDATE_DOWNLOADED'])
  // A finished download has not touched the installed program yet; that happens only in the exit
  // listener.
  expect(readFileSync(process.env.APPIMAGE, 'utf8')).toBe('the old program')
  const [install] = process.listeners('exit').filter((listener) => !exits.includes(listener))
  // Taken off and called by hand, or it would run again when the test process itself ends.
  process.off('exit', install!)
  install?.(0)
  expect(readFileSync(process.env.APPIMAGE, 'utf8')).toBe(PROGRAM)
  delete process.env.APPIMAGE
})

// A full address is used as it is, while a path is resolved against the local server. The redirect
// leads to plain http on another host and is refused, although plain http to this machine is
// accepted in the other cases. Port 1 has two possible messages, since fetch may refuse the port
// by itself before it tries to connect.
it.each([
  ['where nobody listens', 'http://127.0.0.1:1/feed', /^fetch failed: .*(ECONNREFUSED|bad port)/],
  ['that breaks off', '/cut', /^terminated: \w/],
  ['that is the page of a network', '/login', /names no release/],
  ['that leads to an insecure server', '/moved', /not secure/],
])('tells what went wrong with a feed %s', async (_name, url, message) => {
  const { port } = server.address() as AddressInfo
  writeFileSync(join(folder, 'app-update.yml'), `url: ${new URL(url, `http://127.0.0.1:${port}`).href}\n`)
  await checkUpdates(win as never)
  expect(reports()).toEqual([['ov::UPDATE_ERROR', expect.stringMatching(message)]])
})
