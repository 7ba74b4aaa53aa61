import { CLASS_NAMES, PREVIEW_PROFILE } from '../../config'
import { getImageSrc } from '../../inlineRenderer/images'
import type { IHtmlBlockState } from '../../types'
import { sanitize } from '../../utils'
import type { Vorna } from '../../vorna'
import { SourceContainer } from '../extra/sourceContainer'
import { SourceFigure } from '../extra/sourceFigure'
import { SourcePreview } from '../extra/sourcePreview'
import { loadBlock } from '../registry'

export class HTMLBlock extends SourceFigure<HTMLContainer> {
  static override blockName = 'html-block'

  static create(vorna: Vorna, state: IHtmlBlockState): HTMLBlock {
    return new HTMLBlock(vorna, state)
  }

  /** A change of the option shows when the blocks are built anew. */
  readonly #isDisabled = this.vorna.options.disableHtml

  override get classList() {
    return this.#isDisabled
      ? [CLASS_NAMES.VN_HTML_BLOCK, CLASS_NAMES.VN_DISABLE_HTML_RENDER]
      : [CLASS_NAMES.VN_HTML_BLOCK]
  }

  protected override build(state: IHtmlBlockState) {
    this.appendAttachment(loadBlock('html-preview').create(this.vorna))
    this.append(loadBlock('html-container').create(this.vorna, state))
  }

  override getState(): IHtmlBlockState {
    return { name: 'html-block', text: this.source }
  }
}

export class HTMLContainer extends SourceContainer {
  static override blockName = 'html-container'

  static create(vorna: Vorna, state: IHtmlBlockState): HTMLContainer {
    return new HTMLContainer(vorna, state)
  }

  get lang(): string {
    return 'markup'
  }
}

export class HTMLPreview extends SourcePreview {
  static override blockName = 'html-preview'

  static create(vorna: Vorna): HTMLPreview {
    return new HTMLPreview(vorna)
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    element.addEventListener('click', (event) => {
      const isAnswered = event.target instanceof Element && event.target.closest(ANSWERS_CLICKS)
      if (!isAnswered && getSelection()?.type !== 'Range') this.openSource(event)
    })
    return element
  }

  protected override render(source: string) {
    const markup = sanitize(source, PREVIEW_PROFILE, this.vorna.options.disableHtml)
    if (isEmptyHtmlBlock(markup)) return this.showEmpty('<Empty HTML Block>')
    // Pictures are not loaded there, so none is asked for at the wrong place.
    const { body } = new DOMParser().parseFromString(markup, 'text/html')
    for (const image of body.querySelectorAll('img')) {
      image.setAttribute('src', getImageSrc(image.getAttribute('src') ?? '').src)
    }
    this.domNode.replaceChildren(...body.childNodes)
  }
}

/** In a preview these do what they do in any page. */
const ANSWERS_CLICKS = 'a, summary, button, label, input, select, textarea, audio, video'

/** These show something without any content. */
const SELF_CONTAINED_MEDIA = ['video', 'audio']

/** Whether the markup is a single element with nothing in it. */
export function isEmptyHtmlBlock(markup: string): boolean {
  const attributes = /(?:\s(?:[^"'>]|"[^"]*"|'[^']*')*)?/.source
  const [, tag] = new RegExp(`^<([a-z][a-z\\d]*)${attributes}>\\s*</\\1>$`).exec(markup.trim()) ?? []
  return tag !== undefined && !SELF_CONTAINED_MEDIA.includes(tag)
}
