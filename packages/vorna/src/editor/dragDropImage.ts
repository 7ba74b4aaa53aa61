/** Pictures that are dragged onto the text: files of the disk, and those of web pages. Each becomes a paragraph. */
import type { Parent } from '../block/base/parent'
import { getBlock } from '../block/base/treeNode'
import { createBlock } from '../block/registry'
import { takeLateSource } from '../clipboard/webHtml'
import { IMAGE_EXT_REG, URL_REG } from '../config'
import { checkImageContentType, encodeImageSrc } from '../inlineRenderer/images'
import { findContentDOM } from '../selection/dom'
import { verticalPositionInRect } from '../utils'
import type { Vorna } from '../vorna'
import { outmostBlockAtCursor } from './commands/target'

const GHOST_ID = 'vn-dragover-ghost'
const GHOST_HEIGHT = 3

interface IDropTarget {
  anchor: Parent
  position: 'up' | 'down'
}

export function attachDragDropImageHandlers(vorna: Vorna) {
  const { eventCenter, domNode } = vorna

  eventCenter.attachDOMEvent(domNode, 'dragstart', (event) => {
    if (event.target instanceof HTMLImageElement) event.preventDefault()
  })

  eventCenter.attachDOMEvent(domNode, 'dragover', (event) => {
    const { dataTransfer } = event
    if (!dataTransfer || !(isImageFileDrag(dataTransfer) || isWebImageDrag(dataTransfer))) return
    const target = resolveDropTarget(vorna, event)
    if (!target) return hideGhost()
    event.preventDefault()
    dataTransfer.dropEffect = 'copy'
    drawGhost(target)
  })

  eventCenter.attachDOMEvent(document, 'dragleave', hideGhost)

  eventCenter.attachDOMEvent(domNode, 'drop', (event) => {
    hideGhost()
    if (vorna.suggestInitials) {
      event.preventDefault()
      eventCenter.emit('suggest-blocked', 'drop')
      return
    }
    const { dataTransfer } = event
    const target = dataTransfer && resolveDropTarget(vorna, event)
    if (!dataTransfer || !target) return
    const isTaken =
      addImages(vorna, [...dataTransfer.files], target) ||
      (isWebImageDrag(dataTransfer) && handleWebLinkImage(vorna, dataTransfer, target))
    if (isTaken) event.preventDefault()
  })
}

function isImageFileDrag({ items }: DataTransfer): boolean {
  const files = [...items].filter(({ kind }) => kind === 'file')
  return files.length > 0 && files.every(({ type }) => type.includes('image'))
}

function isWebImageDrag({ items }: DataTransfer): boolean {
  const types = [...items].map(({ type }) => type)
  return types.includes('text/uri-list') && types.includes('text/html') && !types.includes('text/plain')
}

function resolveDropTarget(vorna: Vorna, event: DragEvent): IDropTarget | null {
  const content = event.target instanceof Node ? getBlock(findContentDOM(event.target)) : null
  const anchor = content?.outMostBlock ?? blockBeside(vorna, event)
  if (!anchor) return null
  const position = verticalPositionInRect(event, anchor.domNode.getBoundingClientRect())
  // Nothing stands above front matter, or it would be none.
  return { anchor, position: anchor.is('frontmatter') ? 'down' : position }
}

/** Where there is no text: the block at this height, or the last one. */
function blockBeside({ editor }: Vorna, { clientY }: DragEvent): Parent | null {
  const page = editor.scrollPage
  if (!page) return null
  const { left, width } = page.domNode.getBoundingClientRect()
  const content = getBlock(findContentDOM(document.elementFromPoint(left + width / 2, clientY)))
  const last = page.lastContentInDescendant()?.outMostBlock
  if (content?.outMostBlock) return content.outMostBlock
  return last?.isDrawn && clientY > last.domNode.getBoundingClientRect().bottom ? last : null
}

// ---------------------------------------------------------------------------------------------
// The line that shows where the picture will go

function drawGhost({ anchor, position }: IDropTarget) {
  const ghost = document.getElementById(GHOST_ID) ?? document.createElement('div')
  ghost.id = GHOST_ID
  const { left, top, width, height } = anchor.domNode.getBoundingClientRect()
  if (!ghost.isConnected) document.body.append(ghost)
  const zoom = ghost.currentCSSZoom
  ghost.style.width = `${width / zoom}px`
  ghost.style.left = `${left / zoom}px`
  ghost.style.top = `${position === 'up' ? top / zoom - GHOST_HEIGHT : (top + height) / zoom}px`
}

function hideGhost() {
  document.getElementById(GHOST_ID)?.remove()
}

// ---------------------------------------------------------------------------------------------
// The drop

/** Below the block at the caret, or at the document's end without one. */
export function insertImageFiles(vorna: Vorna, files: readonly File[]) {
  const anchor = outmostBlockAtCursor(vorna) ?? vorna.editor.scrollPage?.lastContentInDescendant()?.outMostBlock
  if (anchor) addImages(vorna, files, { anchor, position: 'down' })
}

/** True when there are pictures among the files and the host knows their paths. Each gets a paragraph, in their order. */
function addImages(vorna: Vorna, files: readonly File[], target: IDropTarget): boolean {
  const images = files.flatMap((file) => {
    const src = file.type.includes('image') ? vorna.options.getPathForFile?.(file) : ''
    return src ? [{ src, alt: file.name, title: '' }] : []
  })
  const { history, clipboard } = vorna.editor
  history.asOneStep(() => {
    // Below a block, each one pushes down those that were put there before.
    for (const image of target.position === 'up' ? images : images.toReversed())
      clipboard.uploads.add(image, (reference) => insertImageParagraph(vorna, target, reference))
  })
  return images.length > 0
}

/** The texts can only be asked for while the drop is being handled, and arrive later. */
function handleWebLinkImage(vorna: Vorna, { items }: DataTransfer, target: IDropTarget): boolean {
  const ofType = (type: string) => [...items].find((item) => item.kind === 'string' && item.type === type)
  const list = ofType('text/uri-list')
  if (!list) return false
  Promise.all([readItem(list), readItem(ofType('text/html'))]).then(async ([uris, html]) => {
    // Of a picture that is a link, the list names where it leads.
    const image = new DOMParser().parseFromString(html, 'text/html').querySelector('img')
    if (image) takeLateSource(image)
    const source = image?.getAttribute('src') ?? ''
    const address = URL_REG.test(source) ? source : firstUri(uris)
    if (!URL_REG.test(address)) return
    const isImage = image !== null || IMAGE_EXT_REG.test(address) || (await checkImageContentType(address))
    if (isImage) insertImageParagraph(vorna, target, `![](${encodeImageSrc(address)})`)
  })
  return true
}

function readItem(item: DataTransferItem | undefined): Promise<string> {
  return new Promise((resolve) => (item ? item.getAsString(resolve) : resolve('')))
}

/** Lines that begin with "#" are comments. */
function firstUri(list: string): string {
  const lines = list.split(/[\r\n]+/).map((line) => line.trim())
  return lines.find((line) => line && !line.startsWith('#')) ?? ''
}

function insertImageParagraph(vorna: Vorna, { anchor, position }: IDropTarget, text: string) {
  const { parent } = anchor
  // The block may have been deleted while the address was read.
  if (!parent) return
  vorna.editor.history.asOneStep(() => {
    const paragraph = createBlock(vorna, { name: 'paragraph', text })
    if (position === 'up') parent.insertBefore(paragraph, anchor)
    else parent.insertAfter(paragraph, anchor)
    paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
  })
}
