import type { IImageInfo, IImageSource, IInlineToken, IRange } from '../../types'
import { Content, type IContentCursor, type IRenderCursor } from './content'

export interface IFormatsInRange {
  /** The inline formats that hold the whole selection. */
  formats: IInlineToken[]
  tokens: IInlineToken[]
  /** The inline formats that touch the selection. */
  neighbors: IInlineToken[]
}

/** The editable leaf of a block whose text is inline Markdown. */
export abstract class Format extends Content {
  static override blockName = 'format'

  override get autoPairType(): string {
    return 'format'
  }
  override get acceptsSuggestions(): boolean {
    return true
  }

  /** Whether syntax shows, or would show, at a caret. */
  checkNeedRender(_cursor?: IContentCursor | IRenderCursor | null): boolean {
    throw new Error('soon')
  }
  getFormatsInRange(_cursor: IContentCursor | null = this.getCursor()): IFormatsInRange {
    throw new Error('soon')
  }
  /** Toggles an inline format over the selection. */
  format(_type: string) {}
  setEmoji(_name: string) {}
  replaceImage(_image: IImageInfo, _source: Partial<IImageSource>) {}
  updateImage(_image: IImageInfo, _attribute: string, _value: string) {}
  deleteImage(_image: IImageInfo) {}
  unlink(_link: { range?: IRange | null; text: string }) {}
  checkInlineUpdate() {}
  convertToParagraph(_force = false) {}
  shiftEnterHandler(_event: Event) {}
}
