import { revealCaret } from '../../selection/revealCaret'
import { SelectionType } from '../../types'
import { TreeNode } from '../base/treeNode'

/**
 * What the source of an HTML, math or diagram block looks like, beside that source. It is in no state. Once drawn
 * it keeps its element, also while the block is far from the window: to draw it again would cost more.
 */
export abstract class SourcePreview extends TreeNode {
  #source: string | null = null

  override get tagName() {
    return 'div'
  }
  override get attributes() {
    return { spellcheck: 'false', contenteditable: 'false' }
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    element.addEventListener('mousedown', (event) => {
      // The right button would put the caret into the drawing, where no key does anything.
      if (event.button === 2 && !isSelected(element)) this.openSource(event)
      // The first click has opened the source: the second one would select a word of the drawing that it replaces.
      else if (event.detail > 1 && !element.contains(getSelection()?.anchorNode ?? null)) event.preventDefault()
    })
    this.update()
    return element
  }

  override forget() {}

  /** The source may have changed. */
  update() {
    if (!this.isDrawn) return
    const source = this.parent?.lastContentInDescendant()?.text ?? ''
    if (source === this.#source) return
    this.#source = source
    this.render(source)
  }

  protected abstract render(source: string): void

  /** Puts the caret into the source, which then comes into view. */
  protected openSource(event: Event) {
    event.preventDefault()
    event.stopPropagation()
    // A selected image or cell would keep the keys: it ends with a click that it hears of.
    this.vorna.editor.selection.activate(SelectionType.TEXT)
    this.parent?.lastContentInDescendant()?.setCursor(0, 0)
    // Of a high preview it may begin far above.
    this.scrollPage?.showFocused()
    revealCaret(this.vorna.domNode)
    // The second press of a double click may meet the source already, anywhere in it.
    const keepCaret = (press: MouseEvent) => press.detail > 1 && press.preventDefault()
    document.addEventListener('mousedown', keepCaret, { once: true, capture: true })
  }

  /** While somebody types, the last picture stays beside the notice, and nothing jumps at each key. */
  protected showProblem(notice: HTMLElement) {
    notice.classList.add('vn-problem')
    for (const old of this.domNode.querySelectorAll(':scope > :is(.vn-problem, .vn-empty, .vn-diagram-loading)'))
      old.remove()
    // By a class: a rule that asks what stands behind an element costs the page a look at each one of a long text.
    for (const drawing of this.domNode.children) drawing.classList.add('vn-last-drawing')
    this.domNode.append(notice)
  }

  /** A notice in place of a picture. */
  protected showEmpty(text: string) {
    const notice = document.createElement('div')
    notice.className = 'vn-empty'
    notice.textContent = text
    this.domNode.replaceChildren(notice)
  }
}

export function isSelected(element: HTMLElement): boolean {
  const selection = getSelection()
  return selection?.type === 'Range' && selection.containsNode(element, true)
}
