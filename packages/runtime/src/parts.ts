/**
 * A page hands its messages over in the thread that hears the keys, and the browser needs some hundred
 * nanoseconds for each character: a book would take most of a second. So a long message goes in parts, with
 * room for keys between them, and what is sent meanwhile waits behind it.
 */
const PART_LENGTH = 64 * 1024

/** Messages are JSON records, so neither begins one. */
const MORE_FOLLOWS = '+'
const LAST = '='

const isFirstHalf = (code: number): boolean => code >= 0xd800 && code < 0xdc00

export class PartWriter {
  #waiting: string[] = []

  constructor(private readonly post: (text: string) => void) {}

  write(text: string): void {
    const isIdle = this.#waiting.length === 0
    if (text.length <= PART_LENGTH) {
      if (isIdle) this.post(text)
      else this.#waiting.push(text)
      return
    }
    for (let from = 0; from < text.length; ) {
      let to = Math.min(from + PART_LENGTH, text.length)
      // Half a character would not survive the way.
      if (to < text.length && isFirstHalf(text.charCodeAt(to - 1))) to--
      this.#waiting.push((to < text.length ? MORE_FOLLOWS : LAST) + text.slice(from, to))
      from = to
    }
    if (isIdle) this.#next()
  }

  #next(): void {
    const text = this.#waiting.shift()
    if (text === undefined) return
    this.post(text)
    if (this.#waiting.length > 0) setTimeout(() => this.#next())
  }

  /** Everything at once: the page is about to wait for an answer, or to go. */
  flush(): void {
    for (const text of this.#waiting.splice(0)) this.post(text)
  }
}

export class PartReader {
  #parts: string[] = []

  /** The message that this completes, if it does. */
  read(text: string): string | null {
    const mark = text[0]
    if (mark !== MORE_FOLLOWS && mark !== LAST) return text
    this.#parts.push(text.slice(1))
    return mark === LAST ? this.#parts.splice(0).join('') : null
  }
}
