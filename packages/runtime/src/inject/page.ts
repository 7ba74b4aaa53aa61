/**
 * Runs in the main world of every page of the application before its bridge script and its own code.
 * Functions cannot be handed over from an isolated world, so the channel must live here; the page sees
 * only what the bridge script publishes.
 */
import { PartWriter } from '../parts'
import { SharedData } from '../sharedData'
import { decode, encode, fromWireError, type MainMessage, type PageMessage, type SyncAnswer } from '../wire'
import {
  HOLD_KEYS_EVENT,
  LONG_MESSAGE_URL,
  PAGE_BINDING,
  type PageEnd,
  type PageRuntime,
  type PageSetup,
  SYNC_URL,
  UNREAD_EVENT,
} from './contract'

type Listener = (...args: unknown[]) => void

const globals = window as unknown as Record<string, unknown>

function take(name: string): unknown {
  const value = globals[name]
  delete globals[name]
  return value
}

const setup = take('__rtSetup') as PageSetup
const post = take(PAGE_BINDING) as ((message: string) => void) | undefined

// The browser spells some addresses in a way of its own.
if (post && window === window.top && location.href.startsWith(new URL(setup.appUrl).href)) open(post)

function open(post: (message: string) => void): void {
  const listeners = new Map<string, Set<Listener>>()
  const early: { channel: string; args: unknown[] }[] = []
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const waitingFiles = new Map<number, { files: File[]; done: () => void }>()
  const paths = new WeakMap<File, string>()
  // One counter serves invokes and held-back file events alike, so no id occurs in both maps.
  let lastId = 0
  let sent = 0
  let lastRead = 0
  let isEndlessDrawing = (_drawing: string): boolean => false

  const shared = new SharedData(1)
  const parts = new PartWriter(post)
  addEventListener('pagehide', () => parts.flush())

  // A message counts only once it is encoded: if `encode` throws, `sent` stays as it was. A
  // synchronous request carries that count as `after`.
  const tell = (message: PageMessage): void => {
    const text = encode(message, shared)
    sent++
    parts.write(text)
  }

  const deliver = (channel: string, args: unknown[]): void => {
    // The copy keeps the round fixed while listeners add or remove others, and one that throws
    // does not cost the rest their turn.
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener(...args)
      } catch (error) {
        reportError(error)
      }
    }
  }

  const deliverEarly = (): void => {
    // `splice(0)` empties the queue first, so what goes back is not met again in this round. With
    // a1, b1, a2 waiting and a listener for a, a1 and a2 are delivered and b1 remains.
    for (const message of early.splice(0)) {
      if (listeners.has(message.channel)) deliver(message.channel, message.args)
      else early.push(message)
    }
  }

  const receive = (message: MainMessage): void => {
    switch (message.t) {
      case 'push':
        // The remover that `on` returns leaves an empty set behind, so later pushes to that
        // channel are dropped; after `off` they are collected again.
        if (listeners.has(message.channel)) deliver(message.channel, message.args)
        // A page that never listens must not collect messages without end.
        else if (early.push(message) > 1000) early.shift()
        return
      case 'answer':
        calls.get(message.id)?.resolve(message.value)
        calls.delete(message.id)
        return
      case 'failure':
        calls.get(message.id)?.reject(fromWireError(message.error))
        calls.delete(message.id)
        return
      case 'paths': {
        const waiting = waitingFiles.get(message.id)
        waitingFiles.delete(message.id)
        waiting?.files.forEach((file, at) => {
          paths.set(file, message.paths[at] ?? '')
        })
        // Last, so that `pathForFile` already knows the paths while the repeated event runs.
        waiting?.done()
      }
    }
  }

  const request = (method: 'GET' | 'POST', url: string, body?: string): string => {
    const asked = new XMLHttpRequest()
    // `false` makes the request synchronous: the page stands still until the answer is there. So
    // `sync` can return a value, and a long message is read before the ones behind it.
    asked.open(method, url, false)
    asked.overrideMimeType('text/plain; charset=utf-8')
    asked.send(body)
    return asked.responseText
  }

  const fetchLong = (number: number): string => {
    try {
      return request('GET', `${setup.longMessages}${number}`)
    } catch {
      // A full disk has no room for it.
      return request('POST', LONG_MESSAGE_URL, String(number))
    }
  }

  const runtime: PageRuntime = {
    boot: setup.boot,
    send: (channel, ...args) => tell({ t: 'send', channel, args }),
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        // Told before the entry is made: if encoding throws, the promise is rejected and nothing
        // stays in `calls`.
        tell({ t: 'invoke', id, channel, args })
        calls.set(id, { resolve, reject })
      }),
    sync: (channel, ...args) => {
      // What the writer still holds goes out first, because the page is blocked during the
      // request.
      parts.flush()
      const answer = decode(request('POST', SYNC_URL, encode({ channel, args, after: sent }))) as SyncAnswer
      if ('error' in answer) throw fromWireError(answer.error)
      return answer.value
    },
    on: (channel, listener) => {
      // A wrapper for each registration: the same function registered twice is called twice, and
      // each remover takes away its own one.
      const own: Listener = (...args) => listener(...args)
      const known = listeners.get(channel)
      if (known) known.add(own)
      else {
        listeners.set(channel, new Set([own]))
        // After the current code, which may still be installing listeners: their order is kept.
        queueMicrotask(deliverEarly)
      }
      return () => listeners.get(channel)?.delete(own)
    },
    off: (channel) => void listeners.delete(channel),
    pathForFile: (file) => paths.get(file) ?? '',
    setZoom: (factor) => {
      document.documentElement.style.zoom = String(factor)
    },
    holdKeys: (on) => void dispatchEvent(new CustomEvent(HOLD_KEYS_EVENT, { detail: on })),
    refuseDrawings: (isEndless) => {
      isEndlessDrawing = isEndless
    },
  }

  /** Holds an event back until the paths of its files are known, then repeats it. */
  const repeatWithPaths = (event: Event, files: File[], repeat: () => void): void => {
    event.stopImmediatePropagation()
    const id = ++lastId
    waitingFiles.set(id, { files, done: repeat })
    tell({ t: 'files', id, count: files.length })
  }

  // It captures on the window and is registered before the page's own code, so it can stop the
  // original event before the page's listeners hear of it.
  addEventListener(
    'drop',
    (event) => {
      const source = event.dataTransfer
      // The repeated event is not trusted and passes here, otherwise it would be held back again
      // and again.
      if (!event.isTrusted || !source?.files.length) return
      event.preventDefault()
      const { target } = event
      // The data of the original event cannot be read once its dispatch is over, and the repeat
      // comes later.
      const copy = new DataTransfer()
      for (const file of source.files) copy.items.add(file)
      for (const type of source.types) if (type !== 'Files') copy.setData(type, source.getData(type))
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
      const position = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey }
      const init = { bubbles: true, cancelable: true, composed: true, dataTransfer: copy, ...position }
      repeatWithPaths(event, [...copy.files], () => target?.dispatchEvent(new DragEvent('drop', init)))
    },
    true,
  )

  addEventListener(
    'change',
    (event) => {
      const field = event.composedPath()[0]
      if (!event.isTrusted || !(field instanceof HTMLInputElement) || !field.files?.length) return
      repeatWithPaths(event, [...field.files], () => field.dispatchEvent(new Event('change', { bubbles: true })))
    },
    true,
  )

  const read = (text: string | null, number: number): void => {
    // Numbers must rise. With 7 read last, an unread list of 6, 7 and 8 yields only 8. The number
    // is noted before `receive`, so a message that fails is not read twice. A null text is fetched
    // by its number.
    if (number <= lastRead) return
    lastRead = number
    receive(decode(text ?? fetchLong(number), shared) as MainMessage)
  }
  addEventListener(UNREAD_EVENT, (event) => {
    const unread = JSON.parse((event as CustomEvent<string>).detail) as [number, string | null][]
    for (const [number, text] of unread) read(text, number)
  })

  const end: PageEnd = {
    receive: read,
    // The `files` message carries only a count; the files themselves can be had here by id, until
    // the `paths` answer removes them.
    files: (id) => waitingFiles.get(id)?.files ?? [],
    isEndlessDrawing: (drawing) => isEndlessDrawing(drawing),
  }
  Object.defineProperty(window, setup.key, { value: end, configurable: true, enumerable: false })
  Object.defineProperty(window, '__runtime', { value: Object.freeze(runtime), configurable: true })
  // Last, when `receive` is in place for whatever comes back.
  tell({ t: 'hello' })
}
