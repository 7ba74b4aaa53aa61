import { LineNumbers } from '../../code/lineNumbers'
import { CopyType, type JSONPath } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import { createDomNode } from '../base/treeNode'
import type { CodeBlockContent, ICodeLikeState } from '../content/codeBlockContent'
import { loadBlock } from '../registry'
import CopyIcon from './icons/copy.png?inline'

/** Holds the source of a code-like block, with a button that copies it; adds no step to its path. */
export class Code extends LeafQueryBlock<ICodeLikeState, CodeBlockContent> {
  static override blockName = 'code'

  /** Null while the element is not drawn, and where lines have no numbers. */
  lineNumbers: LineNumbers | null = null

  override get tagName() {
    return 'code'
  }
  override get attributes() {
    return { spellcheck: 'false' }
  }
  override get path(): JSONPath {
    return this.parent?.path ?? []
  }

  protected override build(state: ICodeLikeState) {
    this.append(loadBlock('codeblock.content').create(this.vorna, state))
  }

  protected override draw(): HTMLElement {
    // The content is drawn with it, and tells it of its lines.
    if (this.parent?.is('code-block') && this.parent.hasLineNumbers) this.lineNumbers = new LineNumbers()
    const element = super.draw()
    element.prepend(this.#drawCopyButton())
    return element
  }

  override forget() {
    super.forget()
    this.lineNumbers?.stop()
    this.lineNumbers = null
  }

  #drawCopyButton(): HTMLElement {
    const title = this.vorna.i18n.t('Copy content')
    const attributes = { title, role: 'button', 'aria-label': title, contenteditable: 'false' }
    const button = createDomNode('a', { classList: ['vn-code-copy'], attributes })
    const icon = createDomNode('i', { classList: ['icon'] })
    const picture = createDomNode('i', { classList: ['icon-inner'] })
    picture.style.background = `url(${CopyIcon}) no-repeat`
    picture.style.backgroundSize = '100%'
    icon.append(picture)
    button.append(icon)
    // The caret and the focus stay where they are.
    button.addEventListener('mousedown', (event) => event.preventDefault())
    button.addEventListener('click', (event) => {
      event.preventDefault()
      event.stopPropagation()
      const text = this.firstChild?.text
      if (text) this.vorna.editor.clipboard.copy(CopyType.COPY_CODE_CONTENT, text)
    })
    return button
  }
}
