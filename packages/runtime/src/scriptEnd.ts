/**
 * The main process's hold on a script that the layer runs in a page. Messages wait until the script has
 * said hello, and again after each reload; their order is kept.
 */
import type { Session } from './browser'
import { isLong, type LongMessages } from './longMessages'
import { ignoreGone } from './pipe'
import { SharedData } from './sharedData'
import { decode, encode } from './wire'

export class ScriptEnd {
  /** The script of the present document has said hello. */
  isPresent = false
  #queue: string[] = []
  #objectId: string | null = null
  /** Grows with each document, so that what arrives for an old one is told apart. */
  #generation = 0
  #lastNumber = 0
  /** Messages on their way, by number: the script may not have read them yet. */
  #unread = new Map<number, string>()
  /** What the present document and the main process have told each other. */
  shared = new SharedData(0)

  constructor(
    private readonly session: Session,
    /** Gives the script's receiving object in its own world. */
    private readonly expression: string,
    /** For a script that shares data, and fetches a long message when it gets the number alone. */
    private readonly longMessages: LongMessages | null = null,
  ) {}

  /** With their numbers, for a script that must not wait for them; it leaves out what it has read. */
  get unread(): [number: number, message: string | null][] {
    return Array.from(this.#unread, ([number, message]) => [number, this.#given(message)])
  }

  unreadMessage(number: number): string | undefined {
    return this.#unread.get(number)
  }

  #given(message: string): string | null {
    return this.longMessages && isLong(message) ? null : message
  }

  /** Messages go out at once, and can name what the script knows. */
  get isConnected(): boolean {
    return this.#objectId !== null
  }

  post(message: string): void {
    if (this.#objectId === null) this.#queue.push(message)
    else this.#deliver(this.#objectId, message)
  }

  /** The document is going; what is posted from now on is for the next one. */
  reset(): void {
    this.#generation++
    this.#objectId = null
    this.isPresent = false
    this.#unread.clear()
  }

  async connect(contextId: number): Promise<void> {
    const generation = ++this.#generation
    this.shared = new SharedData(0)
    this.#objectId = null
    this.isPresent = true
    const { result } = await this.session.send('Runtime.evaluate', { expression: this.expression, contextId })
    if (generation !== this.#generation || !result.objectId) return
    this.#objectId = result.objectId
    for (const message of this.#queue.splice(0)) {
      // From now on the script knows the data in it.
      const isShared = this.longMessages && isLong(message)
      this.#deliver(result.objectId, isShared ? encode(decode(message), this.shared) : message)
    }
  }

  /** Calls a method of the receiving object and gives what it returned, or a handle on it. */
  async call(method: string, argument: unknown): Promise<{ value?: unknown; objectId?: string } | undefined> {
    if (this.#objectId === null) return undefined
    const { result } = await this.session.send('Runtime.callFunctionOn', {
      objectId: this.#objectId,
      functionDeclaration: 'function (name, argument) { return this[name](argument) }',
      arguments: [{ value: method }, { value: argument }],
    })
    return result
  }

  #deliver(objectId: string, message: string): void {
    const number = ++this.#lastNumber
    const given = this.#given(message)
    if (given === null) this.longMessages?.put(number, message)
    this.#unread.set(number, message)
    this.session
      .send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration: 'function (message, number) { this.receive(message, number) }',
        arguments: [{ value: given }, { value: number }],
        silent: true,
      })
      // The page was left or closed while the message was under way: nobody is there to read it.
      .catch(ignoreGone)
      .finally(() => {
        this.#unread.delete(number)
        this.longMessages?.remove(number)
      })
  }
}
