import { spellOutPairs } from '../inlineRenderer/renderers/rubyPair'
import { isElement } from '../utils'
import { RUN_LENGTH } from './runs'

/** Pieces on either side of the caret's run among which a single key can put it: as many as fill a line or two. */
const WAY = 300
/** Those that a letter can come to stand beside. */
const BESIDE = 100

/**
 * In the runs of a very long text the browser knows nothing of hidden syntax. Where the caret is about to move it does,
 * as in any other text: the end of a line then lies behind the syntax that ends it, and not before. While one writes
 * less is laid out, since each letter has the browser go through all of it.
 */
export function layOutSyntaxNear(node: EventTarget | null | undefined, isWriting = false) {
  const run = runAt(node)
  const text = run?.parentElement
  const state = isWriting ? 'written' : 'caret'
  if (!run || !text || run.dataset.syntax === state) return
  const runs = [...text.querySelectorAll<HTMLElement>(':scope > .vn-run')]
  const at = runs.indexOf(run)
  const beside = Math.ceil((isWriting ? BESIDE : WAY) / RUN_LENGTH.tokens)
  for (const [index, other] of runs.entries()) {
    if (Math.abs(index - at) <= beside) {
      other.dataset.syntax = index === at ? state : `near-${state}`
      spellOutPairs(other)
    } else if (other.dataset.syntax) delete other.dataset.syntax
  }
}

/** Where a caret is put: the next key tells whether it is to move. Answers whether there may be other nodes now. */
export function layOutSyntaxAt(node: Node): boolean {
  const run = runAt(node)
  if (!run || run.dataset.syntax) return false
  layOutSyntaxNear(node, true)
  return true
}

function runAt(node: EventTarget | null | undefined): HTMLElement | null {
  const element = isElement(node) ? node : node instanceof Text ? node.parentElement : null
  return element?.closest<HTMLElement>('.vn-run') ?? null
}

/** Also under the blank behind a line. */
export function layOutSyntaxUnder({ target, clientX, clientY }: MouseEvent) {
  const isBlank = isElement(target) && target.firstElementChild?.classList.contains('vn-run')
  layOutSyntaxNear(isBlank ? document.caretPositionFromPoint(clientX, clientY)?.offsetNode : target)
}
