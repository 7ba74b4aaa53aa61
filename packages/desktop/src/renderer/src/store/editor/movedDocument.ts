/** Documents that went to another folder lead to the same pictures and files as before, open or not. */
import { bus } from '../../bus'
import type { OpenDocument } from '../../documents/openDocument'
import { ipc, path } from '../../services/bridge'
import { requestSave } from './autoSave'
import type { Edits } from './edits'
import { changeAddressesIn, findFollowing, type Move } from './followingAddresses'
import type { EditorState } from './state'

export function createMovedDocument(
  { currentFile, flushActiveEditor, findTab }: EditorState,
  { LISTEN_FOR_CONTENT_CHANGE }: Edits,
) {
  async function rewrite(tab: OpenDocument, from: string, move?: Move): Promise<void> {
    const { id, isSaved } = tab
    const following = await findFollowing(tab.markdown, from, move)
    if (!following || findTab(id) !== tab || !tab.pathname) return

    // What was typed, and where the document went, meanwhile.
    flushActiveEditor()
    const to = path.dirname(tab.pathname)
    const changeAddress = (address: string) => following(address, to)
    const markdown = changeAddressesIn(tab.markdown, changeAddress)
    if (markdown === tab.markdown) return
    if (tab === currentFile.value) bus.emit('file-changed', { id, markdown, isReload: true, changeAddress })
    else LISTEN_FOR_CONTENT_CHANGE({ id, markdown })
    flushActiveEditor()
    // Nobody has done anything that would have to be saved.
    if (isSaved) requestSave('ov::response-file-save', tab)
  }

  /** `from` is the path that the document had, if it had one; `move` tells what went with it. */
  async function followFolder(tab: OpenDocument, from: string, move?: Move): Promise<void> {
    const folder = from && path.dirname(from)
    if (folder === path.dirname(tab.pathname)) return
    try {
      if (folder) await rewrite(tab, folder, move)
    } catch (error) {
      console.error('The addresses in a moved document could not be changed:', error)
    }
    // Those that could not be shown before may be found now.
    if (tab === currentFile.value) bus.emit('invalidate-image-cache')
  }

  async function rewriteClosed(pathname: string, move: Move): Promise<void> {
    const from = path.dirname(move.src + pathname.slice(move.dest.length))
    const to = path.dirname(pathname)
    if (from === to) return
    const markdown = await ipc.invoke('ov::read-document', pathname)
    const following = await findFollowing(markdown, from, move)
    const changed = following ? changeAddressesIn(markdown, (address) => following(address, to)) : markdown
    if (changed !== markdown) await ipc.invoke('ov::change-document', pathname, markdown, changed)
  }

  /** The documents that were moved and have none of the tabs. */
  async function followClosed(move: Move, open: readonly string[]): Promise<void> {
    const failed = (error: unknown) => console.error('The addresses in moved documents could not be changed:', error)
    const documents = await ipc.invoke('ov::list-documents', move.dest).catch(failed)
    for (const pathname of documents ?? [])
      if (!open.includes(pathname)) await rewriteClosed(pathname, move).catch(failed)
  }

  return { followFolder, followClosed }
}
