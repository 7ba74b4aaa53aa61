import { isFormat } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import type { Vorna } from '../vorna'

/**
 * Shift with Up and Down from the start of a text marks whole lines, however far in the next text begins, and rows of
 * a table one by one: the page goes by the column on the screen, and in a table to the next cell. True when the key was
 * one of them.
 */
export function extendByLine({ editor }: Vorna, event: KeyboardEvent): boolean {
  const isDown = event.key === 'ArrowDown'
  const { shiftKey, altKey, ctrlKey, metaKey } = event
  if ((!isDown && event.key !== 'ArrowUp') || !shiftKey || altKey || ctrlKey || metaKey) return false
  const live = editor.selection.getSelection()
  if (!live) return false
  const { block, offset } = live.focus
  const isCell = block.is('table.cell.content')
  if (!isCell && (offset > block.wordsOffset || !isFormat(block) || (isDown && !isOneLine(block)))) return false
  const next = (isCell && contentBeside(block, isDown)) || neighborOf(block, isDown)
  if (!next || !isFormat(next)) return false
  const { scrollPage } = editor
  scrollPage?.reveal(next)
  // The page finds the last line of a longer text.
  if (!isDown && !isOneLine(next)) return false
  event.preventDefault()
  editor.selection.setSelection(live.anchor, { block: next, offset: 0, path: next.path })
  scrollPage?.jumpTo(next, { block: 'nearest' })
  return true
}

/** The cell above or below, or what stands there beyond the table. */
function contentBeside(content: Content, isDown: boolean): Content | null {
  const cell = content.closestBlock('table.cell')
  if (!cell) return null
  const { table, rowOffset, columnOffset } = cell
  const edge = isDown ? table.lastContentInDescendant() : table.firstContentInDescendant()
  return table.cellAt(rowOffset + (isDown ? 1 : -1), columnOffset)?.firstChild ?? (edge && neighborOf(edge, isDown))
}

const neighborOf = (content: Content, isDown: boolean) =>
  isDown ? content.nextContentInContext() : content.previousContentInContext()

function isOneLine({ domNode }: Content): boolean {
  const lineHeight = Number.parseFloat(getComputedStyle(domNode).lineHeight) * domNode.currentCSSZoom
  return domNode.getBoundingClientRect().height < 1.5 * lineHeight
}
