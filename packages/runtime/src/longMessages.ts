/**
 * The browser reads what a call carries, or a request's answer, character by character: seconds for a document with
 * pictures, in the thread that hears the keys. So a long message waits in a file for the moment that the page takes
 * to read it.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

const LONG = 256 * 1024

export const isLong = (message: string): boolean => message.length > LONG

/** Empties the folder of what a crash left there. */
export function makeMessageFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  } catch (error) {
    console.warn('Long messages take the slow way to their page:', error)
  }
}

export class LongMessages {
  #written = new Map<string, Promise<boolean>>()

  /** `name` is the window's own. */
  constructor(
    private readonly folder: string,
    private readonly name: string,
  ) {}

  /** With a message's number behind it the address of that message. */
  get address(): string {
    return pathToFileURL(this.#pathOf('')).href
  }

  #pathOf(number: number | ''): string {
    return join(this.folder, `${this.name}-${number}`)
  }

  put(number: number, message: string): void {
    const path = this.#pathOf(number)
    const isWritten = writeFile(path, message, { mode: 0o600, flag: 'wx' }).then(
      () => true,
      // The page asks for it in another way.
      () => false,
    )
    this.#written.set(path, isWritten)
  }

  /** Undefined when no message waits there. */
  isWritten(path: string): Promise<boolean> | undefined {
    return this.#written.get(path)
  }

  async remove(number: number): Promise<void> {
    const path = this.#pathOf(number)
    const isWritten = this.#written.get(path)
    if (!isWritten) return
    this.#written.delete(path)
    await isWritten
    await rm(path, { force: true }).catch((error: unknown) => console.warn('A read message stays on the disk:', error))
  }
}
