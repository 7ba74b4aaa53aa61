import type { DiagramType } from '../types'
import { loadRenderer } from './renderers'
import { sanitizeDrawing } from './sanitizeDrawing'
import { ensureViewBox } from './viewBox'

export interface IDiagramRequest {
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
}

const MERMAID_THEMES = ['default', 'dark', 'forest', 'neutral', 'base'] as const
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
  // Libraries measure text in the page. They draw aside, and only what is safe comes over.
  const stage = document.createElement('div')
  stage.className = 'vn-diagram-stage'
  stage.style.cssText = `position: fixed; top: 0; left: -10000px; visibility: hidden; width: ${target.clientWidth || 800}px;`
  document.body.append(stage)
  try {
    await draw(stage, request)
    inlineArrows(stage)
    target.replaceChildren(sanitizeDrawing(stage.innerHTML))
  } finally {
    stage.remove()
  }
  ensureViewBox(target)
}

async function draw(stage: HTMLElement, request: IDiagramRequest) {
  const { type, code, vegaTheme, sequenceTheme } = request
  switch (type) {
    case 'mermaid':
      await drawMermaid(stage, request)
      stage.innerHTML = wearPageColours(stage.innerHTML)
      return
    case 'vega-lite': {
      const drawChart = await loadRenderer(type)
      const theme = VEGA_THEMES.find((name) => name === vegaTheme)
      const markup = await drawChart({ source: code, theme, width: stage.clientWidth })
      stage.append(sanitizeDrawing(markup))
      // White is the paper, and that is the page's.
      const paper = stage.querySelector('svg > rect')
      if (/^(?:white|#fff(?:fff)?)$/i.test(paper?.getAttribute('fill') ?? '')) paper?.remove()
      return
    }
    case 'flowchart': {
      const { parse } = await loadRenderer(type)
      try {
        return parse(code).drawSVG(stage, {})
      } catch {
        throw findFlowchartError(code)
      }
    }
    case 'sequence':
      return (await loadRenderer(type)).parse(code).drawSVG(stage, { theme: sequenceTheme ?? 'hand' })
    default:
      await loadRenderer(type)
  }
}

const FLOWCHART_STEP =
  /=>(?:start|end|operation|inputoutput|input|output|subroutine|condition|parallel)(?=: |:[$>]|\s*$)/

/** The flowchart renderer only says that something is undefined. */
function findFlowchartError(code: string): Error {
  const known = new Set(Array.from(code.matchAll(/^\s*([^\s=(]+)(?:\(.*\))?\s*=>/gm), ([, name]) => name))
  for (const [index, line] of code.split('\n').entries()) {
    const at = `Line ${index + 1}:`
    if (line.includes('=>')) {
      if (!FLOWCHART_STEP.test(line)) return new Error(`${at} expected "name=>operation: Text"`)
      continue
    }
    const names = line.split('->').map((step) => step.replace(/\(.*/, '').trim())
    const unknown = names.find((name) => name && !known.has(name))
    if (unknown) return new Error(`${at} "${unknown}" is not defined`)
  }
  return new Error('Nothing is connected: expected "name->name"')
}

const MAX_PACKET_BITS = 10_000
const MAX_COMMITS = 500
/** Finding places for the nodes takes more than their square, and for those of a mind map most of all. */
const MAX_STATEMENTS = 1000
const MAX_THOUGHTS = 250

/** Nothing ends a drawing that has begun, and few words can ask for any amount of work. */
function refuseEndless(code: string) {
  const statements = code.split(/[\n;]/).filter((statement) => statement.trim()).length
  const isCrowded = statements > (/^\s*mindmap\b/m.test(code) ? MAX_THOUGHTS : MAX_STATEMENTS)
  const isPacket = /^\s*packet\b/m.test(code) && code.match(/\d+/g)?.some((bits) => Number(bits) > MAX_PACKET_BITS)
  const isLongHistory =
    /^\s*gitGraph\b/m.test(code) && (code.match(/^\s*(?:commit|merge)\b/gm)?.length ?? 0) > MAX_COMMITS
  if (isCrowded || isPacket || isLongHistory) throw new Error('The diagram is too large to be drawn.')
}

/** The renderer's settings are one for the page, so each drawing waits for the one before it. */
let lastDrawing: Promise<unknown> = Promise.resolve()

/**
 * Mermaid's violet and yellow, and what the page has in their place. They are not given to it as a theme, as the page
 * may change its own while the drawing stays.
 */
const PAGE_COLOURS: ReadonlyArray<[drawn: RegExp, variable: string]> = [
  [/#ececff\b/gi, '--drawing-ground'],
  [/#9370db\b|hsl\(259\.6\d*, 59\.7\d*%, 87\.9\d*%\)/gi, '--drawing-line'],
  [/#ffffde\b|#fff5ad\b/gi, '--drawing-note'],
  [/#aaaa33\b/gi, '--drawing-line'],
]
const wearPageColours = (markup: string): string =>
  PAGE_COLOURS.reduce(
    (text, [drawn, variable]) => text.replace(drawn, (colour) => `var(${variable}, ${colour})`),
    markup,
  )

async function drawMermaid(
  stage: HTMLElement,
  { code, mermaidTheme: theme, fontFamily }: IDiagramRequest,
): Promise<void> {
  refuseEndless(code)
  const drawing = lastDrawing.then(async () => {
    const mermaid = await loadRenderer('mermaid')
    mermaid.initialize({
      startOnLoad: false,
      securityLevel: 'strict',
      // What the source may not set. A sheet of its own would reach the whole window while the drawing is made.
      secure: [
        'secure',
        'securityLevel',
        'startOnLoad',
        'maxTextSize',
        'maxEdges',
        'suppressErrorRendering',
        'themeCSS',
      ],
      suppressErrorRendering: true,
      ...(fontFamily && { fontFamily }),
      theme: MERMAID_THEMES.find((name) => name === theme) ?? 'default',
    })
    await mermaid.parse(code)
    stage.textContent = code
    await mermaid.run({ nodes: [stage] })
  })
  // Keys that wait get their turn between two drawings.
  lastDrawing = drawing.catch(() => {}).then(() => new Promise((resolve) => setTimeout(resolve)))
  return drawing
}

/**
 * An arrow head is drawn once for a page, and later drawings refer to it. Each gets its own, or it would vanish
 * with the first of them.
 */
function inlineArrows(stage: HTMLElement) {
  for (const use of stage.querySelectorAll('marker > use')) {
    const arrow = document
      .querySelector(use.getAttribute('href') ?? use.getAttribute('xlink:href') ?? ':not(*)')
      ?.cloneNode()
    if (!(arrow instanceof Element)) continue
    arrow.removeAttribute('id')
    for (const { name, value } of use.attributes) if (!name.endsWith('href')) arrow.setAttribute(name, value)
    use.replaceWith(arrow)
  }
}
