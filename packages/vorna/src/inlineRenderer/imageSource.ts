/** How a document names a picture: where the page finds it, and how a source that somebody gives is written. */
import { DATA_URL_REG, IMAGE_EXT_REG, isWin, URL_REG } from '../config'
import { urlOfHeld } from '../state/heldData'
import type { IImageInfo, IImageSource } from '../types'
import { isBalanced, isOnOtherMachine } from '../utils'
import { readAddress } from './destinations'
import { writtenAttributes } from './htmlAttributes'

declare global {
  /** The folder of the document, which the page keeps; empty while the document has none. */
  var DIRNAME: string
}

export const FILE_REG = /^file:\/\//i
const DATA_URL_START = /^data:image\//i
const HAS_SCHEME = /^(?:data|blob|file|https?):/i
const ABSOLUTE_LOCAL_REG = /^(?:\/|\\\\|[a-z]:[\\/])./i

export interface IImageAddress {
  /** Empty when the source cannot be shown. */
  src: string
  /** A web address without an image extension: its content type is checked before it is loaded. */
  isUnknownType: boolean
}

/** What other programs write behind a picture's name: the look that it is for, or its size. */
export const ADDITION = /(?:#[^/\\]*|\s+=(?<width>\d*)x(?<height>\d*))$/

/** Where the page finds the picture that a document names. */
export function getImageSrc(written: string): IImageAddress {
  const named = written.replace(ADDITION, '')
  const src = IMAGE_EXT_REG.test(written) || !IMAGE_EXT_REG.test(named) ? written : named
  const isImageName = IMAGE_EXT_REG.test(src)
  const isWebAddress = URL_REG.test(src)
  if (!isWebAddress && isOnOtherMachine(src)) return { src: '', isUnknownType: false }
  if (isWebAddress) return { src: readAddress(src), isUnknownType: !isImageName }
  if (isImageName && FILE_REG.test(src)) return { src, isUnknownType: false }
  if (isImageName) return { src: `file://${resolveRelativePath(encodeName(src))}`, isUnknownType: false }
  return { src: DATA_URL_REG.test(src) ? urlOfHeld(src) : '', isUnknownType: false }
}

/** A name goes on up to its extension, whatever these characters mean in an address. */
function encodeName(src: string): string {
  const [name = ''] = /^.*\.[a-z]+(?=\?|$)/is.exec(src) ?? []
  return name.replace(/[?#]|%(?![\da-f]{2})/gi, encodeURIComponent) + src.slice(name.length)
}

function resolveRelativePath(src: string): string {
  const folder = globalThis.DIRNAME ?? ''
  if (folder === '' || ABSOLUTE_LOCAL_REG.test(src)) return src
  // The source is written as an address, the folder is a plain path: there these characters mean themselves.
  const segments = folder.replace(/[%#?]/g, encodeURIComponent).split(/[\\/]/)
  for (const segment of src.split(/[\\/]/)) {
    if (segment === '..') segments.pop()
    else if (segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}

const encode = (char: string) => `%${char.charCodeAt(0).toString(16)}`

/** A source that somebody gave, as it is written into a Markdown image: what is encoded already stays as it is. */
export function encodeImageSrc(src: string): string {
  if (DATA_URL_START.test(src)) return src
  if (URL_REG.test(src)) return src.replace(/[ ()]/g, encode)
  return encodeName(src).replace(/[ #()<>]/g, encode)
}

/** The path of a file, whose name may look encoded, as somebody would give it. An address stays as it is. */
export function escapeImagePath(src: string): string {
  if (HAS_SCHEME.test(src)) return src
  const path = src.replaceAll('%', '%25').replaceAll('?', '%3f')
  return isWin ? path : path.replaceAll('\\', '%5c')
}

export const encodeImagePath = (src: string): string => encodeImageSrc(escapeImagePath(src))

/** The source as it is written into an "img" tag: Windows paths become file addresses. */
function correctImageSrc(src: string): string {
  if (!isWin) return src
  const path = /^[a-z]:[\\/].+/i.test(src) ? src : /^\\\\\?\\(.+)/.exec(src)?.[1]
  return path ? `file:///${path.replaceAll('\\', '/')}` : src
}

/** Inline HTML is read up to the first ">", so a value must not hold one either. */
const escapeAttribute = (value: string) =>
  value
    .replace(/&(?=#?\w+;)/g, '&amp;')
    .replaceAll('"', '&quot;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')

/** An image as a tag with other attributes. What else a tag says stays; an empty text takes an attribute out. */
export function changedImageTag(token: IImageInfo['token'], changes: Record<string, string>): string {
  const { alt = '', title = '' } = token.attrs
  const before =
    token.type === 'image'
      ? { ...token.attrs, alt: readImageText(alt), title: readImageText(title) }
      : writtenAttributes(token.openTag)
  const attrs = Object.entries({ ...before, ...changes })
    .filter(([name, value]) => value || token.type === 'image' || !(name in changes))
    .map(([name, value]) => `${name}="${escapeAttribute(name === 'src' ? correctImageSrc(value) : value)}"`)
  return `<img ${attrs.join(' ')} />`
}

/** Without its closing bracket, or the quote at its end, an image would be text for every other reader. */
export const writtenAlt = (alt: string) => (isBalanced(alt) ? alt : alt.replace(/(?<!\\)[[\]]/g, '\\$&'))
export const writtenTitle = (title: string) =>
  title.includes('"') && !title.includes("'") ? `'${title}'` : `"${title.replace(/(?<!\\)"/g, '\\"')}"`
/** The words of an alternative text or a title, in which a backslash may stand before brackets and quotes. */
export const readImageText = (text: string) => text.replace(/\\(["[\]])/g, '$1')

/** What stands in the text for an image of another source: a tag stays one. */
export function imageText(token: IImageInfo['token'], { alt, src, title }: IImageSource): string {
  if (token.type !== 'image') return changedImageTag(token, { alt, src, title })
  return `![${writtenAlt(alt)}](${encodeImageSrc(src)}${title && ` ${writtenTitle(title)}`})`
}
