/** While the table of contents is shown, it marks the heading that the reader is under. */
import { watch } from 'vue'
import { useEditorStore } from '../../../store/editor'
import { useLayoutStore } from '../../../store/layout'
import { currentHeading } from '../../currentHeading'
import type { ViewPlugin } from '../view'

const INTERVAL = 100

export const contents: ViewPlugin = ({ vorna }) => {
  const layout = useLayoutStore()
  const editor = useEditorStore()
  let timer: ReturnType<typeof setTimeout> | undefined
  const isShown = () => layout.showSideBar && layout.rightColumn === 'toc'

  function read(): void {
    timer = undefined
    const page = vorna.editor.scrollPage
    const place = page?.readPlace()
    if (!page || !place) return
    let count = 0
    for (let offset = 0; offset <= place.offset; offset++)
      if (page.find(offset)?.blockName.endsWith('-heading')) count++
    currentHeading.value = count - 1
  }
  const readSoon = (): void => {
    if (isShown()) timer ??= setTimeout(read, INTERVAL)
  }
  vorna.domNode.addEventListener('scroll', readSoon, { passive: true })
  watch([isShown, () => editor.listToc], readSoon, { immediate: true })
  return () => clearTimeout(timer)
}
