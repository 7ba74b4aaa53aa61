/*
 * Draws a focusable icon beside a heading and turns a click, Enter or the space bar into a
 * 'heading-copy-link' event. It writes nothing to the clipboard itself: the event carries the
 * heading's key and anchor to whoever listens.
 */
import { CLASS_NAMES } from '../../config'
import { anchorOf } from '../../state/anchors'
import { isKeyboardEvent } from '../../utils/dom'
import { createDomNode, TreeNode } from '../base/treeNode'
import { stableSlug } from '../toc'
import LinkIcon from './icons/link.png?inline'

/** The icon beside a heading with which the host copies a link to it. */
export class HeadingCopyLink extends TreeNode {
  static override blockName = 'heading-copy-link'

  override get tagName() {
    return 'i'
  }
  override get classList() {
    return ['vn-icon', CLASS_NAMES.VN_COPY_HEADER_LINK]
  }
  override get attributes() {
    const label = this.vorna.i18n.t('Copy anchor link to this heading')
    return { contenteditable: 'false', role: 'button', tabindex: 0, 'aria-label': label, title: label }
  }
  get isContainerBlock(): boolean {
    return false
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    element.append(createDomNode('img', { classList: ['vn-icon-inner'], attributes: { src: LinkIcon, alt: '' } }))
    // The next key is meant for the text.
    element.addEventListener('mousedown', (event) => event.preventDefault())
    element.addEventListener('click', (event) => this.#activate(event))
    element.addEventListener('keydown', (event) => this.#activate(event))
    return element
  }

  /**
   * A click passes the first check, as it is no keyboard event; of the keys, Enter and space do,
   * and Tab keeps its usual effect. Without a parent or a content nothing is emitted.
   */
  #activate(event: Event) {
    if (isKeyboardEvent(event) && event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    event.stopPropagation()
    const heading = this.parent
    const text = heading?.firstContentInDescendant()
    if (!heading || !text) return
    const { eventCenter, editor, options } = this.vorna
    // Changes still waiting must be in the state first: the anchor is looked up there by the path
    // the text has in the tree, and the two could otherwise disagree.
    editor.jsonState.flush()
    const { labels } = editor.inlineRenderer
    const anchor = anchorOf(editor.jsonState.state, text.path, { ...options, labels })
    eventCenter.emit('heading-copy-link', { key: stableSlug(heading), anchor })
  }
}
