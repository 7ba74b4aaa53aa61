/** Formulas as pictures, for programs that know none. */
import katexStyle from 'katex/dist/katex.min.css?raw'
import { loadTypesetter } from '../inlineRenderer/typesetter'
import { inlineMathFonts } from '../state/mathFonts'
import { replaceWithAll } from '../utils/dom'

/** Of the text around it, in pixels of the page. */
const TEXT_SIZE = 16
/** Some letters reach over the edge of their box. */
const MARGIN = 2

interface IFormulaDrawing {
  svg: string
  /** How far it reaches below the line. */
  depth: number
}

/** Throws what is wrong with the formula. */
export async function drawFormula(formula: string): Promise<IFormulaDrawing> {
  const katex = await loadTypesetter()
  // Some can stand only in a paragraph of their own.
  const displayMode = formula.startsWith('\\displaystyle')
  const markup = katex.renderToString(formula, { displayMode, strict: 'ignore', output: 'html' })
  const place = document.createElement('div')
  place.style.cssText = `position: fixed; visibility: hidden; padding: ${MARGIN}px; font-size: ${TEXT_SIZE}px; line-height: 1.2; white-space: nowrap;`
  place.innerHTML = `${markup}<span style="display: inline-block"></span>`
  // The number at the edge of the page stands beside the formula here.
  for (const display of place.querySelectorAll('.katex-display')) replaceWithAll(display, display.childNodes)
  for (const number of place.querySelectorAll<HTMLElement>('.tag')) number.style.marginLeft = '2em'
  document.body.append(place)
  try {
    // Asking for a size lets the browser see which fonts it needs.
    place.getBoundingClientRect()
    await document.fonts.ready
    const { width, height, bottom } = place.getBoundingClientRect()
    const depth = bottom - (place.lastElementChild?.getBoundingClientRect().bottom ?? bottom)
    const families = new Set([...place.querySelectorAll('*')].map((part) => getComputedStyle(part).fontFamily))
    const isUsed = (rule: string) => [...families].some((family) => rule.includes(`${family.split(',')[0]};`))
    const style = katexStyle.replace(/@font-face\s*\{[^}]*\}/g, (rule) => (isUsed(rule) ? rule : ''))
    place.style.position = 'static'
    place.style.visibility = 'visible'
    const page = `<style>${inlineMathFonts(style)}</style>${new XMLSerializer().serializeToString(place)}`
    const size = `width="${Math.ceil(width)}" height="${Math.ceil(height)}"`
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><foreignObject ${size}>${page}</foreignObject></svg>`
    return { svg, depth }
  } finally {
    place.remove()
  }
}
