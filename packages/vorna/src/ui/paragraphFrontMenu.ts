/*
 * Builds the menu that opens beside a block's handle: first the kinds the block can turn into,
 * then the actions on the block itself. A front menu event with a reference stores the block,
 * draws the items and shows them, while one with a null reference hides the menu. Drawing also
 * records the labels in the order of the items, and choosing reads its index from that record, so
 * both must change together. Hiding forgets the block, so a handler that still needs it copies it
 * first. Whatever is chosen runs as one history step.
 */
import { Copy, type IconNode, Pilcrow, Trash2 } from 'lucide'
import type { Parent } from '../block/base/parent'
import { canTurnInto, labelOf } from '../block/turnInto'
import { deleteBlock, duplicateBlock, insertParagraphBeside } from '../editor/commands/blocks'
import { turnBlockInto } from '../editor/commands/paragraph'
import { h } from '../inlineRenderer/elements'
import { isTyping } from '../utils'
import type { Vorna } from '../vorna'
import { BaseMenu } from './baseMenu'
import { drawIcon } from './icons'
import { ALL_MENU_CONFIG, type IBlockItem, shortcutText } from './quickInsertItems'

interface IAction {
  label: string
  text: string
  icon: IconNode
  shortCut: IBlockItem['shortCut']
  run(block: Parent): void
}
const ACTIONS: readonly IAction[] = [
  { label: 'duplicate', text: 'Duplicate', icon: Copy, shortCut: { mac: '⇧⌘P', others: '⇧⌃P' }, run: duplicateBlock },
  {
    label: 'new',
    text: 'New Paragraph',
    icon: Pilcrow,
    shortCut: { mac: '⇧⌘N', others: '⇧⌃N' },
    run: (block) => insertParagraphBeside(block),
  },
  { label: 'delete', text: 'Delete', icon: Trash2, shortCut: { mac: '⇧⌘D', others: '⇧⌃D' }, run: deleteBlock },
]

/**
 * Keeps the order of ALL_MENU_CONFIG. The result can be empty, and then render leaves out both the
 * row of kinds and the divider.
 */
export const canTurnIntoMenu = (block: Parent): IBlockItem[] =>
  ALL_MENU_CONFIG.filter(({ label }) => canTurnInto(block, label))

/** The menu of the block beside its handle, wherever the caret is. */
export class ParagraphFrontMenu extends BaseMenu {
  static pluginName = 'frontMenu'

  private _block: Parent | null = null
  /**
   * Labels of the drawn items, kinds before actions. With three kinds, index 3 is 'duplicate', or
   * 'new' when the block is front matter.
   */
  private _labels: readonly string[] = []

  constructor(vorna: Vorna) {
    super(vorna, 'vn-front-menu')
    const { eventCenter } = this.vorna
    eventCenter.subscribe('vorna-front-menu', (event) => {
      if (event.reference === null) return this.hide()
      const { reference, block } = event
      // The click that asks for the menu closes all tools when it reaches the page.
      this.later(() => {
        // Must be set before render, which returns at once without a block.
        this._block = block
        this.render()
        this.show(reference)
      })
    })
    eventCenter.attachDOMEvent(this.container, 'mouseleave', () => this.hide())
  }

  render() {
    const { _block: block } = this
    if (!block) return
    const kinds = canTurnIntoMenu(block)
    // Front matter gets no 'duplicate', only the other two actions.
    const offered = ACTIONS.filter(({ label }) => label !== 'duplicate' || !block.is('frontmatter'))
    this._labels = [...kinds, ...offered].map(({ label }) => label)
    const current = labelOf(block)
    const row = kinds.map((kind) => this._drawKind(kind, kind.label === current))
    const items = offered.map((item) => {
      const { label, text } = item
      const icon = drawIcon(item.icon)
      const name = h('span', ['text'], [this.vorna.i18n.t(text)])
      const keys = h('div', ['short-cut'], [h('span', [], [shortcutText(this.vorna, label, item)])])
      return h('li', ['item', label], [icon, name, keys], { role: 'menuitem' })
    })
    const kindsAndLine = [
      h('li', ['turn-into-menu'], row, { role: 'group' }),
      h('li', ['divider'], [], { role: 'separator' }),
    ]
    this.container.replaceChildren(h('ul', [], [...(row.length > 0 ? kindsAndLine : []), ...items], { role: 'none' }))
  }

  private _drawKind({ label, title, subTitle, icon: node }: IBlockItem, isCurrent: boolean): HTMLElement {
    const name = this.vorna.i18n.t(title)
    const icon = drawIcon(node)
    icon.title = `${name}\n${subTitle}`
    return h('div', ['turn-into-item', label, isCurrent ? 'active' : ''], [icon], {
      role: 'menuitem',
      'aria-label': name,
      'aria-current': isCurrent ? 'true' : undefined,
    })
  }

  protected override choose(index: number) {
    // Taken before hide, which sets _block to null; reading the field afterwards would make every
    // choice do nothing.
    const { vorna, _block: block, _labels: labels } = this
    const label = labels[index]
    this.hide()
    // It may have gone since the menu was opened.
    if (!label || !block?.parent) return
    vorna.editor.history.asOneStep(() => {
      // Actions are looked up first, and a label not found among them is a kind to turn into. A
      // kind must therefore not share its label with an action.
      const action = ACTIONS.find((each) => each.label === label)
      if (action) action.run(block)
      else turnBlockInto(vorna, block, label)
    })
  }

  /** Whoever looks at a block's menu and writes means that block, wherever the caret was. */
  override keydownHandler(event: KeyboardEvent): boolean {
    const { _block: block } = this
    if (!isTyping(event) || !block) return super.keydownHandler(event)
    this.hide()
    // A caret already inside the block keeps its place; from elsewhere it moves to the block's
    // last content.
    if (!this.vorna.getSelection()?.anchor.block.isInBlock(block)) block.lastContentInDescendant()?.enterWords(true)
    // The key is not taken, so the letter is still written, now at the caret in this block.
    return false
  }

  override hide() {
    super.hide()
    // Without a block, render, choose and keydownHandler have nothing to act on until the next
    // event names one.
    this._block = null
  }
}
