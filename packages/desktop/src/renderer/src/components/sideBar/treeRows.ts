import type { FileEntry, FolderEntry, ProjectTree } from '../../util/projectTree'
import type { TreeItem } from './treeKeys'

interface Row extends TreeItem {
  /** The root's own entries have 0. */
  depth: number
}
/** Folders and files are known by their paths. */
export interface FolderRow extends Row {
  kind: 'folder'
  entry: FolderEntry
  isExpanded: boolean
}
export interface FileRow extends Row {
  kind: 'file'
  entry: FileEntry
}
/** Where the name of a new entry is typed. */
interface CreateRow extends Row {
  kind: 'create'
}
export type TreeRow = FolderRow | FileRow | CreateRow

export const createKey = (folder: string): string => `${folder}/`

/** What is to be seen of the tree, from top to bottom: in each folder its folders, a new entry, its files. */
export function listRows(tree: ProjectTree, expanded: ReadonlySet<string>, createIn: string | undefined): TreeRow[] {
  const rows: TreeRow[] = []
  const list = ({ pathname, folders, files }: ProjectTree, depth: number): void => {
    const common = { depth, level: depth + 1, siblings: folders.length + files.length }
    folders.forEach((entry, index) => {
      const { pathname: key, name } = entry
      const isExpanded = expanded.has(key)
      rows.push({ ...common, kind: 'folder', key, name, entry, isExpanded, place: index + 1 })
      if (isExpanded) list(entry, depth + 1)
    })
    if (pathname === createIn) rows.push({ ...common, kind: 'create', key: createKey(pathname), name: '' })
    files.forEach((entry, index) => {
      const { pathname: key, name } = entry
      rows.push({ ...common, kind: 'file', key, name, entry, place: folders.length + index + 1 })
    })
  }
  list(tree, 0)
  return rows
}
