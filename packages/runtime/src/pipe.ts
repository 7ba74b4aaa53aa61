/**
 * Client of the browser's debugging protocol over two pipes: each message is JSON ended by a zero byte.
 * No port is opened, so no other program can reach the browser this way.
 */
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
export type Method = keyof Commands
export type EventName = keyof Events
export type Params<M extends Method> = Commands[M]['paramsType'][0]
export type Result<M extends Method> = Commands[M]['returnType']
export type EventParams<E extends EventName> = Events[E][0]

interface Waiting {
  method: string
  resolve(result: unknown): void
  reject(error: Error): void
}

interface Incoming {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

/** The window, its document or the browser went away before it answered. */
export class Gone extends Error {
  override name = 'Gone'
}

/** For answers that nobody needs then. */
export function ignoreGone(error: unknown): void {
  if (!(error instanceof Gone)) throw error
}

/** The browser has no codes for these. */
const GONE = /No target with given id|Session with given id|Browser window not found|context|navigated or closed|object/

export class Pipe {
  #lastId = 0
  #waiting = new Map<number, Waiting & { sessionId?: string }>()
  #listeners = new Map<string, (params: never, sessionId: string) => void>()
  #any: ((event: string, params: never, sessionId: string) => void) | undefined
  #parts: Buffer[] = []
  #closed = false

  constructor(
    private readonly toBrowser: Writable,
    fromBrowser: Readable,
  ) {
    fromBrowser.on('data', (chunk: Buffer) => this.#read(chunk))
    fromBrowser.on('close', () => this.close())
    // A write that meets a dead browser is reported by the pending answer, which `close` rejects.
    toBrowser.on('error', () => this.close())
    fromBrowser.on('error', () => this.close())
  }

  /** One listener per event: whoever owns the connection spreads events by session. */
  on<E extends EventName>(event: E, listener: (params: EventParams<E>, sessionId: string) => void): void {
    this.#listeners.set(event, listener)
  }

  /** Receives every event that has no listener of its own. */
  onAny(listener: (event: string, params: never, sessionId: string) => void): void {
    this.#any = listener
  }

  send<M extends Method>(method: M, params?: Params<M>, sessionId?: string): Promise<Result<M>> {
    if (this.#closed) return Promise.reject(new Gone(`${method}: the browser is gone`))
    const id = ++this.#lastId
    this.toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, sessionId, resolve: resolve as (result: unknown) => void, reject })
    })
  }

  /** Rejects what a closed session still owes. */
  endSession(sessionId: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue
      this.#waiting.delete(id)
      waiting.reject(new Gone(`${waiting.method}: the window is gone`))
    }
  }

  close(): void {
    if (this.#closed) return
    this.#closed = true
    for (const waiting of this.#waiting.values()) waiting.reject(new Gone(`${waiting.method}: the browser is gone`))
    this.#waiting.clear()
    this.toBrowser.destroy()
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      this.#parts.push(chunk.subarray(start, end))
      const text = (this.#parts.length === 1 ? this.#parts[0]! : Buffer.concat(this.#parts)).toString()
      this.#parts = []
      start = end + 1
      this.#dispatch(JSON.parse(text) as Incoming)
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }

  #dispatch(message: Incoming): void {
    if (message.id === undefined) {
      const event = message.method ?? ''
      const listener = this.#listeners.get(event)
      try {
        if (listener) listener(message.params as never, message.sessionId ?? '')
        else this.#any?.(event, message.params as never, message.sessionId ?? '')
      } catch (error) {
        // The fault is the listener's: it must surface, but not cost the messages behind this one.
        process.nextTick(() => {
          throw error
        })
      }
      return
    }
    const waiting = this.#waiting.get(message.id)
    if (!waiting) return
    this.#waiting.delete(message.id)
    if (!message.error) {
      waiting.resolve(message.result)
      return
    }
    const text = `${waiting.method}: ${message.error.message}`
    waiting.reject(GONE.test(message.error.message) ? new Gone(text) : new Error(text))
  }
}
