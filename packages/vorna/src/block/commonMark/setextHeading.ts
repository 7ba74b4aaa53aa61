/*
 * Ties an underlined heading's state to its element. The words are in a content child; level and
 * underline stay in `meta`, so editing the text leaves them alone.
 */
import type { ISetextHeadingState } from '../../types'
import type { Vorna } from '../../vorna'
import { loadBlock } from '../registry'
import { Heading } from './heading'

/** The underline stands in `meta`, not in the text. */
export class SetextHeading extends Heading {
  static override blockName = 'setext-heading'

  static create(vorna: Vorna, state: ISetextHeadingState): SetextHeading {
    return new SetextHeading(vorna, state)
  }

  readonly meta: Readonly<ISetextHeadingState['meta']>

  constructor(vorna: Vorna, state: ISetextHeadingState) {
    super(vorna, state)
    this.meta = state.meta
  }

  override get tagName() {
    return `h${this.meta.level}`
  }
  override get classList() {
    return ['vn-setext-heading']
  }

  protected override build({ text }: ISetextHeadingState) {
    this.appendAttachment(loadBlock('heading-copy-link').create(this.vorna))
    this.append(loadBlock('setextheading.content').create(this.vorna, text))
  }

  /**
   * With the text "a" and the underline "-----", both come back apart, the underline exactly as it
   * was given. Without a content child the text is empty.
   */
  override getState(): ISetextHeadingState {
    return { name: 'setext-heading', text: this.firstChild?.text ?? '', meta: { ...this.meta } }
  }
}
