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

async function draw(stage: HTMLElement, { type, code, vegaTheme, mermaidTheme, sequenceTheme }: IDiagramRequest) {
  switch (type) {
    case 'mermaid':
      return drawMermaid(stage, code, mermaidTheme)
    case 'vega-lite': {
      const embed = await loadRenderer(type)
      const theme = VEGA_THEMES.find((name) => name === vegaTheme)
      // With `ast` expressions are interpreted: compiled ones would be generated code, which the page forbids.
      const options = { actions: false, tooltip: false, renderer: 'svg', theme, ast: true } as const
      const { finalize } = await embed(stage, JSON.parse(code), options)
      finalize()
      const drawing = stage.querySelector('svg')
      // White is the paper, and that is the page's.
      if (drawing?.style.backgroundColor === 'rgb(255, 255, 255)') drawing.style.backgroundColor = ''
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

/** The renderer's settings are one for the page, so each drawing waits for the one before it. */
let lastDrawing: Promise<unknown> = Promise.resolve()

function drawMermaid(stage: HTMLElement, code: string, theme: string | undefined): Promise<void> {
  const drawing = lastDrawing.then(async () => {
    const mermaid = await loadRenderer('mermaid')
    mermaid.initialize({
      startOnLoad: false,
      securityLevel: 'strict',
      suppressErrorRendering: true,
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
