/** Small services of the desktop for the pages. What fails is logged and answered with a neutral value. */
import { existsSync } from 'node:fs'
import { findProgram, type Menu, type MenuItemTemplate, type Win } from 'runtime'
import type { PopupMenuItem } from '../../common/records'
import { handleMessage, onMessage, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { PICGO_LOCATIONS } from './picgo'

/** Gives what the work yields, or logs its failure and gives the neutral value. */
async function attempt<Value>(what: string, work: () => Promise<Value>, neutral: Value): Promise<Value> {
  try {
    // Without `await` here a rejected promise would leave the `try` before it settles, and `catch`
    // would neither log it nor give the neutral value.
    return await work()
  } catch (error) {
    log.error(`${what} failed:`, error)
    return neutral
  }
}

const openExternal = (_win: Win, url: string): Promise<boolean> =>
  attempt('open external', () => runtime.shell.openExternal(url), false)

export function registerShellHandlers(): void {
  const { shell, clipboard } = runtime
  handleMessage('ov::shell::open-external', openExternal)
  onMessage('ov::shell::show-item', (_win, path) => attempt('show item', () => shell.showItemInFolder(path), undefined))
  // Does not go through `attempt`: the page gets the error's own message as its answer, not a
  // neutral value.
  handleMessage('ov::shell::open-path', (_win, path) =>
    shell.openPath(path).catch((error: Error) => {
      log.error('open path failed:', error)
      return error.message
    }),
  )
  onMessage('ov::clipboard::write-text', (_win, text) =>
    attempt('clipboard write', () => clipboard.writeText(text), undefined),
  )
  handleMessage('ov::clipboard::read-text', () => attempt('clipboard read', () => clipboard.readText(), ''))
  // An empty string answers both on Linux, where the clipboard is not asked at all, and after a
  // failure; the page cannot tell the two apart.
  handleMessage('ov::clipboard::guess-file-path', () =>
    process.platform === 'linux' ? '' : attempt('clipboard file path', () => clipboard.readFilePath(), ''),
  )
}

export function registerWindowHandlers(): void {
  onMessage('ov::menu::popup', (win, items, position) => {
    try {
      const closed = () => push(win, 'ov::menu::closed', { windowId: win.id })
      win.popup(buildMenu(items, win), position?.x, position?.y, closed)
    } catch (error) {
      log.error('menu popup failed:', error)
    }
  })
}

/** A page describes its menu in plain data and hears which entry was chosen. */
function buildMenu(items: PopupMenuItem[], win: Win): Menu {
  // Calls itself for nested entries; one without `submenu` keeps `undefined`. The spread has to
  // come first, so that the built `submenu` and `click` replace whatever the page sent under those
  // names.
  const build = (item: PopupMenuItem): MenuItemTemplate => ({
    ...item,
    submenu: item.submenu?.map(build),
    // Only the `id` goes back to the page, so entries without one all report '' and look alike
    // there.
    click: () => push(win, 'ov::menu::click', { windowId: win.id, id: item.id ?? '' }),
  })
  return runtime.buildMenu(items.map(build))
}

/** Whether a shell would find the command. */
async function commandExists(name: string): Promise<boolean> {
  if (findProgram(name)) return true
  // On macOS `picgo` also counts as found when a file exists at one of its known locations, though
  // `findProgram` missed it. Any other name, or another platform, ends in false here.
  return process.platform === 'darwin' && name === 'picgo' && PICGO_LOCATIONS.some((path) => existsSync(path))
}

export function registerCmdHandlers(): void {
  handleMessage('ov::cmd::exists', (_win, name) => commandExists(name))
}

export function registerFontsHandlers(): void {
  // The module is loaded on request, inside the work, so a failed import also gives an empty list.
  handleMessage('ov::fonts::list', () =>
    attempt('list of fonts', async () => (await import('font-list')).getFonts({ disableQuoting: true }), []),
  )
}
