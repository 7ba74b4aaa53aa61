/*
 * Renders inline math as its two markers around a span that holds the source and, behind it, the
 * typeset preview. The preview is filled at once if the typesetter is loaded, and otherwise when
 * its loading ends. Both ways go through typeset, which resolves the formula and keeps the result
 * in a map shared through the renderer.
 */
import { CLASS_NAMES } from '../../config'
import type { IInlineMathToken } from '../../types'
import { h, type Piece, parseHtml } from '../elements'
import type { IRenderContext, Renderer } from '../renderer'
import { loadTypesetter, type Typesetter, typesetter } from '../typesetter'

const { VN_HIDE, VN_INLINE_RULE, VN_MATH, VN_MATH_ERROR, VN_MATH_MARKER, VN_MATH_RENDER, VN_MATH_TEXT } = CLASS_NAMES

/** The source, which shows at the caret, and the typeset formula. */
export function inlineMath(token: IInlineMathToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const state = renderer.getClassName(context, token)
  const sourceStart = start + token.marker.length
  const sourceEnd = end - token.marker.length
  const formula = context.block.text.slice(sourceStart, sourceEnd)
  const marker = (from: number, to: number) =>
    h('span', [state, VN_MATH_MARKER], renderer.highlight(context, token, from, to))
  const source = renderer.highlight(context, token, sourceStart, sourceEnd)
  // The order inside the middle span matters: preview finds the latest source as the element
  // before its own.
  return [
    marker(start, sourceStart),
    h(
      'span',
      [state === VN_HIDE ? state : undefined, VN_MATH],
      [h('span', [VN_INLINE_RULE, VN_MATH_TEXT], source, { spellcheck: 'false' }), preview(formula, context)],
    ),
    marker(sourceEnd, end),
  ]
}

function preview(formula: string, { renderer }: IRenderContext): HTMLElement {
  const element = h('span', [VN_MATH_RENDER], [], {
    contenteditable: 'false',
    'aria-hidden': 'true',
  })
  // The formula is typeset before the children are replaced, so an error leaves the element as it
  // was until fail writes its message.
  const show = (katex: Typesetter, tex = formula) => element.replaceChildren(typeset(tex, katex, renderer))
  const fail = (error: unknown) => {
    element.classList.add(VN_MATH_ERROR)
    element.title = error instanceof Error ? error.message : String(error)
    element.textContent = `<${renderer.vorna.i18n.t('Invalid Mathematical Formula')}>`
  }
  const katex = typesetter()
  if (!katex) {
    // Typed on meanwhile, the element stands beside a newer source.
    const showLatest = (loaded: Typesetter) => show(loaded, element.previousElementSibling?.textContent ?? formula)
    // The catch covers a failed load as well as a formula that cannot be typeset.
    loadTypesetter().then(showLatest).catch(fail)
  } else {
    // This call runs during rendering, so an uncaught error would end the rendering of the text
    // around it too.
    try {
      show(katex)
    } catch (error) {
      fail(error)
    }
  }
  return element
}

/** Typesetting costs milliseconds, and a formula comes back at every key in its paragraph. */
function typeset(source: string, katex: Typesetter, renderer: Renderer): Node {
  // The key is made from the resolved formula, so the same source gets another entry once it
  // resolves differently.
  const formula = renderer.parent.equations.resolve(source)
  const { loadMathMap } = renderer
  const key = `${formula}_inline_math`
  const known = loadMathMap.get(key)
  // A node can stand in only one place, so the map keeps its own and hands out copies. The first
  // use is a copy too.
  if (known) return known.cloneNode(true)
  // What is there for screen readers alone would double the elements, and they hear the source.
  const formulaNodes = parseHtml(katex.renderToString(formula, { strict: 'ignore', output: 'html' }))
  loadMathMap.set(key, formulaNodes)
  return formulaNodes.cloneNode(true)
}
