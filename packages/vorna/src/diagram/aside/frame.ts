/** Runs in the frame and draws one diagram after another. */
import type { DrawingAnswer, IDrawingRequest } from './messages'

declare const port: MessagePort

const MERMAID_THEMES = ['default', 'dark', 'forest', 'neutral', 'base'] as const

const tell = (answer: DrawingAnswer) => port.postMessage(answer)

port.onmessage = ({ data }: MessageEvent<IDrawingRequest>) => {
  draw(data).then(
    (markup) => tell({ t: 'drawn', markup }),
    (error: unknown) => tell({ t: 'failed', message: error instanceof Error ? error.message : String(error) }),
  )
}
tell({ t: 'ready' })

/** As the page writes formulas. */
const style = document.createElement('style')
style.textContent = '.katex { font: 1.21em/1.2 KaTeX_Main, Times New Roman, serif; text-indent: 0 }'
document.head.append(style)

/**
 * The browser decodes pictures when it shows their page, and may never show this one. A diagram is laid out by their size,
 * which they have with their data.
 */
HTMLImageElement.prototype.decode = function () {
  return new Promise((resolve, reject) => {
    const settle = () => (this.naturalWidth > 0 ? resolve() : reject(new Error(`There is no picture at ${this.src}.`)))
    if (this.complete) return settle()
    for (const event of ['load', 'error']) this.addEventListener(event, settle, { once: true })
  })
}

/** Arrow heads, each of which is drawn once for a page: later drawings refer to it. */
const arrows = document.createElement('div')

/** Each takes a while to begin, and most documents need one. */
const RENDERERS = {
  sequence: () => import('./sequence'),
  flowchart: () => import('flowchart.js'),
  mermaid: () => import('mermaid'),
}

async function draw(request: IDrawingRequest): Promise<string> {
  document.body.style.font = request.font
  await Promise.all([RENDERERS[request.type](), ...request.fonts.map(addFont)])
  tell({ t: 'ready' })
  const stage = document.createElement('div')
  stage.style.width = `${request.width}px`
  document.body.replaceChildren(arrows, stage)
  try {
    await drawOn(stage, request)
    inlineArrows(stage)
    return stage.innerHTML
  } finally {
    arrows.append(...stage.querySelectorAll('defs > path[id]'))
    stage.remove()
  }
}

const known = new Set<string>()

async function addFont({ family, bytes, descriptors }: IDrawingRequest['fonts'][number]) {
  const name = JSON.stringify([family, descriptors])
  if (known.has(name)) return
  known.add(name)
  document.fonts.add(await new FontFace(family, bytes, descriptors).load())
}

async function drawOn(stage: HTMLElement, { type, code, theme, fontFamily }: IDrawingRequest): Promise<void> {
  if (type === 'sequence') {
    const { sequence } = await RENDERERS.sequence()
    return sequence.parse(code).drawSVG(stage, { theme })
  }
  if (type === 'flowchart') {
    const { default: flowchart } = await RENDERERS.flowchart()
    try {
      return flowchart.parse(code).drawSVG(stage, {})
    } catch {
      throw findFlowchartError(code)
    }
  }
  const { default: mermaid } = await RENDERERS.mermaid()
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    // What the source may not set.
    secure: ['secure', 'securityLevel', 'startOnLoad', 'maxTextSize', 'maxEdges', 'suppressErrorRendering', 'themeCSS'],
    suppressErrorRendering: true,
    ...(fontFamily && { fontFamily }),
    theme: MERMAID_THEMES.find((name) => name === theme) ?? 'default',
  })
  await mermaid.parse(code)
  stage.textContent = code
  await mermaid.run({ nodes: [stage] })
}

const FLOWCHART_STEP =
  /=>(?:start|end|operation|inputoutput|input|output|subroutine|condition|parallel)(?=: |:[$>]|\s*$)/

/** The flowchart renderer only says that something is undefined. */
function findFlowchartError(code: string): Error {
  const names = new Set(Array.from(code.matchAll(/^\s*([^\s=(]+)(?:\(.*\))?\s*=>/gm), ([, name]) => name))
  for (const [index, line] of code.split('\n').entries()) {
    const at = `Line ${index + 1}:`
    if (line.includes('=>')) {
      if (!FLOWCHART_STEP.test(line)) return new Error(`${at} expected "name=>operation: Text"`)
      continue
    }
    const steps = line.split('->').map((step) => step.replace(/\(.*/, '').trim())
    const unknown = steps.find((name) => name && !names.has(name))
    if (unknown) return new Error(`${at} "${unknown}" is not defined`)
  }
  return new Error('Nothing is connected: expected "name->name"')
}

/** Outside the frame each needs its own. */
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
