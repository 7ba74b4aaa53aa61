/**
 * How a page looks at the web: what a linked page is called, what type a linked picture has. It asks by an ordinary
 * `fetch` of the address, which the gate hands over to here. So the page reaches nothing itself: no cookies and no
 * log-ins go along, nothing is sent but the address, and only the beginning of an answer comes back.
 */
import type { EventParams } from './pipe'

type Paused = EventParams<'Fetch.requestPaused'>

/** Titles and types stand at the start. */
const MAX_BYTES = 64 * 1024
const TIMEOUT = 5000
/** Some servers answer only what looks like a reader. */
const PASSED_HEADERS = ['Accept', 'Accept-Language', 'User-Agent']

export interface OutsideAnswer {
  status: number
  type: string
  body: Buffer
}

export function asksOutside({ request, resourceType }: Paused): boolean {
  // The protocol calls both ways of asking by either name.
  const isQuestion = resourceType === 'Fetch' || resourceType === 'XHR'
  return isQuestion && /^(?:GET|HEAD)$/.test(request.method) && /^https?:/i.test(request.url)
}

/** Rejects when there is no answer in time. */
export async function lookOutside({ url, method, headers }: Paused['request']): Promise<OutsideAnswer> {
  const passed = PASSED_HEADERS.flatMap((name) => (headers[name] ? [[name, headers[name]]] : []))
  const response = await fetch(url, {
    method,
    headers: Object.fromEntries(passed),
    signal: AbortSignal.timeout(TIMEOUT),
  })
  const parts: Uint8Array[] = []
  let length = 0
  // Leaving the loop ends the transfer.
  for await (const part of response.body ?? []) {
    parts.push(part)
    length += part.length
    if (length >= MAX_BYTES) break
  }
  const body = Buffer.concat(parts).subarray(0, MAX_BYTES)
  return { status: response.status, type: response.headers.get('content-type') ?? '', body }
}
