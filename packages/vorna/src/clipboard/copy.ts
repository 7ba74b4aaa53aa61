import { isFormat } from '../block/base/formatText'
import { piecesOf } from '../block/base/textPieces'
import { EXPORT_PROFILE } from '../config'
import { readRange } from '../editor/markedRange'
import { getImageSrc } from '../inlineRenderer/imageSource'
import { giveData } from '../state/heldData'
import { buildHtmlOptions, getClipBoardHtml } from '../state/renderMarkdown'
import { ExportMarkdown } from '../state/stateToMarkdown'
import { CopyType, type IBlockState } from '../types'
import { sanitize } from '../utils'
import type { Clipboard } from '.'
import { type ICopiedBlocks, rememberCopy } from './copiedBlocks'
import { collectCopyState, collectRangeState } from './copyState'

/** What goes to the system's clipboard: Markdown, and its rendering for whoever reads the second field. */
export interface IClipboardPayload {
  text: string
  readonly html: string
  blocks?: ICopiedBlocks
  /** Nothing of a block but words in it. */
  isWords?: boolean
  /** They without their formats. */
  seen?: string
}

const plain = (text: string): IClipboardPayload => ({ text, html: '' })

/** Rendered when it is asked for: an ordinary copy writes the Markdown alone. */
function rendered({ vorna }: Clipboard, text: string): IClipboardPayload {
  return {
    text,
    get html() {
      return getClipBoardHtml(text, buildHtmlOptions(vorna.options))
    },
  }
}

/** Who is given the text does not know the folder from which the document names its pictures. */
function renderForOthers({ vorna }: Clipboard, text: string): string {
  const html = getClipBoardHtml(text, buildHtmlOptions(vorna.options), true)
  if (!html.includes('<img')) return html
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const picture of body.querySelectorAll('img')) {
    const address = URL.parse(getImageSrc(picture.getAttribute('src') ?? '').src)
    if (address?.protocol === 'file:' && !address.host) picture.setAttribute('src', address.href)
  }
  return body.innerHTML
}

/** By the writer's own settings, whatever those of the document are. */
const markdownOf = (states: IBlockState[]) => new ExportMarkdown().generate(states)

export function getClipboardData(hub: Clipboard): IClipboardPayload {
  if (hub.copyType === CopyType.COPY_CODE_CONTENT) return plain(hub.copyInfo)
  const cells = getTableSelectionClipboardData(hub)
  if (cells) return cells
  const range = hub.vorna._liveSelectionRange()
  if (!range) return plain('')
  const { first, last, firstOffset, lastOffset } = range
  if (first === last) {
    const copied = rendered(hub, first.copyBetween(firstOffset, lastOffset))
    if (!isFormat(first)) return copied
    const pieces = piecesOf(first.source(), { start: firstOffset, end: lastOffset })
    const seen = pieces.map((piece) => piece.seen).join('')
    // At the start of a paragraph a dash or a number is one of its own.
    const words = first.is('table.cell.content') ? 0 : Math.max(first.wordsOffset, 1)
    return Object.assign(copied, { isWords: firstOffset >= words, seen })
  }
  const states = collectCopyState(range)
  const { hasHead, hasTail, isTailWhole } = readRange(range)
  const isWhole = !hasHead && (!hasTail || isTailWhole)
  const marked = collectRangeState(range)
  const [note, ...others] = marked
  // Nobody would refer to a second note.
  const isWithinNote = hasHead && note?.name === 'footnote' && others.length === 0
  const blocks = { states: isWithinNote ? note.children : marked, isOpen: hasHead, ...(isWhole && { items: states }) }
  // Whoever marks nothing but the break between two blocks takes that.
  return Object.assign(rendered(hub, markdownOf(states) || '\n'), { blocks })
}

/** Null when no cells are selected. One cell is text, not a table. */
function getTableSelectionClipboardData(hub: Clipboard): IClipboardPayload | null {
  const table = hub.selection.table.getStateForCopy()
  if (!table) return null
  const [row, ...rows] = table.children
  const [cell, ...cells] = row?.children ?? []
  return cell && rows.length + cells.length === 0 ? plain(cell.text) : rendered(hub, markdownOf([table]))
}

/** Leaves the clipboard as it is when nothing is selected. */
export function writeClipboardData(hub: Clipboard, { clipboardData }: ClipboardEvent) {
  if (!clipboardData) return
  const write = (text: string, html = '') => {
    if (!text) return
    // What is known here by a name is not known elsewhere.
    const [ownHtml, ownText] = [giveData(html), giveData(text)]
    // Written even when it is empty: without it, other programs would be offered what was there before.
    clipboardData.setData('text/html', ownHtml)
    clipboardData.setData('text/plain', ownText)
  }
  const { image } = hub.selection
  // The button of a code block leaves the selection alone.
  const isPicture = image && hub.copyType !== CopyType.COPY_CODE_CONTENT
  const payload = isPicture ? rendered(hub, image.token.raw) : getClipboardData(hub)
  if (!payload.text) return
  if (!isPicture) rememberCopy(giveData(payload.text), payload)
  switch (hub.copyType) {
    case CopyType.COPY_AS_HTML:
      // That of one cell is no table, but HTML was asked for.
      return write(sanitize(rendered(hub, payload.text).html, EXPORT_PROFILE))
    case CopyType.COPY_AS_RICH:
      return write(payload.text, renderForOthers(hub, payload.text))
    default:
      return write(payload.text, isPicture ? payload.text : '')
  }
}
