import { isElement } from '../utils'

/** Lines around the caret's run in which a single key can put it. */
const LINES = 2

/**
 * In the runs of a very long text the browser knows nothing of hidden syntax. Where the caret is about to move it does,
 * as in any other text: the end of a line then lies behind the syntax that ends it, and not before.
 */
export function layOutSyntaxNear(node: EventTarget | null | undefined) {
  const element = isElement(node) ? node : node instanceof Text ? node.parentElement : null
  const run = element?.closest<HTMLElement>('.vn-run')
  const text = run?.parentElement
  if (!run || !text || run.dataset.syntax === 'caret') return
  const { top, bottom } = run.getBoundingClientRect()
  const margin = LINES * Number.parseFloat(getComputedStyle(text).lineHeight) * text.currentCSSZoom
  const near = new Set<Element>()
  for (const side of ['previousElementSibling', 'nextElementSibling'] as const) {
    for (let at = run[side]; at; at = at[side]) {
      const rect = at.getBoundingClientRect()
      if (rect.bottom < top - margin || rect.top > bottom + margin) break
      near.add(at)
    }
  }
  for (const each of text.querySelectorAll<HTMLElement>(':scope > [data-syntax]')) delete each.dataset.syntax
  for (const each of near) each.setAttribute('data-syntax', 'near')
  run.dataset.syntax = 'caret'
}

/** Also under the blank behind a line. */
export function layOutSyntaxUnder({ target, clientX, clientY }: MouseEvent) {
  const isBlank = isElement(target) && target.firstElementChild?.classList.contains('vn-run')
  layOutSyntaxNear(isBlank ? document.caretPositionFromPoint(clientX, clientY)?.offsetNode : target)
}
