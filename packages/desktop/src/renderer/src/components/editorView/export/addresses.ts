/** Where pictures and links of a document lead once it has left its folder. */
import { changeAddresses } from 'vorna'
import { IMAGE_EXT_REG } from 'vorna/config'
import { fileUtils, path } from '../../../services/bridge'

const WINDOWS_PATH = /^[a-z]:[\\/]/i
const ABSOLUTE_PATH = /^(?:\/|\\\\)/
const SCHEME = /^[a-z][a-z0-9+.-]*:/i

/** The folder is a plain path, in which these characters mean themselves; what a document says is an address. */
function inFolder(address: string, folder: string | undefined): string | undefined {
  if (!folder) return undefined
  const base = folder.replace(/[%#?]/g, encodeURIComponent)
  const [, target = '', rest = ''] = /^([^?#]*)(.*)$/s.exec(address) ?? []
  return `file://${path.resolve(base, target)}${rest}`
}

export function resolveLocalImageSrc(src: string, folder = globalThis.DIRNAME): string {
  if (/^(?:https?|file|data):/i.test(src) || !IMAGE_EXT_REG.test(src)) return src
  // The name goes on up to its extension.
  const address = src.replaceAll('#', '%23')
  if (ABSOLUTE_PATH.test(src) || WINDOWS_PATH.test(src)) return `file://${address}`
  return inFolder(address, folder) ?? src
}

export function resolveLocalLinkHref(href: string, folder = globalThis.DIRNAME): string {
  if (href === '' || href.startsWith('#')) return href
  if (WINDOWS_PATH.test(href) || ABSOLUTE_PATH.test(href)) return `file://${href}`
  return SCHEME.test(href) ? href : (inFolder(href, folder) ?? href)
}

/** In the name of a picture, a "#" is a letter. Other programs look for an anchor behind it. */
export function escapeNames(markdown: string, footnote: boolean): string {
  if (!/#[^\n]*\.(?:jpe?g|png|gif|svg|webp)/i.test(markdown)) return markdown
  const escaped = (address: string) =>
    SCHEME.test(address) || !IMAGE_EXT_REG.test(address) ? address : address.replaceAll('#', '%23')
  return changeAddresses(markdown, escaped, { footnote })
}

/** The path behind a file's address. A "%" that is no escape means itself. */
function pathOf(address: string): string {
  const { pathname } = new URL(address.replace(/%(?![0-9a-f]{2})/gi, '%25'))
  return decodeURIComponent(pathname).replace(/^\/(?=[a-z]:)/i, '')
}

/** The pictures of this machine that are not there. */
export async function findMissing(sources: readonly string[]): Promise<string[]> {
  const paths = [...new Set(sources)].filter((source) => /^file:/i.test(source)).map(pathOf)
  const found = await Promise.all(paths.map((file) => fileUtils.pathExists(file)))
  return paths.filter((_, index) => !found[index])
}
