/**
 * A picture that a text holds itself is megabytes long, and every key compares, reads and draws its text. In the
 * engine's texts a short name stands for it, which is an address of the same kind; Markdown that is read or written
 * has the data.
 */

import { FORMATTED_BLOCKS } from '../block/kinds'
import type { IBlockState, IRange } from '../types'
import { holdsEndlessDrawing } from '../utils/endlessDrawing'
import { type Rewrite, rewriteBlock } from './rewriteBlock'

const HEAD = /data:(image\/[\w+-]+)(?:;[^;,=\s]+=[^;,\s]+)*;base64,/gi
/** One pattern for an address of millions of letters overflows the stack. */
const END = /[^a-z\d+/=]/gi
const LONG = 2000
/** Nobody else writes it. */
const SESSION = Math.random().toString(36).slice(2, 10)
const NAME = new RegExp(`data:image/[\\w+-]+;held=${SESSION}-(\\d+);base64,AA==`)
const NAMES = new RegExp(NAME, 'g')

interface IHeld {
  address: string
  type: string
  /** What the page shows; made when it is first shown. */
  url?: string
}

const held: IHeld[] = []
const nameByAddress = new Map<string, string>()

/** The text with names in place of long data. */
export function holdData(text: string): string {
  if (text.length < LONG || !text.includes('data:image/')) return text
  let short = ''
  let index = 0
  for (const match of text.matchAll(HEAD)) {
    if (match.index < index) continue
    END.lastIndex = match.index + match[0].length
    const end = END.exec(text)?.index ?? text.length
    if (end - match.index < LONG) continue
    short += text.slice(index, match.index) + nameOf(text.slice(match.index, end), match[1] ?? '')
    index = end
  }
  return index > 0 ? short + text.slice(index) : text
}

function nameOf(address: string, type: string): string {
  const known = nameByAddress.get(address)
  if (known) return known
  const name = `data:${type};held=${SESSION}-${held.length};base64,AA==`
  held.push({ address, type })
  nameByAddress.set(address, name)
  return name
}

/** The text with the data in it. */
export function giveData(text: string): string {
  if (held.length === 0 || !text.includes(SESSION)) return text
  let whole = ''
  let index = 0
  // Added up, the data is not copied until somebody looks into the text.
  for (const { 0: name, 1: number, index: start } of text.matchAll(NAMES)) {
    whole += text.slice(index, start) + (held[Number(number)]?.address ?? name)
    index = start + name.length
  }
  return whole + text.slice(index)
}

/** Where names stand. A changed one would lose its picture. */
export function heldIn(text: string): IRange[] {
  if (held.length === 0 || !text.includes(SESSION)) return []
  return Array.from(text.matchAll(NAMES), ({ 0: name, index }) => ({ start: index, end: index + name.length }))
}

/**
 * For a source that the page shall show: its own address is read, and its picture drawn, anew each time. Empty when
 * there would be no end to that.
 */
export function urlOfHeld(source: string): string {
  const picture = source.includes(SESSION) ? held[Number(NAME.exec(source)?.[1])] : undefined
  if (!picture) return holdsEndlessDrawing(source) ? '' : source
  picture.url ??= makeUrl(picture)
  return picture.url
}

function makeUrl({ address, type }: IHeld): string {
  if (holdsEndlessDrawing(address)) return ''
  try {
    // The address says what it is.
    return `${URL.createObjectURL(new Blob([bytesOf(address)], { type }))}#${type}`
  } catch {
    // Damaged data: the page says that it shows nothing.
    return address
  }
}

/** Newer browsers have it, many times as fast. */
interface IBase64Source {
  fromBase64?: (text: string) => Uint8Array<ArrayBuffer>
}

function bytesOf(address: string): Uint8Array<ArrayBuffer> {
  const data = address.slice(address.indexOf(',') + 1)
  const native = (Uint8Array as IBase64Source).fromBase64
  if (native) return native.call(Uint8Array, data)
  const characters = atob(data)
  const bytes = new Uint8Array(characters.length)
  // Millions of calls would be felt.
  for (let index = 0; index < characters.length; index++) bytes[index] = characters.charCodeAt(index)
  return bytes
}

/** What shows its source has the data in it. */
export function giveInSources(states: readonly IBlockState[]): IBlockState[] {
  const give: Rewrite = (text, { name }) => (FORMATTED_BLOCKS.has(name) ? text : giveData(text))
  return states.map((state) => rewriteBlock(state, give))
}
