import { deflateSync, strToU8 } from 'fflate'
import { isElement } from '../utils'

const ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_'

/** The text as PlantUML's servers read it from an address: deflated, six bits a letter. */
function encode(source: string): string {
  const bytes = deflateSync(strToU8(source), { level: 9 })
  let encoded = ''
  for (let at = 0; at < bytes.length; at += 3) {
    const bits = ((bytes[at] ?? 0) << 16) | ((bytes[at + 1] ?? 0) << 8) | (bytes[at + 2] ?? 0)
    for (const shift of [18, 12, 6, 0]) encoded += ALPHABET[(bits >> shift) & 63]
  }
  return encoded
}

/** A PlantUML drawing: a picture from the server that the user has set, and a notice while there is none. */
export class Diagram {
  static parse(source: string, server = ''): Diagram {
    const diagram = new Diagram()
    diagram.encodedInput = encode(source)
    diagram.plantumlServer = server.trim()
    return diagram
  }

  encodedInput = ''
  /** Empty for none: then nothing leaves the machine. */
  plantumlServer = ''

  insertImgElement(container: Element | string) {
    const element = typeof container === 'string' ? document.getElementById(container) : container
    if (!isElement(element)) throw new Error(`Invalid container: ${container}`)
    element.replaceChildren(this.plantumlServer ? this.#picture() : offlineNotice())
  }

  #picture(): HTMLElement {
    const picture = document.createElement('img')
    picture.src = `${this.plantumlServer}/svg/${this.encodedInput}`
    return picture
  }
}

function offlineNotice(): HTMLElement {
  const notice = document.createElement('div')
  notice.className = 'vn-plantuml-offline'
  notice.dataset.role = 'plantuml-offline'
  notice.textContent = 'PlantUML server not configured'
  return notice
}
