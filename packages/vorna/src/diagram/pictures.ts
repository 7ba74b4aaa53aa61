/** Diagrams and other pictures as those that every program shows. */
import type { DiagramType, IBlockState, IDiagramState } from '../types'
import { holdsEndlessDrawing } from '../utils/endlessDrawing'
import { namespace } from '../utils/logger'
import type { Vorna } from '../vorna'
import { ExportDrawings } from './exportDrawings'

export interface IDrawnPicture {
  address: string
  /** That of the drawing, in pixels of the page. Absent: that of the picture. */
  width?: number
  /** Of a formula: how far it reaches below the line, in such pixels. */
  depth?: number
}
export interface IDiagramPicture extends IDrawnPicture {
  type: DiagramType
  source: string
  /** Addresses of the pictures that it would show, if anybody had asked for them. Without a drawing, what it begins with. */
  leftOut: string[]
}

const debug = namespace('pictures:')
/** Paper shows finer lines than a screen. */
const FINENESS = 3
/** Browsers give no larger canvas. */
const MAX_PIXELS = 16_000_000
const MAX_SIDE = 16_000
/** The page stands still while it unpacks one. */
const MOST_UNPACKED = 100_000_000

/** Each source once. A faulty one has no address. */
export async function drawPictures(vorna: Vorna): Promise<IDiagramPicture[]> {
  const pictures: IDiagramPicture[] = []
  const drawings = new ExportDrawings(vorna)
  const page = document.implementation.createHTMLDocument('')
  for (const { meta, text } of findDiagrams(vorna.getState())) {
    const { type } = meta
    if (pictures.some((picture) => picture.type === type && picture.source === text)) continue
    const target = page.createElement('div')
    const own = { type, source: text }
    try {
      await drawings.draw(type, text, target)
      const leftOut = leaveOutPictures(target)
      pictures.push({ ...own, leftOut, ...(await toPicture(target)) })
    } catch (error) {
      debug.error(error)
      const [start = ''] = text.trim().split('\n')
      pictures.push({ ...own, leftOut: [`${type}: ${start}`], address: '' })
    }
  }
  return pictures
}

const findDiagrams = (states: readonly IBlockState[]): IDiagramState[] =>
  states.flatMap((state) => {
    if (state.name === 'diagram') return [state]
    return 'children' in state ? findDiagrams(state.children) : []
  })

/** A drawing that is a picture itself loads none. */
function leaveOutPictures(target: Element): string[] {
  return Array.from(target.querySelectorAll('svg img, svg image'), (picture) => {
    const address =
      picture.getAttribute('src') ?? picture.getAttribute('href') ?? picture.getAttribute('xlink:href') ?? ''
    if (!/^data:/i.test(address)) picture.remove()
    return address
  }).filter((address) => !/^data:/i.test(address))
}

async function toPicture(target: Element): Promise<IDrawnPicture> {
  const drawing = target.querySelector('svg')
  // Servers draw in either form.
  if (!drawing) {
    const address = target.querySelector('img')?.src.replace('/svg/', '/png/')
    if (!address) throw new Error('Nothing was drawn.')
    return { address }
  }
  const { width, height } = drawing.viewBox.baseVal
  if (!width || !height) throw new Error('The drawing is empty.')
  drawing.setAttribute('width', `${width}`)
  drawing.setAttribute('height', `${height}`)
  // The page, from which texts have their font, is not around it any more.
  drawing.style.fontFamily ||= 'sans-serif'
  drawing.style.maxWidth = 'none'
  return redrawPicture(toAddress(new XMLSerializer().serializeToString(drawing)))
}

const FORMULA = 'data:application/x-tex,'

const toAddress = (svg: string) => `data:image/svg+xml,${encodeURIComponent(svg)}`

/** Of a `data:` address, whatever the browser can show, or a formula. It runs no script in it and loads nothing for it. */
export async function redrawPicture(address: string): Promise<IDrawnPicture> {
  if (address.startsWith(FORMULA)) {
    const { drawFormula } = await import('./formulas')
    const { svg, depth } = await drawFormula(decodeURIComponent(address.slice(FORMULA.length)))
    return { ...(await redrawPicture(toAddress(svg))), depth }
  }
  if (holdsEndlessDrawing(address)) throw new Error('The page would not come to the end of this drawing.')
  const image = new Image()
  image.src = address
  await new Promise((resolve, reject) => {
    image.onload = resolve
    image.onerror = () => reject(new Error('The browser does not know this kind of picture.'))
  })
  const { naturalWidth: width, naturalHeight: height } = image
  const isVector = address.startsWith('data:image/svg')
  if (!isVector && width * height > MOST_UNPACKED) throw new Error('The picture is too large to be drawn.')
  const fineness = isVector ? FINENESS : 1
  const scale = Math.min(fineness, Math.sqrt(MAX_PIXELS / (width * height)), MAX_SIDE / Math.max(width, height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.ceil(width * scale)
  canvas.height = Math.ceil(height * scale)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('The browser gives no canvas.')
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return { address: canvas.toDataURL('image/png'), width }
}
