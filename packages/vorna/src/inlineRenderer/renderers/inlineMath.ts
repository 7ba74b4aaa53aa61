import { CLASS_NAMES } from '../../config'
import type { IInlineMathToken } from '../../types'
import { h, type Piece, parseHtml } from '../elements'
import type { IRenderContext } from '../renderer'
import { loadTypesetter, type Typesetter, typesetter } from '../typesetter'
import { joinRows } from './mathRows'
import { boxStacks, dropWrappers } from './mathStacks'

const { VN_HIDE, VN_INLINE_RULE, VN_MATH, VN_MATH_ERROR, VN_MATH_MARKER, VN_MATH_RENDER, VN_MATH_TEXT } = CLASS_NAMES

/** The source, which shows at the caret, and the typeset formula. */
export function inlineMath(token: IInlineMathToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const state = renderer.getClassName(context, token)
  const sourceStart = start + token.marker.length
  const sourceEnd = end - token.marker.length
  const formula = context.block.text.slice(sourceStart, sourceEnd)
  const range = { 'data-start': sourceStart, 'data-end': sourceEnd }
  // Hundreds of them fill the window: the same with as few elements as it takes.
  if (context.isBrief && state === VN_HIDE && !token.highlights?.length && typesetter()) {
    return [
      h('span', [VN_HIDE, CLASS_NAMES.VN_REMOVE, VN_MATH_TEXT], [token.raw]),
      preview(formula, range, context, 'vn-math-alone'),
    ]
  }
  const marker = (from: number, to: number) =>
    h('span', [state, VN_MATH_MARKER], renderer.highlight(context, token, from, to))
  const source = renderer.highlight(context, token, sourceStart, sourceEnd)
  return [
    marker(start, sourceStart),
    h(
      'span',
      [state === VN_HIDE ? state : undefined, VN_MATH],
      [h('span', [VN_INLINE_RULE, VN_MATH_TEXT], source, { spellcheck: 'false' }), preview(formula, range, context)],
    ),
    marker(sourceEnd, end),
  ]
}

function preview(
  formula: string,
  range: Record<string, number>,
  context: IRenderContext,
  className?: string,
): HTMLElement {
  const { renderer } = context
  const element = h('span', [VN_MATH_RENDER, className], [], {
    contenteditable: 'false',
    'aria-hidden': 'true',
    ...range,
  })
  const show = (katex: Typesetter, tex = formula) => element.replaceChildren(typeset(tex, katex, context))
  const fail = (error: unknown) => {
    element.classList.add(VN_MATH_ERROR)
    element.title = error instanceof Error ? error.message : String(error)
    element.textContent = `<${renderer.vorna.i18n.t('Invalid Mathematical Formula')}>`
  }
  const katex = typesetter()
  if (!katex) {
    // Typed on meanwhile, the element stands beside a newer source.
    const showLatest = (loaded: Typesetter) => show(loaded, element.previousElementSibling?.textContent ?? formula)
    loadTypesetter().then(showLatest).catch(fail)
  } else {
    try {
      show(katex)
    } catch (error) {
      fail(error)
    }
  }
  return element
}

/** Typesetting costs milliseconds, and a formula comes back at every key in its paragraph. */
function typeset(source: string, katex: Typesetter, { renderer, isBrief }: IRenderContext): Node {
  const formula = renderer.parent.equations.resolve(source)
  const { loadMathMap } = renderer
  const key = `${formula}_${isBrief ? 'brief' : 'inline'}_math`
  const known = loadMathMap.get(key)
  if (known) return known.cloneNode(true)
  // What is there for screen readers alone would double the elements, and they hear the source.
  const formulaNodes = parseHtml(katex.renderToString(formula, { strict: 'ignore', output: 'html' }))
  if (isBrief) {
    dropWrappers(formulaNodes)
    joinRows(formulaNodes)
    joinBoxes(formulaNodes)
    boxStacks(formulaNodes)
  }
  loadMathMap.set(key, formulaNodes)
  return formulaNodes.cloneNode(true)
}

/** In em: what a line has room for above and below its letters, whatever stands there. */
const ROOM = { above: 0.8, below: 0.2 }

function fitsLine({ style }: HTMLElement): boolean {
  const depth = -Number.parseFloat(style.verticalAlign || '0')
  return depth <= ROOM.below && Number.parseFloat(style.height) - depth <= ROOM.above
}

/** A formula that stands in one box needs none around it, and a single letter none within. */
function joinBoxes(formula: DocumentFragment) {
  const whole = formula.querySelector<HTMLElement>('.katex')
  const boxes = whole?.querySelectorAll<HTMLElement>('.base') ?? []
  const [box] = boxes
  if (!whole || !box || boxes.length > 1) return
  const strut = box.querySelector<HTMLElement>(':scope > .strut')
  whole.classList.add('vn-math-box')
  // Rows are as high as the strut.
  const rows = box.querySelector(':scope > .strut:first-child + .vn-math-rows:last-child')
  if (rows) return whole.replaceChildren(rows)
  whole.replaceChildren(box)
  if (!strut || !fitsLine(strut)) return
  strut.remove()
  const letter = box.firstElementChild
  if (!letter || box.childNodes.length > 1 || letter.childElementCount > 0) return
  letter.classList.add('base')
  box.replaceWith(letter)
}
