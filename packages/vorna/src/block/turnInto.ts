/** New blocks by the label that menus and commands give them: "atx-heading 2", "bullet-list", "diagram mermaid". */
import { groupBy, maxBy } from 'es-toolkit'
import { getCursorReference } from '../selection/dom'
import { isList as isListState } from '../state/siblings'
import type { IBlockState, IFrontmatterState } from '../types'
import { namespace } from '../utils'
import type { Vorna } from '../vorna'
import { BREAK_AT_END } from './base/breakText'
import { firstNumber, insertRow, isList, joinNeighborLists, loosenAround } from './base/lists'
import type { Parent } from './base/parent'
import { diagramMeta, emptyState, isDiagramType, offeredAs } from './kinds'
import { createBlock, createParagraph } from './registry'

const debug = namespace('quickInsert:')

/** Between the tags of a new HTML block. */
const HTML_CARET = 6

/** Whether a block of this label takes over the text of the block that it replaces. */
export const keepsText = (label: string) => ['words', 'blocks', 'items'].includes(offeredAs(label)?.holds ?? '')

/** What most of some lists have. */
const usual = <Value>(values: readonly Value[]): Value | undefined =>
  maxBy(Object.values(groupBy(values, String)), ({ length }) => length)?.[0]

/** New lists are like those that the document has already, else as the user likes them. */
export function listManner({ editor, options }: Vorna) {
  const lists = editor.jsonState.stateSoFar.filter(isListState)
  // Of a single item nobody can tell.
  const spaces = lists.filter(({ children }) => children.length > 1).map(({ meta }) => meta.loose)
  return {
    loose: usual(spaces) ?? options.preferLooseListItem,
    marker: usual(lists.flatMap(({ meta }) => ('marker' in meta ? meta.marker : []))) ?? options.bulletListMarker,
    delimiter:
      usual(lists.flatMap(({ meta }) => ('delimiter' in meta ? meta.delimiter : []))) ?? options.orderListDelimiter,
  }
}

export function newListState(label: string, vorna: Vorna): IBlockState | null {
  const { loose, marker, delimiter } = listManner(vorna)
  if (label === 'order-list') return { ...emptyState('order-list'), meta: { start: 1, loose, delimiter } }
  if (label === 'bullet-list') return { ...emptyState('bullet-list'), meta: { marker, loose } }
  if (label === 'task-list') return { ...emptyState('task-list'), meta: { marker, loose } }
  return null
}

function stateFor(label: string, vorna: Vorna): IBlockState | null {
  const [name = '', parameter = ''] = label.split(' ')
  switch (name) {
    case 'atx-heading': {
      const level = Number(parameter) || 1
      return { name, meta: { level }, text: `${'#'.repeat(level)} ` }
    }
    case 'diagram':
      return { name, text: '', meta: diagramMeta(isDiagramType(parameter) ? parameter : 'mermaid') }
    case 'frontmatter':
    case 'table':
      return null
    default: {
      const offered = offeredAs(label)
      return newListState(label, vorna) ?? (offered ? emptyState(offered.name) : null)
    }
  }
}

/** A detached block, or null for an unknown label and for those without a block of their own. */
function buildReplacementBlock(label: string, vorna: Vorna, text = ''): Parent | null {
  const state = stateFor(label, vorna)
  if (!state) return null
  const block = createBlock(vorna, state)
  const content = keepsText(label) ? block.firstContentInDescendant() : null
  // Detached, so nothing is recorded; a heading keeps its marker.
  if (content) content._text += text
  return block
}

/** Every empty line that a list gained shows, and equal neighbours are one list, as their Markdown reads. */
export function settle(block: Parent) {
  loosenAround(block)
  if (isList(block)) joinNeighborLists(block)
}

function finishInsertedBlock(block: Parent, vorna: Vorna, label: string) {
  const next = label === 'thematic-break' && createParagraph(vorna)
  if (next) block.parent?.insertAfter(next, block)
  settle(next || block)
  const content = (next || block).firstContentInDescendant()
  const offset = label === 'html-block' ? HTML_CARET : (content?.text.length ?? 0)
  content?.setCursor(offset, offset, true)
}

interface ITurnInto {
  block: Parent
  vorna: Vorna
  label: string
  text?: string
}

