/** While the table of contents is shown, it marks the heading that the reader is under. */
import { watch } from 'vue'
import { useEditorStore } from '../../../store/editor'
import { useLayoutStore } from '../../../store/layout'
import { listenToBus } from '../../busListeners'
import { currentHeading } from '../../currentHeading'
import type { ViewPlugin } from '../view'

const INTERVAL = 100
/** So long the way to a chosen heading takes; it comes to stand below the upper edge, and is marked all the same. */
const WAY = 600

export const contents: ViewPlugin = ({ vorna }) => {
  const layout = useLayoutStore()
  const editor = useEditorStore()
  let timer: ReturnType<typeof setTimeout> | undefined
  const isShown = () => layout.showSideBar && layout.rightColumn === 'toc'

  function read(): void {
    timer = undefined
    const page = vorna.editor.scrollPage
    const place = page?.reading.readFirst()
    if (!page || !place) return
    let count = 0
    for (let offset = 0; offset <= Number(place.path[0]); offset++)
      if (page.find(offset)?.blockName.endsWith('-heading')) count++
    currentHeading.value = count - 1
  }
  let arrival = 0
  const readSoon = (): void => {
    if (isShown() && performance.now() > arrival) timer ??= setTimeout(read, INTERVAL)
  }
  listenToBus({
    'scroll-to-header': (slug) => {
      clearTimeout(timer)
      timer = undefined
      arrival = performance.now() + WAY
      currentHeading.value = editor.listToc.findIndex((heading) => heading.slug === slug)
    },
  })
  vorna.domNode.addEventListener('scroll', readSoon, { passive: true })
  watch([isShown, () => editor.listToc], readSoon, { immediate: true })
  return () => clearTimeout(timer)
}
