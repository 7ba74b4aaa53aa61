/** The named channels between pages and the main process, as the main process registers them. */
import type { Ipc, Win } from './types'
import {
  decode,
  encode,
  type MainMessage,
  type PageMessage,
  type SyncAnswer,
  type SyncRequest,
  toWireError,
} from './wire'

type Handler = (win: Win, ...args: unknown[]) => unknown

/**
 * Each way of calling has its own table, so one name may stand in all three. `receive` serves
 * messages that leave the page running, `answerSync` a page that stands still until it has the
 * text.
 */
export class Channels implements Ipc {
  #on = new Map<string, Handler>()
  #handle = new Map<string, Handler>()
  #sync = new Map<string, Handler>()

  on(channel: string, f: (win: Win, ...args: never[]) => void): void {
    this.#add(this.#on, channel, f)
  }
  handle(channel: string, f: (win: Win, ...args: never[]) => unknown): void {
    this.#add(this.#handle, channel, f)
  }
  onSync(channel: string, f: (win: Win, ...args: never[]) => unknown): void {
    this.#add(this.#sync, channel, f)
  }

  #add(table: Map<string, Handler>, channel: string, f: (win: Win, ...args: never[]) => unknown): void {
    if (table.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`)
    table.set(channel, f as Handler)
  }

  /**
   * A sent message gets no reply, and an exception from its handler reaches the caller. An invoke
   * is answered under its id, with a value or a failure.
   */
  receive(
    win: Win,
    message: Extract<PageMessage, { t: 'send' | 'invoke' }>,
    reply: (answer: MainMessage) => void,
  ): void {
    if (message.t === 'send') {
      const handler = this.#on.get(message.channel)
      if (handler) handler(win, ...message.args)
      else console.error(`A page sent "${message.channel}", which nobody listens to.`)
      return
    }
    const { id, channel, args } = message
    const fail = (error: unknown) => reply({ t: 'failure', id, error: toWireError(error) })
    // Being async, it turns a missing handler, a throw and a rejected promise alike into a
    // rejection, which ends in `fail`.
    const run = async () => {
      const handler = this.#handle.get(channel)
      if (!handler) throw new Error(`No handler is registered for "${channel}".`)
      return handler(win, ...args)
    }
    run().then((value) => {
      // The `fail` given to `then` does not catch what this callback throws, so without its own
      // catch the page's promise would stay open.
      try {
        reply({ t: 'answer', id, value })
      } catch (error) {
        // The answer holds something that cannot be sent.
        fail(error)
      }
    }, fail)
  }

  answerSync(win: Win, request: SyncRequest): string {
    try {
      const handler = this.#sync.get(request.channel)
      if (!handler) throw new Error(`No synchronous handler is registered for "${request.channel}".`)
      // Encoded inside the `try`, so an exception from encoding becomes an error answer too. The
      // handler's value is taken as it comes, without waiting for a promise.
      return encode({ value: handler(win, ...request.args) } satisfies SyncAnswer)
    } catch (error) {
      return encode({ error: toWireError(error) } satisfies SyncAnswer)
    }
  }
}

export function readSyncRequest(body: string): SyncRequest {
  return decode(body) as SyncRequest
}
