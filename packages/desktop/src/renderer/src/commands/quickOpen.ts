/** Opens a file by a few letters of its name: one of the open tabs, or any of the folder. */
import { bus, type PaletteCommand } from '../bus'
import { t } from '../i18n'
import { fileUtils, ipc, path } from '../services/bridge'
import { windowId } from '../services/environment'
import { searchFiles } from '../services/folderSearch'
import type { useEditorStore } from '../store/editor'
import type { useProjectStore } from '../store/project'
import { delay } from '../util/delay'
import { naturalCompare } from '../util/projectTree'
import { getCommandDescriptionById } from './labels'

interface Stores {
  editor: ReturnType<typeof useEditorStore>
  project: ReturnType<typeof useProjectStore>
}

/** While somebody types, only the last query is worth a search. */
const TYPING_PAUSE = 300
const MOST_FILES = 30
/** A longer path does not fit into a row. */
const LONG_PATH = 50

/** Every character means itself but "*", which stands for any others. */
const wildcardPattern = (query: string): RegExp =>
  new RegExp(query.replace(/[[\]\\^$.|?+(){}/]/g, '\\$&').replace(/\*/g, '.*'), 'i')
/** The search takes small letters for capitals only in ASCII, so the others are given in both. */
const literalGlob = (query: string): string =>
  query.replace(/[[\]{}?]/g, '[$&]').replace(/\P{ASCII}/gu, (letter) => {
    const [small, capital] = [letter.toLowerCase(), letter.toUpperCase()]
    return small === capital ? letter : `{${small},${capital}}`
  })

export class QuickOpenCommand implements PaletteCommand {
  readonly id = 'file.quick-open'
  description = getCommandDescriptionById(this.id)
  shortcut: string[] | null = null
  subcommands: PaletteCommand[] = []
  subcommandSelectedIndex = -1
  private cancelSearch: (() => void) | null = null

  constructor(private readonly stores: Stores) {}

  get placeholder(): string {
    return t('commandPalette.placeholders.searchFileToOpen')
  }

  isEnabled = (): boolean => this.folder !== '' || this.stores.editor.tabs.length > 0

  private get folder(): string {
    return this.stores.project.projectTree?.pathname ?? ''
  }
  private get openPaths(): string[] {
    return this.stores.editor.tabs.flatMap(({ pathname }) => pathname || [])
  }

  async run(): Promise<void> {
    if (!this.isEnabled()) throw new Error('Neither a folder nor a file is open.')
    this.subcommands = this.openPaths.map((pathname) => this.toEntry(pathname))
  }

  async execute(): Promise<void> {
    bus.emit('show-command-palette', this)
  }

  async search(query: string): Promise<PaletteCommand[]> {
    this.cancelSearch?.()
    this.cancelSearch = null
    if (!query) return this.subcommands
    const pause = delay(TYPING_PAUSE)
    this.cancelSearch = pause.cancel
    await pause

    const pattern = wildcardPattern(query)
    const isInFolder = (pathname: string) => this.folder !== '' && fileUtils.isChildOfDirectory(this.folder, pathname)
    const paths = this.openPaths.filter((pathname) => pattern.test(pathname) && !isInFolder(pathname))
    if (this.folder) paths.push(...(await this.listFolder(query)))
    return paths.map((pathname) => this.toEntry(pathname))
  }

  private async listFolder(query: string): Promise<string[]> {
    const found: string[] = []
    const name = `*${literalGlob(query)}`
    const inclusions = fileUtils.hasMarkdownExtension(query)
      ? [name]
      : fileUtils.MARKDOWN_INCLUSIONS.map((inclusion) => name + inclusion)
    const search = searchFiles(this.folder, {
      inclusions,
      didMatch(pathname) {
        if (found.length < MOST_FILES) found.push(pathname)
      },
      didSearchPaths(count) {
        if (count > MOST_FILES) search.cancel()
      },
    })
    this.cancelSearch = search.cancel
    await search
    // They come as the search happens to find them, in another order each time.
    return found.sort(naturalCompare)
  }

  async executeSubcommand(pathname: string): Promise<void> {
    ipc.send('ov::open-file-by-window-id', windowId(), pathname)
  }

  unload(): void {
    this.cancelSearch?.()
    this.cancelSearch = null
    this.subcommands = []
  }

  private toEntry(pathname: string): PaletteCommand {
    if (!this.folder || !fileUtils.isChildOfDirectory(this.folder, pathname))
      return { id: pathname, description: pathname, title: pathname }
    const description = path.relative(this.folder, pathname)
    return { id: pathname, description, title: description.length > LONG_PATH ? description : undefined }
  }
}
