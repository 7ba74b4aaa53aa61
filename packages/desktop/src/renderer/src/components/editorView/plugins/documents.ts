/** The tabs' documents, on their way into the engine and back. */
import { debouncedSendBufferedState } from '../../../store/bufferedState'
import { listenToBus } from '../../busListeners'
import type { ViewPlugin } from '../view'

export const documents: ViewPlugin = ({ vorna, shown }) => {
  vorna.on('json-change', () => shown.changed())
  vorna.domNode.addEventListener('scroll', () => debouncedSendBufferedState(), { passive: true })
  return listenToBus({
    'file-changed': (change) => shown.handleFileChange(change),
    'file-changed-aside': ({ id, before }) => shown.movePlaces(id, before),
    'flush-active-editor': () => shown.flush(),
    'note-reading-place': () => shown.notePlace(),
  })
}
