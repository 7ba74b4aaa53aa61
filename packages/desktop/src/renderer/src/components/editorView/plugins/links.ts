/** Links that are followed, and jumps within the document. */
import { decodeAnchor } from 'vorna'
import { escapeHTML } from 'vorna/utils'
import { watch } from 'vue'
import { t } from '../../../i18n'
import { isMac } from '../../../services/bridge'
import { notification } from '../../../services/notification'
import { useEditorStore } from '../../../store/editor'
import { listenToBus } from '../../busListeners'
import { findHeading, scrollToBlock } from '../scrolling'
import type { ViewPlugin } from '../view'

/** Between two looks at whether a long document has been read to its end. */
const READING_CHECK = 100

export const links: ViewPlugin = ({ vorna, shown, viewImage }) => {
  const editor = useEditorStore()
  vorna.on('heading-copy-link', ({ anchor }) => editor.copyGithubSlug(anchor))
  vorna.on('format-click', ({ event, formatType, data }) => {
    if (!(isMac ? event.metaKey : event.ctrlKey)) return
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
  /** Whoever goes somewhere writes on there. */
  function goTo(text: NonNullable<ReturnType<typeof findHeading>>): void {
    scrollToBlock(vorna, text)
    text.setCursor(text.wordsOffset, text.wordsOffset, true)
  }
  function goToAnchor(anchor: string): void {
    const text = vorna.findAnchor(anchor)
    if (text) goTo(text)
    else {
      const title = t('store.editor.anchorNotFound', { name: escapeHTML(decodeAnchor(anchor)) })
      notification.notify({ title, type: 'warning', time: 4000 })
    }
  }
  watch(() => editor.soughtPlace, goToSoughtPlace, { immediate: true })

  listenToBus({
    'scroll-to-header': (slug) => {
      if (shown.isCovered) return
      const index = editor.listToc.findIndex((heading) => heading.slug === slug)
      const heading = findHeading(vorna, index)
      if (heading) goTo(heading)
    },
  })
  return () => clearTimeout(timer)
}
