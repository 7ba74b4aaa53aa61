/**
 * Pictures that documents hold as data, kept for the next start beside the windows' states: a state is written at each
 * pause in the typing, and a picture once. A state names them by what is in them.
 */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { splitAtData } from 'runtime/embeddedData'
import { replaceFileSync } from './filesystem/replaceFile'

export class PictureFiles {
  readonly #folder: string
  /** Of the pictures that the last state of each window had. */
  readonly #names = new Map<string, Map<string, string>>()
  /** Those that are on the disk for certain; null before the first is looked for. */
  #stored: Set<string> | null = null

  constructor(private readonly states: string) {
    this.#folder = join(states, 'pictures')
  }

  /** Each text in pieces, every second of which names a picture. All pictures are on the disk then. */
  store(owner: string, texts: readonly string[]): string[][] {
    const old = this.#names.get(owner)
    const names = new Map<string, string>()
    const pieces = texts.map((text) =>
      splitAtData(text).map((piece, at) => {
        if (at % 2 === 0) return piece
        const name = names.get(piece) ?? old?.get(piece) ?? createHash('sha256').update(piece).digest('hex')
        names.set(piece, name)
        this.#write(name, piece)
        return name
      }),
    )
    if (names.size > 0) this.#names.set(owner, names)
    else this.#names.delete(owner)
    return pieces
  }

  #write(name: string, data: string): void {
    // What a crash has left is cleared away before anything relies on it.
    this.#stored ??= this.clear()
    const path = join(this.#folder, name)
    // Somebody may have tidied up.
    if (this.#stored.has(name) && existsSync(path)) return
    replaceFileSync(path, data)
    this.#stored.add(name)
  }

  /** Fails when a picture is missing: a text without it must not take the place of the whole one. */
  join(pieces: readonly string[]): string {
    return pieces.map((piece, at) => (at % 2 ? readFileSync(join(this.#folder, piece), 'latin1') : piece)).join('')
  }

  /** Removes what no state names any more, also none that could not be read, and gives what is left. */
  clear(): Set<string> {
    this.#stored = new Set()
    if (!existsSync(this.#folder)) return this.#stored
    try {
      const files = readdirSync(this.states, { withFileTypes: true }).filter((entry) => entry.isFile())
      const states = files.map(({ name }) => readFileSync(join(this.states, name), 'utf8'))
      for (const name of readdirSync(this.#folder)) {
        if (states.some((state) => state.includes(name))) this.#stored.add(name)
        else rmSync(join(this.#folder, name), { force: true })
      }
    } catch (error) {
      // What is there can stay, and is written anew where it is needed.
      console.error('Failed to clear away the pictures of old states', error)
    }
    return this.#stored
  }
}
