import type { Content } from '../../block/base/content'
import { Format } from '../../block/base/format'
import { type IRange, SelectionType } from '../../types'
import type { Vorna } from '../../vorna'

/** Toggles an inline format over the selection; over several texts, in each of them on its own. */
export function format(vorna: Vorna, type: string) {
  const { selection } = vorna.editor
  if (selection.type === SelectionType.TABLE && !selection.isLeftForText) return formatCells(vorna, type)
  const live = vorna._liveSelectionRange()
  const stored = vorna._orderedSelectionRange()
  const across = [live, stored].find((range) => range && range.first !== range.last)
  if (across) return formatAcross(vorna, type, across)

  const range = live ?? stored
  if (selection.image && !selection.isLeftForText) {
    // A picture can lead somewhere, but is neither bold nor code.
    if (type !== 'link') return
    selection.activate(SelectionType.TEXT)
  }
  if (!range || !(range.first instanceof Format)) return
  // Formats have no place in a heading's marker.
  const marker = range.first.wordsOffset
  const isBeforeWords = range.firstOffset === range.lastOffset && range.lastOffset === marker
  if (marker > 0 && range.lastOffset <= marker && !isBeforeWords) return
  range.first.setCursor(Math.max(range.firstOffset, marker), range.lastOffset)
  range.first.format(type)
}

/** Cells are selected as wholes, and stay so. */
function formatCells({ editor }: Vorna, type: string) {
  if (type === 'link' || type === 'image') return
  const cells = editor.selection.table.cells.flatMap(({ firstChild: content }) =>
    content instanceof Format && content.text ? [{ content, start: 0, end: content.text.length }] : [],
  )
  formatParts(cells, type)
}

/** A part of a text. */
interface IPart extends IRange {
  content: Format
}

/** Where all have the format it goes, and else those that have none get it. Gives the parts as they stand then. */
function formatParts(parts: readonly IPart[], type: string): IPart[] {
  const has = (part: IPart) => type !== 'clear' && part.content.hasFormat(part, type)
  const isOn = parts.every(has)
  return parts.map((part) => {
    if (!isOn && has(part)) return part
    const { start, end } = part.content.formatRange(part, type)
    part.content.refresh()
    return { content: part.content, start, end }
  })
}

type Across = NonNullable<ReturnType<Vorna['_orderedSelectionRange']>>

function formatAcross(vorna: Vorna, type: string, { first, firstOffset, last, lastOffset }: Across) {
  // Both ask for something to be typed in one place.
  if (type === 'link' || type === 'image') return
  const { history, selection } = vorna.editor
  const parts: IPart[] = []
  let content: Content | null = first
  for (; content; content = content === last ? null : content.nextContentInContext()) {
    const start = Math.max(content === first ? firstOffset : 0, content.wordsOffset)
    const end = content === last ? lastOffset : content.text.length
    if (content instanceof Format && start < end) parts.push({ content, start, end })
  }
  history.cutoff()
  const formatted = formatParts(parts, type)
  requestAnimationFrame(() => history.cutoff())

  const [from, to] = [formatted.at(0), formatted.at(-1)]
  if (!from || !to) return
  vorna.editor.scrollPage?.reveal(to.content)
  selection.setSelection({ offset: from.start, block: from.content }, { offset: to.end, block: to.content })
}
