import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'

/** Tells a file as it was read or written from any later state of it. */
export interface FileStamp {
  dev: number
  ino: number
  size: number
  mtimeMs: number
  /** Tells a change also where another program gives the file back its old time. */
  ctimeMs: number
  /** Of its bytes: a file that was only touched, or was given the same bytes once more, has not changed. */
  digest: string
  /** Of a document: what another program writes there is most likely in the same one. */
  encoding?: string
}

export const createStamp = ({ dev, ino, size, mtimeMs, ctimeMs }: Stats, bytes: Uint8Array): FileStamp => ({
  dev,
  ino,
  size,
  mtimeMs,
  ctimeMs,
  digest: createHash('sha1').update(bytes).digest('base64'),
})

/** Two equal ones are the same state of a file. */
export const describeState = ({
  ino,
  size,
  mtimeMs,
  ctimeMs,
}: Omit<FileStamp, 'dev' | 'digest' | 'encoding'>): string => `${ino} ${size} ${mtimeMs} ${ctimeMs}`
