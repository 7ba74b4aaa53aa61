import { throttle } from 'es-toolkit'
import { Pencil, Trash2 } from 'lucide'
import type { Parent } from '../block/base/parent'
import type { TreeNode } from '../block/base/treeNode'
import { createParagraph } from '../block/registry'
import type { Vorna } from '../vorna'
import { BaseBar, type IBarButton } from './baseBar'
import { findAt, isOverText } from './underPointer'

const BUTTONS: readonly IBarButton[] = [
  { type: 'edit', icon: Pencil, label: 'edit' },
  { type: 'delete', icon: Trash2, label: 'delete block' },
]

/** Milliseconds between two looks at what lies under the pointer: each lays out the page. */
const PACE = 300

const isPreview = (node: TreeNode): node is Parent => node.is('html-block') || node.is('math-block')

/** The way from a typeset formula or HTML block to its source, and the end of the block. */
export class PreviewToolBar extends BaseBar {
  static pluginName = 'previewTools'

  private _block: Parent | null = null
  private _follow = throttle((event: MouseEvent) => this._showAt(event), PACE)

  constructor(vorna: Vorna) {
    // Inside the block's corner.
    const offsetOptions = { mainAxis: -95, crossAxis: 5 }
    super(vorna, 'vn-preview-tools', { placement: 'right-start', offsetOptions })
    this.vorna.eventCenter.attachDOMEvent(document.body, 'mousemove', this._follow)
  }

  private _showAt({ target, clientX, clientY, buttons }: MouseEvent) {
    // Nothing is to come in the way of a selection that is being made.
    if (buttons > 0 || !isOverText(this.vorna, this.floatBox, target)) return this.hide()
    const block = findAt(clientX, clientY, isPreview)
    const isRaw = block?.is('html-block') && this.vorna.options.disableHtml
    if (!block || block.active || isRaw) return this.hide()
    if (this.status && block === this._block) return
    this._block = block
    this.show(block.domNode)
    this.draw(BUTTONS)
    this.letMouseThrough()
  }

  override selectItem(_event: Event, { type }: IBarButton) {
    const { _block: block, vorna } = this
    this.hide()
    if (!block?.outMostBlock) return
    if (type === 'edit') return block.firstContentInDescendant()?.setCursor(0, 0, true)
    const paragraph = createParagraph(vorna)
    vorna.editor.history.asOneStep(() => block.replaceWith(paragraph))
    paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
  }

  override destroy() {
    this._follow.cancel()
    super.destroy()
  }
}
