/**
 * UTF-8 with bytes in it that are none: one careless program in fifteen years is enough. Each of them is kept in the
 * text as a character that nobody uses, U+10DC80 for 0x80 to U+10DCFF for 0xFF, and written back as it was.
 */
import { isUtf8 } from 'node:buffer'

const STAND_INS = 0x10dc00
const STAND_IN = /([\u{10dc80}-\u{10dcff}])/u

/** How many bytes the character has that begins here; 0 when none does. */
function characterLength(bytes: Buffer, at: number): number {
  const first = bytes[at] ?? 0
  if (first < 0x80) return 1
  const length = first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4
  const character = bytes.subarray(at, at + length)
  // A file may really hold a stand-in: then its bytes are the odd ones.
  return isUtf8(character) && !(length === 4 && STAND_IN.test(character.toString())) ? length : 0
}

/** Where the bytes are that belong to no character, and how many characters have several. */
function findOddBytes(bytes: Buffer): { odd: number[]; wide: number } {
  const odd: number[] = []
  let wide = 0
  for (let at = 0; at < bytes.length; ) {
    const length = characterLength(bytes, at)
    if (length === 0) odd.push(at)
    if (length > 1) wide++
    at += length || 1
  }
  return { odd, wide }
}

const SAMPLE_LENGTH = 64 * 1024

/** In other encodings next to no characters happen to look like those of UTF-8. */
export function isMostlyUtf8(bytes: Buffer): boolean {
  const start = Math.max(
    0,
    bytes.findIndex((byte) => byte > 127),
  )
  const { odd, wide } = findOddBytes(bytes.subarray(start, start + SAMPLE_LENGTH))
  return wide > odd.length
}

export function decodeUtf8(bytes: Buffer): string {
  const text = bytes.toString()
  if (isUtf8(bytes) && !STAND_IN.test(text)) return text
  const { odd } = findOddBytes(bytes)
  const parts = odd.map((at, index) => {
    const before = bytes.toString('utf8', index > 0 ? (odd[index - 1] ?? 0) + 1 : 0, at)
    return before + String.fromCodePoint(STAND_INS + (bytes[at] ?? 0))
  })
  return parts.join('') + bytes.toString('utf8', (odd.at(-1) ?? -1) + 1)
}

/** `encode` gets what lies between the odd bytes. */
export function encodeWithOddBytes(text: string, encode: (text: string) => Buffer): Buffer {
  const parts = text.split(STAND_IN)
  if (parts.length === 1) return encode(text)
  return Buffer.concat(
    parts.map((part, index) => (index % 2 ? Buffer.from([(part.codePointAt(0) ?? 0) - STAND_INS]) : encode(part))),
  )
}
