/** What the image edit tool offers for a source: the pictures near the document, and the system's chooser. */
import type { ImagePathItem } from '../../../../../common/records'
import { useEditorStore } from '../../../store/editor'

interface OfferedImagePath extends ImagePathItem {
  iconClass: string
  text: string
}

/** Nothing for a document that was never saved. */
export async function imagePathAutoComplete(src: string): Promise<OfferedImagePath[]> {
  const items = await useEditorStore().ASK_FOR_IMAGE_AUTO_PATH(src)
  return items.map((item) => {
    const isFolder = item.type === 'directory'
    return { ...item, iconClass: isFolder ? 'icon-folder' : 'icon-image', text: isFolder ? `${item.file}/` : item.file }
  })
}

/** Empty when the chooser was closed. */
export const imagePathPicker = (): Promise<string> => useEditorStore().ASK_FOR_IMAGE_PATH()
