import type { Content } from '../../block/base/content'
import { Format } from '../../block/base/format'
import { SelectionType } from '../../types'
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
  for (const { firstChild: content } of editor.selection.table.cells) {
    if (!(content instanceof Format) || !content.text) continue
    content.formatRange({ start: 0, end: content.text.length }, type)
    content.refresh()
  }
}

type Across = NonNullable<ReturnType<Vorna['_orderedSelectionRange']>>

function formatAcross(vorna: Vorna, type: string, { first, firstOffset, last, lastOffset }: Across) {
  // Both ask for something to be typed in one place.
  if (type === 'link' || type === 'image') return
  const { history, selection } = vorna.editor
  history.cutoff()
  const formatted: Array<{ content: Content; start: number; end: number }> = []
  let content: Content | null = first
  for (; content; content = content === last ? null : content.nextContentInContext()) {
    const start = Math.max(content === first ? firstOffset : 0, content.wordsOffset)
    const end = content === last ? lastOffset : content.text.length
    if (!(content instanceof Format) || end <= start) continue
    formatted.push({ content, ...content.formatRange({ start, end }, type) })
    content.refresh()
  }
  requestAnimationFrame(() => history.cutoff())

  const [from, to] = [formatted.at(0), formatted.at(-1)]
  if (!from || !to) return
  vorna.editor.scrollPage?.reveal(to.content)
  selection.setSelection({ offset: from.start, block: from.content }, { offset: to.end, block: to.content })
}
