import { desktop, path } from '../../services/bridge'

interface TitledDocument {
  filename?: string
  pathname?: string
  project: { name: string; pathname: string } | null
}

/** With the folder, also below the open one: every second folder has its "README.md". */
export function createWindowTitle({ filename, pathname, project }: TitledDocument): string {
  const folder = filename && pathname ? path.dirname(pathname) : project?.pathname
  return [filename, folder && nameFolder(folder, project)].filter(Boolean).join(' - ')
}

function nameFolder(folder: string, project: TitledDocument['project']): string {
  const { HOME = '' } = desktop.process.env
  const isInside = (root: string) => root !== '' && (folder === root || folder.startsWith(root + path.sep))
  if (project && isInside(project.pathname)) return project.name + folder.slice(project.pathname.length)
  return isInside(HOME) ? `~${folder.slice(HOME.length)}` : folder
}
