/** Pictures that are pasted: a copied file, a screenshot, or one whose source the host names. */

import type { Content } from '../block/base/content'
import { isFormat } from '../block/base/formatText'
import { createParagraph } from '../block/registry'
import { IMAGE_EXT_REG } from '../config'
import { replaceSelection } from '../editor/overBlocks'
import { getImageInfo } from '../inlineRenderer/images'
import { findImageWrapper, isInPlace, showImageTools } from '../selection/imageSelection'
import { KeptSelection } from '../selection/keptSelection'
import type { ISelectedImage } from '../selection/types'
import { type IImageSource, SelectionType } from '../types'
import type { Vorna } from '../vorna'
import type { Clipboard } from '.'

const isImageType = (type: string) => type.startsWith('image/')

export function getClipboardImageFile({ files, items }: DataTransfer): File | null {
  const file = [...files].find(({ type }) => isImageType(type))
  const item = [...items].find(({ kind, type }) => kind === 'file' && isImageType(type))
  return file ?? item?.getAsFile() ?? null
}

/** Empty when the text beside a copied file is not its path, or the address of that. */
export function getPathOf({ name }: File, text: string): string {
  const path = text.trim().replace(/^file:\/\/.*/, getPathOfAddress)
  const isPath = /^(?:\/|[a-z]:\\)[^\n]+$/i.test(path) && path.split(/[/\\]/).at(-1) === name
  return isPath ? path : ''
}

export function getPathOfAddress(address: string): string {
  try {
    return decodeURIComponent(new URL(address).pathname).replace(/^\/(?=[a-z]:)/i, '')
  } catch {
    return ''
  }
}

/** Empty when the file cannot be read. */
function readFileAsDataURL(file: File): Promise<string> {
  return new Promise((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(typeof reader.result === 'string' ? reader.result : '')
    reader.onerror = () => resolve('')
    reader.readAsDataURL(file)
  })
}

/** The path of a picture that was copied as a file, or the picture itself as a data address. Empty without one. */
export async function resolveImageSrc({ vorna }: Clipboard, imageFile: File | null): Promise<string> {
  const path = (await vorna.options.clipboardFilePath?.()) ?? ''
  if (IMAGE_EXT_REG.test(path)) return path
  return imageFile ? readFileAsDataURL(imageFile) : ''
}

const asImage = (src: string): IImageSource => ({ src, alt: '', title: '' })

/** In place of the selection, whatever it spans. */
export async function insertImageSrc(hub: Clipboard, src: string, place = new KeptSelection(hub.vorna)) {
  const { history } = hub.vorna.editor
  await hub.uploads.add(asImage(src), (reference) => {
    place.edit(() => history.asOneStep(() => writeReference(hub.vorna, reference)))
    place.release()
  })
}

/** Code, formulas and the like show no pictures: one that is pasted there comes below. */
function writeReference(vorna: Vorna, reference: string) {
  const content = vorna.editor.activeContentBlock
  const source = content && !isFormat(content) ? content.getAnchor() : null
  if (!source) return replaceSelection(vorna, reference)
  const paragraph = createParagraph(vorna, reference)
  source.parent?.insertAfter(paragraph, source)
  paragraph.firstContentInDescendant()?.setCursor(reference.length, reference.length, true)
}

/** In place of the selected image. Its alternative text and title were about another picture. */
export async function replaceSelectedImage(hub: Clipboard, selected: ISelectedImage, src: string) {
  const { selection, vorna } = hub
  const { block, token } = selected
  selection.activate(SelectionType.TEXT)
  if (!isInPlace(selected)) return
  const { start } = token.range
  const isStillThere = await hub.uploads.add(asImage(src), (reference) =>
    vorna.editor.history.asOneStep(() => block.replace(token.range, reference)),
  )
  if (isStillThere) reselectImageAt(hub, block, start)
}

/** For a path or a data address that the host already has. */
export async function pasteImageSrc(hub: Clipboard, src: string) {
  const { editor } = hub.vorna
  if (src && (editor.selection.getSelection() ?? editor.activeContentBlock)) await insertImageSrc(hub, src)
}

/** Frames that a picture has for loading before its tools stay away. */
const MAX_FRAMES = 60

function reselectImageAt(hub: Clipboard, content: Content, offset: number) {
  const wrapper = findImageWrapper(content, offset)
  if (!wrapper) return
  hub.selection.selectImage({ ...getImageInfo(wrapper), block: content })
  content.update()
  let frames = 0
  const showTools = () => {
    const image = findImageWrapper(content, offset)
    if (hub.selection.image?.block !== content) return
    if (image?.querySelector('img')) showImageTools(hub.vorna)
    else if (++frames < MAX_FRAMES) requestAnimationFrame(showTools)
  }
  requestAnimationFrame(showTools)
}
