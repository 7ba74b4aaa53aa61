import type { DiagramType } from '../types'
import { addressesInStyle } from '../utils/sanitize'
import { StandIns } from './aside/standIns'
import { confineSheets } from './confineSheets'
import { loadRenderer } from './renderers'
import { sanitizeDrawing } from './sanitizeDrawing'
import { ensureViewBox } from './viewBox'

interface IDiagramRequest {
  type: DiagramType
  code: string
  /** Gets the drawing in place of what it holds; keeps that when the source is faulty. */
  target: HTMLElement
  vegaTheme?: string
  mermaidTheme?: string
  plantumlServer?: string
  sequenceTheme?: string
  /** That of the text around the drawing, where the renderer lets one choose. */
  fontFamily?: string
  /** Nobody is asked for the pictures in the drawing. The element belongs to a page that is not shown. */
  leavesMachine?: boolean
}

const VEGA_THEMES = [
  'dark',
  'excel',
  'fivethirtyeight',
  'ggplot2',
  'googlecharts',
  'latimes',
  'powerbi',
  'quartz',
  'urbaninstitute',
  'vox',
] as const

/**
 * Draws one diagram, in the editor and for the export. Rejects with what is wrong when the source is faulty or
 * the renderer cannot be loaded.
 */
export async function renderDiagram(request: IDiagramRequest): Promise<void> {
  const { type, code, target, plantumlServer } = request
  if (type === 'plantuml') {
    const Diagram = await loadRenderer('plantuml')
    Diagram.parse(code, plantumlServer).insertImgElement(target)
    return
  }
  const width = target.clientWidth || 800
  target.replaceChildren(type === 'vega-lite' ? await drawChart(request, width) : await draw(type, request, width))
  ensureViewBox(target)
}

async function drawChart({ code, vegaTheme }: IDiagramRequest, width: number): Promise<DocumentFragment> {
  const render = await loadRenderer('vega-lite')
  const theme = VEGA_THEMES.find((name) => name === vegaTheme)
  const drawing = sanitizeDrawing(await render({ source: code, theme, width }))
  dropOutsideLooks(drawing)
  // White is the paper, and that is the page's.
  const paper = drawing.querySelector('svg > rect')
  if (/^(?:white|#fff(?:fff)?|#333)$/i.test(paper?.getAttribute('fill') ?? '')) paper?.remove()
  // On dark paper the ink is white; the page gives its own to what is black.
  if (theme === 'dark')
    for (const name of ['fill', 'stroke'])
      for (const shape of drawing.querySelectorAll(`[${name}="#fff"]`)) shape.setAttribute(name, '#000')
  return drawing
}

/**
 * A chart can compute each of its colours, and the browser also takes one from a file. Such an address could carry
 * elsewhere what the chart has read.
 */
function dropOutsideLooks(drawing: DocumentFragment) {
  for (const element of drawing.querySelectorAll('*'))
    for (const { name, value } of [...element.attributes])
      if (addressesInStyle(name, value).some((address) => !address.startsWith('#'))) element.removeAttribute(name)
}

async function draw(
  type: 'mermaid' | 'flowchart' | 'sequence',
  { code, mermaidTheme, sequenceTheme = 'hand', fontFamily, leavesMachine = false }: IDiagramRequest,
  width: number,
): Promise<DocumentFragment> {
  const render = await loadRenderer(type)
  const theme = type === 'sequence' ? sequenceTheme : mermaidTheme
  const standIns = new StandIns()
  const source = leavesMachine ? standIns.put(code) : code
  const drawn = await render({ type, code: source, theme, width, fontFamily, mayAsk: !leavesMachine })
  const markup = standIns.takeAway(drawn)
  return confineSheets(sanitizeDrawing(type === 'mermaid' ? wearPageColours(markup) : markup))
}

/**
 * Mermaid's violet and yellow, its greys on dark paper, and what the page has in their place. They are not given to it
 * as a theme, as the page may change its own while the drawing stays. What stands in a style, as in the legend of a
 * pie, is in numbers.
 */
const PAGE_COLOURS: ReadonlyArray<[drawn: RegExp, variable: string]> = [
  [/#ececff\b|rgb\(236, 236, 255\)/gi, '--drawing-ground'],
  [/#9370db\b|rgb\(147, 112, 219\)|hsl\(259\.6\d*, 59\.7\d*%, 87\.9\d*%\)/gi, '--drawing-line'],
  [/#ffffde\b|#fff5ad\b|rgb\(255, 255, 222\)|rgb\(255, 245, 173\)/gi, '--drawing-note'],
  [/#aaaa33\b|rgb\(170, 170, 51\)/gi, '--drawing-line'],
  [/#1f2020\b|rgb\(31, 32, 32\)/gi, '--drawing-ground'],
  [/hsl\(0, 0%, 34\.4\d*%\)|rgba?\((?:87\.75|88)(?:, (?:87\.75|88)){2}(?:, 0\.5)?\)/gi, '--drawing-note'],
  [/hsl\(180, 1\.5\d*%, 28\.3\d*%\)|rgb\(71, 73, 73\)/gi, '--drawing-note'],
]
const wearPageColours = (markup: string): string =>
  PAGE_COLOURS.reduce(
    (text, [drawn, variable]) => text.replace(drawn, (colour) => `var(${variable}, ${colour})`),
    markup,
  )
