/** The tabs' documents, on their way into the engine and back. */
import { useEditorStore } from '../../../store/editor'
import { listenToBus } from '../../busListeners'
import type { ViewPlugin } from '../view'

export const documents: ViewPlugin = ({ vorna, shown }) => {
  const editor = useEditorStore()
  vorna.on('json-change', () => shown.changed())
  const rememberScroll = () => {
    if (!shown.isCovered) editor.updateScrollPosition(shown.tabId, vorna.domNode.scrollTop)
  }
  vorna.domNode.addEventListener('scroll', rememberScroll, { passive: true })
  return listenToBus({
    'file-changed': (change) => shown.handleFileChange(change),
    'file-loaded': (change) => shown.handleFileLoad(change),
    'flush-active-editor': () => shown.flush(),
    'note-reading-place': () => shown.notePlace(),
  })
}
