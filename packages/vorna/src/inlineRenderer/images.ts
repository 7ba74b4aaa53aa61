/** The pictures in a text: how they are loaded and shown, and which token each of them stands for. */
import { getBlock } from '../block/base/treeNode'
import { CLASS_NAMES, DATA_URL_REG } from '../config'
import { getOffsetOfParagraph } from '../selection/dom'
import type { ISelectedImage } from '../selection/types'
import type { IHtmlTagToken, IImageInfo, IImageToken, IReferenceImageToken } from '../types'
import { getUniqueId } from '../utils'
import type { ILabelInfo } from '.'
import { h, type Piece } from './elements'
import DeleteIcon from './icons/delete.png?inline'
import ImageIcon from './icons/image.png?inline'
import ImageFailIcon from './icons/image-fail.png?inline'
import { ADDITION, FILE_REG, getImageSrc, type IImageAddress } from './imageSource'
import type { IRenderContext, Renderer } from './renderer'
import { labelKey, tokenizer } from './tokenizer'

const { VN_INLINE_IMAGE, VN_IMAGE_CONTAINER, VN_IMAGE_LOADING, VN_IMAGE_SUCCESS, VN_IMAGE_FAIL } = CLASS_NAMES

const IMAGE_TYPES = ['jpeg', 'png', 'gif', 'svg+xml', 'webp'].map((type) => `image/${type}`)
/** One of them shows while there is no picture, and the last takes its place away. */
const ICONS = { success: ImageIcon, fail: ImageFailIcon, close: DeleteIcon }
/** Pictures smaller than this are too small for the tools that lie over them. */
const SMALL_SIZE = 100

export interface ILoadedImage {
  url: string
  width: number
  height: number
}

async function loadImage(url: string, detectContentType = false): Promise<ILoadedImage> {
  if (detectContentType && (await checkImageContentType(url)) === false) throw new Error('not an image.')
  return new Promise((resolve, reject) => {
    const image = new Image()
    image.onload = async () => {
      // A large one would hold up the frame that shows it.
      await image.decode().catch(() => {})
      resolve({ url, width: image.naturalWidth, height: image.naturalHeight })
    }
    image.onerror = () => reject(new Error(`The image did not load: ${url}`))
    image.src = url
  })
}

function isSameOrigin(url: string): boolean {
  return !URL.canParse(url, location.href) || new URL(url, location.href).origin === location.origin
}

/**
 * Nothing when it cannot be told: then the picture itself shows. Other servers are not asked: a picture that they
 * send under a general type is one all the same.
 */
export async function checkImageContentType(url: string): Promise<boolean | undefined> {
  if (!isSameOrigin(url)) return
  const response = await fetch(url, { method: 'HEAD' }).catch(() => null)
  const type = response?.status === 200 && response.headers.get('content-type')
  if (!type) return
  return IMAGE_TYPES.includes(type.split(';')[0]?.trim() ?? '')
}

/** A load under way has only its id, a failed one is tried again by the next render. */
export interface IImageLoad {
  id: string
  isSuccess?: boolean
  url?: string
  width?: number
  height?: number
}

interface IImageAttributes {
  alt?: string
  title?: string
  width?: string
  height?: string
}

/**
 * The picture of an address if it has been loaded before. Otherwise a load starts, and puts the picture into the
 * wrapper which by then has the load's id.
 */
function loadImageAsync(
  renderer: Renderer,
  { src, isUnknownType }: IImageAddress,
  attrs: IImageAttributes,
): IImageLoad {
  const { loadImageMap, loads, urlMap } = renderer
  const known = loadImageMap.get(src)
  if (known?.isSuccess) return known

  const id = getUniqueId()
  // A picture that stands in many places is loaded once.
  let load = loads.get(src)
  if (!load) {
    load = loadImage(FILE_REG.test(src) ? freshAddress(src, id) : src, isUnknownType).finally(() => {
      if (loads.get(src) === load) loads.delete(src)
    })
    loads.set(src, load)
  }
  load.then(
    (loaded) => {
      urlMap.delete(src)
      loadImageMap.set(src, { id, isSuccess: true, ...loaded })
      const element = document.getElementById(id)
      if (element) showLoaded(element, picture(loaded.url, withSize(attrs, loaded)), loaded)
    },
    () => {
      urlMap.delete(src)
      loadImageMap.set(src, { id, isSuccess: false })
      const element = document.getElementById(id)
      element?.classList.replace(VN_IMAGE_LOADING, VN_IMAGE_FAIL)
      element?.querySelector(`.${VN_IMAGE_CONTAINER} img`)?.remove()
    },
  )
  return { id }
}

