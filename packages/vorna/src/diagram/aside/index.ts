/**
 * Draws diagrams in a frame that has no rights. It is of no origin, so the browser gives it a process of its own: a
 * drawing that takes too long is ended there, and the page goes on meanwhile.
 */
import { findFonts, handwrittenFont } from './fonts'
import script from './frame.ts?script-url'
import type { DrawingAnswer, IDrawing, IDrawingRequest } from './messages'

/** Milliseconds in which a diagram is drawn. */
const PATIENCE = 5000
/** For the frame and what draws in it to arrive, on a machine that has much to do. */
const START_PATIENCE = 20_000
/** Nobody who draws stops for so long. The frame takes as much memory as a page. */
const IDLE = 60_000
/** More than any page should hold. */
const MAX_LENGTH = 5_000_000

/**
 * Without an origin the frame may load no file, so it is handed its script. The policy of the application's page names
 * this text by its hash.
 */
const BEGIN =
  'onmessage=({data,ports})=>{if(parent===self)return;onmessage=null;port=ports[0];const s=document.createElement("script");s.src=URL.createObjectURL(new Blob([data]));document.head.append(s)}'
const POLICY = "default-src 'none'; script-src 'unsafe-inline' blob:; style-src 'unsafe-inline'; img-src data:"
/** Diagrams can hold pictures. It may ask for nothing else. */
const pageFor = (mayAsk: boolean) =>
  `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}${mayAsk ? ' https: http:' : ''}"><script>${BEGIN}</script>`

/** Mermaid draws formulas, too. */
const FORMULA_FONT = 'KaTeX_Main'

interface IFrame {
  element: HTMLIFrameElement
  port: MessagePort
  mayAsk: boolean
}

let frame: IFrame | null = null
let idle: ReturnType<typeof setTimeout> | undefined
let last: Promise<unknown> = Promise.resolve()

/**
 * The drawing as markup. Rejects with what is wrong. Each waits for the one before it, as renderers have settings that
 * are one for their page.
 */
export function drawAside(drawing: IDrawing): Promise<string> {
  const drawn = last.then(() => draw(drawing))
  last = drawn.catch(() => {})
  return drawn
}

async function draw(drawing: IDrawing): Promise<string> {
  clearTimeout(idle)
  if (frame?.mayAsk !== drawing.mayAsk) endFrame()
  try {
    const [{ port }, request] = await Promise.all([frame ?? openFrame(drawing.mayAsk), withFonts(drawing)])
    port.postMessage(request)
    const answer = await nextAnswer(port, START_PATIENCE)
    return readMarkup(answer.t === 'ready' ? await nextAnswer(port, PATIENCE) : answer)
  } finally {
    idle = setTimeout(endFrame, IDLE)
  }
}

function readMarkup(answer: DrawingAnswer): string {
  if (answer.t === 'failed') throw new Error(answer.message)
  if (answer.t !== 'drawn' || answer.markup.length > MAX_LENGTH)
    throw new Error('The diagram is too large to be shown.')
  return answer.markup
}

async function withFonts(drawing: IDrawing): Promise<IDrawingRequest> {
  const { type, code, fontFamily } = drawing
  const { font, fontFamily: family } = getComputedStyle(document.body)
  const families = [fontFamily, family, code.includes('$$') && FORMULA_FONT]
  const fonts = await findFonts(families.filter(Boolean).join(), code)
  if (type === 'sequence') fonts.push(await handwrittenFont())
  return { ...drawing, font, fonts }
}

async function openFrame(mayAsk: boolean): Promise<IFrame> {
  const element = document.createElement('iframe')
  element.setAttribute('sandbox', 'allow-scripts')
  element.srcdoc = pageFor(mayAsk)
  element.inert = true
  element.ariaHidden = 'true'
  element.style.cssText = 'position: fixed; top: 0; left: -10000px; border: 0; visibility: hidden'
  const isLoaded = new Promise((resolve) => element.addEventListener('load', resolve, { once: true }))
  document.body.append(element)
  const { port1: port, port2 } = new MessageChannel()
  frame = { element, port, mayAsk }
  const handOver = async () => {
    const [code] = await Promise.all([fetch(script).then((response) => response.arrayBuffer()), isLoaded])
    element.contentWindow?.postMessage(code, '*', [port2, code])
  }
  try {
    await Promise.all([nextAnswer(port, START_PATIENCE), handOver()])
    return frame
  } catch (error) {
    endFrame()
    throw error
  }
}

function endFrame() {
  frame?.port.close()
  frame?.element.remove()
  frame = null
}

let lastFocused: EventTarget | null = null
addEventListener('focusout', ({ target }) => {
  lastFocused = target
})
/** Nothing that draws wants the focus. What takes it is after the keys that are typed. */
addEventListener('blur', () => {
  if (!frame || document.activeElement !== frame.element) return
  endFrame()
  if (lastFocused instanceof HTMLElement) lastFocused.focus({ preventScroll: true })
})

function nextAnswer(port: MessagePort, patience: number): Promise<DrawingAnswer> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      endFrame()
      reject(new Error('The diagram takes too long to be drawn.'))
    }, patience)
    port.onmessage = ({ data }: MessageEvent<DrawingAnswer>) => {
      clearTimeout(timer)
      resolve(data)
    }
  })
}
