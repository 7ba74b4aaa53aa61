/** Screen readers take a Tab for a step to another field, and say nothing of the cell that the caret has come to. */
import { bus } from '../../../bus'
import type { ViewPlugin } from '../view'

function placeOfCaret(): Element | null | undefined {
  const node = getSelection()?.anchorNode
  return (node instanceof Element ? node : node?.parentElement)?.closest('.vn-content')
}

function wordsOf(part: Element): string {
  const heard = part.cloneNode(true) as Element
  for (const unseen of heard.querySelectorAll('[aria-hidden="true"]')) unseen.remove()
  return heard.textContent.trim()
}

export const cells: ViewPlugin = ({ vorna }) => {
  let left: ReturnType<typeof placeOfCaret>
  const rememberPlace = ({ key }: KeyboardEvent) => {
    if (key === 'Tab') left = placeOfCaret()
  }
  const tellPlace = ({ key }: KeyboardEvent) => {
    const place = key === 'Tab' && placeOfCaret()
    if (!place || place === left) return
    const cell = place.closest('td')
    const head = cell?.closest('table')?.rows[0]?.cells[cell.cellIndex]
    bus.emit('announce', [...new Set([head ?? place, cell ?? place])].map(wordsOf).join(': '))
  }
  vorna.domNode.addEventListener('keydown', rememberPlace, { capture: true })
  vorna.domNode.addEventListener('keyup', tellPlace)
}
