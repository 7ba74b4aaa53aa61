/** Text that is dragged: what is selected here moves, or is copied with Ctrl; text from elsewhere is pasted. */
import type { Clipboard } from '../clipboard'
import { applyPaste, pasteOwnText } from '../clipboard/paste'
import { isOsx } from '../config'
import { endpointAt, isBefore } from '../selection/pagePlaces'
import type { ITextPlace } from '../selection/types'
import { giveData } from '../state/heldData'
import { PasteType } from '../types'
import type { IOrderedRange, Vorna } from '../vorna'

/** To be attached behind the handlers of pictures, which take what is theirs. */
export function attachDragDropTextHandlers(vorna: Vorna) {
  const { eventCenter, domNode } = vorna
  let isOwn = false
  let move: (() => void) | null = null

  eventCenter.attachDOMEvent(domNode, 'dragstart', (event) => {
    isOwn = true
    move = null
    // The bar over the words would take what is dropped on the line above them.
    vorna.hideAllFloatTools()
    const { text } = vorna.editor.clipboard.getClipboardData()
    if (!text || !event.dataTransfer) return
    // Other fields and programs get what they would get by the clipboard.
    event.dataTransfer.clearData()
    event.dataTransfer.setData('text/plain', giveData(text))
  })
  // Text that is drawn anew before hears nothing of the end.
  eventCenter.attachDOMEvent(document, 'dragend', () => {
    isOwn = false
    move?.()
    move = null
  })
  eventCenter.attachDOMEvent(document, 'pointerdown', () => {
    isOwn = false
  })

  eventCenter.attachDOMEvent(domNode, 'drop', (event) => {
    const { dataTransfer } = event
    if (event.defaultPrevented || !dataTransfer || dataTransfer.files.length > 0) return
    const place = endpointAt(event)
    if (!place) return
    event.preventDefault()
    const { clipboard } = vorna.editor
    const isCopy = isOsx ? event.altKey : event.ctrlKey
    if (isOwn) move = () => moveSelection(clipboard, place, isCopy)
    else pasteAt(clipboard, place, dataTransfer)
  })
}

function pasteAt(hub: Clipboard, { block, offset }: ITextPlace, data: DataTransfer) {
  const [text, html] = [data.getData('text/plain'), data.getData('text/html')]
  if (!text && !html) return
  hub.vorna.domNode.focus({ preventScroll: true })
  block.setCursor(offset, offset, true)
  void applyPaste(hub, { text, html, imageFile: null, pasteType: PasteType.NORMAL })
}

function moveSelection(hub: Clipboard, place: ITextPlace, isCopy: boolean) {
  const range = hub.vorna._liveSelectionRange()
  const payload = hub.getClipboardData()
  // A link or a picture can be dragged without being selected.
  if (!range || !payload.text) return
  const { first, firstOffset, last, lastOffset } = range
  const isBeside =
    isBefore(place, { block: first, offset: firstOffset }) || isBefore({ block: last, offset: lastOffset }, place)
  if (!isBeside) return
  const { blocks } = payload
  const text = blocks ? payload.text : first.textBetween(firstOffset, lastOffset) || payload.text
  hub.vorna.editor.history.asOneStep(() => {
    const { block, offset } = isCopy ? place : cutBeside(hub, range, place)
    block.setCursor(offset, offset, true)
    pasteOwnText(hub, text, payload)
  })
}

/** Where a place has come to lie once the selection is gone, whose two ends may be one text then. */
function cutBeside(hub: Clipboard, { first, firstOffset, last }: IOrderedRange, place: ITextPlace): ITextPlace {
  const { block, offset } = place
  const toEnd = block.text.length - offset
  hub.cutHandler()
  const seam = hub.vorna._liveSelectionRange()
  if (!seam) return place
  const isThere = hub.scrollPage?.queryBlock([...block.path]) === block
  const target = isThere ? block : seam.first
  // What stood before the selection is counted from the start, what stood behind it from the end.
  if (block === first && offset <= firstOffset) return { block: target, offset }
  return block === last ? { block: target, offset: Math.max(0, target.text.length - toEnd) } : { block: target, offset }
}
