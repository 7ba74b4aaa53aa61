/** Commands on whole blocks at the caret. Without a caret they do nothing. */
import type { Content } from '../../block/base/content'
import { Format } from '../../block/base/format'
import { joinNeighborLists, loosenAround } from '../../block/base/lists'
import type { Parent } from '../../block/base/parent'
import { emptyState, offeredAs } from '../../block/kinds'
import { createBlock, createParagraph } from '../../block/registry'
import { insertBelow, newListState, settle } from '../../block/turnInto'
import { URL_REG } from '../../config'
import { encodeImageSrc } from '../../inlineRenderer/imageSource'
import type { IBlockState, IImageSource, ITableRowState } from '../../types'
import type { Vorna } from '../../vorna'
import { contentAtCursor, immediateBlockAtCursor, isBlank, outmostBlockAtCursor, selectedOutmostBlocks } from './target'

export function duplicate(vorna: Vorna) {
  const block = outmostBlockAtCursor(vorna)
  if (block) duplicateBlock(block)
}

export function duplicateBlock(block: Parent) {
  // Front matter stands once, at the very start.
  if (block.is('frontmatter')) return
  const copy = block.clone()
  block.parent?.insertAfter(copy, block)
  const content = copy.lastContentInDescendant()
  // Two lists of one kind read as one, and the copy's items move.
  settle(copy)
  content?.enterWords()
}

export function insertParagraph(vorna: Vorna, location: string, text: string, outMost: boolean) {
  const block = outMost ? outmostBlockAtCursor(vorna) : immediateBlockAtCursor(vorna)
  if (block) insertParagraphBeside(block, location, text)
}

export function insertParagraphBeside(block: Parent, location = 'after', text = '') {
  const paragraph = createParagraph(block.vorna, text)
  if (location === 'before' && !block.is('frontmatter')) block.parent?.insertBefore(paragraph, block)
  else block.parent?.insertAfter(paragraph, block)
  loosenAround(paragraph)
  paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
}

export function deleteParagraph(vorna: Vorna) {
  const block = outmostBlockAtCursor(vorna)
  if (block) deleteBlock(block)
}

export function deleteBlock(block: Parent) {
  const { prev, next, vorna } = block
  const neighbor = prev?.isParent()
    ? prev.lastContentInDescendant()
    : next?.isParent() && next.firstContentInDescendant()
  const target = neighbor || block.parent?.insertAfter(createParagraph(vorna), block).firstContentInDescendant()
  block.remove()
  joinNeighborLists(prev)
  target?.enterWords()
}

const count = (value: number, least: number) => Math.max(least, Number.isFinite(value) ? Math.floor(value) : 0)

export function createTable(vorna: Vorna, size: { rows: number; columns: number }, replace: boolean) {
  const block = immediateBlockAtCursor(vorna)
  if (!block) return
  const repeat = <T>(times: number, make: () => T) => Array.from({ length: times }, make)
  const cells = () => repeat(count(size.columns, 1), () => emptyState('table.cell'))
  const rows = repeat(count(size.rows, 2), (): ITableRowState => ({ name: 'table.row', children: cells() }))
  const table = createBlock(vorna, { name: 'table', children: rows })
  // A whole table or a block of code never goes for one that was asked for inside it.
  const isOwn = contentAtCursor(vorna)?.parent === block
  if ((replace && isOwn) || isBlank(block)) block.replaceWith(table)
  else insertBelow(table, block)
  loosenAround(table)
  table.firstContentInDescendant()?.setCursor(0, 0, true)
}

/** An address that is encoded already stays as it is. */
const encodeAddress = (address: string) => encodeURI(address).replace(/%25([0-9a-f]{2})/gi, '%$1')

export function insertImage(vorna: Vorna, { src, alt }: Pick<IImageSource, 'src' | 'alt'>) {
  const content = contentAtCursor(vorna)
  if (!(content instanceof Format)) return
  const cursor = content.getCursor()
  if (!cursor) return
  const [start, end] = [cursor.start.offset, cursor.end.offset]
  const name = alt || (/([^./\\]+)\.[a-z]+$/i.exec(src)?.[1] ?? '')
  const shown = content.textBetween(start, end) || name
  const address = URL_REG.test(src) ? encodeAddress(src) : encodeImageSrc(src)
  content.replace({ start, end }, `![${shown}](${address})`)
  content.setCursor(start + 2, start + 2 + shown.length, true)
}

// ---------------------------------------------------------------------------------------------
// Several blocks into one

type Ends = [first: Content | null, last: Content | null]

/** Answers its first text and its last. */
function wrap(vorna: Vorna, stateOf: (blocks: IBlockState[]) => IBlockState): Ends {
  const blocks = selectedOutmostBlocks(vorna).filter((block) => !block.is('frontmatter'))
  const first = blocks[0]
  if (!first?.parent) return [null, null]
  const container = createBlock(vorna, stateOf(blocks.map((block) => block.getState())))
  first.parent.insertBefore(container, first)
  for (const block of blocks) block.remove()
  const ends: Ends = [container.firstContentInDescendant(), container.lastContentInDescendant()]
  // A list joins those of its kind around it, and is gone then.
  settle(container)
  return ends
}

function selectAllOf(vorna: Vorna, [first, last]: Ends) {
  if (!first || !last) return
  const { editor } = vorna
  editor.scrollPage?.reveal(first)
  editor.scrollPage?.reveal(last)
  editor.activeContentBlock = last
  editor.selection.setSelection({ offset: 0, block: first }, { offset: last.text.length, block: last })
}

/** Wraps the outermost blocks of a selection; false for labels that cannot hold several. */
export function wrapSelectedBlocks(vorna: Vorna, label: string): boolean {
  if (label === 'code-block') {
    const text = (blocks: IBlockState[]) => vorna.editor.jsonState.getMarkdownFromState(blocks).replace(/\n+$/, '')
    const [code] = wrap(vorna, (blocks) => ({ ...emptyState('code-block'), text: text(blocks) }))
    code?.setCursor(0, 0, true)
    return true
  }
  const offered = offeredAs(label)
  if (offered?.holds === 'blocks') {
    const stateOf = (children: IBlockState[]) => ({ ...emptyState(offered.name), children }) as IBlockState
    selectAllOf(vorna, wrap(vorna, stateOf))
    return true
  }
  const list = newListState(label, vorna)
  if (!list) return false
  const ends = wrap(vorna, (blocks) => {
    if (list.name !== 'task-list')
      return { ...list, children: blocks.map((block) => ({ name: 'list-item', children: [block] })) } as IBlockState
    return {
      ...list,
      children: blocks.map((block) => ({ name: 'task-list-item', meta: { checked: false }, children: [block] })),
    }
  })
  selectAllOf(vorna, ends)
  return true
}
