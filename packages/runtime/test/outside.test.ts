/*
 * Runs a page in a real browser window against a small HTTP server on the loopback address, and
 * checks which requests of the page get through, how much of an answer it may read and what the
 * server hears of it. The page's answers come back through `evaluate`, while `heard` collects what
 * reached the server, so a test can tell a refusal before the request from one after it. Since the
 * server itself is local, `addresses.isLocal` is replaced to let it pass as public, and the test
 * of local addresses brings the real check back for its own length. The last test leaves the page
 * aside and calls `fetchOutside` directly, with a proxy of its own.
 */
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fetchOutside, type Win } from '../src'
import { addresses } from '../src/localAddresses'
import { evaluate } from '../src/testing'
import { type Started, start } from './harness'

let started: Started
let win: Win
let address = ''
const heard: IncomingMessage[] = []
const server = createServer((request, response) => {
  heard.push(request)
  if (request.url === '/moved') return response.writeHead(302, { location: '/page' }).end()
  if (request.url === '/file') return response.writeHead(302, { location: 'file:///etc/passwd' }).end()
  if (request.url === '/data') {
    response.writeHead(200, { 'content-type': 'text/csv', 'access-control-allow-origin': '*' })
    // Four characters 50,000 times make the 200,000 that the test of whole data counts, far above
    // the 65,536 bytes at which a page is cut.
    return response.end('a,b\n'.repeat(50_000))
  }
  // There is no `access-control-allow-origin` here, so this answer is readable only as a web page.
  // The cookie is offered so that a later request would show it if it were kept.
  response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'set-cookie': 'a=b' })
  response.end(`<title>Täter</title>${'x'.repeat(200_000)}`)
})

beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  started = await start()
  win = await started.open()
})
afterAll(async () => {
  await started.end()
  server.close()
})

const asPublic = vi.spyOn(addresses, 'isLocal').mockReturnValue(false)

/**
 * `<title>Täter</title>` has exactly 20 characters, so the slice gives the title without the
 * filler, and a wrongly decoded umlaut would show.
 */
const ask = (path: string, options = '{ headers: { accept: "text/html" } }') =>
  evaluate(
    win,
    `fetch(${JSON.stringify(address + path)}, ${options}).then(
      async (answer) => [answer.status, answer.headers.get('content-type'), (await answer.text()).slice(0, 20)],
      () => 'refused',
    )`,
  )

test('a page reads the start of another one, and tells nothing of itself', async () => {
  const answer = [200, 'text/html; charset=utf-8', '<title>Täter</title>']
  expect(await ask('/page')).toEqual(answer)
  expect(await ask('/moved')).toEqual(answer)
  expect(await ask('/page', '{ method: "HEAD", headers: { accept: "text/html" } }')).toEqual([
    200,
    'text/html; charset=utf-8',
    '',
  ])
  // The page has 200,021 bytes, as the umlaut takes two in UTF-8; what arrives is the first 64
  // KiB.
  expect(
    await evaluate(
      win,
      `fetch('${address}/page', { headers: { accept: 'text/html' } }).then((a) => a.arrayBuffer()).then((b) => b.byteLength)`,
    ),
  ).toBe(65536)
  expect(await ask('/page', '{ credentials: "include", headers: { accept: "text/html" } }')).toBe('refused')
  // Goes over all that was heard so far, redirects and HEAD included. The first header of the
  // three that is present would fail the test.
  for (const { headers } of heard) expect(headers.origin ?? headers.referer ?? headers.cookie).toBeUndefined()
})

test('data are read whole, and only those that everybody may read', async () => {
  const length = `fetch('${address}/data').then((a) => a.text()).then((text) => text.length)`
  expect(await evaluate(win, length)).toBe(200_000)
  expect(await ask('/page', '{}')).toBe('refused')
})

test('no service of this machine or its neighbours is asked', async () => {
  asPublic.mockRestore()
  const before = heard.length
  const { port } = new URL(address)
  for (const host of ['127.0.0.1', 'localhost', '[::1]', '[::ffff:127.0.0.1]', '0.0.0.0', '2130706433', '127.1'])
    for (const accept of ['text/html', '*/*'])
      expect(
        await evaluate(
          win,
          `fetch('http://${host}:${port}/data', { headers: { accept: '${accept}' } }).then(() => 'answered', () => 'refused')`,
        ),
      ).toBe('refused')
  // An unchanged count shows that the refusal came before any request, not after the answer.
  expect(heard.length).toBe(before)
  for (const address of ['10.1.2.3', '172.20.0.1', '192.168.1.1', '169.254.169.254', 'fe80::1', 'fd00::1'])
    expect(addresses.isLocal(address)).toBe(true)
  for (const address of ['8.8.8.8', '172.32.0.1', '2606:4700::1111']) expect(addresses.isLocal(address)).toBe(false)
  // The next test needs its server to pass as public again.
  vi.spyOn(addresses, 'isLocal').mockReturnValue(false)
})

test('it can neither send anything nor reach what is no web page', async () => {
  const before = heard.length
  expect(await ask('/page', '{ method: "POST", body: "secret" }')).toBe('refused')
  expect(await ask('/page', '{ headers: { secret: "x" } }')).toBe('refused')
  expect(await ask('/file')).toBe('refused')
  // The beacon gives no result to wait for, so the socket's outcome, asked for after it, ends the
  // promise.
  const socket = await evaluate(
    win,
    `new Promise((done) => {
      navigator.sendBeacon('${address}/beacon', 'secret')
      const socket = new WebSocket('${address.replace('http', 'ws')}/socket')
      socket.onerror = () => done('refused')
      socket.onopen = () => done('open')
    })`,
  )
  expect(socket).toBe('refused')
  // `/file` has to be asked before its redirect to a `file:` address can be known. The POST, the
  // foreign header, the beacon and the socket leave no trace, not even an OPTIONS request.
  expect(heard.slice(before).map(({ url, method }) => `${method} ${url}`)).toEqual(['GET /file'])
})

test('where the web is behind a proxy, a picture is asked for there, and nothing of the house is', async () => {
  const asked: string[] = []
  const proxy = createServer(({ url = '', headers }, response) => {
    asked.push(`${url} ${headers.host}`)
    response.end('picture')
  })
  // For https a client asks the proxy for a tunnel with CONNECT, which Node reports as this event
  // and not as a request. The 403 denies the tunnel, so that picture ends as refused.
  proxy.on('connect', ({ url = '' }, socket) => {
    asked.push(url)
    socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
  })
  await new Promise<void>((done) => proxy.listen(0, '127.0.0.1', done))
  vi.stubEnv('http_proxy', `127.0.0.1:${(proxy.address() as AddressInfo).port}`)
  vi.stubEnv('https_proxy', process.env.http_proxy)
  asPublic.mockRestore()
  const fetchPicture = (url: string) =>
    fetchOutside(url, 100, AbortSignal.timeout(60_000)).then(String, () => 'refused')
  // Names under `.invalid` never resolve, so the picture can only have come by way of the proxy.
  expect(await fetchPicture('http://pictures.invalid/a.png')).toBe('picture')
  for (const url of ['https://pictures.invalid/a', 'http://localhost/a', 'http://printer/a', 'http://10.0.0.1/a'])
    expect(await fetchPicture(url)).toBe('refused')
  // Just the two outside names were asked for; localhost, the name without a dot and the private
  // address never got as far as the proxy.
  expect(asked).toEqual(['http://pictures.invalid/a.png pictures.invalid', 'pictures.invalid:443'])
  vi.unstubAllEnvs()
  proxy.close()
})
