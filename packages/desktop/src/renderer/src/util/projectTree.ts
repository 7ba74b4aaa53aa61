/** The open folder as a tree of its sub-folders and Markdown files, each list kept in order. */
import type { Preferences } from '../../../common/preferences'
import type { WatcherFileEntry } from '../../../common/records'
import { path } from '../services/bridge'
import { getUniqueId } from './uniqueId'

export const PATH_SEPARATOR = path.sep

type SortKey = Preferences['fileSortBy']
type SortOrder = Preferences['fileSortOrder']

interface TreeNode {
  pathname: string
  name: string
}
interface Directory extends TreeNode {
  isDirectory: true
  isFile: false
  isMarkdown: false
  folders: FolderEntry[]
  files: FileEntry[]
}
export type ProjectTree = Directory
export interface FolderEntry extends Directory {
  id: string
  /** Only how the folder is first shown. */
  isCollapsed: boolean
}
export interface FileEntry extends TreeNode {
  id: string
  birthTime: number | Date
  mtimeMs: number
  isDirectory: false
  isFile: true
  isMarkdown: boolean
}

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
/** Runs of digits count by their value; case and accents do not count. */
export const naturalCompare = (a: string, b: string): number => collator.compare(a, b)

const finite = (value: unknown): number => {
  const number = Number(value)
  return Number.isFinite(number) ? number : 0
}

export function makeFileComparator(
  sortBy: SortKey = 'title',
  sortOrder: SortOrder = 'asc',
): (a: FileEntry, b: FileEntry) => number {
  const compare = (a: FileEntry, b: FileEntry): number => {
    if (sortBy === 'created') return finite(a.birthTime) - finite(b.birthTime)
    if (sortBy === 'modified') return finite(a.mtimeMs) - finite(b.mtimeMs)
    return naturalCompare(a.name, b.name)
  }
  const direction = sortOrder === 'desc' ? -1 : 1
  return (a, b) => direction * compare(a, b) || naturalCompare(a.name, b.name) || a.pathname.localeCompare(b.pathname)
}

export function createProjectRoot(folder: string): ProjectTree | null {
  if (!folder) return null
  const pathname = path.normalize(folder)
  return {
    pathname,
    name: path.basename(pathname) || pathname,
    isDirectory: true,
    isFile: false,
    isMarkdown: false,
    folders: [],
    files: [],
  }
}

/** Folder names from the root down to the path; none for the root itself. */
export function getSubdirectoriesFromRoot(root: string, pathname: string): string[] {
  if (!path.isAbsolute(pathname)) throw new Error('Invalid path!')
  return path.relative(root, pathname).split(PATH_SEPARATOR).filter(Boolean)
}

function insertBefore<T>(list: T[], item: T, comesAfter: (other: T) => boolean): void {
  const index = list.findIndex(comesAfter)
  list.splice(index < 0 ? list.length : index, 0, item)
}

/** Undefined when a folder on the way is not in the tree. */
function findFolder(tree: ProjectTree, pathname: string): Directory | undefined {
  let folder: Directory | undefined = tree
  for (const name of getSubdirectoriesFromRoot(tree.pathname, pathname))
    folder = folder?.folders.find((child) => child.name === name)
  return folder
}

function ensureFolder(tree: ProjectTree, pathname: string): Directory {
  let folder: Directory = tree
  for (const name of getSubdirectoriesFromRoot(tree.pathname, pathname)) {
    let child = folder.folders.find((candidate) => candidate.name === name)
    if (!child) {
      child = {
        id: getUniqueId(),
        pathname: `${folder.pathname}${PATH_SEPARATOR}${name}`,
        name,
        isCollapsed: true,
        isDirectory: true,
        isFile: false,
        isMarkdown: false,
        folders: [],
        files: [],
      }
      insertBefore(folder.folders, child, (other) => naturalCompare(other.name, name) > 0)
    }
    folder = child
  }
  return folder
}

function insertFile(files: FileEntry[], file: FileEntry, sortBy?: SortKey, sortOrder?: SortOrder): void {
  const compare = makeFileComparator(sortBy, sortOrder)
  insertBefore(files, file, (other) => compare(other, file) > 0)
}

type FileReport = Omit<WatcherFileEntry, 'data'>

export function addFile(tree: ProjectTree, file: FileReport, sortBy?: SortKey, sortOrder?: SortOrder): void {
  const { pathname, name, birthTime, mtimeMs, isDirectory, isFile, isMarkdown } = file
  const { files } = ensureFolder(tree, path.dirname(pathname))
  if (files.some((other) => other.name === name)) return
  const entry = { id: getUniqueId(), pathname, name, birthTime, mtimeMs, isDirectory, isFile, isMarkdown }
  insertFile(files, entry, sortBy, sortOrder)
}

export function addDirectory(tree: ProjectTree, { pathname }: { pathname: string }): void {
  ensureFolder(tree, pathname)
}

export function updateFileMtime(
  tree: ProjectTree,
  { pathname, mtimeMs }: { pathname: string; mtimeMs: number },
  sortBy?: SortKey,
  sortOrder?: SortOrder,
): void {
  const files = findFolder(tree, path.dirname(pathname))?.files ?? []
  const index = files.findIndex((file) => file.pathname === pathname)
  const file = files[index]
  if (!file) return
  file.mtimeMs = mtimeMs
  if (sortBy !== 'modified') return
  files.splice(index, 1)
  insertFile(files, file, sortBy, sortOrder)
}

function removeByPath(list: TreeNode[] | undefined, pathname: string): void {
  const index = list?.findIndex((entry) => entry.pathname === pathname) ?? -1
  if (index >= 0) list?.splice(index, 1)
}
export function unlinkFile(tree: ProjectTree, { pathname }: { pathname: string }): void {
  removeByPath(findFolder(tree, path.dirname(pathname))?.files, pathname)
}
export function unlinkDirectory(tree: ProjectTree, { pathname }: { pathname: string }): void {
  removeByPath(findFolder(tree, path.dirname(pathname))?.folders, pathname)
}

export function resortTree(folder: Directory, sortBy?: SortKey, sortOrder?: SortOrder): void {
  folder.files.sort(makeFileComparator(sortBy, sortOrder))
  folder.folders.sort((a, b) => naturalCompare(a.name, b.name))
  for (const child of folder.folders) resortTree(child, sortBy, sortOrder)
}
