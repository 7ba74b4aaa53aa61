/**
 * Documents hold their pictures as data, megabytes of it, and cross between the main process and a page at each
 * opening, save and change. Data that has crossed once is known at both ends, and from then on its number crosses.
 * Both sides bundle this module.
 */
import { splitAtData } from './embeddedData'

/** Both ends keep what is numbered for as long as the page lives. What comes later crosses whole each time. */
const MOST = 100_000_000

/** Of a text: itself, data that the other end knows, or data with the number that it has from now on. */
export type Piece = string | number | [number: number, data: string]

export class SharedData {
  #numbers = new Map<string, number>()
  #data = new Map<number, string>()
  #length = 0

  /** One end numbers with even, the other with odd numbers: neither waits for the other. */
  constructor(public next: number) {}

  /** Undefined for a text without long data. */
  split(text: string): Piece[] | undefined {
    const pieces = splitAtData(text)
    return pieces.length === 1 ? undefined : pieces.map((piece, at) => (at % 2 ? this.#name(piece) : piece))
  }

  #name(data: string): Piece {
    const known = this.#numbers.get(data)
    if (known !== undefined) return known
    if (this.#length + data.length > MOST) return data
    const number = this.next
    this.next += 2
    this.#keep(number, data)
    return [number, data]
  }

  #keep(number: number, data: string): void {
    this.#numbers.set(data, number)
    this.#data.set(number, data)
    this.#length += data.length
  }

  /** Of this end's numbers. */
  forgetFrom(first: number): void {
    for (; this.next > first; this.next -= 2) {
      const data = this.#data.get(this.next - 2) ?? ''
      this.#data.delete(this.next - 2)
      this.#numbers.delete(data)
      this.#length -= data.length
    }
  }

  join(pieces: readonly Piece[]): string {
    return pieces.map((piece) => (typeof piece === 'string' ? piece : this.#find(piece))).join('')
  }

  #find(piece: Exclude<Piece, string>): string {
    if (typeof piece !== 'number') {
      this.#keep(...piece)
      return piece[1]
    }
    const data = this.#data.get(piece)
    if (data === undefined) throw new Error(`A message names data ${piece}, which never came.`)
    return data
  }
}
