/** The relative addresses of a document that goes to another folder: they lead to the same files as before. */
import { changeAddresses, findAddresses } from 'vorna'
import type { Move } from '../../../../common/records'
import { fileUtils, path } from '../../services/bridge'
import { usePreferencesStore } from '../preferences'

/** With a scheme, a drive or a root, or within the document. */
const FIXED = /^(?:[a-z][a-z\d+.-]*:|[\\/#?]|$)/i
const RELATIVE_ADDRESS = /!\[|\]\(|\]:|(?:src|href)\s*=/i

/** A "%" that is no escape means itself. */
const decode = (address: string): string => decodeURIComponent(address.replace(/%(?![\da-f]{2})/gi, '%25'))
const encode = (folder: string): string =>
  folder.replace(/[ %#?()<>]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)

/** The folder that an address names, and what stands behind it. */
function split(address: string): { folder: string; rest: string } {
  const end = address.search(/[^\\/]*$/)
  return { folder: address.slice(0, end), rest: address.slice(end) }
}

/** A name may hold these signs, or end before them. */
const namesIn = (address: string): string[] => [address, address.replace(/(?:[?#].*|\s+=\d*x\d*)$/, '')]

export const isMovedWith = ({ src }: Move, pathname: string): boolean =>
  pathname === src || fileUtils.isChildOfDirectory(src, pathname)

/**
 * `from` is the folder in which the document was, and `move` what went along with it. Answers how the addresses
 * change in a text of the document that stands in the folder `to`; nothing when it has none that leads anywhere.
 */
export async function findFollowing(
  markdown: string,
  from: string,
  move?: Move,
): Promise<((address: string, to: string) => string) | undefined> {
  if (!RELATIVE_ADDRESS.test(markdown)) return undefined
  const locate = (address: string): string => {
    const place = path.resolve(from, decode(address))
    return move && isMovedWith(move, place) ? move.dest + place.slice(move.src.length) : place
  }
  const exists = async (address: string): Promise<boolean> => {
    const names = namesIn(address)
    try {
      const found = await Promise.all(names.map((name) => fileUtils.pathExists(locate(name))))
      return found.includes(true)
    } catch {
      // It is no address.
      return false
    }
  }
  const { footnote } = usePreferencesStore()
  const relative = findAddresses(markdown, { footnote }).filter((address) => !FIXED.test(address))
  const found = await Promise.all(relative.map(exists))
  const leading = new Set(relative.filter((_, index) => found[index]))
  if (leading.size === 0) return undefined
  return (address, to) => {
    if (!leading.has(address)) return address
    const { folder, rest } = split(address)
    const moved = move && namesIn(rest).find((name) => name && path.resolve(from, decode(folder + name)) === move.src)
    const place = moved ? path.dirname(move.dest) : locate(folder)
    // It may have another name now.
    const isRenamed = moved && path.basename(move.src) !== path.basename(move.dest)
    const name = isRenamed ? encode(path.basename(move.dest)) + rest.slice(moved.length) : rest
    if (place === path.resolve(to, decode(folder))) return folder + name
    const way = path.relative(to, place)
    return way ? `${encode(way)}/${name}` : name
  }
}

export const changeAddressesIn = (markdown: string, change: (address: string) => string): string =>
  changeAddresses(markdown, change, { footnote: usePreferencesStore().footnote })
