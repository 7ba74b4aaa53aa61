/**
 * The open folder as a tree of its sub-folders and Markdown files, each list kept in order. A folder's
 * lists are replaced and never changed in place: views notice that, and ten thousand notes cost little.
 */
import { firstIndex } from 'vorna/utils'
import { shallowReactive } from 'vue'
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
  folders: readonly FolderEntry[]
  files: readonly FileEntry[]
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

/**
 * Made at the first comparison and kept, because building a collator costs far more than comparing
 * with it.
 */
let collator: Intl.Collator | undefined
/** Runs of digits count by their value; case and accents do not count. */
export function naturalCompare(a: string, b: string): number {
  collator ??= new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
  return collator.compare(a, b)
}

/**
 * A Date becomes its milliseconds. What gives no finite number, such as undefined, counts as 0, so
 * a comparator never returns NaN, which would leave the order undefined.
 */
const finite = (value: unknown): number => {
  const number = Number(value)
  return Number.isFinite(number) ? number : 0
}

function makeFileComparator(
  sortBy: SortKey = 'title',
  sortOrder: SortOrder = 'asc',
): (a: FileEntry, b: FileEntry) => number {
  const compare = (a: FileEntry, b: FileEntry): number => {
    if (sortBy === 'created') return finite(a.birthTime) - finite(b.birthTime)
    if (sortBy === 'modified') return finite(a.mtimeMs) - finite(b.mtimeMs)
    return naturalCompare(a.name, b.name)
  }
  const direction = sortOrder === 'desc' ? -1 : 1
  // The direction turns the chosen key alone; ties go by name from a to z in either order. With
  // "desc" and times 5 and 9 the result is -1 * (5 - 9) = 4, so 9 comes first. The path decides
  // last, since names that differ in case compare as equal.
  return (a, b) => direction * compare(a, b) || naturalCompare(a.name, b.name) || a.pathname.localeCompare(b.pathname)
}

const emptyFolder = (pathname: string, name: string): Directory => ({
  pathname,
  name,
  isDirectory: true,
  isFile: false,
  isMarkdown: false,
  folders: [],
  files: [],
})

export function createProjectRoot(folder: string): ProjectTree | null {
  if (!folder) return null
  const pathname = path.normalize(folder)
  // Shallow: a view is told when `files` or `folders` is assigned, not when a list changes inside.
  // The base name of a file system root is empty, so its path serves as the name.
  return shallowReactive(emptyFolder(pathname, path.basename(pathname) || pathname))
}

/** Folder names from the root down to the path; none for the root itself. */
function getSubdirectoriesFromRoot(root: string, pathname: string): string[] {
  if (!path.isAbsolute(pathname)) throw new Error('Invalid path!')
  // Root "/notes" and path "/notes/a/b" give "a" and "b". The root against itself gives an empty
  // string, which the filter drops. The path has to lie under the root, or ".." would count as a
  // folder name.
  return path.relative(root, pathname).split(PATH_SEPARATOR).filter(Boolean)
}

/** Before the first item that comes after it. */
const insert = <T>(list: readonly T[], item: T, compare: (a: T, b: T) => number): T[] =>
  list.toSpliced(
    firstIndex(list, (other) => compare(other, item) > 0),
    0,
    item,
  )

/** Where each folder of a tree is: most reports are about files of a folder that was just walked to. */
const foldersByPath = new WeakMap<ProjectTree, Map<string, Directory>>()
/**
 * The map is found by the identity of the tree object, so callers have to pass the same one each
 * time. It goes when the tree does.
 */
function knownFolders(tree: ProjectTree): Map<string, Directory> {
  const known = foldersByPath.get(tree) ?? new Map<string, Directory>()
  foldersByPath.set(tree, known)
  return known
}
function forgetFolder(tree: ProjectTree, pathname: string): void {
  const known = knownFolders(tree)
  // The character after the prefix has to be a separator: forgetting "/notes/a" drops "/notes/a/b"
  // and keeps "/notes/ab". A Map allows deleting while its keys are walked.
  for (const path of known.keys())
    if (path.startsWith(pathname) && (path.length === pathname.length || /[\\/]/.test(path.charAt(pathname.length))))
      known.delete(path)
}

