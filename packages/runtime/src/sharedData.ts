/**
 * Documents hold their pictures as data, megabytes of it, and cross between the main process and a page at each
 * opening, save and change. Data that has crossed once is known at both ends, and from then on its number crosses.
 * Works on the JSON of messages; both sides bundle this module.
 */
import { splitAtData } from './embeddedData'

/** Both ends keep what is numbered for as long as the page lives. What comes later crosses whole each time. */
const MOST = 100_000_000
/** JSON writes control characters in another way, so that no text can hold it. */
const MARK = '\u0001'

export class SharedData {
  #numbers = new Map<string, number>()
  #data = new Map<number, string>()
  #length = 0

  /** One end numbers with even, the other with odd numbers: neither waits for the other. */
  constructor(private next: 0 | 1 | number) {}

  shorten(json: string): string {
    const pieces = splitAtData(json)
    if (pieces.length === 1) return json
    return pieces.map((piece, at) => (at % 2 ? this.#name(piece) : piece)).join('')
  }

  #name(data: string): string {
    const known = this.#numbers.get(data)
    if (known !== undefined) return `${MARK}${known}${MARK}`
    if (this.#length + data.length > MOST) return data
    const number = this.next
    this.next += 2
    this.#keep(number, data)
    return `${MARK}${number}:${data}${MARK}`
  }

  #keep(number: number, data: string): void {
    this.#numbers.set(data, number)
    this.#data.set(number, data)
    this.#length += data.length
  }

  restore(shortened: string): string {
    const parts = shortened.split(MARK)
    for (let at = 1; at < parts.length; at += 2) {
      const name = parts[at] ?? ''
      const colon = name.indexOf(':')
      const number = Number(colon < 0 ? name : name.slice(0, colon))
      if (colon >= 0) this.#keep(number, name.slice(colon + 1))
      const data = this.#data.get(number)
      if (data === undefined) throw new Error(`A message names data ${number}, which never came.`)
      parts[at] = data
    }
    return parts.length === 1 ? shortened : parts.join('')
  }
}
