/** A document that went to another folder leads to the same pictures and files as before. */
import { changeAddresses, findAddresses } from 'vorna'
import { bus } from '../../bus'
import type { OpenDocument } from '../../documents/openDocument'
import { fileUtils, path } from '../../services/bridge'
import { usePreferencesStore } from '../preferences'
import { requestSave } from './autoSave'
import type { Edits } from './edits'
import type { EditorState } from './state'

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

async function exists(folder: string, address: string): Promise<boolean> {
  // A name may hold these signs, or end before them.
  const names = [address, address.replace(/(?:[?#].*|\s+=\d*x\d*)$/, '')]
  try {
    const found = await Promise.all(names.map((name) => fileUtils.pathExists(path.resolve(folder, decode(name)))))
    return found.includes(true)
  } catch {
    // It is no address.
    return false
  }
}

export function createMovedDocument(
  { currentFile, flushActiveEditor, findTab }: EditorState,
  { LISTEN_FOR_CONTENT_CHANGE }: Edits,
) {
  async function rewrite(tab: OpenDocument, from: string): Promise<void> {
    if (!from || !RELATIVE_ADDRESS.test(tab.markdown)) return
    const { footnote } = usePreferencesStore()
    const { isSaved } = tab
    const relative = findAddresses(tab.markdown, { footnote }).filter((address) => !FIXED.test(address))
    const found = await Promise.all(relative.map((address) => exists(from, address)))
    const moving = new Set(relative.filter((_, index) => found[index]))
    if (moving.size === 0 || findTab(tab.id) !== tab || !tab.pathname) return

    // What was typed, and where the document went, meanwhile.
    flushActiveEditor()
    const to = path.dirname(tab.pathname)
    const follow = (address: string) => {
      if (!moving.has(address)) return address
      const { folder, rest } = split(address)
      const moved = path.relative(to, path.resolve(from, decode(folder)))
      return moved ? `${encode(moved)}/${rest}` : rest
    }
    const { id } = tab
    const markdown = changeAddresses(tab.markdown, follow, { footnote })
    if (markdown === tab.markdown) return
    if (tab === currentFile.value) bus.emit('file-changed', { id, markdown, isReload: true, changeAddress: follow })
    else LISTEN_FOR_CONTENT_CHANGE({ id, markdown })
    flushActiveEditor()
    // Nobody has done anything that would have to be saved.
    if (isSaved) requestSave('ov::response-file-save', tab)
  }

  /** `from` is the path that the document had, if it had one. */
  async function followFolder(tab: OpenDocument, from: string): Promise<void> {
    const folder = from && path.dirname(from)
    if (folder === path.dirname(tab.pathname)) return
    try {
      await rewrite(tab, folder)
    } catch (error) {
      console.error('The addresses in a moved document could not be changed:', error)
    }
    // Those that could not be shown before may be found now.
    if (tab === currentFile.value) bus.emit('invalidate-image-cache')
  }

  return { followFolder }
}
