import { guessEncoding } from './charset'
import { detectByZeros } from './detectCharset'

const SAMPLE_LENGTH = 32 * 1024
/** Of the controls, backspaces and escapes stand in what terminals have shown. */
const isForeign = (byte: number): boolean => byte < 8 || (byte > 13 && byte < 32 && byte !== 27)

/** A picture, an archive or a program that is called like a document. Text can have a stray control or two, and zeros. */
export function isBinary(bytes: Buffer): boolean {
  const isWide = guessEncoding(bytes, false).isBom || detectByZeros(bytes)?.startsWith('UTF')
  if (isWide) return false
  const written = bytes.subarray(0, SAMPLE_LENGTH).filter((byte) => byte !== 0)
  const foreign = written.filter(isForeign).length
  return foreign > 2 && foreign > written.length / 25
}
