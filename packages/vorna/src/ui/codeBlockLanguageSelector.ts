import type { Content } from '../block/base/content'
import { loosenAround } from '../block/base/lists'
import { copyColumn } from '../block/base/typedLine'
import type { LangInputContent } from '../block/content/langInputContent'
import { diagramMeta, isDiagramType } from '../block/kinds'
import { createBlock } from '../block/registry'
import { search } from '../code/languageSearch'
import type { ILanguageItem } from '../code/languages'
import { h } from '../inlineRenderer/elements'
import type { IBlockState, IVornaOptions } from '../types'
import type { Vorna } from '../vorna'
import { BaseScrollFloat } from './baseScrollFloat'

/** An opening fence with its language. Backticks behind it would make it a code span. */
const FENCE = /^ {0,3}`{3,}(?<lang>[^`\s]+)(?<rest>[^`\n]*)(?=\n|$)/

/** The names of languages that fit what is typed behind a fence, or into a code block's language field. */
export class CodeBlockLanguageSelector extends BaseScrollFloat<ILanguageItem> {
  static pluginName = 'codePicker'

  private _block: Content | null = null

  constructor(vorna: Vorna) {
    super(vorna, 'vn-list-picker', { placement: 'bottom-start', offsetOptions: 0 })
    const { eventCenter } = this.vorna
    eventCenter.subscribe('content-change', ({ block }) => {
      if (block.is('paragraph.content')) this._offer(block, FENCE.exec(block.text)?.groups?.lang)
      else if (block.is('language-input')) this._offer(block, typedLanguage(block))
    })
    eventCenter.subscribe('selection-change', (change) => {
      if (this.status && !('anchorBlock' in change && change.anchorBlock === this._block)) this.hide()
    })
  }

  private _offer(block: Content, typed = '') {
    if (!typed || block !== this._block) this.isDismissed = false
    this._block = block
    const found = typed && !this.isDismissed ? search(typed) : []
    if (found.length === 0) return this.hide()
    this.show(block.domNode)
    this.renderArray = found
    this.activeItem = found[0] ?? null
    this.render()
  }

  protected override get label(): string {
    return this.vorna.i18n.t('Input Language Identifier...')
  }

  override render() {
    if (!iconClasses) void this._loadIcons()
    const items = this.renderArray.map(({ name }) => {
      const classes = iconClasses?.(name)
      const icon = classes ? [h('div', ['icon-wrapper'], [h('span', [classes], [])])] : []
      return h('li', ['item'], [h('div', ['language'], [name]), ...icon], { 'data-label': name })
    })
    this.draw([h('ul', [], items, { role: 'none' })])
  }

  private async _loadIcons() {
    const { languageIconClasses } = await import('./languageIcons')
    iconClasses = languageIconClasses
    if (this.status) this.render()
  }

  override selectItem({ name }: ILanguageItem) {
    const { _block: block } = this
    if (!block?.outMostBlock) return
    this.vorna.editor.history.asOneStep(() => {
      if (block.is('paragraph.content')) this._openCode(block, name)
      else if (block.is('language-input')) setLanguage(block, name)
    })
    this.hide()
  }

  private _openCode({ text, parent: paragraph }: Content, name: string) {
    if (!paragraph) return
    const block = createBlock(this.vorna, newBlockState(text, name, this.vorna.options))
    copyColumn(paragraph, block)
    paragraph.replaceWith(block)
    loosenAround(block)
    block.lastContentInDescendant()?.setCursor(0, 0, true)
  }
}

/** Loaded when the first list is shown. */
let iconClasses: ((name: string) => string | undefined) | null = null

/**
 * The block that an opening fence becomes with a chosen language. Only the word that was typed makes a diagram. What
 * else stands in the fence's line stays with the language, or begins the text of a block that has no place for it.
 */
function newBlockState(text: string, name: string, { isGitlabCompatibilityEnabled }: IVornaOptions): IBlockState {
  const { lang = '', rest = '' } = FENCE.exec(text)?.groups ?? {}
  const lines = text.split('\n').slice(1)
  const source = [...(rest.trim() ? [rest.trim()] : []), ...lines].join('\n')
  if (isGitlabCompatibilityEnabled && name === 'math')
    return { name: 'math-block', meta: { mathStyle: 'gitlab' }, text: source }
  const typed = /^[\w-]*/.exec(lang)?.[0] ?? ''
  if (isDiagramType(typed)) return { name: 'diagram', meta: diagramMeta(typed), text: source }
  return { name: 'code-block', meta: { type: 'fenced', lang: (name + rest).trimEnd() }, text: lines.join('\n') }
}

/** The field's first word is the language. What is written behind it asks for nothing. */
function typedLanguage(field: LangInputContent): string {
  const [word = ''] = /^\s*\S*/.exec(field.text) ?? []
  return (field.getCursor()?.start.offset ?? 0) <= word.length ? word.trim() : ''
}

function setLanguage(field: LangInputContent, name: string) {
  field.updateLanguage(field.text.replace(/^\s*\S*/, () => name))
  field.parent?.lastContentInDescendant()?.setCursor(0, 0, true)
}
