/**
 * Decides about each document, script and request of a page. On a file page the policy word 'self' means
 * every file on the disk, so the application's folder is the limit here. Of the web a page can read the start of
 * a document, and nothing else. Of images only drawings are read, once they are there.
 */
import { readFile, stat } from 'node:fs/promises'
import type { Session } from './browser'
import { pathOf } from './fileAddresses'
import { SYNC_URL } from './inject/contract'
import { asksOutside, lookOutside } from './outside'
import type { EventParams } from './pipe'

const RESOURCES = ['Document', 'Script', 'XHR', 'Fetch', 'EventSource', 'Ping'] as const
/** Addresses of pictures that may be drawings: to hold all answers would take a long page of photos half as long again. */
const DRAWINGS = ['http*', 'file://*.s*', 'file://*.S*', 'file://*.%*']

/** Devices have no end, and a pipe waits for somebody to write into it: no other file of the page arrives until then. */
const isEndless = (path: string): Promise<boolean> =>
  stat(path).then(
    (status) => !status.isFile() && !status.isDirectory(),
    () => false,
  )

interface GateKeeper {
  /** Settled when the layer's scripts are in place: no page may arrive before them. */
  ready(): Promise<unknown>
  isInApp(url: string): boolean
  /** The pictures of documents are read for the browser, which may not see them. */
  readsFiles: boolean
  /** A page of the layer's own that may be loaded too. */
  isOwnPage(url: string): boolean
  /** For the address of a long message for the page. */
  isMessageWritten(url: string): Promise<boolean> | undefined
  /** The page would not come to the end of it. */
  isEndlessDrawing(drawing: string): Promise<boolean>
  /** A synchronous question; the path tells the kinds apart. */
  answer(kind: string, body: string): Promise<string>
}

type Paused = EventParams<'Fetch.requestPaused'>

/** What browsers read as something else than letters of one byte: they tell it by the first of them too. */
export function readDrawing(body: Buffer): string {
  const [first, second] = body
  const isReversed = first === 0xfe || first === 0
  return new TextDecoder(isReversed ? 'utf-16be' : first === 0xff || second === 0 ? 'utf-16le' : 'utf-8').decode(body)
}

export function guard(session: Session, keeper: GateKeeper): void {
  const ignore = () => {
    // The page went away with its request.
  }
  const refuse = ({ requestId }: Paused) =>
    session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(ignore)

  const fulfill = ({ requestId }: Paused, responseCode: number, type: string, body: Buffer) =>
    session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode,
      responseHeaders: [
        { name: 'access-control-allow-origin', value: '*' },
        { name: 'content-type', value: type },
        { name: 'cache-control', value: 'no-store' },
      ],
      body: body.toString('base64'),
    })

  const answer = async (paused: Paused) => {
    const { url, postData = '' } = paused.request
    const body = await keeper.answer(url.slice(SYNC_URL.length), postData)
    await fulfill(paused, 200, 'text/plain; charset=utf-8', Buffer.from(body))
  }

  const answerFromOutside = async (paused: Paused) => {
    const found = await lookOutside(paused.request).catch(() => null)
    if (found) await fulfill(paused, found.status, found.type, found.body)
    else await refuse(paused)
  }

  const allow = async (paused: Paused) => {
    const { url } = paused.request
    await keeper.ready()
    const path = keeper.isInApp(url) ? '' : pathOf(url)
    if (path && (await isEndless(path))) return refuse(paused)
    const body = path && keeper.readsFiles && (await readFile(path).catch(() => null))
    // The browser knows all other kinds of pictures by their first bytes.
    const type = /\.svg$/i.test(path) ? 'image/svg+xml' : 'application/octet-stream'
    if (body && type !== 'application/octet-stream' && (await keeper.isEndlessDrawing(readDrawing(body))))
      await refuse(paused)
    else if (body) await fulfill(paused, 200, type, body)
    else await session.send('Fetch.continueRequest', { requestId: paused.requestId })
  }

  const showImage = async (paused: Paused) => {
    const { requestId, responseHeaders = [] } = paused
    if (responseHeaders.some(({ name, value }) => /^content-type$/i.test(name) && /svg/i.test(value))) {
      const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId })
      const drawing = readDrawing(Buffer.from(body, base64Encoded ? 'base64' : 'utf8'))
      if (await keeper.isEndlessDrawing(drawing)) return refuse(paused)
    }
    await session.send('Fetch.continueRequest', { requestId })
  }

  const answerFromFile = async (paused: Paused, isWritten: Promise<boolean>) => {
    if (await isWritten) await session.send('Fetch.continueRequest', { requestId: paused.requestId })
    else await refuse(paused)
  }

  session.on('Fetch.requestPaused', (paused) => {
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
      showImage(paused).catch(ignore)
      return
    }
    const { url } = paused.request
    const isMainFrame = paused.frameId === session.targetId
    const isMessageWritten = isMainFrame ? keeper.isMessageWritten(url) : undefined
    const isOwnPage = paused.resourceType === 'Document' && keeper.isOwnPage(url)
    if (url.startsWith(SYNC_URL) && isMainFrame && paused.resourceType === 'XHR') {
      answer(paused).catch(ignore)
    } else if (isMessageWritten) {
      answerFromFile(paused, isMessageWritten).catch(ignore)
    } else if (isMainFrame && asksOutside(paused)) {
      answerFromOutside(paused).catch(ignore)
    } else if (keeper.isInApp(url) || isOwnPage || !RESOURCES.some((type) => type === paused.resourceType)) {
      allow(paused).catch(ignore)
    } else {
      refuse(paused)
    }
  })
  const patterns: { urlPattern: string; resourceType?: Paused['resourceType']; requestStage?: 'Response' }[] = [
    ...RESOURCES.map((resourceType) => ({ urlPattern: '*', resourceType })),
    ...DRAWINGS.map((urlPattern) => ({
      urlPattern,
      resourceType: 'Image' as const,
      requestStage: 'Response' as const,
    })),
  ]
  if (keeper.readsFiles) patterns.push({ urlPattern: 'file://*' })
  else for (const resourceType of ['Image', 'Media'] as const) patterns.push({ urlPattern: 'file://*', resourceType })
  session.send('Fetch.enable', { patterns }).catch(ignore)
}
