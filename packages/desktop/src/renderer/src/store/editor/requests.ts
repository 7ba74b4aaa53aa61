/** Small roads between the editor view and the main process. None of them changes a tab's text. */
import { escapeHTML } from 'vorna/utils'
import type { ExportRequest, ImagePathItem, LinkClickRequest } from '../../../../common/records'
import { bus } from '../../bus'
import { t } from '../../i18n'
import { desktop, ipc, path } from '../../services/bridge'
import { notification } from '../../services/notification'
import { zoomPage } from '../../services/pageZoom'
import { usePreferencesStore } from '../preferences'
import type { EditorState } from './state'

/**
 * Passes requests of the editor view to the main process and turns messages from there into bus
 * events or notifications. Exports carry a title and file name read from the current tab; links
 * and image lookups are answered here when they need no help from outside. Incoming messages are
 * handled only after `listen` has run.
 */
type ExportOrigin = Pick<ExportRequest, 'title' | 'filename' | 'pathname'>
type ExportContent = Pick<ExportRequest, 'type'> & Partial<Omit<ExportRequest, keyof ExportOrigin>>

/** How far into a document its title is looked for. */
const TITLE_CANDIDATES = 6

export function createRequests({ currentFile, listToc, goToAnchor }: EditorState) {
  /** The first of the highest headings; nothing beats a heading of level 1. */
  function documentTitle(): string {
    const [first, ...others] = listToc.value.slice(0, TITLE_CANDIDATES)
    let pick = first
    for (const entry of others) {
      if (pick?.lvl === 1) break
      // Strictly smaller, so the earlier of two equal headings stays. Levels 3, 2, 2, 1 pick the
      // 3, then the first 2, then the 1, and the loop stops at the next entry.
      if ((entry.lvl ?? 0) < (pick?.lvl ?? 0)) pick = entry
    }
    return pick?.content ?? ''
  }

  /** What an export is told of the document, which may not be the current one any more when its page is built. */
  function exportOrigin(): ExportOrigin | undefined {
    if (!currentFile.value) return undefined
    const { filename, pathname } = currentFile.value
    return { title: documentTitle(), filename, pathname }
  }

  // The default origin is read at the moment of the call. A caller whose page takes time to build
  // should fetch `exportOrigin()` beforehand and pass it in, or the title and path may belong to
  // another tab. Fields of `request` win over the empty defaults.
  function EXPORT(request: ExportContent, origin = exportOrigin()): void {
    if (!origin) return
    ipc.send('ov::response-export', { content: '', pageOptions: {}, referenceDocx: '', ...origin, ...request })
  }
  const PRINT_RESPONSE = (): void => ipc.send('ov::response-print')

  function FORMAT_LINK_CLICK({ data, dirname }: LinkClickRequest): void {
    // A link without an address also goes to the main process. Only "#intro" and the like stay
    // here, and lead to the anchor "intro".
    if (!data.href?.startsWith('#')) {
      ipc.send('ov::format-link-click', { data, dirname })
      return
    }
    goToAnchor(data.href.slice(1))
  }

  function copyGithubSlug(anchor: string): void {
    desktop.clipboard.writeText(`#${anchor}`)
    notification.notify({ title: t('store.editor.anchorLinkCopied'), type: 'primary', time: 2000 })
  }

  async function ASK_FOR_IMAGE_AUTO_PATH(src: string): Promise<ImagePathItem[]> {
    // An untitled document has no path to start the search from, so it gets no suggestions.
    const pathname = currentFile.value?.pathname
    if (!pathname) return []
    return ipc.invoke('ov::ask-for-image-auto-path', pathname, src)
  }
  const ASK_FOR_IMAGE_PATH = (): Promise<string> => ipc.invoke('ov::ask-for-image-path')

  function EDIT_ZOOM(factor: number): void {
    // Three decimals remove the rest that repeated steps leave: 1.1000000000000001 becomes 1.1 and
    // equals the stored value, so the preference is not written again. The page is zoomed in
    // either case.
    const zoom = Number.parseFloat(factor.toFixed(3))
    const preferences = usePreferencesStore()
    if (preferences.zoom !== zoom) preferences.SET_SINGLE_PREFERENCE({ type: 'zoom', value: zoom })
    zoomPage(zoom)
  }

  return {
    exportOrigin,
    EXPORT,
    PRINT_RESPONSE,
    FORMAT_LINK_CLICK,
    copyGithubSlug,
    ASK_FOR_IMAGE_AUTO_PATH,
    ASK_FOR_IMAGE_PATH,
    EDIT_ZOOM,

    listen() {
      ipc.on('ov::export-success', (_event, { filePath }) => {
        const message = t('store.editor.exportSuccessMessage', { name: escapeHTML(path.basename(filePath)) })
        notification.notify({ title: t('store.editor.exportSuccessTitle'), message, showConfirm: true }).then(
          () => desktop.shell.showItemInFolder(filePath),
          () => {},
        )
      })
      ipc.on('ov::print-service-clearup', () => bus.emit('print-service-clearup'))
      ipc.on('ov::draw-picture', async (_event, { id, address }) => {
        const { redrawPicture } = await import('vorna')
        // The `id` goes back with the answer to tell which request it belongs to; a picture that
        // cannot be redrawn is answered with null.
        ipc.send('ov::picture-drawn', { id, picture: await redrawPicture(address).catch(() => null) })
      })
      ipc.on('ov::screenshot-captured', (_event, file) => bus.emit('screenshot-captured', file))
      ipc.on('ov::cm-insert-paragraph', (_event, location) => bus.emit('insertParagraph', location))
      ipc.on('ov::spelling-replace-misspelling', (_event, change) => bus.emit('replace-misspelling', change))
    },
  }
}
