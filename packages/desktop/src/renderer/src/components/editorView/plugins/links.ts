/** Links that are followed, and jumps within the document. */
import { useEditorStore } from '../../../store/editor'
import { useMainStore } from '../../../store/main'
import { listenToBus } from '../../busListeners'
import { putCaretAtHeading, scrollElementIntoView, scrollToHeading } from '../scrolling'
import type { ViewPlugin } from '../view'

export const links: ViewPlugin = ({ vorna, viewImage }) => {
  const editor = useEditorStore()
  const isOsx = useMainStore().platform === 'darwin'
  vorna.on('heading-copy-link', ({ key }) => editor.copyGithubSlug(key))
  vorna.on('format-click', ({ event, formatType, data }) => {
    if (!(isOsx ? event.metaKey : event.ctrlKey)) return
    if (formatType === 'link') editor.FORMAT_LINK_CLICK({ data, dirname: globalThis.DIRNAME })
    else viewImage(data)
  })
  const findIndex = (slug: string) => editor.listToc.findIndex((heading) => heading.slug === slug)
  return listenToBus({
    'scroll-to-header': (slug) => scrollToHeading(vorna, findIndex(slug)),
    'caret-to-header': (slug) => putCaretAtHeading(vorna, findIndex(slug)),
    'scroll-to-anchor-element': (target) => scrollElementIntoView(vorna, target),
  })
}
