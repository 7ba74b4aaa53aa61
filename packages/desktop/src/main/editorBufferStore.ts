import { randomUUID } from 'node:crypto'
import { type Dirent, existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import { type BufferedState, type BufferedTabState, LONG_TEXT, type SentBufferedState } from '../common/records'
import { applyChange } from '../common/textChange'
import { ClosedWindows } from './closedWindows'
import { replaceFileSync } from './filesystem/replaceFile'
import { t } from './i18n'
import { handleMessage, push } from './ipc'
import { PictureFiles } from './pictureFiles'
import { getRestoreBufferId } from './windows/restoreBufferId'
import { isWhole, type StoredState } from './windows/storedState'

/** What is in the file of a state whose texts hold pictures. An older version refuses it, and keeps it. */
interface StateWithPictures extends Omit<BufferedState, 'tabs'> {
  tabsWithPictures: Array<Omit<BufferedTabState, 'markdown'> & { pieces: string[] }>
}

const FILE_ENDING = '_editor_buffer_store.json'

export interface BufferStoreInfo {
  id: string
  filePath: string
}

/**
 * The state of each editor window, unsaved texts included, in a file of its own for the next start.
 * Every write is on disk before the next message is handled, so a window that says goodbye has its
 * last state stored.
 */
export class EditorBufferStore {
  /** While the application quits every window closes, and all of them are to come back. */
  isQuitting = false
  readonly editorBufferStorePath: string
  /** By buffer id; null until the folder was first looked through. */
  private bufferStores: Map<string, BufferStoreInfo> | null = null
  private readonly written = new Set<string>()
  private readonly pictures: PictureFiles
  readonly closedWindows = new ClosedWindows((id, tabId) => this.removeTab(id, tabId))
  /** Whether the last state could be stored. */
  private isProtected = true
  /** Of each window's last state, by tab: the next one tells only what has changed in them. */
  private readonly longTexts = new WeakMap<Win, Map<string, string>>()

  constructor(paths: { readonly editorBufferStorePath: string }) {
    this.editorBufferStorePath = paths.editorBufferStorePath
    this.pictures = new PictureFiles(this.editorBufferStorePath)
    handleMessage('update-buffer-state', (win, state) => this.updateBufferState(win, state))
  }

  getAll(): Map<string, BufferStoreInfo> {
    this.bufferStores ??= this.findEditorBufferStores()
    return this.bufferStores
  }

  getUnUsedBufferUUID(): string {
    let id = randomUUID()
    while (this.getAll().has(id)) id = randomUUID()
    return id
  }

  getBufferStoreInfo(id: string): BufferStoreInfo {
    let info = this.getAll().get(id)
    if (!info) {
      info = { id, filePath: join(this.editorBufferStorePath, id + FILE_ENDING) }
      this.getAll().set(id, info)
    }
    return info
  }

  /** Fails unless all of it can be read. */
  readBufferStoreFile(filePath: string): BufferedState {
    const state = this.readTabs(filePath)
    if (!isWhole(state)) throw new Error('Invalid editor buffer state.')
    return state
  }

  private readTabs(filePath: string): StoredState {
    const text = readFileSync(filePath, 'utf8')
    if (!text.trim()) throw new Error('Buffer store file is empty.')
    const stored: unknown = JSON.parse(text)
    const state = hasPictures(stored) ? this.withPictures(stored) : stored
    if (!hasTabs(state)) throw new Error('Invalid editor buffer state.')
    return state
  }

  writeBufferStoreFile(filePath: string, state: BufferedState): void {
    if (!this.written.has(filePath)) this.keepUnreadable(filePath)
    replaceFileSync(filePath, JSON.stringify(this.withoutPictures(filePath, state)))
    this.written.add(filePath)
  }

  private withoutPictures(filePath: string, state: BufferedState): BufferedState | StateWithPictures {
    const texts = this.pictures.store(
      filePath,
      state.tabs.map(({ markdown = '' }) => markdown),
    )
    if (texts.every((pieces) => pieces.length === 1)) return state
    const { tabs, ...rest } = state
    return { ...rest, tabsWithPictures: tabs.map(({ markdown, ...tab }, at) => ({ ...tab, pieces: texts[at] ?? [] })) }
  }

  private withPictures({ tabsWithPictures, ...rest }: StateWithPictures): StoredState {
    return { ...rest, tabs: tabsWithPictures.map((tab) => this.withItsPictures(tab)) }
  }

  private withItsPictures(stored: StateWithPictures['tabsWithPictures'][number]): unknown {
    try {
      const { pieces, ...tab } = stored
      return { ...tab, markdown: this.pictures.join(pieces) }
    } catch (error) {
      console.error('Failed to read a text with its pictures', error)
      return { ...stored, markdown: null }
    }
  }

  /** Answers whether the state was stored. */
  updateBufferState(win: Win, sent: SentBufferedState): boolean {
    const state = this.withTexts(win, sent)
    const id = getRestoreBufferId(win)
    if (!id) {
      console.warn('No restoreBufferId found for window, skipping buffer state update')
      return false
    }
    const { filePath } = this.getBufferStoreInfo(id)
    // A window without tabs is still being restored: the texts of the last run must outlast that.
    if (state.tabs.length === 0 && !this.written.has(filePath) && existsSync(filePath)) return false
    try {
      this.writeBufferStoreFile(filePath, state)
    } catch (error) {
      // The files hold every text by now, and the next start would bring back older ones.
      if (allSaved(state) && this.written.has(filePath)) rmSync(filePath, { force: true })
      this.tellProtection(win, false, error)
      throw error
    }
    this.tellProtection(win, true)
    this.closedWindows.stored(win, state)
    return true
  }

  /** Once when texts can no longer be kept for the case of a crash, and once when they can again. */
  private tellProtection(win: Win, isProtected: boolean, error?: unknown): void {
    if (isProtected === this.isProtected) return
    this.isProtected = isProtected
    push(win, 'ov::show-notification', {
      title: t(isProtected ? 'error.textsProtected' : 'error.textsUnprotected'),
      type: isProtected ? 'primary' : 'error',
      message: error instanceof Error ? escapeHtml(error.message) : '',
      time: 20_000,
    })
  }

  private withTexts(win: Win, sent: SentBufferedState): BufferedState {
    const old = this.longTexts.get(win)
    const texts = new Map<string, string>()
    const tabs = sent.tabs.map(({ change, ...tab }) => {
      if (change) {
        const text = old?.get(tab.id)
        if (text === undefined) throw new Error(`The text of the tab "${tab.filename}" is not known.`)
        tab.markdown = applyChange(text, change)
      }
      if (tab.markdown?.length >= LONG_TEXT) texts.set(tab.id, tab.markdown)
      return tab
    })
    this.longTexts.set(win, texts)
    return { ...sent, tabs }
  }

  /** The files of a state that holds an unsaved text. */
  filesBesideUnsaved(filePath: string): string[] | undefined {
    try {
      const state = this.readBufferStoreFile(filePath)
      return allSaved(state) ? undefined : state.tabs.map(({ pathname }) => pathname)
    } catch {
      // Nothing can be brought back from it, and it is kept.
    }
  }

  /** The page is about to get the stored texts back, and has nothing until then that could take their place. */
  expectRestore(filePath: string): void {
    this.written.delete(filePath)
  }

  /** The user has decided about every text of the window: nothing is left to come back. */
  discard(id: string | undefined): void {
    const info = id && this.getAll().get(id)
    try {
      if (info) {
        rmSync(info.filePath, { force: true })
        this.pictures.clear()
      }
    } catch (error) {
      // The window closes all the same.
      console.error('Failed to delete buffer store file of decided texts', error)
    }
  }

  /** Called when there are paths to open in place of the stored windows. */
  clearBufferStoresWithAllSaved(): void {
    for (const { filePath } of this.getAll().values()) {
      let isAllSaved: boolean
      try {
        isAllSaved = allSaved(this.readBufferStoreFile(filePath))
      } catch (error) {
        console.error('Failed to read buffer store file during clear', error)
        continue
      }
      try {
        if (isAllSaved) rmSync(filePath)
      } catch (error) {
        console.error('Failed to delete buffer store file during clear', error)
      }
    }
    this.pictures.clear()
  }

  /** `editorWindows` still holds the closing one: the last window's state stays for the next start. */
  handleClose(id: string | undefined, editorWindows: readonly unknown[]): void {
    if (!id) {
      console.warn('No restoreBufferId found for window, skipping buffer cleanup')
      return
    }
    const info = this.getAll().get(id)
    if (!info) {
      console.warn('No buffer store found for restoreBufferId, skipping buffer cleanup')
      return
    }
    if (this.isQuitting || editorWindows.length < 2 || !existsSync(info.filePath)) return
    try {
      const state = this.readBufferStoreFile(info.filePath)
      if (allSaved(state)) this.delete(info)
      else this.closedWindows.add(id, state)
    } catch (error) {
      console.error('Failed to read or parse buffer store file during cleanup', error)
    }
  }

  private delete({ id, filePath }: BufferStoreInfo): void {
    rmSync(filePath)
    this.getAll().delete(id)
    this.pictures.clear()
  }

  private removeTab(id: string, tabId: string): void {
    const info = this.getBufferStoreInfo(id)
    try {
      const state = this.readBufferStoreFile(info.filePath)
      state.tabs = state.tabs.filter((tab) => tab.id !== tabId)
      if (allSaved(state)) this.delete(info)
      else this.writeBufferStoreFile(info.filePath, state)
    } catch (error) {
      // It comes back once more, at the next start.
      console.error('Failed to remove a text from the state of a closed window', error)
    }
  }

  private findEditorBufferStores(): Map<string, BufferStoreInfo> {
    const stores = new Map<string, BufferStoreInfo>()
    for (const entry of this.listFolder()) {
      if (!entry.isFile() || !entry.name.endsWith(FILE_ENDING)) continue
      const id = entry.name.slice(0, -FILE_ENDING.length)
      stores.set(id, { id, filePath: join(this.editorBufferStorePath, entry.name) })
    }
    return stores
  }

  private listFolder(): Dirent[] {
    if (!existsSync(this.editorBufferStorePath)) return []
    try {
      return readdirSync(this.editorBufferStorePath, { withFileTypes: true })
    } catch (error) {
      // The first text that is to be kept there tells the user.
      console.error('The texts of the last run cannot be read:', error)
      return []
    }
  }

  /**
   * A state that cannot be restored whole may hold more texts. Its file is put aside, where it belongs to no window any
   * more; answers where, and what could be read.
   */
  keepUnreadable(filePath: string): { keptAs: string; state: StoredState | null } | undefined {
    if (!existsSync(filePath)) return
    try {
      this.readBufferStoreFile(filePath)
      return
    } catch (error) {
      console.error('Failed to read buffer store file, keeping it aside', error)
    }
    let state: StoredState | null = null
    try {
      state = this.readTabs(filePath)
    } catch {
      // Nothing of it, then.
    }
    let keptAs = `${filePath}.unreadable`
    for (let number = 2; existsSync(keptAs); number++) keptAs = `${filePath}.${number}.unreadable`
    renameSync(filePath, keptAs)
    return { keptAs, state }
  }
}

const hasTabs = (state: unknown): state is StoredState =>
  typeof state === 'object' && state !== null && 'tabs' in state && Array.isArray(state.tabs)

const hasPictures = (stored: unknown): stored is StateWithPictures =>
  typeof stored === 'object' &&
  stored !== null &&
  'tabsWithPictures' in stored &&
  Array.isArray(stored.tabsWithPictures)

const allSaved = ({ tabs }: BufferedState): boolean => tabs.every((tab) => tab.isSaved)
