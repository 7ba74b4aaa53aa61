/** The preferences window: it holds no documents, so it closes at once, unless shortcuts were recorded in it. */
import type { Win } from 'runtime'
import { localShortcut } from '../../shortcut'
import type { Accessor } from '../app/accessor'
import { settleRecordedKeys } from '../app/keybindings'
import { emitInternal } from '../internalChannels'
import { log } from '../logger'
import { runtime } from '../runtime'
import { BaseWindow, ignoreClosed, preferencesWinOptions, WindowLifecycle, WindowType } from './base'
import { centerWindowOptions, knownScreens } from './placement'

export class SettingWindow extends BaseWindow {
  override type = WindowType.SETTINGS

  /** `category` names a pane of the page. */
  async createWindow(category: string | null = null): Promise<Win> {
    const { env, preferences, menu, keybindings } = this._accessor
    const { width, height } = preferencesWinOptions
    this.lifecycle = WindowLifecycle.LOADING
    const win = await runtime.openWindow({
      ...preferencesWinOptions,
      ...centerWindowOptions({ width, height }, await knownScreens(), runtime.focusedWindow?.bounds),
      backgroundColor: this._getPreferredBackgroundColor(preferences.getItem('theme')),
      url: (id) => this._buildUrlString(id, this._accessor, category),
    })
    this.nativeWindow = win
    this.id = win.id
    menu.addSettingMenu(win)
    win.on('load-failed', (reason: string) => log.error(`did-fail-load ${reason}`))
    win.on('crashed', () => log.error('render-process-gone: crashed'))
    win.once('ready', () => {
      this.lifecycle = WindowLifecycle.READY
      this.emit('window-ready')
    })
    this.followFocus(win)
    let isAsking = false
    win.on('close-request', async () => {
      if (isAsking) return
      isAsking = true
      const canClose = await settleRecordedKeys(win, this._accessor)
      isAsking = false
      if (!canClose) return
      this.emit('window-close')
      emitInternal('window-close-by-id', win.id)
    })
    win.on('closed', () => this.emit('window-closed'))
    const accelerator = env.debug && keybindings.getAccelerator('view.toggle-dev-tools')
    if (accelerator) {
      try {
        localShortcut.register(win, accelerator, () => void win.openDevTools().catch(ignoreClosed))
      } catch (error) {
        log.warn(`The keys "${accelerator}" are not used:`, error)
      }
    }
    return win
  }

  override _buildUrlString(
    windowId: number,
    accessor: Pick<Accessor, 'env' | 'preferences'>,
    category: string | null = null,
  ): string {
    const url = this._buildUrlWithSettings(windowId, accessor)
    if (category) url.searchParams.set('type', `${WindowType.SETTINGS}/${category}`)
    return url.href
  }
}
