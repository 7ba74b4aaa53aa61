/**
 * Decides about each document, script and request of a page. On a file page the policy word 'self' means
 * every file on the disk, so the application's folder is the limit here. Of the web a page can read the start of
 * a document, and nothing else. Images and fonts are not asked about, so they cost nothing.
 */
import { sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Session } from './browser'
import { SYNC_URL } from './inject/contract'
import { asksOutside, lookOutside } from './outside'
import type { EventParams } from './pipe'

const RESOURCES = ['Document', 'Script', 'XHR', 'Fetch', 'EventSource', 'Ping'] as const

export function isInside(folder: string, url: string): boolean {
  if (!url.startsWith('file:///')) return false
  try {
    return fileURLToPath(url).startsWith(folder.endsWith(sep) ? folder : folder + sep)
  } catch {
    return false
  }
}

export function folderUrl(folder: string): string {
  return pathToFileURL(folder.endsWith(sep) ? folder : folder + sep).href
}

export interface GateKeeper {
  /** Settled when the layer's scripts are in place: no page may arrive before them. */
  ready(): Promise<unknown>
  appFolder: string
  /** A page of the layer's own that may be loaded too. */
  isOwnPage(url: string): boolean
  /** The page wants to leave the application. */
  refusedPage(url: string): void
  /** A synchronous question; the path tells the kinds apart. */
  answer(kind: string, body: string): Promise<string>
}

type Paused = EventParams<'Fetch.requestPaused'>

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

  session.on('Fetch.requestPaused', (paused) => {
    const { url } = paused.request
    const isMainFrame = paused.frameId === session.targetId
    if (url.startsWith(SYNC_URL) && isMainFrame && paused.resourceType === 'XHR') {
      answer(paused).catch(ignore)
    } else if (isMainFrame && asksOutside(paused)) {
      answerFromOutside(paused).catch(ignore)
    } else if (isInside(keeper.appFolder, url) || (paused.resourceType === 'Document' && keeper.isOwnPage(url))) {
      keeper
        .ready()
        .then(() => session.send('Fetch.continueRequest', { requestId: paused.requestId }))
        .catch(ignore)
    } else {
      refuse(paused)
      if (paused.resourceType === 'Document' && isMainFrame) keeper.refusedPage(url)
    }
  })
  session
    .send('Fetch.enable', { patterns: RESOURCES.map((resourceType) => ({ urlPattern: '*', resourceType })) })
    .catch(ignore)
}
