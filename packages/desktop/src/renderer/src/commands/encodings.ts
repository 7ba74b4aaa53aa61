/** What encodings are called. */
import encodings from '../../../common/data/encodings.json'
import type { EncodingInfo } from '../../../common/records'

/** By the key that tabs and preferences store, in the order in which they are offered. */
export const ENCODING_NAME_MAP: Readonly<Record<string, string>> = encodings.names

export function getEncodingName({ encoding, isBom }: EncodingInfo): string {
  const name = ENCODING_NAME_MAP[encoding] ?? encoding
  return isBom ? `${name} with BOM` : name
}