export function replaceBlockByLabel({ block, vorna, label, text = '' }: ITurnInto) {
  if (label === 'frontmatter') {
    const trigger = block.firstContentInDescendant()
    if (!insertFrontMatterAtStart(vorna) || !trigger) return
    trigger.text = ''
    trigger.refresh()
    return
  }
  if (label === 'table') return showTablePicker(vorna, block)

  // A heading has one line; the others stay a paragraph below it.
  const [line = '', ...others] = label.startsWith('atx-heading') ? text.split('\n') : [text]
  const replacement = buildReplacementBlock(label, vorna, line)
  if (!replacement) return debug.warn('Unknown label in quick insert')
  if (replacement.is('order-list')) {
    const { meta } = replacement
    replacement.meta = { ...meta, start: firstNumber(meta.start, meta.delimiter, block) }
  }
  block.replaceWith(replacement)
  if (others.length > 0) {
    const rest = createParagraph(vorna, others.join('\n'))
    replacement.parent?.insertAfter(rest, replacement)
    loosenAround(rest)
  }
  finishInsertedBlock(replacement, vorna, label)
}

export function insertBlockBelowByLabel({ block, vorna, label }: Omit<ITurnInto, 'text'>) {
  const inserted = buildReplacementBlock(label, vorna)
  if (!inserted) return
  insertBelow(inserted, block)
  finishInsertedBlock(inserted, vorna, label)
}

/** In place of the line that was begun for it, if there is one. */
export function insertBelow(inserted: Parent, block: Parent) {
  const content = block.is('paragraph') ? block.firstContentInDescendant() : null
  if (content && BREAK_AT_END.test(content.text)) {
    content.text = content.text.replace(BREAK_AT_END, '')
    content.update()
  }
  block.parent?.insertAfter(inserted, block)
}

/** The attributes of front matter by its first character. */
function frontmatterMeta(type: string): IFrontmatterState['meta'] {
  if (type === '+') return { lang: 'toml', style: '+' }
  if (type === ';' || type === '{') return { lang: 'json', style: type }
  return { lang: 'yaml', style: '-' }
}

/** False when the document begins with front matter already. */
export function insertFrontMatterAtStart(vorna: Vorna): boolean {
  const { scrollPage } = vorna.editor
  if (!scrollPage || scrollPage.firstChild?.is('frontmatter')) return false
  const meta = frontmatterMeta(vorna.options.frontmatterType)
  const block = createBlock(vorna, { ...emptyState('frontmatter'), meta })
  scrollPage.insertBefore(block, scrollPage.firstChild)
  block.firstContentInDescendant()?.setCursor(0, 0, true)
  return true
}

/** The table takes the block's place, or with `replace` off, stands below it. */
export function showTablePicker(vorna: Vorna, block: Parent, replace = true) {
  const reference = getCursorReference() ?? (block.isDrawn ? block.domNode : null)
  if (!reference) return
  vorna.eventCenter.emit('vorna-table-picker', { row: -1, column: -1 }, reference, (row, column) =>
    vorna.createTable({ rows: row + 1, columns: column + 1 }, { replace }),
  )
}

/** The source of a block as it reads outside of it: a line of code that begins with "- " is an item. */
export function replaceBySource(block: Parent, source: string): Parent[] {
  const blocks = block.jsonState.markdownToState(source).map((state) => createBlock(block.vorna, state))
  replaceByRow(block, blocks)
  return blocks
}

/** Puts detached blocks, in order, in the place of another one. */
export function replaceByRow(block: Parent, blocks: readonly Parent[]) {
  insertRow(blocks, block)
  block.remove()
  for (const made of blocks) settle(made)
}

/** What a block is read as, once its writer has left it: nothing that he has done, and could undo. */
export function replaceAside(block: Parent, states: readonly IBlockState[]) {
  const { vorna } = block
  vorna.flush()
  const blocks = states.map((state) => createBlock(vorna, state))
  vorna.editor.history.inNewestStep(() => replaceByRow(block, blocks))
}

/** The label of what a block is now. An underlined heading is one of its level. */
export function labelOf(block: Parent): string {
  if (block.is('atx-heading') || block.is('setext-heading')) return `atx-heading ${block.meta.level}`
  return block.is('diagram') ? `diagram ${block.meta.type}` : block.blockName
}

export function canTurnInto(block: Parent, label: string): boolean {
  if (block.is('paragraph')) {
    if (!block.firstContentInDescendant()?.text.trim()) return label !== 'frontmatter'
    return keepsText(label)
  }
  if (block.is('atx-heading')) return offeredAs(label)?.holds === 'words'
  return isList(block) && offeredAs(label)?.holds === 'items'
}
