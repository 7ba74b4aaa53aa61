/** The layer's script in the application's page: whatever the application and its page tell each other passes here. */
import type { Session } from './browser'
import { pathOf } from './fileAddresses'
import { Inbox } from './inbox'
import type { PageSetup } from './inject/contract'
import pageScript from './inject/page.ts?script'
import { readSyncRequest } from './ipc'
import { LongMessages } from './longMessages'
import { ignoreGone } from './pipe'
import { ScriptEnd } from './scriptEnd'
import { decode, encode, type MainMessage, type PageMessage, type SyncRequest } from './wire'

/**
 * `ready` and `receive` are called from `#take`, as the inbox hands messages over; `answer` must
 * return its string at once, since its result is not awaited.
 */
interface Listener {
  /** A page begins. */
  ready(): void
  receive(message: Extract<PageMessage, { t: 'send' | 'invoke' }>): void
  /** The page waits for it. */
  answer(request: SyncRequest): string
}

/**
 * Joins three channels: `hear` takes in the page's messages through the inbox, `tell` posts
 * through the script's end, and `answer` serves what the page waits for.
 */
export class PageScript {
  readonly #key = `rt-${Math.random().toString(36).slice(2)}`
  readonly #longMessages: LongMessages
  readonly #end: ScriptEnd
  #inbox = new Inbox()
  /**
   * Changes with each new document of the main frame; `reset` leaves it alone.
   */
  #contextId = 0

  constructor(
    private readonly session: Session,
    messageFolder: string,
    private readonly listener: Listener,
  ) {
    const key = this.#key
    this.#longMessages = new LongMessages(messageFolder, key)
    // Reads and deletes the property in one expression, so a second run finds nothing.
    const takeEnd = `(() => { const e = window['${key}']; delete window['${key}']; return e })()`
    this.#end = new ScriptEnd(session, takeEnd, this.#longMessages)
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string }
      // A frame inside the page has another `frameId`, and an isolated world is not the default
      // context: neither may replace the id.
      if (isDefault && frameId === session.targetId) this.#contextId = context.id
    })
  }

  /** To be run before the page's own code, with the application's bridge behind it. */
  source(appUrl: string, boot: unknown, bridgeScript: string): string {
    const setup: PageSetup = { appUrl, key: this.#key, longMessages: this.#longMessages.address, boot }
    // The setup must come before the script that follows it. The leading semicolon keeps a part
    // that ends without one from running into the next.
    return [
      `window.__rtSetup = ${JSON.stringify(setup)}`,
      pageScript,
      `if (window.__runtime) try {\n${bridgeScript}\n} finally { delete window.__runtime }`,
    ].join('\n;')
  }

  /** Its document has gone. */
  reset(): void {
    // An `answer` already waiting keeps the old inbox, as only the field is replaced.
    this.#inbox = new Inbox()
    this.#end.reset()
  }

  tell(message: MainMessage): void {
    this.#end.post(encode(message, this.#end.isConnected ? this.#end.shared : undefined))
  }

  /** Documents that are framed in the page have no say. */
  hear(text: string, contextId: number): void {
    // Decoding waits until the inbox hands the message over, and uses `shared` as it is then.
    if (contextId === this.#contextId)
      this.#inbox.receive(text, (message) => this.#take(decode(message, this.#end.shared) as PageMessage))
  }

  #take(message: PageMessage): void {
    if (message.t === 'hello') {
      // Not awaited: `ready` runs before the connection is settled, so `tell` may still encode
      // without `shared`.
      this.#end.connect(this.#contextId).catch(ignoreGone)
      this.listener.ready()
    } else if (message.t === 'files') {
      const { id, count } = message
      this.#findPaths(id, count).then((paths) => this.tell({ t: 'paths', id, paths }), ignoreGone)
    } else this.listener.receive(message)
  }

  /** What the page waits for: a long message, or the answer to a question. */
  async answer(kind: string, body: string): Promise<string> {
    if (kind === 'message') return this.#end.unreadMessage(Number(body)) ?? ''
    const request = readSyncRequest(body)
    // Without this wait, a question could be answered before the messages it has to follow were
    // taken.
    await this.#inbox.reaches(request.after)
    return this.listener.answer(request)
  }

  get unread(): ScriptEnd['unread'] {
    return this.#end.unread
  }

  /** For the address of a long message. */
  isMessageWritten(url: string): Promise<boolean> | undefined {
    return this.#longMessages.isWritten(pathOf(url))
  }

  async isEndlessDrawing(drawing: string): Promise<boolean> {
    // No result counts as false.
    return (await this.#end.call('isEndlessDrawing', drawing))?.value === true
  }

  async #findPaths(id: number, count: number): Promise<string[]> {
    const list = (await this.#end.call('files', id))?.objectId
    if (!list) return []
    const paths: string[] = []
    const { result } = await this.session.send('Runtime.getProperties', { objectId: list, ownProperties: true })
    for (const { name, value } of result) {
      // With a `count` of 2, "0" and "1" pass, while "length" and "2" are skipped.
      if (!value?.objectId || !/^\d+$/.test(name) || Number(name) >= count) continue
      // Stored by index, so paths keep the order of the page's list.
      paths[Number(name)] = (await this.session.send('DOM.getFileInfo', { objectId: value.objectId })).path
    }
    return paths
  }
}
