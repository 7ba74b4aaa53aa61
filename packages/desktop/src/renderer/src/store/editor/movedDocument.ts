/** Whatever is moved, documents lead to the same pictures and files as before, open or not. */
import { forEachAsync, retry } from 'es-toolkit'
import type { Move, WantedDocuments } from '../../../../common/records'
import { bus } from '../../bus'
import type { OpenDocument } from '../../documents/openDocument'
import { ipc, path } from '../../services/bridge'
import { followMove } from '../moves'
import { waitsForDecision } from '../tabs'
import { projectFolder, requestSave } from './autoSave'
import type { Edits } from './edits'
import { changeAddressesIn, findFollowing, isMovedWith } from './followingAddresses'
import type { EditorState } from './state'

const ATTEMPTS = 3
const AT_ONCE = 8

export function createMovedDocument(
  { currentFile, flushActiveEditor, findTab, tabs }: EditorState,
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

  /** `from` is the folder in which the document was, if it had one; `move` tells what went with it. */
  async function followFolder(tab: OpenDocument, from: string, move?: Move): Promise<void> {
    try {
      if (from) await rewrite(tab, from, move)
    } catch (error) {
      console.error('The addresses in a document could not be changed:', error)
    }
    // Those that could not be shown before may be found now.
    if (tab === currentFile.value) bus.emit('invalidate-image-cache')
  }

  /** The document has a new file, and the old one stays where it is. */
  async function followNewFile(tab: OpenDocument, from: string): Promise<void> {
    const folder = from && path.dirname(from)
    if (folder !== path.dirname(tab.pathname)) await followFolder(tab, folder)
  }

  async function rewriteClosed(pathname: string, from: string, move: Move): Promise<void> {
    const to = path.dirname(pathname)
    const markdown = await ipc.invoke('ov::read-document', pathname)
    const following = await findFollowing(markdown, from, move)
    const changed = following ? changeAddressesIn(markdown, (address) => following(address, to)) : markdown
    if (changed !== markdown) await ipc.invoke('ov::change-document', pathname, markdown, changed)
  }

  /** Of the documents that were moved, and of those that stayed and name them. */
  async function followEverywhere(move: Move): Promise<void> {
    const { src, dest, since } = move
    const failed = (error: unknown) => console.error('The addresses in closed documents could not be changed:', error)
    const list = (folder: string, wanted?: WantedDocuments) =>
      ipc.invoke('ov::list-documents', folder, wanted).catch((error) => failed(error) ?? [])
    const back = { src: dest, dest: src }
    const uncorrected = since === undefined ? undefined : await list(dest, { before: since })
    const isUncorrected = (pathname: string) => uncorrected?.includes(pathname) ?? isMovedWith(back, pathname)
    const formerFolder = (pathname: string) =>
      path.dirname(isUncorrected(pathname) ? src + pathname.slice(dest.length) : pathname)
    const open = tabs.value.filter((tab) => tab.pathname !== '')
    await Promise.all(open.map((tab) => followFolder(tab, formerFolder(tab.pathname), move)))

    const root = projectFolder()
    const naming = root ? await list(root, { name: path.basename(src) }) : []
    const closed = new Set([...(uncorrected ?? (await list(dest))), ...naming])
    // While both texts wait for a decision, the one on disk follows, too.
    for (const tab of tabs.value) if (!tab.notifications.some(waitsForDecision)) closed.delete(tab.pathname)
    // Another program may be writing there at the same moment.
    const follow = (pathname: string) => retry(() => rewriteClosed(pathname, formerFolder(pathname), move), ATTEMPTS)
    await forEachAsync([...closed], (pathname) => follow(pathname).catch(failed), { concurrency: AT_ONCE })
    ipc.send('ov::move-followed', move)
  }

  return { followNewFile, followFile: (move: Move) => followMove(() => followEverywhere(move)) }
}