/** Undefined when a folder on the way is not in the tree. */
function findFolder(tree: ProjectTree, pathname: string): Directory | undefined {
  const known = knownFolders(tree).get(pathname)
  if (known) return known
  let folder: Directory | undefined = tree
  for (const name of getSubdirectoriesFromRoot(tree.pathname, pathname))
    folder = folder?.folders.find((child) => child.name === name)
  return folder
}

/**
 * Makes each folder that is missing on the way, so a file may be reported before its folder.
 */
function ensureFolder(tree: ProjectTree, pathname: string): Directory {
  const known = knownFolders(tree).get(pathname)
  if (known) return known
  let folder: Directory = tree
  for (const name of getSubdirectoriesFromRoot(tree.pathname, pathname)) {
    let child = folder.folders.find((candidate) => candidate.name === name)
    if (!child) {
      const entry = emptyFolder(`${folder.pathname}${PATH_SEPARATOR}${name}`, name)
      // The reactive object itself goes into the list and the map, so later assignments to its
      // lists are noticed by views.
      child = shallowReactive({ ...entry, id: getUniqueId(), isCollapsed: true })
      folder.folders = insert(folder.folders, child, (a, b) => naturalCompare(a.name, b.name))
    }
    folder = child
  }
  // Just the folder asked for is recorded, not those passed on the way. `unlinkDirectory` has to
  // clear such records.
  knownFolders(tree).set(pathname, folder)
  return folder
}

type FileReport = Omit<WatcherFileEntry, 'data'>

export function addFile(tree: ProjectTree, file: FileReport, sortBy?: SortKey, sortOrder?: SortOrder): void {
  const { pathname, name, birthTime, mtimeMs, isDirectory, isFile, isMarkdown } = file
  const folder = ensureFolder(tree, path.dirname(pathname))
  // A second report of a name changes nothing: the entry keeps its id and its times.
  if (folder.files.some((other) => other.name === name)) return
  const entry = { id: getUniqueId(), pathname, name, birthTime, mtimeMs, isDirectory, isFile, isMarkdown }
  // The place is right only if the list is already in this order, so after a change of sorting
  // `resortTree` has to run first.
  folder.files = insert(folder.files, entry, makeFileComparator(sortBy, sortOrder))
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
  const folder = findFolder(tree, path.dirname(pathname))
  const file = folder?.files.find((entry) => entry.pathname === pathname)
  if (!folder || !file) return
  // Entries are plain objects, so this write alone tells no view; replacing the list below does.
  file.mtimeMs = mtimeMs
  if (sortBy !== 'modified') return
  // Taken out first, because its old place may be wrong for the new time and `insert` needs the
  // rest in order. Newest first, with times 9, 7 and 5, a change of 5 to 10 leaves 9 and 7, and
  // the file goes in before 9.
  const others = folder.files.filter((entry) => entry !== file)
  folder.files = insert(others, file, makeFileComparator(sortBy, sortOrder))
}

export function unlinkFile(tree: ProjectTree, { pathname }: { pathname: string }): void {
  const folder = findFolder(tree, path.dirname(pathname))
  if (folder) folder.files = folder.files.filter((file) => file.pathname !== pathname)
}
export function unlinkDirectory(tree: ProjectTree, { pathname }: { pathname: string }): void {
  const folder = findFolder(tree, path.dirname(pathname))
  if (folder) folder.folders = folder.folders.filter((child) => child.pathname !== pathname)
  // Without this `ensureFolder` would return the detached folder when the path comes back, and
  // files added to it would not show in the tree.
  forgetFolder(tree, pathname)
}

/**
 * Folders go by name whatever the sorting of files. The folder objects stay the same and just
 * their lists are replaced, so ids and the records of `knownFolders` remain valid.
 */
export function resortTree(folder: Directory, sortBy?: SortKey, sortOrder?: SortOrder): void {
  folder.files = folder.files.toSorted(makeFileComparator(sortBy, sortOrder))
  folder.folders = folder.folders.toSorted((a, b) => naturalCompare(a.name, b.name))
  for (const child of folder.folders) resortTree(child, sortBy, sortOrder)
}
