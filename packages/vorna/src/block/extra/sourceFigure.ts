import { LeafQueryBlock } from '../base/leafQueryBlock'
import type { ICodeLikeState } from '../content/codeBlockContent'
import type { SourceContainer } from './sourceContainer'

/** A formula, a diagram or HTML: its preview, and the source that takes the preview's place at the caret. */
export abstract class SourceFigure<State extends ICodeLikeState> extends LeafQueryBlock<State, SourceContainer<State>> {
  override get tagName() {
    return 'figure'
  }
}
