/*
 * Builds a window title from a file's name and its folder, leaving out whichever is absent. The
 * folder is shortened against the project first, then against the home directory.
 */
import { desktop, path } from '../../services/bridge'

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
  // The separator keeps "/a/bc" from counting as inside "/a/b".
  const isInside = (root: string) => root !== '' && (folder === root || folder.startsWith(root + path.sep))
  if (project && isInside(project.pathname)) return project.name + folder.slice(project.pathname.length)
  return isInside(HOME) ? `~${folder.slice(HOME.length)}` : folder
}
