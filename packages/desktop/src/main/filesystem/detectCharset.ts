import { isUtf8 } from 'node:buffer'
import { createRequire } from 'node:module'

const load = createRequire(import.meta.url)

/** Native and much the better of the two, but it has to be compiled where the application is installed. */
function loadNativeDetector(): ((bytes: Buffer) => string) | undefined {
  try {
    return load('ced')
  } catch {
    return undefined
  }
}
const ced = loadNativeDetector()

/** Its tables are larger than the rest of the application, and most texts are UTF-8: loaded at the first need. */
const loadDetector = (): typeof import('jschardet') => load('jschardet')

/** The second detector's names for encodings that the first names as the encoding lists do. */
const NAMES: Readonly<Record<string, string>> = {
  cp932: 'SJS',
  shiftjis: 'SJS',
  cp949: 'KSC',
  iso88596: 'Arabic',
  iso88597: 'Greek',
  iso88598: 'Hebrew',
  iso88599: 'Latin5',
  ibm866: 'CP866',
  windows1251: 'CP1251',
  windows1252: 'CP1252',
  windows1253: 'CP1253',
  windows1254: 'CP1254',
  windows1255: 'CP1255',
  windows1256: 'CP1256',
  windows1257: 'CP1257',
}

/** Enough to tell an encoding by, and a whole number of characters in each of the wide ones. */
const SAMPLE_LENGTH = 32 * 1024

/** Names the encoding of bytes that are not UTF-8, as the native detector would. It is often wrong about wide ones. */
export const detectCharset = (bytes: Buffer): string =>
  detectByZeros(bytes) ?? detectNatively(bytes) ?? detectInScript(bytes)

export function detectInScript(bytes: Buffer): string {
  // It is slow on long texts, and plain ASCII tells it nothing.
  const start = Math.max(0, bytes.findIndex((byte) => byte > 127) - 512) & ~3
  const sample = bytes.subarray(start, start + SAMPLE_LENGTH)
  const found = detectByZeros(bytes)
  if (found) return found
  const { encoding, confidence } = loadDetector().detect(sample)
  // Short western texts get exotic answers with next to no confidence.
  if (!encoding || confidence < 0.1) return 'CP1252'
  return NAMES[encoding.toLowerCase().replace(/[-_]/g, '')] ?? encoding
}

/** The native detector takes these two for their neighbours, which the bytes themselves can rule out. */
function detectNatively(bytes: Buffer): string | undefined {
  const name = ced?.(bytes)
  const isShare = (share: number, test: (byte: number) => boolean) => {
    const high = bytes.subarray(0, SAMPLE_LENGTH).filter((byte) => byte > 127)
    return high.filter(test).length > high.length * share
  }
  // The lead byte of every hiragana.
  if (name === 'GB' && isShare(0.1, (byte) => byte === 0xa4)) return 'EUC-JP'
  // Where Windows has quotation marks and some of the commonest letters.
  if (name === 'CP1250' && !isShare(0, (byte) => byte < 0xa0)) return 'Latin2'
  return name
}

/** What no text has: other controls, halves of characters, and codes that stand for nothing. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const NO_TEXT = /[\0-\x08\x0e-\x1f\p{Cn}\p{Co}\p{Cs}]/u

/** Blanks and line feeds of UTF-16 and UTF-32 have zeros. Elsewhere one can only have strayed into the text. */
export function detectByZeros(bytes: Buffer): string | undefined {
  if (!bytes.includes(0)) return undefined
  const sample = bytes.subarray(0, SAMPLE_LENGTH)
  const narrow = sample.toString().replaceAll('\0', '')
  const zeros = sample.filter((byte) => byte === 0).length
  if (zeros < sample.length / 4 && isUtf8(bytes) && !NO_TEXT.test(narrow)) return 'ASCII'

  const isEvery = (test: (offset: number) => boolean): boolean => {
    for (let offset = 0; offset + 4 <= sample.length; offset += 4) if (!test(offset)) return false
    return sample.length >= 4
  }
  // No character lies above 0x10FFFF.
  if (isEvery((at) => sample[at + 3] === 0 && sample[at + 2]! <= 0x10)) return 'UTF-32LE'
  if (isEvery((at) => sample[at] === 0 && sample[at + 1]! <= 0x10)) return 'UTF-32BE'

  const even = sample.subarray(0, sample.length & ~1)
  const isText = (units: Buffer) => !NO_TEXT.test(units.toString('utf16le').replace(/[\ud800-\udbff]$/, ''))
  const isLittle = isText(even)
  const isBig = isText(Buffer.from(even).swap16())
  if (!isLittle && !isBig) return undefined
  if (isLittle !== isBig) return isLittle ? 'UTF-16LE' : 'UTF-16BE'
  // Most zeros are high bytes.
  let balance = 0
  for (const [index, byte] of sample.entries()) if (byte === 0) balance += index % 2 ? 1 : -1
  return balance > 0 ? 'UTF-16LE' : 'UTF-16BE'
}
