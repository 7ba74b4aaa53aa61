import { VORNA_DEFAULT_OPTIONS } from './config'
import { Editor } from './editor'
import { EventCenter, type EngineEventName, type EngineListener } from './eventCenter'
import { I18n } from './i18n'
import type {
  IBlockState,
  ICriticMark,
  IHistorySelection,
  IHistorySnapshot,
  IIndexCursor,
  ILocale,
  IPublicCursorInput,
  ISelection,
  ITocEntry,
  IUiPlugin,
  IUiPluginInstance,
  IVornaOptions,
} from './types'
import { Ui } from './ui/ui'

/** The one object through which a page creates, configures, reads, commands and ends an engine. */
export class Vorna {
  static plugins: Array<{ plugin: IUiPlugin; options: Record<string, unknown> }> = []

  /** Page-wide, and for engines that start afterwards: register each tool once. */
  static use(plugin: IUiPlugin, options: Record<string, unknown> = {}) {
    Vorna.plugins.push({ plugin, options })
  }

  version = 'dev'
  options: IVornaOptions
  eventCenter: EventCenter
  domNode: HTMLElement
  editor: Editor
  ui: Ui
  i18n: I18n
  /** The initials under which suggest mode records every edit; null while it is off. */
  suggestInitials: string | null = null

  constructor(element: HTMLElement, options: Partial<IVornaOptions> = {}) {
    this.options = { ...VORNA_DEFAULT_OPTIONS, ...options }
    this.eventCenter = new EventCenter()
    this.domNode = element
    this.editor = new Editor(this)
    this.ui = new Ui(this)
    this.i18n = new I18n(this, this.options.locale)
  }

  init() {}
  destroy() {}

  setOptions(_options: Partial<IVornaOptions>, _forceRender = false) {}
  setListIndentation(_listIndentation: IVornaOptions['listIndentation']) {}
  setFocusMode(_on: boolean) {}
  locale(_locale: ILocale) {}

  on<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.eventCenter.on(event, listener)
  }
  off<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.eventCenter.off(event, listener)
  }
  once<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.eventCenter.once(event, listener)
  }

  getState(): IBlockState[] {
    throw new Error('soon')
  }
  getMarkdown(): string {
    throw new Error('soon')
  }
  getTOC(): ITocEntry[] {
    throw new Error('soon')
  }
  flush() {}
  setContent(_content: string | IBlockState[], _autoFocus = false) {}
  replaceContent(_content: string | IBlockState[], _recordSelection?: IHistorySelection | null): boolean {
    throw new Error('soon')
  }

  undo() {}
  redo() {}
  getHistory(): IHistorySnapshot {
    throw new Error('soon')
  }
  setHistory(_history: IHistorySnapshot) {}
  clearHistory() {}

  focus() {}
  blur(_isRemoveAllRange = false, _unSelect = false) {}
  hasFocus(): boolean {
    throw new Error('soon')
  }
  selectAll() {}
  getSelection(): ISelection | null {
    throw new Error('soon')
  }
  setCursor(_cursor: IPublicCursorInput) {}
  setCursorByOffset(_cursor: IIndexCursor): boolean {
    throw new Error('soon')
  }
  getCursorOffset(): IIndexCursor | null {
    throw new Error('soon')
  }

  replaceCurrentWordInlineUnsafe(_word: string, _replacement: string): boolean {
    throw new Error('soon')
  }

  getCriticMarks(): ICriticMark[] {
    throw new Error('soon')
  }
  hasCriticAtCursor(): boolean {
    throw new Error('soon')
  }
  setSuggestMode(_initials: string | null): boolean {
    throw new Error('soon')
  }

  hideAllFloatTools() {
    this.ui.hideAllFloatTools()
  }
  invalidateImageCache() {}

  /** The tools of this engine by their `pluginName`. */
  _uiPlugins: Record<string, IUiPluginInstance> = {}
}
