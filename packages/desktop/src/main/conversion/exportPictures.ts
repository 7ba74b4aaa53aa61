/** The pictures of a document, each in a form that the new format can show. */
import { hash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { forEachAsync } from 'es-toolkit'
import type { Win } from 'runtime'
import type { DrawnPicture, ExportRequest, ExportType } from '../../common/records'
import { addressOf, type Picture, type PictureFinder, typeOfPicture } from './pictures'
import { redrawPictures } from './redrawnPictures'
import { sizeOfPicture } from './sizeOfPicture'

/** What pandoc's filter puts in the place of an address. */
export interface PlacedPicture {
  src: string
  width?: number
  height?: number
  /** In the window, where that is not its own width. */
  shownWidth?: number
  /** Of a formula, below the line. */
  depth?: number
}

interface PicturePlaces {
  /** The folder that the pictures are put into, and what the new file calls it. */
  folder: string
  name: string
  /** Those that lie beside the document lie beside the new file, too, and the format only names them. */
  keepsFiles: boolean
}

/** What the window has to draw anew. */
interface Redrawing {
  address: string
  /** Where it cannot: whoever makes a book of the file has other programs. */
  placeAsItIs?: () => Promise<PlacedPicture>
}

const FORMULA = 'data:application/x-tex,'
const AT_ONCE = 8

/** Few programs know more. */
const SHOWN = ['image/png', 'image/jpeg']
const IN_OFFICE = ['image/gif', 'image/tiff', 'image/x-emf', 'image/x-wmf']
const ALSO_SHOWN: Partial<Record<ExportType, readonly string[]>> = {
  docx: IN_OFFICE,
  odt: IN_OFFICE,
  latex: ['application/pdf'],
}
const isShown = (format: ExportType, type: string): boolean =>
  format === 'epub' || format === 'mediawiki' || [...SHOWN, ...(ALSO_SHOWN[format] ?? [])].includes(type)

export class ExportPictures {
  /** Of all that lie in the folder. */
  bytes = 0

  constructor(
    private readonly win: Win,
    private readonly format: ExportType,
    private readonly places: PicturePlaces,
    private readonly finder: PictureFinder,
  ) {}

  /** By the keys of their addresses. Whatever is no picture, or not to be had, is missing. */
  async place(addresses: ReadonlyMap<string, string>): Promise<Map<string, PlacedPicture>> {
    const placed = new Map<string, PlacedPicture>()
    const toRedraw = new Map<string, Redrawing>()
    const placeOne = async ([key, address]: [string, string]): Promise<void> => {
      const picture = await this.#prepare(address)
      if (picture && 'src' in picture) placed.set(key, picture)
      else if (picture) toRedraw.set(key, picture)
    }
    await forEachAsync([...addresses], placeOne, { concurrency: AT_ONCE })
    if (toRedraw.size === 0) return placed
    const drawn = await redrawPictures(
      this.win,
      Array.from(toRedraw.values(), ({ address }) => address),
    )
    for (const [index, [key, { placeAsItIs }]] of [...toRedraw].entries()) {
      const drawing = drawn[index]
      if (drawing) placed.set(key, await this.#placeDrawn(drawing))
      else if (placeAsItIs) placed.set(key, await placeAsItIs())
      else this.finder.leaveOut(addresses.get(key) ?? '', 'refused')
    }
    return placed
  }

  /** By the hashes of their kind and their source. */
  async placeDiagrams(diagrams: NonNullable<ExportRequest['diagrams']>): Promise<Map<string, PlacedPicture>> {
    const placed = new Map<string, PlacedPicture>()
    for (const diagram of diagrams) {
      for (const address of diagram.leftOut) this.finder.leaveOut(address, 'refused')
      // The text has its source.
      if (!diagram.address) continue
      const picture = await this.#placeDrawn(diagram).catch(() => this.finder.leaveOut(diagram.address, 'missing'))
      if (picture) placed.set(hash('sha1', `${diagram.type}\n${diagram.source.trim()}`), picture)
    }
    return placed
  }

  /** Those of the page itself, such as diagrams. The server that has drawn one is the user's choice. */
  async #placeDrawn({ address, width, depth }: DrawnPicture): Promise<PlacedPicture> {
    const data = await this.finder.readOwn(address)
    return { ...(await this.#put({ data, type: typeOfPicture(data) ?? 'image/png' })), shownWidth: width, depth }
  }

  async #prepare(address: string): Promise<PlacedPicture | Redrawing | undefined> {
    if (address.startsWith(FORMULA)) return { address: FORMULA + encodeURIComponent(address.slice(FORMULA.length)) }
    const isOfWeb = /^https?:/i.test(address)
    // Whoever shows the page of a wiki finds them there.
    if (isOfWeb && this.format === 'mediawiki') return { src: address }
    const found = await this.finder.find(address)
    const isKept = this.places.keepsFiles && !isOfWeb && !/^data:/i.test(address)
    // It may be made later.
    if (typeof found === 'string') return isKept && found === 'missing' ? { src: address } : undefined
    const placeAsItIs = async () => (isKept ? { src: address, ...sizeOfPicture(found.data) } : this.#put(found))
    if (isShown(this.format, found.type)) return placeAsItIs()
    return { address: addressOf(found), placeAsItIs: this.format === 'latex' ? placeAsItIs : undefined }
  }

  async #put({ data, type }: Picture): Promise<PlacedPicture> {
    const name = `${hash('sha1', data).slice(0, 12)}.${/\/(?:x-)?(\w+)/.exec(type)?.[1]}`
    await writeFile(join(this.places.folder, name), data)
    this.bytes += data.length
    return { src: `${this.places.name}/${name}`, ...sizeOfPicture(data) }
  }
}
