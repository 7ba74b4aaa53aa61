import { createRequire } from 'node:module'

/** Native and much the better of the two, but it has to be compiled where the application is installed. */
const ced: ((bytes: Buffer) => string) | undefined = await import('ced').then(
  (module) => module.default,
  () => undefined,
)

/** Its tables are larger than the rest of the application, and most texts are UTF-8: loaded at the first need. */
const loadDetector = (): typeof import('jschardet') => createRequire(import.meta.url)('jschardet')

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

/** Names the encoding of bytes that are not UTF-8, as the native detector would. */
export const detectCharset = (bytes: Buffer): string => ced?.(bytes) ?? detectInScript(bytes)

export function detectInScript(bytes: Buffer): string {
  // It is slow on long texts, and plain ASCII tells it nothing.
  const start = Math.max(0, bytes.findIndex((byte) => byte > 127) - 512) & ~3
  const sample = bytes.subarray(start, start + 32 * 1024)
  const wide = detectWide(sample)
  if (wide) return wide
  const { encoding, confidence } = loadDetector().detect(sample)
  // Short western texts get exotic answers with next to no confidence.
  if (!encoding || confidence < 0.1) return 'CP1252'
  return NAMES[encoding.toLowerCase().replace(/[-_]/g, '')] ?? encoding
}

/** UTF-16 and UTF-32 without a byte-order mark: only they have zeros in a text. */
function detectWide(sample: Buffer): string | undefined {
  if (!sample.includes(0)) return undefined
  const isEvery = (test: (offset: number) => boolean): boolean => {
    for (let offset = 0; offset + 4 <= sample.length; offset += 4) if (!test(offset)) return false
    return sample.length >= 4
  }
  // No character lies above 0x10FFFF.
  if (isEvery((at) => sample[at + 3] === 0 && sample[at + 2]! <= 0x10)) return 'UTF-32LE'
  if (isEvery((at) => sample[at] === 0 && sample[at + 1]! <= 0x10)) return 'UTF-32BE'
  // Blanks and line feeds decide: their zero is the high byte.
  let balance = 0
  for (const [index, byte] of sample.entries()) if (byte === 0) balance += index % 2 ? 1 : -1
  return balance > 0 ? 'UTF-16LE' : 'UTF-16BE'
}
