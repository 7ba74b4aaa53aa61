/*
 * Ties a "#" heading's state to its element: the level in `meta` picks the tag, and the words live
 * in a content child, with the link icon attached beside them.
 */
import type { IAtxHeadingState } from '../../types'
import type { Vorna } from '../../vorna'
import { loadBlock } from '../registry'
import { Heading } from './heading'

/** The text holds the "#" marker. */
export class AtxHeading extends Heading {
  static override blockName = 'atx-heading'

  static create(vorna: Vorna, state: IAtxHeadingState): AtxHeading {
    return new AtxHeading(vorna, state)
  }

  readonly meta: Readonly<IAtxHeadingState['meta']>

  constructor(vorna: Vorna, state: IAtxHeadingState) {
    super(vorna, state)
    this.meta = state.meta
  }

  /**
   * Level 3 gives "h3". `meta` is assigned after `super` returns, so the tag must not be asked for
   * during construction.
   */
  override get tagName() {
    return `h${this.meta.level}`
  }
  override get classList() {
    return ['vn-atx-heading']
  }

  protected override build({ text }: IAtxHeadingState) {
    this.appendAttachment(loadBlock('heading-copy-link').create(this.vorna))
    this.append(loadBlock('atxheading.content').create(this.vorna, text))
  }

  /**
   * The text is read from the content child, so edits are in it; `meta` is copied, and a caller's
   * change does not reach the block.
   */
  override getState(): IAtxHeadingState {
    return { name: 'atx-heading', text: this.firstChild?.text ?? '', meta: { ...this.meta } }
  }
}
