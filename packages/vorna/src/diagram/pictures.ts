/** The diagrams of a document as pictures, for formats that know nothing of their sources. */
import type { DiagramType, IBlockState, IDiagramState } from '../types'
import { namespace } from '../utils/logger'
import type { Vorna } from '../vorna'
import { renderDiagram } from './render'

export interface IDiagramPicture {
  type: DiagramType
  source: string
  address: string
  /** That of the drawing, in pixels of the page. Absent: that of the picture. */
  width?: number
}

const debug = namespace('pictures:')
/** Paper shows finer lines than a screen. */
const FINENESS = 3
/** Browsers give no larger canvas. */
const MAX_PIXELS = 16_000_000
const MAX_SIDE = 16_000

/** Each source once. A faulty one has none. */
export async function drawPictures(vorna: Vorna): Promise<IDiagramPicture[]> {
  const pictures: IDiagramPicture[] = []
  for (const { meta, text } of findDiagrams(vorna.getState())) {
    const { type } = meta
    if (pictures.some((picture) => picture.type === type && picture.source === text)) continue
    const target = document.createElement('div')
    const { plantumlServer, sequenceTheme } = vorna.options
    const themes = { mermaidTheme: 'default', vegaTheme: 'latimes', sequenceTheme }
    try {
      await renderDiagram({ type, code: text, target, plantumlServer, ...themes })
      const picture = await toPicture(target)
      if (picture) pictures.push({ type, source: text, ...picture })
    } catch (error) {
      debug.error(error)
    }
  }
  return pictures
}

const findDiagrams = (states: readonly IBlockState[]): IDiagramState[] =>
  states.flatMap((state) => {
    if (state.name === 'diagram') return [state]
    return 'children' in state ? findDiagrams(state.children) : []
  })

async function toPicture(target: Element): Promise<Pick<IDiagramPicture, 'address' | 'width'> | undefined> {
  const drawing = target.querySelector('svg')
  // Servers draw in either form.
  if (!drawing) {
    const address = target.querySelector('img')?.src.replace('/svg/', '/png/')
    return address ? { address } : undefined
  }
  const { width, height } = drawing.viewBox.baseVal
  if (!width || !height) return undefined
  const scale = Math.min(FINENESS, Math.sqrt(MAX_PIXELS / (width * height)), MAX_SIDE / Math.max(width, height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.ceil(width * scale)
  canvas.height = Math.ceil(height * scale)
  drawing.setAttribute('width', `${canvas.width}`)
  drawing.setAttribute('height', `${canvas.height}`)
  // The page, from which texts have their font, is not around it any more.
  drawing.style.fontFamily ||= 'sans-serif'
  drawing.style.maxWidth = 'none'

  const image = new Image()
  image.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(drawing))}`
  await image.decode()
  const context = canvas.getContext('2d')
  if (!context) return undefined
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return { address: canvas.toDataURL('image/png'), width: Math.round(width) }
}
