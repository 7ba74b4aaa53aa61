/** Mermaid needs each picture of a diagram to lay it out. Where none may be asked for, an empty one is in its place. */

/** In a label, and as a shape of its own. */
const PICTURE = /(<img\b[^>]*?\ssrc\s*=\s*["']?|\bimg\s*:\s*["'])(https?:[^\s"'>]+)/gi
const EMPTY = 'base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
const STAND_IN = new RegExp(`data:image/gif;number=(\\d+);${EMPTY}`, 'g')

export class StandIns {
  readonly #addresses: string[] = []

  /** The source with them. */
  put(code: string): string {
    return code.replace(PICTURE, (_, before: string, address: string) => {
      const number = this.#addresses.push(address) - 1
      return `${before}data:image/gif;number=${number};${EMPTY}`
    })
  }

  /** The drawing has the addresses that were written, also where they are words of a message. */
  takeAway(markup: string): string {
    return markup.replace(STAND_IN, (_, number: string) => this.#addresses[Number(number)] ?? '')
  }
}
