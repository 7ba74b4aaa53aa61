import { RUN_LENGTH } from '../inlineRenderer/runs'
import { isElement } from '../utils'

/** Pieces on either side of the caret's run among which a single key can put it: as many as fill a line or two. */
const PIECES = 300

/**
 * In the runs of a very long text the browser knows nothing of hidden syntax. Where the caret is about to move it does,
 * as in any other text: the end of a line then lies behind the syntax that ends it, and not before.
 */
export function layOutSyntaxNear(node: EventTarget | null | undefined) {
  const element = isElement(node) ? node : node instanceof Text ? node.parentElement : null
  const run = element?.closest<HTMLElement>('.vn-run')
  const text = run?.parentElement
  if (!run || !text || run.dataset.syntax === 'caret') return
  const runs = [...text.querySelectorAll<HTMLElement>(':scope > .vn-run')]
  const at = runs.indexOf(run)
  const beside = Math.ceil(PIECES / RUN_LENGTH.tokens)
  for (const [index, { dataset }] of runs.entries()) {
    if (Math.abs(index - at) <= beside) dataset.syntax = index === at ? 'caret' : 'near'
    else if (dataset.syntax) delete dataset.syntax
  }
}

/** Also under the blank behind a line. */
export function layOutSyntaxUnder({ target, clientX, clientY }: MouseEvent) {
  const isBlank = isElement(target) && target.firstElementChild?.classList.contains('vn-run')
  layOutSyntaxNear(isBlank ? document.caretPositionFromPoint(clientX, clientY)?.offsetNode : target)
}
