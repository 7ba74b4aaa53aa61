import { CLASS_NAMES, PREVIEW_PROFILE } from '../../config'
import { getImageSrc } from '../../inlineRenderer/imageSource'
import { blocksInHtml } from '../../state/openHtml'
import type { IHtmlBlockState } from '../../types'
import { isElement, sanitize } from '../../utils'
import { SourceContainer } from '../extra/sourceContainer'
import { SourceFigure } from '../extra/sourceFigure'
import { isSelected, SourcePreview } from '../extra/sourcePreview'
import { loadBlock } from '../registry'
import { replaceAside } from '../turnInto'

export class HTMLBlock extends SourceFigure<IHtmlBlockState> {
  static override blockName = 'html-block'

  /** A change of the option shows when the blocks are built anew. */
  readonly #isDisabled = this.vorna.options.disableHtml

  override get classList() {
    return [...super.classList, ...(this.#isDisabled ? [CLASS_NAMES.VN_DISABLE_HTML_RENDER] : [])]
  }

  override get active(): boolean {
    return super.active
  }
  override set active(active: boolean) {
    super.active = active
    const preview = this.attachments.head
    if (!active && preview instanceof HTMLPreview) preview.update()
    // Whoever leaves it is still on his way.
    if (!active && this.source !== this.#known) requestAnimationFrame(() => this.#readAnew())
  }

  /** The source as it was read last. */
  #known = ''

  /** For every reader HTML ends at an empty line, or with its own mark: what was written behind that is text. */
  #readAnew() {
    const { source, vorna } = this
    // Whoever is going back through his steps does not mean to change anything.
    if (this.active || !this.outMostBlock || source === this.#known || vorna.editor.history.canRedo) return
    this.#known = source
    const states = blocksInHtml(source, (markdown) => this.jsonState.markdownToState(markdown))
    if (states) replaceAside(this, states)
  }

  protected override build(state: IHtmlBlockState) {
    this.#known = state.text
    this.appendAttachment(loadBlock('html-preview').create(this.vorna))
    this.append(loadBlock('html-container').create(this.vorna, state))
  }
}

export class HTMLContainer extends SourceContainer<IHtmlBlockState> {
  static override blockName = 'html-container'

  get lang(): string {
    return 'markup'
  }
}

export class HTMLPreview extends SourcePreview {
  static override blockName = 'html-preview'

  protected override draw(): HTMLElement {
    const element = super.draw()
    // The browser gives up an older selection only after the click in it, and leaves no caret.
    let wasSelected = false
    element.addEventListener('mousedown', (event) => {
      wasSelected = !event.shiftKey && isSelected(element)
      // Whoever unfolds something while writing goes on writing.
      if (isElement(event.target) && event.target.closest('summary')) event.preventDefault()
    })
    element.addEventListener('click', (event) => {
      const isAnswered = isElement(event.target) && event.target.closest(ANSWERS_CLICKS)
      const hasSelected = getSelection()?.type === 'Range' && !wasSelected
      if (!isAnswered && !hasSelected) this.openSource(event)
    })
    return element
  }

  /** While somebody types in the source, nobody sees it: to clean a long one takes longer than a key may. */
  override update() {
    if (!this.parent?.active) super.update()
  }

  protected override render(source: string) {
    const markup = sanitize(source, PREVIEW_PROFILE, this.vorna.options.disableHtml)
    if (isEmptyHtmlBlock(markup)) return this.showEmpty('<Empty HTML Block>')
    // Pictures are not loaded there, so none is asked for at the wrong place.
    const { body } = new DOMParser().parseFromString(markup, 'text/html')
    for (const image of body.querySelectorAll('img')) {
      image.setAttribute('src', getImageSrc(image.getAttribute('src') ?? '').src)
    }
    const content = new DocumentFragment()
    while (body.firstChild) content.append(body.firstChild)
    this.domNode.replaceChildren(content)
  }
}

/** In a preview these do what they do in any page. */
const ANSWERS_CLICKS = 'a, summary, button, label, input, select, textarea, audio, video'

/** These show something without any content. */
const SELF_CONTAINED_MEDIA = ['video', 'audio']

/** Whether the markup is a single element with nothing in it. */
function isEmptyHtmlBlock(markup: string): boolean {
  const attributes = /(?:\s(?:[^"'>]|"[^"]*"|'[^']*')*)?/.source
  const [, tag] = new RegExp(`^<([a-z][a-z\\d]*)${attributes}>\\s*</\\1>$`).exec(markup.trim()) ?? []
  return tag !== undefined && !SELF_CONTAINED_MEDIA.includes(tag)
}
