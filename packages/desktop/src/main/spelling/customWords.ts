/** The user's own words, one a line. They are the same in every window, and in the file as soon as they are added. */
import { join } from 'node:path'
import { readSmallFile } from '../filesystem/smallFiles'
import { writeFile } from '../filesystem/writeFile'
import { log } from '../logger'

const FILE = 'custom-dictionary.txt'

/** Both apostrophes, and letters with marks however they are composed, are the same word. */
const normalize = (word: string): string => word.normalize('NFC').replaceAll('’', "'").trim()
const POSSESSIVE = /'s$/i

export class CustomWords {
  private readonly path: string
  private words: Set<string> | undefined
  /** For words that are written in capitals. */
  private capitals = new Set<string>()

  constructor(folder: string) {
    this.path = join(folder, FILE)
  }

  list(): string[] {
    return [...this.read()].sort((a, b) => a.localeCompare(b))
  }

  /** A name keeps its capital, another word may begin a sentence. */
  has(text: string): boolean {
    const words = this.read()
    const word = normalize(text)
    const forms = [word, word.replace(POSSESSIVE, '')]
    return forms.some(
      (form) =>
        words.has(form) ||
        words.has(form.charAt(0).toLowerCase() + form.slice(1)) ||
        (form === form.toUpperCase() && this.capitals.has(form)),
    )
  }

  /** False when it is no word, or could not be stored. */
  async add(text: string): Promise<boolean> {
    const word = normalize(text)
    if (word === '' || /\s/.test(word)) return false
    return this.read().has(word) || this.store([...this.read(), word])
  }

  async remove(text: string): Promise<boolean> {
    const word = normalize(text)
    return this.read().has(word) && this.store([...this.read()].filter((other) => other !== word))
  }

  private read(): ReadonlySet<string> {
    if (!this.words) this.take(this.readFile())
    return this.words ?? new Set()
  }

  private readFile(): string[] {
    try {
      return readSmallFile(this.path).split(/\r?\n/).map(normalize).filter(Boolean)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') log.error('The custom dictionary cannot be read:', error)
      return []
    }
  }

  private take(words: string[]): void {
    this.words = new Set(words)
    this.capitals = new Set(words.map((word) => word.toUpperCase()))
  }

  private async store(words: string[]): Promise<boolean> {
    const before = [...this.read()]
    this.take(words)
    try {
      await writeFile(this.path, words.map((word) => `${word}\n`).join(''))
      return true
    } catch (error) {
      log.error('The custom dictionary cannot be written:', error)
      this.take(before)
      return false
    }
  }
}
