import type { EncodingInfo } from '../../common/records'

export function guessEncoding(_bytes: Buffer, _autoGuess: boolean): EncodingInfo {
  throw new Error('Not there yet')
}
export function checkSequence(_bytes: Buffer, _sequence: readonly number[]): boolean {
  throw new Error('Not there yet')
}
export function isLikelyUtf8(_bytes: Buffer): boolean {
  throw new Error('Not there yet')
}
