/** Pictures that are dragged onto the text: files of the disk, and those of web pages. Each becomes a paragraph. */
import type { Parent } from '../block/base/parent'
import { createDomNode, getBlock } from '../block/base/treeNode'
import { createParagraph } from '../block/registry'
import { takeLateSource } from '../clipboard/webHtml'
import { IMAGE_EXT_REG, URL_REG } from '../config'
import { encodeImageSrc } from '../inlineRenderer/imageSource'
import { checkImageContentType } from '../inlineRenderer/images'
import { findContentDOM } from '../selection/dom'
import type { Vorna } from '../vorna'
import { outmostBlockAtCursor } from './commands/target'
import { dropPlaceAt, type IDropPlace, showDropPlace } from './dropPlace'

export function attachDragDropImageHandlers(vorna: Vorna) {
  const { eventCenter, domNode } = vorna
  const line = createDomNode('div', { attributes: { id: 'vn-dragover-ghost' } })

  eventCenter.attachDOMEvent(domNode, 'dragstart', (event) => {
    if (event.target instanceof HTMLImageElement) event.preventDefault()
  })

  eventCenter.attachDOMEvent(domNode, 'dragover', (event) => {
    const { dataTransfer } = event
    if (!dataTransfer || !(isImageFileDrag(dataTransfer) || isWebImageDrag(dataTransfer))) return
    const place = findDropPlace(vorna, event)
    showDropPlace(line, place)
    if (!place) return
    event.preventDefault()
    dataTransfer.dropEffect = 'copy'
  })

  eventCenter.attachDOMEvent(document, 'dragleave', () => line.remove())

  eventCenter.attachDOMEvent(domNode, 'drop', (event) => {
    line.remove()
    if (vorna.suggestInitials) {
      event.preventDefault()
      eventCenter.emit('suggest-blocked', 'drop')
      return
    }
    const { dataTransfer } = event
    const place = dataTransfer && findDropPlace(vorna, event)
    if (!dataTransfer || !place) return
    const isTaken =
      addImages(vorna, [...dataTransfer.files], place) ||
      (isWebImageDrag(dataTransfer) && handleWebLinkImage(vorna, dataTransfer, place))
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

function findDropPlace(vorna: Vorna, event: DragEvent): IDropPlace | null {
  const content = event.target instanceof Node ? getBlock(findContentDOM(event.target)) : null
  const target = content?.outMostBlock ?? blockBeside(vorna, event)
  // Nothing stands above front matter, or it would be none.
  if (target?.is('frontmatter')) return { target, position: 'down' }
  return target && dropPlaceAt(event, target)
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
// The drop

/** Below the block at the caret, or at the document's end without one. */
export function insertImageFiles(vorna: Vorna, files: readonly File[]) {
  const target = outmostBlockAtCursor(vorna) ?? vorna.editor.scrollPage?.lastContentInDescendant()?.outMostBlock
  if (target) addImages(vorna, files, { target, position: 'down' })
}

/** True when there are pictures among the files and the host knows their paths. Each gets a paragraph, in their order. */
function addImages(vorna: Vorna, files: readonly File[], place: IDropPlace): boolean {
  const images = files.flatMap((file) => {
    const src = file.type.includes('image') ? vorna.options.getPathForFile?.(file) : ''
    return src ? [{ src, alt: file.name, title: '' }] : []
  })
  const { history, clipboard } = vorna.editor
  history.asOneStep(() => {
    // Below a block, each one pushes down those that were put there before.
    for (const image of place.position === 'up' ? images : images.toReversed())
      clipboard.uploads.add(image, (reference) => insertImageParagraph(vorna, place, reference))
  })
  return images.length > 0
}

/** The texts can only be asked for while the drop is being handled, and arrive later. */
function handleWebLinkImage(vorna: Vorna, { items }: DataTransfer, place: IDropPlace): boolean {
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
    if (isImage) insertImageParagraph(vorna, place, `![](${encodeImageSrc(address)})`)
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

function insertImageParagraph(vorna: Vorna, { target, position }: IDropPlace, text: string) {
  const { parent } = target
  // The block may have been deleted while the address was read.
  if (!parent) return
  vorna.editor.history.asOneStep(() => {
    const paragraph = createParagraph(vorna, text)
    if (position === 'up') parent.insertBefore(paragraph, target)
    else parent.insertAfter(paragraph, target)
    paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
  })
}
