/*
 * Shows a block formula as a figure of two parts: a container that holds the LaTeX source and a
 * preview that KaTeX typesets from it. The preview renders at once when the typesetter is there,
 * and otherwise loads it first and then renders whatever source stands in the figure by that time.
 * Failed loads and formulas that KaTeX refuses end in the same notice.
 */
import { CLASS_NAMES } from '../../config'
import { sanitizeDrawing } from '../../diagram/sanitizeDrawing'
import { loadTypesetter, typesetter } from '../../inlineRenderer/typesetter'
import type { IMathBlockState } from '../../types'
import { type AttributeValues, createDomNode } from '../base/treeNode'
import { SourceContainer } from '../extra/sourceContainer'
import { SourceFigure } from '../extra/sourceFigure'
import { SourcePreview } from '../extra/sourcePreview'
import { loadBlock } from '../registry'

export class MathBlock extends SourceFigure<IMathBlockState> {
  static override blockName = 'math-block'

  /** The label behind the closing dollars, which names the formula for other programs. */
  override get attributes(): AttributeValues {
    // A closing of `$$ (eq1)` leaves `(eq1)`; a bare `$$` leaves an empty string, and then the
    // attribute is left out.
    const label = this.meta.closing?.replace(/^[\s$]+/, '')
    return label ? { 'data-label': label } : {}
  }

  protected override build(state: IMathBlockState) {
    this.appendAttachment(loadBlock('math-preview').create(this.vorna))
    this.append(loadBlock('math-container').create(this.vorna, state))
  }
}

export class MathContainer extends SourceContainer<IMathBlockState> {
  static override blockName = 'math-container'

  get lang(): string {
    return 'latex'
  }
}

export class MathPreview extends SourcePreview {
  static override blockName = 'math-preview'

  /** The source is what can be said of a formula. */
  override get attributes() {
    return { ...super.attributes, 'aria-hidden': 'true' }
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    element.addEventListener('click', (event) => this.openSource(event))
    return element
  }

  protected override render(source: string) {
    const { i18n } = this.vorna
    // Comes before the typesetter is asked for, so an empty formula loads nothing.
    if (!source) return this.showEmpty(`< ${i18n.t('Empty Mathematical Formula')} >`)
    const katex = typesetter()
    if (!katex) {
      // Typed on meanwhile, it shows what is there by then.
      const showLatest = () => this.render(this.parent?.lastContentInDescendant()?.text ?? '')
      loadTypesetter().then(showLatest, (error) => this.#showError(error))
      return
    }
    try {
      // KaTeX throws on a formula it cannot parse, which leads to the catch below; `strict:
      // 'ignore'` merely lets input pass that LaTeX itself would not take.
      const formula = katex.renderToString(this.vorna.editor.inlineRenderer.equations.resolve(source), {
        displayMode: true,
        strict: 'ignore',
      })
      this.domNode.replaceChildren(sanitizeDrawing(formula))
    } catch (error) {
      this.#showError(error)
    }
  }

  #showError(error: unknown) {
    const notice = createDomNode('div', { classList: [CLASS_NAMES.VN_MATH_ERROR] })
    // Anything can be thrown: what is no Error, or has an empty message, gets the translated text.
    notice.textContent = (error instanceof Error && error.message) || this.vorna.i18n.t('Invalid Mathematical Formula')
    this.showProblem(notice)
  }
}
