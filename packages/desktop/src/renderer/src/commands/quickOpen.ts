/** Opens a file by a few letters of its name: one of the open tabs, or any of the folder. */
import { delay } from 'es-toolkit'
import type { PaletteCommand } from '../bus'
import { t } from '../i18n'
import { fileUtils, ipc, path } from '../services/bridge'
import { windowId } from '../services/environment'
import { searchFiles } from '../services/folderSearch'
import { useEditorStore } from '../store/editor'
import { useProjectStore } from '../store/project'
import { naturalCompare } from '../util/projectTree'
import { getCommandDescriptionById } from './labels'
import { keysOf } from './shortcuts'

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

const folder = (): string => useProjectStore().projectTree?.pathname ?? ''
const openPaths = (): string[] => useEditorStore().tabs.flatMap(({ pathname }) => pathname || [])
const isInFolder = (pathname: string): boolean => folder() !== '' && fileUtils.isChildOfDirectory(folder(), pathname)

function toEntry(pathname: string): PaletteCommand {
  const description = isInFolder(pathname) ? path.relative(folder(), pathname) : pathname
  return {
    id: pathname,
    description,
    title: description === pathname || description.length > LONG_PATH ? description : undefined,
    execute: () => ipc.send('ov::open-file-by-window-id', windowId(), pathname),
  }
}

let searches = 0
let cancelSearch = () => {}
/** What is under way is for nobody any more. */
function leave(): void {
  searches++
  cancelSearch()
}

async function listFolder(query: string): Promise<string[]> {
  const found: string[] = []
  const name = `*${literalGlob(query)}`
  const inclusions = fileUtils.hasMarkdownExtension(query)
    ? [name]
    : fileUtils.MARKDOWN_INCLUSIONS.map((inclusion) => name + inclusion)
  const search = searchFiles(folder(), {
    inclusions,
    didMatch(pathname) {
      if (found.length < MOST_FILES) found.push(pathname)
    },
    didSearchPaths(count) {
      if (count > MOST_FILES) search.cancel()
    },
  })
  cancelSearch = search.cancel
  await search
  // They come as the search happens to find them, in another order each time.
  return found.sort(naturalCompare)
}

export const quickOpen = (): PaletteCommand => ({
  id: 'file.quick-open',
  description: getCommandDescriptionById('file.quick-open'),
  shortcut: keysOf('file.quick-open'),
  placeholder: t('commandPalette.placeholders.searchFileToOpen'),
  isEnabled: () => folder() !== '' || useEditorStore().tabs.length > 0,
  list: () => openPaths().map(toEntry),

  async search(query) {
    leave()
    if (!query) return openPaths().map(toEntry)
    const own = searches
    await delay(TYPING_PAUSE)
    if (own !== searches) return []

    const pattern = wildcardPattern(query)
    const paths = openPaths().filter((pathname) => pattern.test(pathname) && !isInFolder(pathname))
    if (folder()) paths.push(...(await listFolder(query)))
    return paths.map(toEntry)
  },
  leave,
})
