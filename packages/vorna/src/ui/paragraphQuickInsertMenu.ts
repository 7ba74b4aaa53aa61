/*
 * Turns a paragraph that holds only a slash and a keyword into a searchable list of block kinds.
 * Every content change of a paragraph passes through _follow, which hides the list or shows it and
 * has _search filter and rank the items for render to draw. A choice from the list and a shortcut
 * in an empty paragraph both end in _replace, which exchanges the paragraph as one history step.
 * The sections, the flat array of items and the active item describe the same result, so _search
 * sets them together.
 */
import type { Content } from '../block/base/content'
import type { Parent } from '../block/base/parent'
import { replaceBlockByLabel } from '../block/turnInto'
import type { I18n } from '../i18n'
import { h } from '../inlineRenderer/elements'
import type { Vorna } from '../vorna'
import { BaseScrollFloat } from './baseScrollFloat'
import { misfit } from './findItems'
import { drawIcon } from './icons'
import { getLabelFromEvent, type IBlockItem, type IBlockSection, MENU_CONFIG, shortcutText } from './quickInsertItems'

/** A slash, or what its key writes with a Chinese input method, and a keyword: the whole text of the paragraph. */
const TRIGGER = /^[/、](\S*)$/

/** "/" in an empty paragraph offers every kind of block, and the letters behind it search among them. */
export class ParagraphQuickInsertMenu extends BaseScrollFloat<IBlockItem> {
  static pluginName = 'quickInsert'

  private _sections: readonly IBlockSection[] = MENU_CONFIG
  /**
   * Stays set after the menu hides, since _follow needs it to tell whether a dismissed menu
   * belongs to the same paragraph.
   */
  private _block: Content | null = null

  constructor(vorna: Vorna) {
    super(vorna, 'vn-quick-insert')
    this.vorna.eventCenter.subscribe('content-change', ({ block }) => {
      if (block.is('paragraph.content')) this._follow(block)
    })
    // Works while the menu is closed. The handler returns true only when it has replaced a
    // paragraph.
    this.vorna.ui.shortcuts.push((event) => this._convertEmpty(event))
  }

  /** The items' shortcuts turn an empty paragraph into their block. */
  private _convertEmpty(event: KeyboardEvent): boolean {
    const label = getLabelFromEvent(event)
    if (!label) return false
    const selection = this.vorna.getSelection()
    if (!selection?.isSelectionInSameBlock) return false
    const { block } = selection.anchor
    // One letter in the paragraph is enough to leave the key alone.
    if (!block.is('paragraph.content') || block.text !== '' || !block.parent) return false
    this._replace(block.parent, label)
    return true
  }

  private _follow(block: Content) {
    const { text } = block
    if (text === '/' || text === '、') block.domNode.setAttribute('placeholder', this.vorna.i18n.t('Search keyword...'))
    else block.domNode.removeAttribute('placeholder')

    // '/h3' gives 'h3' and '/' gives an empty keyword, which still opens the menu. 'and/or' and '/
    // a' give undefined, so the test below must not be a mere check for falsy values.
    const keyword = TRIGGER.exec(text)?.[1]
    if (keyword === undefined) {
      // Once the text no longer fits, an earlier dismissal is over and the next slash opens the
      // menu again.
      this.isDismissed = false
      return this.hide()
    }
    // After a dismissal, more letters of the same keyword do not reopen the menu: '/he', Escape,
    // 'art' stays plain text. Another paragraph is not affected.
    if (this.isDismissed && this._block === block) return
    this.isDismissed = false
    this._block = block
    this.show(block.domNode)
    // Showing does not always open the menu, so the status is asked before searching.
    if (this.status) this._search(keyword)
  }

  private _search(keyword: string) {
    const { i18n, options } = this.vorna
    const paragraph = this._block?.parent
    // Front matter needs the first place at the outermost level; a first paragraph inside a list
    // or quote does not count.
    const isFirst = paragraph?.isOutMostBlock && paragraph.isFirstChild()
    const offered = MENU_CONFIG.map(({ name, children }) => ({
      name,
      children: children.filter(({ label }) => label !== 'frontmatter' || (isFirst && options.frontMatter)),
    }))
    // An empty keyword keeps the configured order, as there is nothing to rank by.
    this._sections = keyword ? best(offered, keyword, i18n) : offered
    this.renderArray = this._sections.flatMap(({ children }) => children)
    // The best match is active at once, so Enter can take it without arrow keys. Null means no
    // match, which keydownHandler relies on.
    this.activeItem = this.renderArray[0] ?? null
    this.render()
    this.activeEleScrollIntoView(this.activeItem && this.getItemElement(this.activeItem))
  }

  protected override get label(): string {
    return this.vorna.i18n.t('Search keyword...')
  }

  override render() {
    const { i18n } = this.vorna
    const sections = this._sections.map(({ name, children }) => {
      const title = h('div', ['title'], [i18n.t(name).toLocaleUpperCase(i18n.lang)])
      return h('section', [], [title, ...children.map((item) => this._drawItem(item))], {
        role: 'group',
        'aria-label': i18n.t(name),
      })
    })
    const nothing = h('div', ['no-result'], [i18n.t('No result')], { role: 'status' })
    this.draw([h('div', [], sections.length > 0 ? sections : [nothing])])
  }

  private _drawItem(item: IBlockItem): HTMLElement {
    const { label, title, subTitle, icon, command } = item
    const name = h('div', ['big-title'], [this.vorna.i18n.t(title)], { title: subTitle })
    return h(
      'div',
      ['item'],
      [
        drawIcon(icon),
        h('div', ['description'], [name]),
        h('div', ['short-cut'], [h('span', [], [shortcutText(this.vorna, command, item)])]),
      ],
      { 'data-label': label },
    )
  }

  override keydownHandler(event: KeyboardEvent): boolean {
    // There is nothing to choose: the text was not meant for the menu.
    if (event.key === 'Enter' && !this.activeItem) this.hide()
    // When the menu has just been hidden, this gives false and the paragraph gets its Enter:
    // '/etc/hosts' stays as text and a new paragraph follows.
    return this.status && super.keydownHandler(event)
  }

  /** Goes first, so that a second Enter in the same moment is the new block's. */
  override selectItem({ label }: IBlockItem) {
    const block = this._block?.parent
    this.hide()
    if (block?.outMostBlock) this._replace(block, label)
  }

  private _replace(block: Parent, label: string) {
    const { vorna } = this
    vorna.editor.history.asOneStep(() => replaceBlockByLabel({ block, vorna, label }))
  }
}

/** Sections and their items, the best first. */
function best(sections: readonly IBlockSection[], keyword: string, i18n: I18n): IBlockSection[] {
  // The lower misfit of the translated and the English title counts, so both languages find an
  // item. A title that does not match at all counts as infinity and is filtered out below.
  const misfitOf = ({ title }: IBlockItem) =>
    Math.min(...[i18n.t(title), title].map((text) => misfit(text, keyword) ?? Number.POSITIVE_INFINITY))
  return sections
    .map(({ name, children }) => {
      const found = children
        .map((item) => ({ item, score: misfitOf(item) }))
        .filter(({ score }) => score < Number.POSITIVE_INFINITY)
      // The sort is stable: items with equal scores keep their configured order.
      found.sort((a, b) => a.score - b.score)
      // A section ranks by its best item. With best scores of 2 and 0, the second section moves to
      // the front with all its matches, even those worse than 2.
      return { name, children: found.map(({ item }) => item), score: found[0]?.score ?? Number.POSITIVE_INFINITY }
    })
    .filter(({ children }) => children.length > 0)
    .sort((a, b) => a.score - b.score)
}
