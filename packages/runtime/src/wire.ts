/**
 * How values cross between the main process and a page: JSON, with what JSON lacks written as tagged
 * records. Both sides bundle this module, so it uses nothing that only one of them has.
 */
import type { Piece, SharedData } from './sharedData'

export type PageMessage =
  | { t: 'hello' }
  | { t: 'send'; channel: string; args: unknown[] }
  | { t: 'invoke'; id: number; channel: string; args: unknown[] }
  /** Dropped or chosen files wait under this id for their paths. */
  | { t: 'files'; id: number; count: number }

export type MainMessage =
  | { t: 'push'; channel: string; args: unknown[] }
  | { t: 'answer'; id: number; value: unknown }
  | { t: 'failure'; id: number; error: WireError }
  | { t: 'paths'; id: number; paths: string[] }

interface WireError {
  name: string
  message: string
  code?: string
}

/** A synchronous question; `after` is the number of messages the page had sent before it. */
export interface SyncRequest {
  channel: string
  args: unknown[]
  after: number
}
export type SyncAnswer = { value: unknown } | { error: WireError }

const TAG = '$rt'
type Tagged =
  | { $rt: 'undefined' }
  | { $rt: 'number'; v: string }
  | { $rt: 'bytes'; v: string }
  | { $rt: 'date'; v: number | null }
  | { $rt: 'map'; v: [unknown, unknown][] }
  | { $rt: 'set'; v: unknown[] }
  /** A text with long data in it. */
  | { $rt: 'pieces'; v: Piece[] }
  /** A plain record that has a key of its own named like the tag. */
  | { $rt: 'record'; v: Record<string, unknown> }

interface Base64Bytes {
  toBase64?: () => string
}
interface Base64Source {
  fromBase64?: (text: string) => Uint8Array
}

function toBase64(bytes: Uint8Array): string {
  const native = (bytes as Base64Bytes).toBase64
  if (native) return native.call(bytes)
  if (typeof Buffer !== 'undefined')
    return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
  let text = ''
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}

function fromBase64(text: string): Uint8Array {
  const native = (Uint8Array as Base64Source).fromBase64
  if (native) return native(text)
  if (typeof Buffer !== 'undefined') return new Uint8Array(Buffer.from(text, 'base64'))
  return Uint8Array.from(atob(text), (char) => char.charCodeAt(0))
}

function isPlain(value: object): value is Record<string, unknown> {
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === null || Object.getPrototypeOf(prototype) === null
}

/** Gives the value itself where nothing in it needs a tag, so that large plain records cost one look. */
function pack(value: unknown, shared?: SharedData): unknown {
  switch (typeof value) {
    case 'undefined':
      return { $rt: 'undefined' } satisfies Tagged
    case 'number':
      return Number.isFinite(value) ? value : ({ $rt: 'number', v: String(value) } satisfies Tagged)
    case 'function':
    case 'symbol':
    case 'bigint':
      throw new TypeError(`a ${typeof value} cannot be sent between the main process and a page`)
    case 'string': {
      const pieces = shared?.split(value)
      return pieces ? ({ $rt: 'pieces', v: pieces } satisfies Tagged) : value
    }
    case 'object':
      break
    default:
      return value
  }
  if (value === null) return null
  if (Array.isArray(value)) return packEntries(value, value.length, shared)
  if (value instanceof Uint8Array) return { $rt: 'bytes', v: toBase64(value) } satisfies Tagged
  if (value instanceof ArrayBuffer) return { $rt: 'bytes', v: toBase64(new Uint8Array(value)) } satisfies Tagged
  if (value instanceof Date) return { $rt: 'date', v: value.getTime() } satisfies Tagged
  if (value instanceof Map)
    return {
      $rt: 'map',
      v: Array.from(value, ([key, entry]) => [pack(key, shared), pack(entry, shared)]),
    } satisfies Tagged
  if (value instanceof Set) return { $rt: 'set', v: Array.from(value, (entry) => pack(entry, shared)) } satisfies Tagged
  if (!isPlain(value) && 'toJSON' in value && typeof value.toJSON === 'function') return pack(value.toJSON(), shared)
  const record = packRecord(value as Record<string, unknown>, shared)
  return TAG in record ? ({ $rt: 'record', v: record } satisfies Tagged) : record
}

function packEntries(list: unknown[], length: number, shared?: SharedData): unknown[] {
  let copy: unknown[] | undefined
  for (let at = 0; at < length; at++) {
    const packed = pack(list[at], shared)
    if (packed === list[at]) continue
    copy ??= list.slice()
    copy[at] = packed
  }
  return copy ?? list
}

function packRecord(record: Record<string, unknown>, shared?: SharedData): Record<string, unknown> {
  let copy: Record<string, unknown> | undefined
  for (const key of Object.keys(record)) {
    // JSON leaves a member without a value out, which reads the same on the other side.
    if (record[key] === undefined) continue
    const packed = pack(record[key], shared)
    if (packed === record[key]) continue
    copy ??= { ...record }
    copy[key] = packed
  }
  return copy ?? record
}

function isTagged(value: object): value is Tagged {
  return Object.hasOwn(value, TAG)
}

/** Works in place: the value comes fresh out of the JSON parser. */
function unpack(value: unknown, shared?: SharedData): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    for (let at = 0; at < value.length; at++) value[at] = unpack(value[at], shared)
    return value
  }
  if (!isTagged(value)) return unpackRecord(value as Record<string, unknown>, shared)
  switch (value.$rt) {
    case 'undefined':
      return undefined
    case 'number':
      return Number(value.v)
    case 'bytes':
      return fromBase64(value.v)
    case 'date':
      return new Date(value.v ?? Number.NaN)
    case 'map':
      return new Map(value.v.map(([key, entry]) => [unpack(key, shared), unpack(entry, shared)]))
    case 'set':
      return new Set(value.v.map((entry) => unpack(entry, shared)))
    case 'record':
      return unpackRecord(value.v, shared)
    case 'pieces':
      if (!shared) throw new Error('Shared data came by a way that has none.')
      return shared.join(value.v)
  }
}

function unpackRecord(record: Record<string, unknown>, shared?: SharedData): Record<string, unknown> {
  for (const key of Object.keys(record)) {
    const entry = record[key]
    if (typeof entry === 'object' && entry !== null) record[key] = unpack(entry, shared)
  }
  return record
}

export function encode(value: unknown, shared?: SharedData): string {
  const first = shared?.next ?? 0
  try {
    return JSON.stringify(pack(value, shared))
  } catch (error) {
    // The other end never hears of them.
    shared?.forgetFrom(first)
    throw error
  }
}

export function decode(text: string, shared?: SharedData): unknown {
  const value: unknown = JSON.parse(text)
  return text.includes(TAG) ? unpack(value, shared) : value
}

export function toWireError(error: unknown): WireError {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) }
  const code = (error as { code?: unknown }).code
  return { name: error.name, message: error.message, ...(typeof code === 'string' && { code }) }
}

export function fromWireError({ name, message, code }: WireError): Error {
  const error = new Error(message)
  error.name = name
  return code === undefined ? error : Object.assign(error, { code })
}
