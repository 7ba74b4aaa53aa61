import { renderDiagram } from '../../diagram/render'
import { reserveRoom, returnRoom } from '../../diagram/roomToDraw'
import { whenNear } from '../../diagram/whenNear'
import type { IDiagramState } from '../../types'
import type { Vorna } from '../../vorna'
import { createDomNode } from '../base/treeNode'
import { SourceContainer } from '../extra/sourceContainer'
import { SourceFigure } from '../extra/sourceFigure'
import { SourcePreview } from '../extra/sourcePreview'
import { loadBlock } from '../registry'

export class DiagramBlock extends SourceFigure<IDiagramState> {
  static override blockName = 'diagram'

  override get classList() {
    return ['vn-diagram-block']
  }

  protected override build(state: IDiagramState) {
    this.appendAttachment(loadBlock('diagram-preview').create(this.vorna, state))
    this.append(loadBlock('diagram-container').create(this.vorna, state))
  }
}

export class DiagramContainer extends SourceContainer<IDiagramState> {
  static override blockName = 'diagram-container'

  /** The style sheet writes it behind the opening fence. */
  override get attributes() {
    return { 'data-type': this.meta.type }
  }

  get lang(): string {
    return this.meta.lang
  }
}

/** Milliseconds without a change before a drawing follows the typing. */
const PAUSE = 150

/** Drawn when it first comes near the window: a large diagram takes a tenth of a second. */
export class DiagramPreview extends SourcePreview {
  static override blockName = 'diagram-preview'

  #code = ''
  #isNear = false
  #isDrawing = false
  #timer: ReturnType<typeof setTimeout> | null = null

  readonly type: IDiagramState['meta']['type']

  constructor(vorna: Vorna, { meta }: IDiagramState) {
    super(vorna)
    this.type = meta.type
  }

  /** Its source says more than the single words in the drawing. */
  override get attributes() {
    return { ...super.attributes, 'aria-hidden': 'true' }
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    element.addEventListener('click', (event) => this.openSource(event))
    whenNear(element, () => {
      this.#isNear = true
      this.#follow()
    })
    return element
  }

  protected override render(code: string) {
    this.#code = code
    if (code) this.#showLoading()
    if (this.#timer !== null) clearTimeout(this.#timer)
    if (code && this.#isNear) this.#timer = setTimeout(() => this.#follow(), PAUSE)
    else this.#follow()
  }

  /** Draws until the drawing is that of the latest source, one at a time. */
  async #follow() {
    if (this.#isDrawing || (this.#code && !this.#isNear)) return
    this.#isDrawing = true
    for (let drawn: string | null = null; drawn !== this.#code; ) {
      drawn = this.#code
      await this.#drawOnce(drawn)
    }
    this.#isDrawing = false
  }

  async #drawOnce(code: string) {
    const { i18n, options } = this.vorna
    if (!code) return this.showEmpty(`< ${i18n.t('Empty Diagram')} >`)
    const { mermaidTheme, vegaTheme, plantumlServer, sequenceTheme } = options
    const { type, domNode: target } = this
    target.classList.toggle('vn-light-drawing', type === 'mermaid' && mermaidTheme !== 'dark')
    const { fontFamily } = getComputedStyle(target)
    try {
      await renderDiagram({ type, code, target, mermaidTheme, vegaTheme, plantumlServer, sequenceTheme, fontFamily })
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      if (code === this.#code) this.#showError(message)
    }
    await returnRoom(target, code)
  }

  /** Beside the drawing of the source before, so that nothing jumps at each key. */
  #showLoading() {
    if (this.domNode.querySelector(':scope > .vn-diagram-loading')) return
    // What has a source is not called empty.
    this.domNode.querySelector(':scope > .vn-empty')?.remove()
    if (!this.domNode.hasChildNodes()) reserveRoom(this.domNode, this.type, this.#code)
    const notice = createDomNode('div', { classList: ['vn-diagram-loading'] })
    notice.textContent = this.vorna.i18n.t('Loading...')
    this.domNode.prepend(notice)
  }

  #showError(message: string) {
    const notice = createDomNode('div', { classList: ['vn-diagram-error'] })
    const detail = createDomNode('div', { classList: ['vn-diagram-error-detail'] })
    detail.textContent = message
    notice.append(`< ${this.vorna.i18n.t('Invalid Diagram Code')} >`, detail)
    this.showProblem(notice)
  }
}
