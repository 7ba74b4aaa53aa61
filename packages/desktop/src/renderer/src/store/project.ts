/**
 * The folder that the window has open, and what the side bar does with the files in it. It knows nothing of
 * documents: what happens to a file is told on the bus, and the editor store lets its tabs follow.
 */
import { defineStore } from 'pinia'
import { escapeHTML } from 'vorna/utils'
import { ref, shallowRef, watch } from 'vue'
import type { BufferedState, WatcherChange } from '../../../common/records'
import { explainError } from '../../../common/systemErrors'
import { bus } from '../bus'
import { t } from '../i18n'
import { desktop, fileUtils, ipc, path } from '../services/bridge'
import { noteFileAction } from '../services/fileActions'
import { notification } from '../services/notification'
import { keepExtension } from '../util/documentName'
import {
  addDirectory,
  addFile,
  createProjectRoot,
  type FileEntry,
  type FolderEntry,
  PATH_SEPARATOR,
  type ProjectTree,
  resortTree,
  unlinkDirectory,
  unlinkFile,
  updateFileMtime,
} from '../util/projectTree'
import { useLayoutStore } from './layout'
import { moveIsFollowed } from './moves'
import { usePreferencesStore } from './preferences'

interface Clipboard {
  type: 'copy' | 'cut'
  src: string
  dest?: string
}
type EntryType = 'file' | 'directory'
type TreeItem = ProjectTree | FolderEntry | FileEntry

/** How long reports may hold up the page at a time, and how long the views then get to follow. */
const REPORT_STEP_MS = 10
const REPORT_PAUSE_MS = 10
/** By then the first reports about a folder have come. */
const FIRST_REPORTS_MS = 1000

const create = (pathname: string, type: EntryType): Promise<void> =>
  type === 'directory' ? fileUtils.ensureDir(pathname) : fileUtils.outputFile(pathname, '')
async function rename(src: string, dest: string): Promise<void> {
  await moveIsFollowed()
  await fileUtils.move(src, dest)
}
const paste = ({ src, dest, type }: Required<Clipboard>): Promise<void> =>
  type === 'cut' ? rename(src, dest) : fileUtils.copy(src, dest)

/** Whether the system takes it, and it stays in its folder. Whoever typed another one is told. */
function acceptName(name: string): boolean {
  const isName = name.trim() !== '' && !/[\\/]/.test(name) && name !== '.' && name !== '..'
  if (!isName) warn(t('sideBar.problems.title'), t('sideBar.problems.noName'))
  return isName
}

function explain(error: unknown, pathname: string, isReading?: boolean): string {
  const message = error instanceof Error ? error.message : String(error)
  const name = path.basename(pathname)
  if (/EINVAL|subdirectory of self/.test(message)) return t('sideBar.problems.intoItself', { name })
  return explainError(message, name, t, isReading)
}

function warn(title: string, message: string, type: 'error' | 'warning' = 'error'): void {
  notification.notify({ title, type, message: escapeHTML(message) })
}

