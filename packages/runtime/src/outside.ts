/**
 * How a page looks at the web: what a linked page is called, what a chart shows. It asks by an ordinary `fetch` of the
 * address, which the gate hands over to here. So the page reaches nothing itself: no cookies and no log-ins go along,
 * nothing is sent but the address, and nothing of this machine and its neighbours ever answers.
 */
import { type LookupAddress, lookup } from 'node:dns'
import { lookup as lookupAll } from 'node:dns/promises'
import { type IncomingMessage, request as requestHttp } from 'node:http'
import { request as requestHttps } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { connect } from 'node:tls'
import { addresses } from './localAddresses'
import type { EventParams } from './pipe'
import { findProxy } from './proxy'

type Paused = EventParams<'Fetch.requestPaused'>

/** Titles and types stand at the start. */
const MAX_START = 64 * 1024
const MAX_DATA = 32 * 1024 * 1024
const TIMEOUT = 5000
const DOWNLOAD_TIMEOUT = 15_000
const MAX_MOVES = 10
/** Some servers answer only what looks like a reader. */
const READER = 'Mozilla/5.0 (compatible)'
const PASSED_HEADERS = ['accept', 'accept-language', 'user-agent']

interface Question {
  method: string
  headers: Record<string, string>
  signal: AbortSignal
}
interface OutsideAnswer {
  status: number
  type: string
  body: Buffer
}

export function asksOutside({ request, resourceType }: Paused): boolean {
  // The protocol calls both ways of asking by either name.
  const isQuestion = resourceType === 'Fetch' || resourceType === 'XHR'
  return isQuestion && /^(?:GET|HEAD)$/.test(request.method) && /^https?:/i.test(request.url)
}

/**
 * Whoever asks for HTML gets the start of any page. All else is read as the pages of the web read each other's data:
 * whole, and only when the server lets everybody read it. Rejects when there is no answer in time.
 */
export async function lookOutside({ url, method, headers }: Paused['request']): Promise<OutsideAnswer> {
  const given = Object.entries(headers).map(([name, value]): [string, string] => [name.toLowerCase(), value])
  const passed = Object.fromEntries(given.filter(([name]) => PASSED_HEADERS.includes(name)))
  const isPage = /^text\/html\b/i.test(passed.accept ?? '')
  const sent = isPage ? passed : { ...passed, origin: 'null' }
  const response = await follow(new URL(url), { method, headers: sent, signal: AbortSignal.timeout(TIMEOUT) })
  const { statusCode: status = 0, headers: received } = response
  if (!isPage && !/^(?:\*|null)$/.test(received['access-control-allow-origin'] ?? '')) {
    response.destroy()
    throw new Error(`${url} may not be read by others.`)
  }
  const body = await read(response, isPage ? MAX_START : MAX_DATA)
  if (!isPage && body.length > MAX_DATA) throw new Error(`${url} is too large.`)
  return { status, type: received['content-type'] ?? '', body: isPage ? body.subarray(0, MAX_START) : body }
}

/** The whole of a picture, for a file that goes to somebody else. Rejects when it does not come in time. */
export async function fetchOutside(url: string, most: number, patience: AbortSignal): Promise<Buffer> {
  const signal = AbortSignal.any([patience, AbortSignal.timeout(DOWNLOAD_TIMEOUT)])
  const headers = { accept: 'image/*,*/*;q=0.5', 'user-agent': READER }
  const response = await follow(new URL(url), { method: 'GET', headers, signal })
  const body = await read(response, most)
  if (body.length > most) throw new Error(`${url} is too large.`)
  if (response.statusCode !== 200) throw new Error(`${url} answers ${response.statusCode}.`)
  return body
}

/** Of a longer answer only a little more than asked for: leaving the loop ends the transfer. */
async function read(response: IncomingMessage, most: number): Promise<Buffer> {
  const parts: Buffer[] = []
  let length = 0
  for await (const part of response) {
    parts.push(part)
    length += part.length
    if (length > most) break
  }
  return Buffer.concat(parts)
}

async function follow(url: URL, question: Question): Promise<IncomingMessage> {
  let address = url
  for (let moves = 0; moves <= MAX_MOVES; moves++) {
    const response = await ask(address, question)
    const { location } = response.headers
    if (!location || (response.statusCode ?? 0) < 300 || (response.statusCode ?? 0) > 399) return response
    response.destroy()
    address = new URL(location, address)
  }
  throw new Error(`${url} only leads on.`)
}

async function ask(url: URL, question: Question): Promise<IncomingMessage> {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (!/^https?:$/.test(url.protocol) || (isIP(host) && addresses.isLocal(host)))
    throw new Error(`${url} is not asked.`)
  const proxy = await findProxy(url)
  if (proxy) return askThrough(proxy, url, question)
  const send = url.protocol === 'https:' ? requestHttps : requestHttp
  return new Promise((resolve, reject) => {
    send(url, { ...question, lookup: lookupPublic }, resolve)
      .on('error', reject)
      .end()
  })
}

/** There, only the proxy may know the names of the web. Those of the house are known here, too, or have no dot. */
async function refuseLocal(name: string): Promise<void> {
  const found = await lookupAll(name, { all: true }).catch(() => [])
  const isLocal = found.length === 0 ? !name.includes('.') : found.some(({ address }) => addresses.isLocal(address))
  if (isLocal) throw new Error(`${name} is not asked.`)
}

async function askThrough(proxy: URL, url: URL, question: Question): Promise<IncomingMessage> {
  await refuseLocal(url.hostname)
  const { username, password, hostname: host, port } = proxy
  const login = Buffer.from(decodeURIComponent(`${username}:${password}`)).toString('base64')
  const ofProxy = username ? { 'proxy-authorization': `Basic ${login}` } : {}
  const { method, headers, signal } = question
  const server = { host, port: port || 80, signal }
  return new Promise((resolve, reject) => {
    if (url.protocol === 'http:') {
      const asked = { ...server, method, path: url.href, headers: { ...headers, ...ofProxy, host: url.host } }
      requestHttp(asked, resolve).on('error', reject).end()
      return
    }
    const place = `${url.hostname}:${url.port || 443}`
    requestHttp({ ...server, method: 'CONNECT', path: place, headers: { ...ofProxy, host: place } })
      .on('connect', ({ statusCode }, socket) => {
        if (statusCode !== 200) {
          socket.destroy()
          reject(new Error(`The proxy does not lead to ${place}.`))
          return
        }
        const createConnection = () => connect({ socket, servername: url.hostname })
        requestHttps(url, { ...question, createConnection }, resolve)
          .on('error', reject)
          .end()
      })
      .on('error', reject)
      .end()
  })
}

/** Looks once, for the very connection: a name that is public in one moment can be this machine in the next. */
const lookupPublic: LookupFunction = (name, options, callback) => {
  lookup(name, { ...options, all: true }, (error, found: LookupAddress[] = []) => {
    const [first] = found
    if (error || !first || found.some(({ address }) => addresses.isLocal(address)))
      callback(error ?? new Error(`${name} is not asked.`), [])
    else if (options.all) callback(null, found)
    else callback(null, first.address, first.family)
  })
}
