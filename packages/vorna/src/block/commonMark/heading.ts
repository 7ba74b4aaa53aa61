import { LeafQueryBlock } from '../base/leafQueryBlock'

export abstract class Heading extends LeafQueryBlock {
  protected override draw(): HTMLElement {
    const element = super.draw()
    // Whoever listens hears the words first, and then what else can be done with them.
    element.append(...this.attachments.map((node) => node.domNode))
    return element
  }
}
