/** From bytes to text and back, without losing or inventing a character. */
import { isUtf8 } from 'node:buffer'
import iconv from 'iconv-lite'
import encodings from '../../common/data/encodings.json'
import type { EncodingInfo } from '../../common/records'
import { detectCharset } from './detectCharset'
import { decodeUtf8, encodeWithOddBytes, isMostlyUtf8 } from './oddBytes'

interface ByteOrderMark {
  encoding: string
  bytes: readonly number[]
}

/** The first begins with the mark of UTF-16 LE, so it must be looked for before. */
const WIDE_BOM_ENCODINGS: readonly ByteOrderMark[] = [
  { encoding: 'utf32le', bytes: [0xff, 0xfe, 0, 0] },
  { encoding: 'utf32be', bytes: [0, 0, 0xfe, 0xff] },
]
const BOM_ENCODINGS: readonly ByteOrderMark[] = encodings.byteOrderMarks
const CED_ICONV_ENCODINGS: Readonly<Record<string, string>> = encodings.detectorNames

/** Names under which the detector knows encodings that the encoding lists name otherwise. */
const LISTED_NAMES: Readonly<Record<string, string>> = {
  cp1250: 'windows1250',
  latin2: 'iso88592',
  cp932: 'shiftjis',
}

/** Every byte is a character of this one, so any file can be read and written back. */
const FALLBACK_ENCODING = 'cp1252'

const BYTE_ORDER_MARK = '\uFEFF'
const REPLACEMENT = '\uFFFD'

const checkSequence = (bytes: Uint8Array, sequence: readonly number[]): boolean =>
  bytes.length >= sequence.length && sequence.every((byte, index) => bytes[index] === byte)

/** No text file holds a zero byte, unless its characters are wider. */
const isLikelyUtf8 = (bytes: Uint8Array): boolean => isUtf8(bytes) && !bytes.includes(0)

/** `fallback` is the encoding of what is no UTF-8 when nothing is to be guessed. */
export function guessEncoding(bytes: Buffer, autoGuess: boolean, fallback = 'utf8'): EncodingInfo {
  const mark = [...WIDE_BOM_ENCODINGS, ...BOM_ENCODINGS].find(({ bytes: mark }) => checkSequence(bytes, mark))
  if (mark) return { encoding: mark.encoding, isBom: true }
  // The detector takes some valid UTF-8 for a double-byte encoding, so it is not asked about that.
  if (isLikelyUtf8(bytes) || (!bytes.includes(0) && isMostlyUtf8(bytes))) return { encoding: 'utf8', isBom: false }
  if (!autoGuess) return { encoding: fallback, isBom: false }
  const detected = detectCharset(bytes)
  const name = CED_ICONV_ENCODINGS[detected] ?? detected.toLowerCase().replace(/[-_]/g, '')
  // Names for what is not even mostly UTF-8.
  if (name === 'utf8' && !isUtf8(bytes)) return { encoding: FALLBACK_ENCODING, isBom: false }
  return { encoding: LISTED_NAMES[name] ?? name, isBom: false }
}

/** Undefined when the bytes are no text in this encoding. A byte-order mark stays in the text. */
function decodeExactly(bytes: Buffer, encoding: string): string | undefined {
  if (encoding === 'utf8') return decodeUtf8(bytes)
  try {
    return iconv.decode(bytes, encoding, { stripBOM: false, fatal: true })
  } catch {
    return undefined
  }
}

interface DecodedText {
  text: string
  encoding: EncodingInfo
}

/** The text without its byte-order mark, and what to write it back with. */
export function decodeText(bytes: Buffer, autoGuess: boolean, fallback?: string): DecodedText {
  let { encoding, isBom } = guessEncoding(bytes, autoGuess, fallback)
  if (!iconv.encodingExists(encoding)) throw new Error(`"${encoding}" encoding is not supported.`)
  let text = decodeExactly(bytes, encoding)
  if (text === undefined && !isBom) {
    encoding = FALLBACK_ENCODING
    text = decodeExactly(bytes, encoding)
  }
  if (text === undefined) {
    // What follows the last whole character of UTF-16 would go without a sign.
    text = iconv.decode(bytes, encoding, { stripBOM: false })
    if (!text.includes(REPLACEMENT)) text += REPLACEMENT
  }
  isBom = text.startsWith(BYTE_ORDER_MARK)
  return { text: isBom ? text.slice(1) : text, encoding: { encoding, isBom } }
}

/** Only the encodings of Unicode have a mark. */
const withMark = (text: string, { encoding, isBom }: EncodingInfo): string =>
  isBom && /^(utf|gb18030)/.test(encoding) ? BYTE_ORDER_MARK + text : text

/** Fails when the encoding lacks a character of the text: nothing is ever written as "?". */
export function encodeText(text: string, info: EncodingInfo): Buffer {
  const { encoding } = info
  if (!iconv.encodingExists(encoding)) throw new Error(`"${encoding}" encoding is not supported.`)
  const marked = withMark(text, info)
  return encoding === 'utf8'
    ? encodeWithOddBytes(marked, (part) => encodeCharacters(part, text, encoding))
    : encodeCharacters(marked, text, encoding)
}

/** The document has a character that its encoding lacks. */
export class MissingCharacter extends Error {}

function encodeCharacters(part: string, text: string, encoding: string): Buffer {
  let missing: string | undefined
  const bytes = iconv.encode(part, encoding, {
    addBOM: false,
    // Files may hold characters that the standards read but no longer write.
    encodeLegacyChars: true,
    invalidCharHandler: (character) => {
      missing = character
      return true
    },
  })
  if (missing === undefined && bytes) return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const line = text.slice(0, text.indexOf(missing ?? '')).split('\n').length
  throw new MissingCharacter(
    `"${encoding}" encoding cannot hold the character "${missing}" in line ${line}. Choose another encoding, such as UTF-8, and save again.`,
  )
}

/** Encodings in which some characters have two codes. In all of them a line feed is a byte of its own. */
export const hasTwinCodes = (encoding: string): boolean => /^(shiftjis|eucjp|gb|big5)/.test(encoding)

/** Encodes the text for a file that exists: lines that it already holds keep the codes that they have there. */
export function encodeOver(old: Buffer, text: string, info: EncodingInfo): Buffer {
  const bytes = encodeText(text, info)
  const oldText = hasTwinCodes(info.encoding) ? decodeExactly(old, info.encoding) : undefined
  const plain = { ...info, isBom: false }
  if (oldText === undefined || encodeText(oldText, plain).equals(old)) return bytes

  const lineFeed = Buffer.from('\n')
  const kept = new Map<string, Buffer>()
  let start = 0
  for (const line of oldText.split('\n')) {
    const end = old.indexOf(lineFeed, start)
    kept.set(line, old.subarray(start, end < 0 ? undefined : end))
    start = end + 1
  }
  const lines = withMark(text, info).split('\n')
  return Buffer.concat(
    lines.flatMap((line, index) => [...(index > 0 ? [lineFeed] : []), kept.get(line) ?? encodeText(line, plain)]),
  )
}

/**
 * Whether the file was opened although its bytes are no text in the encoding that it was read with.
 * That happens to files with a wrong byte-order mark and when encodings are not guessed.
 */
export function wasReadWithLoss(bytes: Buffer): boolean {
  return decodeExactly(bytes, guessEncoding(bytes, false).encoding) === undefined
}
