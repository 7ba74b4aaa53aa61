/** Mermaid needs each picture of a diagram to lay it out. Where none may be asked for, an empty one is in its place. */

/** In a label, and as a shape of its own. */
const PICTURE = /(<img\b[^>]*?\ssrc\s*=\s*["']?|\bimg\s*:\s*["'])(https?:[^\s"'>]+)/gi
const EMPTY = 'base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

export class StandIns {
  readonly #addresses: string[] = []

  /** The source with them. */
  put(code: string): string {
    return code.replace(PICTURE, (_, before: string, address: string) => {
      const number = this.#addresses.push(address) - 1
      return `${before}data:image/gif;number=${number};${EMPTY}`
    })
  }

  /** The drawing has the addresses that were written. */
  takeAway(drawing: DocumentFragment) {
    for (const picture of drawing.querySelectorAll('img, image')) {
      for (const name of ['src', 'href', 'xlink:href']) {
        const [, number] = /^data:image\/gif;number=(\d+);/.exec(picture.getAttribute(name) ?? '') ?? []
        if (number) picture.setAttribute(name, this.#addresses[Number(number)] ?? '')
      }
    }
  }
}
