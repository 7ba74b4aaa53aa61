import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Win } from '../src'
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

const ask = (path: string, options = '{}') =>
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
  expect(await ask('/page', '{ method: "HEAD" }')).toEqual([200, 'text/html; charset=utf-8', ''])
  expect(await evaluate(win, `fetch('${address}/page').then((a) => a.arrayBuffer()).then((b) => b.byteLength)`)).toBe(
    65536,
  )
  expect(await ask('/page', '{ credentials: "include" }')).toBe('refused')
  for (const { headers } of heard) expect(headers.origin ?? headers.referer ?? headers.cookie).toBeUndefined()
})

test('it can neither send anything nor reach what is no web page', async () => {
  const before = heard.length
  expect(await ask('/page', '{ method: "POST", body: "secret" }')).toBe('refused')
  expect(await ask('/page', '{ headers: { secret: "x" } }')).toBe('refused')
  expect(await ask('/file')).toBe('refused')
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
  expect(heard.slice(before).map(({ url, method }) => `${method} ${url}`)).toEqual(['GET /file'])
})
