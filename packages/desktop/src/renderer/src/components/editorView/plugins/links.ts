/** Links that are followed, and jumps within the document. */
import { decodeAnchor } from 'vorna'
import { escapeHTML } from 'vorna/utils'
import { watch } from 'vue'
import { t } from '../../../i18n'
import { notification } from '../../../services/notification'
import { useEditorStore } from '../../../store/editor'
import { useMainStore } from '../../../store/main'
import { listenToBus } from '../../busListeners'
import { scrollToBlock, scrollToHeading } from '../scrolling'
import type { ViewPlugin } from '../view'

/** Between two looks at whether a long document has been read to its end. */
const READING_CHECK = 100

export const links: ViewPlugin = ({ vorna, viewImage }) => {
  const editor = useEditorStore()
  const isOsx = useMainStore().platform === 'darwin'
  vorna.on('heading-copy-link', ({ anchor }) => editor.copyGithubSlug(anchor))
  vorna.on('format-click', ({ event, formatType, data }) => {
    if (!(isOsx ? event.metaKey : event.ctrlKey)) return
    if (formatType === 'link') editor.FORMAT_LINK_CLICK({ data, dirname: globalThis.DIRNAME })
    else viewImage(data)
  })

  let timer: ReturnType<typeof setTimeout> | undefined
  function goToSoughtPlace(): void {
    clearTimeout(timer)
    const { soughtPlace, currentFile } = editor
    if (!soughtPlace) return
    const isHere = soughtPlace.tab === currentFile?.id
    if (isHere && !vorna.editor.jsonState.isRead) {
      timer = setTimeout(goToSoughtPlace, READING_CHECK)
      return
    }
    editor.soughtPlace = null
    if (isHere) goToAnchor(soughtPlace.anchor)
  }
  function goToAnchor(anchor: string): void {
    const text = vorna.findAnchor(anchor)
    if (text) {
      scrollToBlock(vorna, text)
      // Whoever follows a link writes on where it led.
      text.setCursor(text.wordsOffset, text.wordsOffset, true)
    } else {
      const title = t('store.editor.anchorNotFound', { name: escapeHTML(decodeAnchor(anchor)) })
      notification.notify({ title, type: 'warning', time: 4000, showConfirm: false }).catch(() => {})
    }
  }
  const stopWatching = watch(() => editor.soughtPlace, goToSoughtPlace, { immediate: true })

  const stopListening = listenToBus({
    'scroll-to-header': (slug) =>
      scrollToHeading(
        vorna,
        editor.listToc.findIndex((heading) => heading.slug === slug),
      ),
  })
  return () => {
    clearTimeout(timer)
    stopWatching()
    stopListening()
  }
}
