/** Pictures that are looked at or loaded again. */
import { listenToBus } from '../../busListeners'
import type { ViewPlugin } from '../view'

export const pictures: ViewPlugin = ({ vorna, shown, viewImage }) => {
  vorna.options.documentId = () => shown.tabId
  vorna.on('image-stored', ({ documentId, replaceIn }) => shown.changeAside(documentId, replaceIn))
  vorna.on('preview-image', ({ data }) => viewImage(data))
  return listenToBus({
    'screenshot-captured': (path) => path && vorna.pasteImage(path),
    'invalidate-image-cache': () => vorna.invalidateImageCache(),
  })
}
