import type { Content } from '../block/base/content'
import type { IStoredImage } from '../events'
import { encodeImagePath, getImageSrc } from '../inlineRenderer/imageSource'
import { giveData, holdData } from '../state/heldData'
import { rewriteStack } from '../state/history'
import type { IHistorySnapshot } from '../state/historyEntry'
import { replaceTexts, type TextReplacements } from '../state/historyTexts'
import { type Rewrite, rewriteBlock } from '../state/rewriteBlock'
import { textsWith } from '../state/textsWith'
import type { IImageSource, IVornaOptions } from '../types'
import { getUniqueId, namespace } from '../utils'
import type { Vorna } from '../vorna'
import { getPathOfAddress } from './imagePaste'

const debug = namespace('images:')

/** A Markdown image. A file's name may hold brackets. */
function imageReference(alt: string, src: string): string {
  return `![${alt.replace(/[\\[\]]/g, '\\$&')}](${encodeImagePath(src)})`
}

const asReference = ({ alt, src }: IImageSource) => imageReference(alt, src)

interface IUploadOptions {
  imageAction?: IVornaOptions['imageAction']
  /** What stands in the text for a picture. */
  textOf?: (image: IImageSource) => string
}

/** The source to write for a picture, once the host has stored it. The given one when that fails. */
async function persistImage(
  { options }: Vorna,
  image: IImageSource,
  imageAction = options.imageAction,
  documentId = options.documentId?.(),
): Promise<string> {
  try {
    const stored = documentId === undefined ? imageAction?.(image) : imageAction?.(image, documentId)
    return (await stored) || image.src
  } catch (error) {
    debug.error('A picture could not be stored:', error)
    return image.src
  }
}

/** Marks those of a page that are files on this machine. */
export const LOCAL_PICTURE = 'vn-local-picture'

/** Pictures that a text brings along are stored before it is pasted. */
export async function persistEmbeddedImages(vorna: Vorna, page: HTMLElement) {
  if (!vorna.options.imageAction) return
  const images = [...page.querySelectorAll<HTMLImageElement>(`img[src^="data:image/"], .${LOCAL_PICTURE}`)]
  const store = async (image: HTMLImageElement) => {
    const { alt, title } = image
    const given = image.getAttribute('src') ?? ''
    const src = image.className === LOCAL_PICTURE ? getPathOfAddress(`file://${given}`) : given
    image.setAttribute('src', encodeImagePath(await persistImage(vorna, { src, alt, title })))
  }
  await Promise.all(images.map(store))
}

/**
 * Pictures that the host is storing or uploading. Meanwhile a placeholder stands in the text, which is drawn as
 * an upload. Nobody else ever sees it: the Markdown that leaves the engine names the picture that was given, and
 * afterwards undo and redo know only the final one.
 */
export class ImageUploads {
  /** The placeholders with what stands for them outside. */
  #pending = new Map<string, string>()

  constructor(private readonly vorna: Vorna) {}

  /**
   * `write` puts a Markdown image into the text. Settles when the final one stands there, and answers whether the
   * caret was still behind it.
   */
  async add(
    image: IImageSource,
    write: (text: string) => void,
    { imageAction = this.vorna.options.imageAction, textOf = asReference }: IUploadOptions = {},
  ): Promise<boolean> {
    const written = (source: IImageSource) => textOf({ ...source, src: holdData(source.src) })
    const given = written(image)
    if (!imageAction) {
      write(given)
      return true
    }
    const { options, eventCenter } = this.vorna
    const documentId = options.documentId?.()
    const placeholder = written({ ...image, alt: `loading-${getUniqueId()}` })
    this.#pending.set(placeholder, given)
    write(placeholder)
    const src = await persistImage(this.vorna, image, imageAction, documentId)
    this.#showMeanwhile(src, image.src)
    const isShown = () => documentId === options.documentId?.()
    if (isShown()) await this.#untilShown()
    this.#pending.delete(placeholder)
    const stored = written({ ...image, src })
    // A text that was put aside meanwhile has the given picture, which is nowhere else if the text holds it itself.
    const texts = new Map([[placeholder, stored]])
    if (given !== stored && (!isShown() || /^data:/i.test(image.src))) texts.set(given, stored)
    if (isShown()) return this.#replace(texts)
    if (documentId !== undefined) {
      const replaceIn: IStoredImage['replaceIn'] = (document) => this.#replaceIn(document, texts)
      eventCenter.emit('image-stored', { documentId, replaceIn })
    }
    return false
  }

  #replaceIn({ markdown, history }: Parameters<IStoredImage['replaceIn']>[0], texts: TextReplacements) {
    const whole = new Map([...texts].map(([old, text]) => [giveData(old), giveData(text)]))
    if (!history) return { markdown: replaceTexts(markdown, whole) }
    const rewrite: Rewrite = (text) => replaceTexts(text, texts)
    const before = history.state ?? this.vorna.editor.jsonState.markdownToState(markdown)
    const state = before.map((block) => rewriteBlock(block, rewrite))
    return {
      markdown: replaceTexts(markdown, whole),
      history: { ...history, state, stack: rewriteStack(history.stack, before, rewrite) },
    }
  }

  /** The stored picture shows as the given one until it has loaded. */
  #showMeanwhile(src: string, given: string) {
    const [stored, local] = [getImageSrc(holdData(src)).src, getImageSrc(holdData(given)).src]
    if (stored && local && stored !== local) this.vorna.editor.inlineRenderer.renderer.urlMap.set(stored, local)
  }

  /** While the host shows the text in another way, the document only follows and must not change by itself. */
  async #untilShown() {
    const { domNode } = this.vorna
    while (domNode.inert) await new Promise<void>((resolve) => this.vorna.once('selection-change', () => resolve()))
  }

  /** Does nothing where the texts are gone: they were deleted, or another document is shown. */
  #replace(texts: TextReplacements): boolean {
    const { vorna } = this
    const { history, jsonState, scrollPage } = vorna.editor
    vorna.flush()
    history.replaceTexts(texts)
    let wasBehind = false
    history.suppressRecording(() => {
      // More than one when it was copied meanwhile.
      for (const [old, text] of texts) {
        for (const path of [...textsWith(old, jsonState.state)]) {
          const content = scrollPage?.queryBlock(path)
          if (content?.isContent() && replaceKeepingCaret(content, old, text)) wasBehind = true
        }
        vorna.flush()
      }
    })
    return wasBehind
  }

  /** For text that leaves the engine, before it gets the data of its pictures. */
  resolve(text: string): string {
    return replaceTexts(text, this.#pending)
  }
  /** The undo history of a document that leaves the engine. */
  getHistory(): IHistorySnapshot {
    return this.vorna.editor.history.getHistory(this.#pending)
  }
}

/** Whether the caret stood right behind the text. It stays on its letter. */
function replaceKeepingCaret(content: Content, old: string, text: string): boolean {
  const cursor = content.getCursor()
  const end = content.text.indexOf(old) + old.length
  const move = (offset: number) =>
    offset < end ? Math.min(offset, end - old.length) : offset + text.length - old.length
  content.text = content.text.replaceAll(old, () => text)
  if (cursor) content.setCursor(move(cursor.anchor.offset), move(cursor.focus.offset), true)
  else content.update()
  return cursor?.isCollapsed === true && cursor.start.offset === end
}
