import { isEqual } from 'es-toolkit'
import type { Content, IRenderCursor } from '../block/base/content'
import { LongTexts } from '../offscreen/longTexts'
import { keepSelectionEnd } from '../selection/pagePlaces'
import { Equations, equationsAfter } from '../state/equations'
import type { IBlockState, IHighlight, IInlineToken } from '../types'
import { sameEnds } from '../utils/ranges'
import type { Vorna } from '../vorna'
import { Renderer } from './renderer'
import { type ITokenizerSettings, labelKey, noteKey, readDefinition, tokenizer } from './tokenizer'

export interface ILabelInfo {
  href: string
  title: string
}
type LabelInfo = { label: string; info: ILabelInfo } | { label: null; info: null }
const NO_LABEL: LabelInfo = { label: null, info: null }

/** The contents whose text may open with a construct of a block's start. */
const CONTENTS_WITH_BEGINNING = ['paragraph.content', 'atxheading.content', 'thematicbreak.content']

/** One key asks several questions about the text before it and the text after it. */
interface IReading {
  text: string
  key: string
  labels: unknown
  tokens: IInlineToken[]
}
const MAX_READINGS = 4

/** Draws the inline Markdown of text leaves, and knows the document's link reference definitions. */
export class InlineRenderer {
  renderer: Renderer
  readonly longTexts: LongTexts
  /** By `labelKey`, the footnotes by `noteKey`. The first definition of a label wins. */
  labels = new Map<string, ILabelInfo>()
  /** Their numbers are read where formulas refer to them. */
  equations = new Equations()
  private _readings: IReading[] = []
  private _labelsRevision = -1
  private _labelsState: readonly IBlockState[] = []

  constructor(public vorna: Vorna) {
    this.renderer = new Renderer(vorna, this)
    this.longTexts = new LongTexts(this.renderer)
    vorna.eventCenter.subscribe('json-change', () => this.refreshLabelUses())
  }

  /** Renders a content's text into its element, with the syntax shown around the cursor if it is there. */
  patch(block: Content, cursor?: IRenderCursor, highlights: readonly IHighlight[] = []) {
    // A far text is rendered when it is drawn.
    if (!block.isDrawn) return
    this._collectReferenceDefinitions()
    const marked = highlights.length > 0 ? highlights : this.vorna.editor.searchModule.highlightsOf(block)
    const tokens = marked.length > 0 ? this._tokenizer(block, marked) : this.tokensOf(block)
    // The syntax around the match that is looked at shows as it does around a caret.
    const active = marked.find((highlight) => highlight.active)
    const place = active && { anchor: { offset: active.start }, focus: { offset: active.end }, block }
    const shown = place ?? (cursor?.block === block ? cursor : {})
    const show = () => {
      if (LongTexts.isLong(block)) this.longTexts.show(block, tokens, shown)
      else block.show(this.renderer.output(tokens, block, shown))
    }
    // Whoever names both ends sets them next, and to ask for them would lay out a text that is about to change.
    if (cursor?.anchor && cursor.focus) show()
    else keepSelectionEnd(block, show)
  }

  /** The tokens that a content shows, or would show for another text. They are shared: nobody changes them. */
  tokensOf(block: Content, text = block.text): readonly IInlineToken[] {
    const { labels } = this
    const key = this._keyOf(block)
    const known = this._readings.find((each) => each.text === text && each.labels === labels && each.key === key)
    if (known) return known.tokens
    const tokens = this._tokenizer(block, [], text)
    this._readings.push({ text, key, labels, tokens })
    if (this._readings.length > MAX_READINGS) this._readings.shift()
    return tokens
  }

  /** What else than the text and the labels its tokens depend on. */
  private _keyOf(block: Content): string {
    const { superSubScript, footnote } = this.vorna.options
    return [this._hasBeginRules(block), superSubScript, footnote].join()
  }

  private _tokenizer(block: Content, highlights: readonly IHighlight[], text = block.text): IInlineToken[] {
    return tokenizer(text, { ...this._settingsOf(block), highlights })
  }

  private _settingsOf(block: Content): ITokenizerSettings {
    return { hasBeginRules: this._hasBeginRules(block), labels: this.labels, options: this.vorna.options }
  }

  private _hasBeginRules({ blockName }: Content): boolean {
    return CONTENTS_WITH_BEGINNING.includes(blockName)
  }

  /** The label that a text defines; null when it is no link reference definition. */
  getLabelInfo(block: Content | IBlockState): LabelInfo {
    const definition = 'text' in block && readDefinition(block.text)
    if (!definition) return NO_LABEL
    const { label, backlash, href, title } = definition
    return { label: labelKey(label + backlash), info: { href, title } }
  }

  /**
   * Every leaf that is rendered asks, so this happens once per revision of the document, and looks only at
   * what has changed: at most keys no definition is near.
   */
  private _collectReferenceDefinitions() {
    const { revision, stateSoFar: state } = this.vorna.editor.jsonState
    if (revision === this._labelsRevision) return
    const before = this._labelsState
    this._labelsRevision = revision
    this._labelsState = state
    const changed = changedParts(before, state)
    this.equations = equationsAfter(this.equations, changed, state)
    const [old, now] = changed.map((part) => this._definitionsIn(part))
    if (!isEqual(old, now)) this.labels = new Map(this._definitionsIn(state).reverse())
  }

  /** A definition that was added, changed or removed shows in the links and images that name it. */
  refreshLabelUses() {
    const { labels: before, equations } = this
    this._collectReferenceDefinitions()
    if (this.equations !== equations) this.vorna.editor.scrollPage?.updateEquationReferences()
    if (this.labels === before) return
    for (const label of new Set([...before.keys(), ...this.labels.keys()])) {
      if (!isEqual(before.get(label), this.labels.get(label)))
        this.vorna.editor.scrollPage?.updateRefLinkAndImage(label)
    }
  }

  private _definitionsIn(states: readonly IBlockState[]): Array<[string, ILabelInfo]> {
    const definitions: Array<[string, ILabelInfo]> = []
    const collect = (state: IBlockState) => {
      if (state.name === 'footnote') definitions.push([noteKey(state.meta.identifier), { href: '', title: '' }])
      if ('children' in state) return state.children.forEach(collect)
      const { label, info } = state.name === 'paragraph' ? this.getLabelInfo(state) : NO_LABEL
      if (label !== null) definitions.push([label, info])
    }
    states.forEach(collect)
    return definitions
  }

  /** Loads every inline image again. */
  invalidateImageCache() {
    this.renderer.loadImageMap.clear()
    this.renderer.loads.clear()
    this.renderer.urlMap.clear()
    // What is not drawn loads its images when it is.
    for (const content of this.vorna.editor.scrollPage?.drawnContents() ?? []) content.refresh()
  }
}

/** What two versions of a document do not share. An edit leaves all other blocks as they are. */
function changedParts(before: readonly IBlockState[], after: readonly IBlockState[]) {
  const { start, end } = sameEnds(before, after)
  return [before.slice(start, before.length - end), after.slice(start, after.length - end)]
}
