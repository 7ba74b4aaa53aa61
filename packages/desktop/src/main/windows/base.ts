/** What editor windows and the preferences window share. */
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Win } from 'runtime'
import { getThemeBackgroundColor } from '../../common/theme'
import type { Accessor } from '../app/accessor'
import { pageFolder } from '../environment'
import { push } from '../ipc'

export enum WindowType {
  BASE = 'base',
  EDITOR = 'editor',
  SETTINGS = 'settings',
}

export enum WindowLifecycle {
  NONE = 0,
  LOADING = 1,
  READY = 2,
  QUITTED = 3,
}

interface WindowEvents {
  'window-ready': []
  'window-focus': []
  'window-blur': []
  /** A close was asked for and held back. */
  'window-close': []
  'window-closed': []
}

/** The frame is the system's, and so is the title bar. */
export const editorWinOptions = { title: 'Folivane', minWidth: 550, minHeight: 350 } as const
export const preferencesWinOptions = {
  title: 'Folivane',
  minWidth: 450,
  minHeight: 350,
  width: 950,
  height: 650,
} as const

export class BaseWindow extends EventEmitter<WindowEvents> {
  id: number | null = null
  nativeWindow: Win | null = null
  lifecycle: WindowLifecycle = WindowLifecycle.NONE
  type: WindowType = WindowType.BASE

  constructor(protected readonly _accessor: Accessor) {
    super()
  }

  bringToFront(): void {
    this.nativeWindow?.focus().catch(ignoreClosed)
  }

  reload(): void {
    this.nativeWindow?.reload().catch(ignoreClosed)
  }

  /** Neither the user nor the page is asked. The object is of no use afterwards. */
  destroy(): void {
    const { nativeWindow } = this
    this.lifecycle = WindowLifecycle.QUITTED
    this.emit('window-closed')
    this.removeAllListeners()
    this.nativeWindow = null
    this.id = null
    nativeWindow?.destroy().catch(ignoreClosed)
  }

  /** The page applies these values before it has asked for anything; later changes reach it as messages. */
  _buildUrlWithSettings(windowId: number, { env, preferences }: Pick<Accessor, 'env' | 'preferences'>): URL {
    const { codeFontFamily, codeFontSize, hideScrollbar, theme } = preferences.getAll()
    const url = pathToFileURL(join(pageFolder, 'index.html'))
    url.search = new URLSearchParams({
      udp: env.paths.userDataPath,
      debug: env.debug ? '1' : '0',
      wid: String(windowId),
      type: this.type,
      cff: codeFontFamily ?? '',
      cfs: String(codeFontSize),
      hsb: hideScrollbar ? '1' : '0',
      theme: theme ?? '',
      // Whatever the preference says: with "custom" the page would draw a second title bar below the system's.
      tbs: 'native',
    }).toString()
    return url
  }

  _buildUrlString(windowId: number, accessor: Pick<Accessor, 'env' | 'preferences'>, _category?: string): string {
    return this._buildUrlWithSettings(windowId, accessor).href
  }

  _getPreferredBackgroundColor(theme: unknown): string {
    return getThemeBackgroundColor(theme)
  }

  protected followFocus(win: Win): void {
    win.on('focus', () => {
      this.emit('window-focus')
      push(win, 'ov::window-active-status', { status: true })
    })
    win.on('blur', () => {
      this.emit('window-blur')
      push(win, 'ov::window-active-status', { status: false })
    })
  }
}

/** A window can close between a request and its answer, which is nobody's fault. */
export function ignoreClosed(): void {}
