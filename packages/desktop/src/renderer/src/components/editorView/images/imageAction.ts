/** Where a picture lives that enters a document, as the user prefers it. */

import type { IImageSource } from 'vorna'
import { escapeHTML } from 'vorna/utils'
import { t } from '../../../i18n'
import { fileUtils, path } from '../../../services/bridge'
import { notification } from '../../../services/notification'
import { useEditorStore } from '../../../store/editor'
import { usePreferencesStore } from '../../../store/preferences'
import { useProjectStore } from '../../../store/project'
import { fileOfDataAddress, type Image, moveImageToFolder, uploadImage } from './placeImage'

/**
 * For the engine, which keeps the source that it has when the answer is empty. A pasted picture, which lies
 * nowhere yet, becomes a file wherever pictures are stored.
 */
export async function vornaImageAction({ src }: IImageSource, documentId?: string): Promise<string> {
  const isStored = usePreferencesStore().imageInsertAction !== 'path'
  try {
    return await imageAction((isStored && fileOfDataAddress(src)) || src, documentId)
  } catch (error) {
    // The picture stays in sight, and nobody would miss the copy before the original has gone.
    warn(t('preferences.image.title'), error)
    throw error
  }
}

/** Where word processors keep the pictures of what was copied last. */
const SHORT_LIVED = /[\\/](?:msohtmlclip\d*|lu\w+\.tmp)[\\/]/i

/** For the current document unless one is named. Empty without any. */
export async function imageAction(image: Image, documentId?: string): Promise<string> {
  const { currentFile, tabs } = useEditorStore()
  const tab = tabs.find(({ id }) => id === documentId) ?? currentFile
  if (!tab) return ''
  const { filename, pathname } = tab
  const preferences = usePreferencesStore()
  const { imageInsertAction, imagePreferRelativeDirectory } = preferences
  const stem = pathname ? filename.replace(/\.[^./\\]*$/, '') : ''
  // By a function: a name may hold "$&".
  const resolve = (folder: string) => folder.replace(/\$\{filename\}/g, () => stem)
  const globalFolder = resolve(preferences.imageFolderPath)

  const placeInFolder = () => {
    if (!pathname || !imagePreferRelativeDirectory) return moveImageToFolder(pathname, image, globalFolder)
    const folder = path.join(relativeBase(pathname), resolve(preferences.imageRelativeDirectoryName))
    return moveImageToFolder(pathname, image, folder, true, pathname)
  }
  switch (imageInsertAction) {
    case 'upload':
      try {
        return toAddress(await uploadImage(pathname, image, preferences))
      } catch (error) {
        warn(t('dialog.uploadImage'), error)
        return moveImageToFolder(pathname, image, globalFolder)
      }
    case 'folder':
      return placeInFolder()
    case 'path':
      return typeof image === 'string' && !SHORT_LIVED.test(image) ? image : placeInFolder()
    default:
      return ''
  }
}

/** A script answers with all that it wrote, which can be nothing or a report of several lines. */
function toAddress(answer: string): string {
  if (/^.+$/.test(answer)) return answer
  throw new Error(`The uploader gave no address: ${answer.slice(0, 400) || 'it wrote nothing'}`)
}

/** The folder of the document, or that of the project around it. */
function relativeBase(pathname: string): string {
  const root = useProjectStore().projectTree?.pathname
  const isInProject = root && fileUtils.isChildOfDirectory(root, pathname)
  return usePreferencesStore().imageRelativeDirectoryBase !== 'file' && isInProject ? root : path.dirname(pathname)
}

function warn(title: string, error: unknown): void {
  const message = escapeHTML(error instanceof Error ? error.message : String(error))
  notification.notify({ title, type: 'warning', message })
}
