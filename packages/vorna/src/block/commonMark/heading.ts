import type { IAtxHeadingState, ISetextHeadingState } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import { loadBlock } from '../registry'

abstract class Heading<State extends IAtxHeadingState | ISetextHeadingState> extends LeafQueryBlock<State> {
  override get tagName() {
    return `h${this.meta.level}`
  }

  protected override build({ name, text }: State) {
    this.appendAttachment(loadBlock('heading-copy-link').create(this.vorna))
    const content = name === 'atx-heading' ? 'atxheading.content' : 'setextheading.content'
    this.append(loadBlock(content).create(this.vorna, text))
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    // Whoever listens hears the words first, and then what else can be done with them.
    element.append(...this.attachments.map((node) => node.domNode))
    return element
  }
}

/** The text holds the "#" marker. */
export class AtxHeading extends Heading<IAtxHeadingState> {
  static override blockName = 'atx-heading'
}

/** The underline stands in `meta`, not in the text. */
export class SetextHeading extends Heading<ISetextHeadingState> {
  static override blockName = 'setext-heading'
}
