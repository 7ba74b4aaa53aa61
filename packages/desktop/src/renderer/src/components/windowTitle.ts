/** What the system's frame says of a window. */
import { watch } from 'vue'
import { PRODUCT } from '../../../common/product'
import { shownName } from '../../../common/shownName'
import { desktop, path } from '../services/bridge'
import { useEditorStore } from '../store/editor'
import { useProjectStore } from '../store/project'

interface Folder {
  name: string
  pathname: string
}

/** With the folder, also below the open one: every second folder has its "README.md". */
export function createWindowTitle(file: { filename: string; pathname: string } | null, project: Folder | null): string {
  const folder = file?.pathname ? path.dirname(file.pathname) : project?.pathname
  return [file?.filename, folder && nameFolder(folder, project)].filter(Boolean).join(' - ')
}

function nameFolder(folder: string, project: Folder | null): string {
  const { HOME = '' } = desktop.process.env
  const isInside = (root: string) => root !== '' && (folder === root || folder.startsWith(root + path.sep))
  if (project && isInside(project.pathname)) return project.name + folder.slice(project.pathname.length)
  return isInside(HOME) ? `~${folder.slice(HOME.length)}` : folder
}

export function followWindowTitle(): void {
  const editor = useEditorStore()
  const project = useProjectStore()
  watch(
    () => [editor.currentFile?.filename, editor.currentFile?.pathname],
    () => {
      // The system would show the address of a page without a title.
      document.title = shownName(createWindowTitle(editor.currentFile, project.projectTree)) || PRODUCT.displayName
    },
  )
}
