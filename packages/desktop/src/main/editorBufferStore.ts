import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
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
import { explain } from './tellFailure'
import { getRestoreBufferId } from './windows/restoreBufferId'
import { isWhole, type StoredState } from './windows/storedState'

/** What is in the file of a state whose texts hold pictures. An older version refuses it, and keeps it. */
interface StateWithPictures extends Omit<BufferedState, 'tabs'> {
  tabsWithPictures: Array<Omit<BufferedTabState, 'markdown'> & { pieces: string[] }>
}

const FILE_ENDING = '_editor_buffer_store.json'

/**
 * The state of each editor window, unsaved texts included, in a file of its own for the next start.
 * Every write is on disk before the next message is handled, so a window that says goodbye has its
 * last state stored.
 */
export class EditorBufferStore {
  /** While the application quits every window closes, and all of them are to come back. */
  isQuitting = false
  /** Names of the states that this run has written. */
  private readonly written = new Set<string>()
  private readonly pictures: PictureFiles
  readonly closedWindows = new ClosedWindows((id, tabId) => this.removeTab(id, tabId))
  /** Whether the last state could be stored. */
  private isProtected = true
  /** Of each window's last state, by tab: the next one tells only what has changed in them. */
  private readonly longTexts = new WeakMap<Win, Map<string, string>>()

  constructor(private readonly folder: string) {
    this.pictures = new PictureFiles(folder)
    handleMessage('update-buffer-state', (win, state) => this.updateBufferState(win, state))
  }

  /** Names of the stored states. */
  list(): string[] {
    if (!existsSync(this.folder)) return []
    try {
      const files = readdirSync(this.folder, { withFileTypes: true }).filter((entry) => entry.isFile())
      return files.flatMap(({ name }) => (name.endsWith(FILE_ENDING) ? name.slice(0, -FILE_ENDING.length) : []))
    } catch (error) {
      // The first text that is to be kept there tells the user.
      console.error('The texts of the last run cannot be read:', error)
      return []
    }
  }

  pathOf(id: string): string {
    return join(this.folder, id + FILE_ENDING)
  }

  /** Fails unless all of it can be read. */
  read(id: string): BufferedState {
    const state = this.readTabs(id)
    if (!isWhole(state)) throw new Error('Invalid editor buffer state.')
    return state
  }

  private readTabs(id: string): StoredState {
    const text = readFileSync(this.pathOf(id), 'utf8')
    if (!text.trim()) throw new Error('Buffer store file is empty.')
    const stored: unknown = JSON.parse(text)
    const state = hasPictures(stored) ? this.withPictures(stored) : stored
    if (!hasTabs(state)) throw new Error('Invalid editor buffer state.')
    return state
  }

  write(id: string, state: BufferedState): void {
    if (!this.written.has(id)) this.restore(id)
    replaceFileSync(this.pathOf(id), JSON.stringify(this.withoutPictures(id, state)))
    this.written.add(id)
  }

  private withoutPictures(id: string, state: BufferedState): BufferedState | StateWithPictures {
    const texts = this.pictures.store(
      id,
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
    // A window without tabs is still being restored: the texts of the last run must outlast that.
    if (state.tabs.length === 0 && !this.written.has(id) && existsSync(this.pathOf(id))) return false
    try {
      this.write(id, state)
    } catch (error) {
      // The files hold every text by now, and the next start would bring back older ones.
      if (allSaved(state) && this.written.has(id)) this.remove(id)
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
      message: error ? escapeHtml(explain(error)) : '',
      topic: 'protection',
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
  filesBesideUnsaved(id: string): string[] | undefined {
    try {
      const state = this.read(id)
      return allSaved(state) ? undefined : state.tabs.map(({ pathname }) => pathname)
    } catch {
      // Nothing can be brought back from it, and it is kept.
    }
  }

  /** The page is about to get the stored texts back, and has nothing until then that could take their place. */
  expectRestore(id: string): void {
    this.written.delete(id)
  }

  /** The user has decided about every text of the window: nothing is left to come back. */
  discard(id: string): void {
    try {
      this.remove(id)
    } catch (error) {
      // The window closes all the same.
      console.error('Failed to delete buffer store file of decided texts', error)
    }
  }

  private remove(id: string): void {
    rmSync(this.pathOf(id), { force: true })
    this.pictures.clear()
  }

  /** Called when there are paths to open in place of the stored windows. */
  clearBufferStoresWithAllSaved(): void {
    for (const id of this.list()) this.removeIfSaved(id)
  }

  /** Whether other windows stay open: the last window's state stays for the next start. */
  handleClose(id: string, hasOthers: boolean): void {
    if (this.isQuitting || !hasOthers || !existsSync(this.pathOf(id))) return
    const left = this.removeIfSaved(id)
    if (left) this.closedWindows.add(id, left)
  }

  /** Answers with the state that has unsaved texts. */
  private removeIfSaved(id: string): BufferedState | undefined {
    try {
      const state = this.read(id)
      if (!allSaved(state)) return state
      this.remove(id)
    } catch (error) {
      console.error('Failed to clear away the state of a closed window', error)
    }
  }

  private removeTab(id: string, tabId: string): void {
    try {
      const state = this.read(id)
      state.tabs = state.tabs.filter((tab) => tab.id !== tabId)
      if (allSaved(state)) this.remove(id)
      else this.write(id, state)
    } catch (error) {
      // It comes back once more, at the next start.
      console.error('Failed to remove a text from the state of a closed window', error)
    }
  }

  /**
   * What can be read of a state. One that cannot be restored whole may hold more texts: its file is put aside, where it
   * belongs to no window any more.
   */
  restore(id: string): { state: StoredState | null; keptAs?: string } {
    const path = this.pathOf(id)
    if (!existsSync(path)) return { state: null }
    let state: StoredState | null = null
    try {
      state = this.readTabs(id)
      if (isWhole(state)) return { state }
    } catch (error) {
      console.error('Failed to read buffer store file', error)
    }
    let keptAs = `${path}.unreadable`
    for (let number = 2; existsSync(keptAs); number++) keptAs = `${path}.${number}.unreadable`
    renameSync(path, keptAs)
    return { state, keptAs }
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