export const useProjectStore = defineStore('project', () => {
  const projectTree = shallowRef<ProjectTree | null>(null)
  /** Reports that wait: for the folder to be opened, or for the end of a short pause. */
  const pendingTreeEvents = shallowRef<WatcherChange[]>([])
  const activeItem = shallowRef<Partial<TreeItem>>({})
  const createCache = ref<{ dirname?: string; type?: EntryType }>({})
  const renameCache = ref<string | null>(null)
  const clipboard = ref<Clipboard | null>(null)

  const sorting = () => {
    const { fileSortBy, fileSortOrder } = usePreferencesStore()
    return [fileSortBy, fileSortOrder] as const
  }
  watch(sorting, ([sortBy, sortOrder]) => {
    if (projectTree.value) resortTree(projectTree.value, sortBy, sortOrder)
  })

  function applyTreeEvent(tree: ProjectTree, event: WatcherChange): void {
    // A late report about the folder that was open before.
    if (!fileUtils.isChildOfDirectory(tree.pathname, event.change.pathname)) return
    switch (event.type) {
      case 'add': {
        if (goneMeanwhile?.change.pathname === event.change.pathname) goneMeanwhile = null
        addFile(tree, event.change, ...sorting())
        break
      }
      case 'unlink':
        if (isNameTyped(event)) break
        unlinkFile(tree, event.change)
        bus.emit('project:file-removed', event.change)
        break
      case 'addDir':
        addDirectory(tree, event.change)
        break
      case 'unlinkDir':
        if (isNameTyped(event)) break
        unlinkDirectory(tree, event.change)
        break
      case 'change':
        if (event.change.mtimeMs !== undefined) updateFileMtime(tree, event.change, ...sorting())
        break
    }
  }

  /** The typed name has been given: what had the old one is about to go. */
  let isNameGiven = false
  /** Another program has removed the place where somebody types a name. It stays for as long as he does. */
  let goneMeanwhile: WatcherChange | null = null
  function isNameTyped(event: WatcherChange): boolean {
    const { pathname } = event.change
    const place = renameCache.value ?? createCache.value.dirname
    if (!place || (place !== pathname && !fileUtils.isChildOfDirectory(pathname, place))) return false
    if (isNameGiven) renameCache.value = null
    else goneMeanwhile = event
    return !isNameGiven
  }
  watch([renameCache, createCache], () => {
    const event = goneMeanwhile
    goneMeanwhile = null
    isNameGiven = false
    if (event && projectTree.value) applyTreeEvent(projectTree.value, event)
  })

  /** In their order, as far as one step goes. */
  function applyPendingEvents(tree: ProjectTree): void {
    const events = pendingTreeEvents.value
    const end = performance.now() + REPORT_STEP_MS
    let count = 0
    try {
      while (count < events.length && performance.now() < end) {
        const event = events[count++]
        if (event) applyTreeEvent(tree, event)
      }
    } finally {
      events.splice(0, count)
    }
  }

  let isPausing = false
  /** The first scan of a folder sends a message per file: after each step the views get time to follow. */
  function takeReports(): void {
    if (!projectTree.value || isPausing || pendingTreeEvents.value.length === 0) return
    applyPendingEvents(projectTree.value)
    isPausing = true
    setTimeout(() => {
      isPausing = false
      takeReports()
    }, REPORT_PAUSE_MS)
  }

  function OPEN_PROJECT(folder: string): void {
    const root = createProjectRoot(folder)
    if (!root) return
    projectTree.value = root
    useLayoutStore().SET_LAYOUT({ rightColumn: 'files', showSideBar: true, showTabBar: true })
    takeReports()
    setTimeout(() => {
      const isEmpty = root.folders.length + root.files.length === 0
      if (isEmpty && projectTree.value === root) void EXPLAIN_EMPTY_FOLDER(root.pathname)
    }, FIRST_REPORTS_MS)
  }

  const rootDirectory = (): string => (projectTree.value ? path.normalize(projectTree.value.pathname) : '')

  function RESTORE_BUFFERED_STATE(stored: BufferedState['project']): void {
    const root = stored?.rootDirectory ? path.normalize(stored.rootDirectory) : ''
    if (root === '') {
      projectTree.value = null
      pendingTreeEvents.value = []
    } else if (root !== rootDirectory()) OPEN_PROJECT(root)
  }

  /** The folder that the side bar's menu was opened on, or in. */
  function targetFolder(): string {
    const { pathname = '', isDirectory } = activeItem.value
    return isDirectory ? pathname : path.dirname(pathname)
  }

  /** A folder that cannot be read looks like an empty one. */
  async function EXPLAIN_EMPTY_FOLDER(folder: string): Promise<void> {
    try {
      await fileUtils.readdir(folder)
    } catch (error) {
      warn(t('sideBar.problems.title'), explain(error, folder, true))
    }
  }

  async function removeActiveItem(): Promise<void> {
    noteFileAction()
    try {
      await ipc.invoke('ov::fs-trash-item', activeItem.value.pathname ?? '')
    } catch (error) {
      warn(t('sideBar.problems.deleting'), explain(error, activeItem.value.pathname ?? ''))
    }
  }

  /** Moves a file or a folder into another folder; the tabs go along. */
  async function MOVE_INTO(src: string, folder: string): Promise<void> {
    const dest = `${folder}${PATH_SEPARATOR}${path.basename(src)}`
    try {
      await paste({ type: 'cut', src, dest })
      bus.emit('project:renamed', { src, dest })
    } catch (error) {
      warn(t('sideBar.problems.moving'), explain(error, dest))
    }
  }

  async function pasteClipboard(): Promise<void> {
    if (!clipboard.value?.src) return
    const { type, src } = clipboard.value
    const dest = `${targetFolder()}${PATH_SEPARATOR}${path.basename(src)}`
    clipboard.value.dest = dest
    if (path.normalize(src) === path.normalize(dest)) {
      warn(t('sideBar.problems.pasteForbidden'), t('sideBar.problems.samePlace'), 'warning')
      return
    }
    try {
      // A copy would take the place of what is there; a move refuses by itself.
      if (type === 'copy' && (await fileUtils.pathExists(dest))) {
        warn(t('sideBar.problems.pasting'), explain('EEXIST', dest))
        return
      }
      await paste({ type, src, dest })
      clipboard.value = null
      if (type === 'cut') bus.emit('project:renamed', { src, dest })
    } catch (error) {
      warn(t('sideBar.problems.pasting'), explain(error, dest))
    }
  }

  async function CREATE_FILE_DIRECTORY(name: string): Promise<void> {
    const { dirname = '', type = 'file' } = createCache.value
    if (!dirname || !acceptName(name)) return
    const fullName = type === 'file' && !fileUtils.hasMarkdownExtension(name) ? `${name}.md` : name
    const pathname = `${dirname}${PATH_SEPARATOR}${fullName}`
    if (await fileUtils.pathExists(pathname)) {
      createCache.value = {}
      warn(t('sideBar.problems.title'), t(`sideBar.problems.${type}Exists`, { name: fullName }))
      return
    }
    try {
      await create(pathname, type)
      createCache.value = {}
      if (type === 'file') ipc.send('ov::open-file', pathname, {})
    } catch (error) {
      warn(t('sideBar.problems.title'), explain(error, goneMeanwhile ? dirname : pathname))
      if (goneMeanwhile) createCache.value = {}
    }
  }

  async function RENAME_IN_SIDEBAR(name: string): Promise<void> {
    const src = renameCache.value
    if (!src || !acceptName(name)) return
    const oldName = path.basename(src)
    if (name === oldName) {
      renameCache.value = null
      return
    }
    const newName = activeItem.value.isDirectory ? name : keepExtension(name, oldName)
    const dest = `${path.dirname(src)}${PATH_SEPARATOR}${newName}`
    try {
      isNameGiven = true
      await rename(src, dest)
      bus.emit('project:renamed', { src, dest })
    } catch (error) {
      isNameGiven = false
      warn(t('sideBar.problems.title'), explain(error, goneMeanwhile ? src : dest))
      if (goneMeanwhile) renameCache.value = null
    }
  }

  return {
    projectTree,
    pendingTreeEvents,
    activeItem,
    createCache,
    renameCache,
    clipboard,
    OPEN_PROJECT,
    RESTORE_BUFFERED_STATE,
    EXPLAIN_EMPTY_FOLDER,
    MOVE_INTO,
    CREATE_FILE_DIRECTORY,
    RENAME_IN_SIDEBAR,
    CREATE_BUFFERED_STATE: () => ({ rootDirectory: rootDirectory() }),
    CHANGE_ACTIVE_ITEM(item: Partial<TreeItem>) {
      activeItem.value = item
    },
    ASK_FOR_OPEN_PROJECT: () => ipc.send('ov::ask-for-open-project-in-sidebar'),
    OPEN_SETTING_WINDOW: () => ipc.send('ov::open-setting-window'),

    listen() {
      ipc.on('ov::open-directory', (_event, folder) => OPEN_PROJECT(String(folder)))
      ipc.on('ov::update-object-tree', (_event, ...reports) => {
        for (const report of reports) pendingTreeEvents.value.push(report)
        takeReports()
      })
    },
    // What the menu of the tree offers for the active item.
    SHOW_IN_FOLDER: () => desktop.shell.showItemInFolder(activeItem.value.pathname ?? ''),
    NAME_NEW_ENTRY(type: EntryType) {
      createCache.value = { dirname: targetFolder(), type }
      bus.emit('SIDEBAR::show-new-input')
    },
    REMOVE: removeActiveItem,
    COPY_OR_CUT(type: Clipboard['type']) {
      clipboard.value = { type, src: activeItem.value.pathname ?? '' }
    },
    PASTE: pasteClipboard,
    CHANGE_NAME() {
      renameCache.value = activeItem.value.pathname ?? null
      bus.emit('SIDEBAR::show-rename-input')
    },
  }
})
