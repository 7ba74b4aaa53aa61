import type { Content, IRenderCursor } from '../block/base/content'
import type { IInlineToken } from '../types'
import type { Vorna } from '../vorna'
import type { InlineRenderer } from '.'

/** Turns the tokens of one text leaf into the markup of its element. */
export class Renderer {
  constructor(
    public vorna: Vorna,
    public parent: InlineRenderer,
  ) {}

  output(_tokens: IInlineToken[], _block: Content, _cursor: IRenderCursor): string {
    throw new Error('soon')
  }
}
