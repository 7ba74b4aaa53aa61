import type { ScrollPage } from '../block/scrollPage'
import { cutSelection } from '../editor/cut'
import type { Selection } from '../selection'
import { KeptSelection } from '../selection/keptSelection'
import { CopyType, PasteType, SelectionType, type SuggestBlockedReason } from '../types'
import { isClipboardEvent } from '../utils'
import type { Vorna } from '../vorna'
import { getClipboardData, type IClipboardPayload, writeClipboardData } from './copy'
import { pasteImageSrc } from './imagePaste'
import { ImageUploads } from './imageUploads'
import { pastePlainText, pasteSelection } from './paste'
import { cutAsStep, type ICut } from './pasteBack'

declare global {
  interface DocumentEventMap {
    beforecopy: ClipboardEvent
    beforecut: ClipboardEvent
  }
}

/**
 * Owns the page's clipboard events for as long as the engine has the focus. Other fields of the window keep the
 * platform's behaviour.
 */
export class Clipboard {
  static create(vorna: Vorna): Clipboard {
    const clipboard = new Clipboard(vorna)
    clipboard._listen()
    return clipboard
  }

  /** Anything but normal only while a copy command runs. */
  copyType = CopyType.NORMAL
  pasteType = PasteType.NORMAL
  /** The code that a copy button has handed over. */
  copyInfo = ''
  lastCut: ICut | null = null
  readonly uploads: ImageUploads

  constructor(public vorna: Vorna) {
    this.uploads = new ImageUploads(vorna)
  }

  get selection(): Selection {
    return this.vorna.editor.selection
  }
  get scrollPage(): ScrollPage | null {
    return this.vorna.editor.scrollPage
  }

  private _listen() {
    const { eventCenter } = this.vorna
    const own = (handler: (event: Event) => void) => (event: Event) => {
      if (this.vorna.hasFocus()) handler(event)
    }
    const copyOrCut = (event: Event) => {
      // The button of a code block copies without taking the focus.
      const isOwn = this.vorna.hasFocus() || this.copyType === CopyType.COPY_CODE_CONTENT
      if (isOwn && isClipboardEvent(event)) this._copyOrCut(event)
    }
    const paste = own((event) => {
      if (isClipboardEvent(event)) this._paste(event)
    })
    eventCenter.attachDOMEvent(document, 'copy', copyOrCut)
    eventCenter.attachDOMEvent(document, 'cut', copyOrCut)
    // Without selected text the page offers neither command, unless it hears that there is something else.
    for (const name of ['beforecopy', 'beforecut'] as const) {
      eventCenter.attachDOMEvent(document, name, (event) => {
        if (this.vorna.hasFocus() && this.selection.type !== SelectionType.TEXT) event.preventDefault()
      })
    }
    eventCenter.attachDOMEvent(document, 'paste', paste)
  }

  // ---------------------------------------------------------------------------------------------
  // Copy and cut

  getClipboardData(): IClipboardPayload {
    return getClipboardData(this)
  }
  copyHandler(event: ClipboardEvent) {
    writeClipboardData(this, event)
  }
  cutHandler() {
    cutSelection(this.vorna)
  }

  private _copyOrCut(event: ClipboardEvent) {
    event.preventDefault()
    event.stopPropagation()
    this.copyHandler(event)
    if (event.type !== 'cut') return
    if (this.vorna.suggestInitials) {
      this._suggestIntoSelection('', 'cut')
      return
    }
    this.lastCut = cutAsStep(this, event.clipboardData?.getData('text/plain') ?? '', () => this.cutHandler())
  }

  copyAsMarkdown() {
    this.copy(CopyType.COPY_AS_MARKDOWN, this.copyInfo)
  }
  copyAsHtml() {
    this.copy(CopyType.COPY_AS_HTML, this.copyInfo)
  }
  copyAsRich() {
    this.copy(CopyType.COPY_AS_RICH, this.copyInfo)
  }

  /** The page's copy command raises the event before it returns. */
  copy(type: CopyType, text: string) {
    this.copyType = type
    this.copyInfo = text
    document.execCommand('copy')
    this.copyType = CopyType.NORMAL
  }

  // ---------------------------------------------------------------------------------------------
  // Paste

  pasteHandler(event: ClipboardEvent): Promise<void> {
    return pasteSelection(this, event)
  }

  private _paste(event: ClipboardEvent) {
    if (!this.vorna.suggestInitials) return this.pasteHandler(event)
    event.preventDefault()
    event.stopPropagation()
    this._suggestIntoSelection(event.clipboardData?.getData('text/plain') ?? '', 'paste')
  }

  async pasteAsPlainText() {
    const place = new KeptSelection(this.vorna)
    try {
      const text = await this._readClipboardText()
      if (this.vorna.suggestInitials) place.edit(() => this._suggestIntoSelection(text, 'paste'))
      else if (text) await pastePlainText(this, text, place)
    } finally {
      place.release()
    }
  }

  private async _readClipboardText(): Promise<string> {
    const { clipboardText } = this.vorna.options
    try {
      return clipboardText ? await clipboardText() : await navigator.clipboard.readText()
    } catch {
      // Without permission there is nothing to paste.
      return ''
    }
  }

  /** A path or a data address. */
  async pasteImage(source: string) {
    if (this.vorna.suggestInitials) this.vorna.eventCenter.emit('suggest-blocked', 'paste')
    else await pasteImageSrc(this, source)
  }

  /** One line within one text is recorded as a review mark; anything else is refused. */
  private _suggestIntoSelection(inserted: string, reason: SuggestBlockedReason) {
    const text = inserted.replace(/\r\n?/g, '\n').replace(/\n$/, '')
    const selection = this.selection.getSelection()
    if (!selection?.isSelectionInSameBlock || text.includes('\n')) {
      this.vorna.eventCenter.emit('suggest-blocked', reason)
      return
    }
    const { anchor, focus } = selection
    const from = Math.min(anchor.offset, focus.offset)
    const to = Math.max(anchor.offset, focus.offset)
    if (from < to || text) anchor.block.suggestReplace(from, to, text)
  }
}
