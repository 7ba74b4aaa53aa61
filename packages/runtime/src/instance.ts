/**
 * One running application per user-data folder. The first one listens on a socket; a later one hands its
 * arguments over there. A socket that nobody answers on is left from a crash and replaced.
 */
import { createHash } from 'node:crypto'
import { chmodSync, closeSync, lstatSync, mkdirSync, openSync, realpathSync, statSync, unlinkSync } from 'node:fs'
import { createConnection, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { moveAside } from './moveAside'

interface SecondLaunch {
  argv: string[]
  cwd: string
}

/** A starter that died while it replaced a stale socket blocks the others no longer than this. */
const REPLACING_TAKES = 5000

/** Names a folder where its path would be too long or not allowed; the same for each way to write that path. */
export function folderId(folder: string): string {
  let path = resolve(folder)
  try {
    path = realpathSync.native(path)
  } catch {
    // It is not there yet.
  }
  return createHash('sha256').update(path).digest('hex').slice(0, 16)
}

export function socketPath(userData: string): string {
  const hash = folderId(userData)
  if (process.platform === 'win32') return `\\\\.\\pipe\\folivane-${hash}`
  // Paths of sockets are limited to about 100 bytes.
  const own = join(resolve(userData), 'instance.sock')
  if (Buffer.byteLength(own) < 100) return own
  return join(process.env.XDG_RUNTIME_DIR || tmpdir(), `folivane-${hash}.sock`)
}

function isSecondLaunch(value: unknown): value is SecondLaunch {
  const { argv, cwd } = (value ?? {}) as Partial<SecondLaunch>
  return Array.isArray(argv) && argv.every((entry) => typeof entry === 'string') && typeof cwd === 'string'
}

/** Answers whether the launch is taken over; one that is not waits until this instance has gone. */
type Takeover = (launch: SecondLaunch) => boolean

function listen(path: string, onSecond: Takeover): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      let text = ''
      socket.setEncoding('utf8')
      socket.on('error', () => socket.destroy())
      socket.on('data', (chunk) => {
        text += chunk
        if (!text.endsWith('\n')) return
        let launch: unknown
        try {
          launch = JSON.parse(text)
        } catch {
          launch = null
        }
        if (isSecondLaunch(launch) && onSecond(launch)) socket.end('ok')
        else socket.destroy()
      })
    })
    server.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null)
      else reject(error)
    })
    server.listen(path, () => resolve(server.unref()))
  })
}

/** Resolves to false when nobody takes it. */
function handOver(path: string, launch: SecondLaunch): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = createConnection(path)
    let answer = ''
    socket.setEncoding('utf8')
    socket.setTimeout(10_000, () => socket.destroy())
    socket.on('connect', () => socket.write(`${JSON.stringify(launch)}\n`))
    socket.on('data', (chunk) => {
      answer += chunk
    })
    socket.on('error', () => socket.destroy())
    socket.on('close', () => resolve(answer === 'ok'))
  })
}

function isAnswered(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = createConnection(path)
    socket.on('connect', () => resolve(true))
    socket.on('error', () => resolve(false))
    socket.on('connect', () => socket.destroy())
  })
}

function clear(path: string): void {
  if (lstatSync(path).isDirectory()) moveAside(path)
  else unlinkSync(path)
}

/** Only one starter at a time may remove a socket, and only after it has seen itself that it is stale. */
async function removeStale(path: string): Promise<void> {
  const guard = `${path}.guard`
  try {
    closeSync(openSync(guard, 'wx'))
  } catch {
    try {
      if (Math.abs(Date.now() - statSync(guard).mtimeMs) > REPLACING_TAKES) clear(guard)
    } catch {
      // The other starter has just finished.
    }
    return
  }
  try {
    // A socket exists for a moment before it listens, so one refusal is not enough.
    if (await isAnswered(path)) return
    await sleep(30)
    if (await isAnswered(path)) return
    clear(path)
  } catch {
    // It has gone by itself.
  } finally {
    unlinkSync(guard)
  }
}

/** Texts that are not saved lie in the folder, and whoever may write there could answer in our place. */
function makePrivate(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  if (process.platform === 'win32') return
  const { mode, uid } = statSync(folder)
  // A folder that is meant for everybody has been chosen by somebody who knows why.
  if ((mode & 0o077) === 0 || (mode & 0o1000) !== 0 || uid !== process.getuid?.()) return
  try {
    chmodSync(folder, 0o700)
  } catch {
    // Some disks know no permissions.
  }
}

/** In a folder for everybody, a socket can be anybody's who was there first. */
function isOurs(path: string): boolean {
  try {
    return process.platform === 'win32' || lstatSync(path).uid === process.getuid?.()
  } catch {
    // It has just gone.
    return true
  }
}

/** Null when another instance has taken the launch over. */
export async function takeLock(userData: string, launch: SecondLaunch, onSecond: Takeover): Promise<Server | null> {
  makePrivate(userData)
  const path = socketPath(userData)
  for (let attempt = 0; attempt < 100; attempt++) {
    const server = await listen(path, onSecond)
    if (server) return server
    if (!isOurs(path)) throw new Error(`${path} belongs to another user.`)
    if (await handOver(path, launch)) return null
    if (process.platform !== 'win32') await removeStale(path)
    await sleep(20 + Math.random() * 80)
  }
  throw new Error(`Another instance holds ${path} but does not answer.`)
}