/** The page keeps pictures it has shown; a file that has changed since must be read anew. */
function freshAddress(src: string, id: string): string {
  return `${src}${src.includes('?') ? '&' : '?'}vncache=${id}`
}

function showLoaded(element: HTMLElement, image: HTMLElement, size: ILoadedImage) {
  element.querySelector(`.${VN_IMAGE_CONTAINER}`)?.replaceChildren(image)
  element.classList.remove(VN_IMAGE_LOADING)
  element.classList.add(VN_IMAGE_SUCCESS)
  if (isSmall(size)) element.classList.add(CLASS_NAMES.VN_SMALL_IMAGE)
}

function isSmall({ width = SMALL_SIZE, height = SMALL_SIZE }: Pick<IImageLoad, 'width' | 'height'>): boolean {
  return width < SMALL_SIZE || height < SMALL_SIZE
}

const DRAWING = /^data:image\/svg|\.svg(?:[?#]|$)|#image\/svg/i
/** What browsers take for a drawing that says none. */
const DRAWING_WIDTH = 300

/** The place of a picture is as wide as the picture, so one that is as wide as its place would not be seen. */
function withSize(attrs: IImageAttributes, { url = '', width = 0 }: Partial<ILoadedImage>): IImageAttributes {
  if (attrs.width || attrs.height || !DRAWING.test(url)) return attrs
  return { ...attrs, width: String(width || DRAWING_WIDTH) }
}

function picture(src: string, { alt = '', title, width, height }: IImageAttributes): HTMLElement {
  return h('img', [], [], {
    src,
    alt: alt.replace(/[`*{}[\]()#+\-.!_>~:|<$]/g, ''),
    title: title || undefined,
    width: width || undefined,
    height: height || undefined,
    // A picture that is drawn again, because its paragraph is, must not blink.
    decoding: 'sync',
  })
}

/** A reference image as it would stand there with the address and the title of its definition. */
export function withDefinition(token: IReferenceImageToken, labels: Map<string, ILabelInfo>): IImageToken {
  const { alt, backlash, label } = token
  const { href: src = '', title = '' } = labels.get(labelKey(label + backlash.second)) ?? {}
  const attrs = { src, title, alt }
  return { ...token, type: 'image', marker: '![', srcAndTitle: '', ...attrs, attrs }
}

/**
 * The wrapper of an inline image. It cannot be typed in and counts in the text as its source, which shows only
 * while its address is written, and around the match that a search has come to.
 */
export function image(token: IImageToken | IHtmlTagToken, context: IRenderContext): Piece[] {
  const { renderer, block } = context
  // Whoever replaces a word in it, or still writes its address, must see where.
  if (token.highlights?.some(({ active }) => active) || renderer.isBeingAddressed(context, token)) {
    return [h('span', [CLASS_NAMES.VN_GRAY, CLASS_NAMES.VN_REMOVE], renderer.highlight(context, token))]
  }
  const { src = '', alt = '', title = '' }: Record<string, string | undefined> = token.attrs
  const attrs: Record<string, string | undefined> = {
    ...(token.type === 'image' && ADDITION.exec(src)?.groups),
    ...token.attrs,
  }
  const { urlMap } = renderer
  const address = getImageSrc(src)
  const load = address.src ? loadImageAsync(renderer, address, attrs) : null
  const selected = renderer.vorna.editor.selection.image

  const isUploading = alt.startsWith('loading-')
  const interim = (isUploading && urlMap.get(alt)) || urlMap.get(address.src)
  const url = interim ?? load?.url
  const isLoaded = url !== undefined
  if (load && interim && shouldSyncSelectedImageId(selected, src, load.id)) selected.imageId = load.id

  const id = load && (load.isSuccess ? `${load.id}_${token.range.start}` : load.id)
  const isSelected = isImageSelected(selected, token, block)
  // The wrapper that was selected may have had the id of the load that filled it.
  if (isSelected && id) selected.imageId = id
  const { i18n } = renderer.vorna
  return [
    h(
      'span',
      [
        VN_INLINE_IMAGE,
        attrs['data-align'],
        isUploading ? CLASS_NAMES.VN_IMAGE_UPLOADING : undefined,
        ...stateClasses(load, isLoaded),
        isSelected ? CLASS_NAMES.VN_INLINE_IMAGE_SELECTED : undefined,
      ],
      [
        ...Object.entries(ICONS).map(([name, icon]) => h('span', [`vn-image-icon-${name}`], [iconOf(icon)])),
        h('span', [VN_IMAGE_CONTAINER], isLoaded ? [picture(url, withSize(attrs, { ...load, url }))] : [], {
          'data-title': title || undefined,
          'aria-hidden': 'true',
        }),
      ],
      {
        id: id ?? undefined,
        contenteditable: 'false',
        // For screen readers it is one thing in the text, whether it can be shown or not.
        role: 'img',
        'aria-label': alt || nameOf(src) || i18n.t('Click to add an image'),
        // An address that cannot be shown is told.
        'empty-text': src || i18n.t('Click to add an image'),
        'fail-text': `${i18n.t('Load image failed')}: ${nameOf(src)}`,
        'data-raw': token.raw,
        'data-id': isUploading ? alt : undefined,
      },
    ),
  ]
}

/** Of the file, without its folders. */
const nameOf = (src: string) => (DATA_URL_REG.test(src) ? '' : (src.split(/[\\/](?=[^\\/])/).at(-1) ?? ''))

function stateClasses(load: IImageLoad | null, isLoaded: boolean): Array<string | undefined> {
  if (isLoaded) return [VN_IMAGE_SUCCESS, load && isSmall(load) ? CLASS_NAMES.VN_SMALL_IMAGE : undefined]
  return [load ? VN_IMAGE_LOADING : CLASS_NAMES.VN_EMPTY_IMAGE]
}

function iconOf(icon: string): HTMLElement {
  const inner = h('i', ['icon-inner'], [], { style: `background: url(${icon}) no-repeat; background-size: 100%` })
  return h('i', ['icon'], [inner])
}

/** While an upload replaces the source, the selection follows the picture. */
function shouldSyncSelectedImageId(
  selected: ISelectedImage | null,
  src: string,
  id: string,
): selected is ISelectedImage {
  return selected !== null && selected.token.attrs.src === src && selected.imageId !== id
}

function isImageSelected(
  selected: ISelectedImage | null,
  { range, raw }: IImageToken | IHtmlTagToken,
  block: ISelectedImage['block'],
): selected is ISelectedImage {
  return (
    selected !== null &&
    selected.block === block &&
    selected.token.range.start === range.start &&
    selected.token.raw === raw
  )
}

/** The token of a rendered inline image, with its place in the block's text, and the wrapper's id. */
export function getImageInfo(wrapper: HTMLElement): IImageInfo {
  const raw = wrapper.dataset.raw ?? ''
  const content = wrapper.closest('.vn-content')
  const labels = getBlock(content)?.vorna.editor.inlineRenderer.labels ?? new Map()
  const [read] = tokenizer(raw, { labels })
  const token = read?.type === 'reference_image' ? withDefinition(read, labels) : read
  if (token?.type !== 'image' && token?.type !== 'html_tag') throw new Error(`No inline image: ${raw}`)
  const start = content ? getOffsetOfParagraph(wrapper, content) : 0
  token.range = { start, end: start + raw.length }
  // Text that was typed before the image has moved it since it got its id.
  return { token, imageId: wrapper.id.replace(/_\d+$/, `_${start}`) }
}
