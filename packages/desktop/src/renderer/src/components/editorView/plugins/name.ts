/** A screen reader calls the text by its file. */
import { watch } from 'vue'
import { useEditorStore } from '../../../store/editor'
import type { ViewPlugin } from '../view'

export const name: ViewPlugin = ({ vorna }) => {
  watch(
    () => useEditorStore().currentFile?.filename,
    (filename = '') => vorna.domNode.setAttribute('aria-label', filename),
    // Before the focus comes, which would be told with the old name.
    { immediate: true, flush: 'sync' },
  )
}
