import { isFormat } from '../block/base/breakText'
import type { ScrollPage } from '../block/scrollPage'
import type { Selection } from '../selection'
import { CopyType, PasteType, type SuggestBlockedReason } from '../types'
import { isClipboardEvent, isInputEvent, isKeyboardEvent } from '../utils'
import type { Vorna } from '../vorna'
import { getClipboardData, type IClipboardPayload, writeClipboardData } from './copy'
import { cutSelection } from './cut'
import { deleteTableSelection } from './cutCells'
import { pasteImageSrc } from './imagePaste'
import { ImageUploads } from './imageUploads'
import { replaceRange } from './joinText'
import { pastePlainText, pasteSelection } from './paste'
import { type ICut, noteCut } from './pasteBack'

/** Keys that move, select or ask for something, those that only modify others, and those that nobody can name. */
const QUIET_KEYS =
  /^$|Unidentified|Alt|Option|Meta|Shift|CapsLock|Arrow|^(?:Control|ContextMenu|PrintScreen|NumLock|ScrollLock|Fn\w*)$|^(?:Audio|Media|Launch|Browser|Brightness)/

/** Whether a key that is pressed over several blocks takes them away. */
export function shouldCrossBlockCut(key: string, isMetaHeld: boolean, isCtrlHeld: boolean): boolean {
  return !QUIET_KEYS.test(key) && !isMetaHeld && !isCtrlHeld
}

const isDeletion = (key: string) => key === 'Backspace' || key === 'Delete'

/**
 * Owns the page's clipboard events and the keys over a selection that spans blocks, for as long as the engine
 * has the focus. Other fields of the window keep the platform's behaviour.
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
    const { eventCenter, domNode } = this.vorna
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
    const keydown = own((event) => {
      if (isKeyboardEvent(event)) this._keydown(event)
    })
    eventCenter.attachDOMEvent(document, 'copy', copyOrCut)
    eventCenter.attachDOMEvent(document, 'cut', copyOrCut)
    eventCenter.attachDOMEvent(document, 'paste', paste)
    eventCenter.attachDOMEvent(document, 'keydown', keydown)
    eventCenter.attachDOMEvent(domNode, 'beforeinput', (event) => this._beforeInput(event))
    eventCenter.attachDOMEvent(domNode, 'compositionstart', () => this._beforeComposition())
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
    cutSelection(this)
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
    this._cutAsStep()
    this.lastCut = noteCut(this, event.clipboardData?.getData('text/plain') ?? '')
  }

  private _cutAsStep() {
    this.vorna.editor.history.asOneStep(() => this.cutHandler())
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
    const text = await this._readClipboardText()
    if (this.vorna.suggestInitials) this._suggestIntoSelection(text, 'paste')
    else if (text) await pastePlainText(this, text)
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

  // ---------------------------------------------------------------------------------------------
  // Keys and input over more than one text, which no content can handle

  private get _isSpanning(): boolean {
    return this.selection.getSelection()?.isSelectionInSameBlock === false
  }

  private _keydown(event: KeyboardEvent) {
    const { key, metaKey, ctrlKey } = event
    const hasCells = this.selection.table.hasSelection
    const isSpanning = !hasCells && this._isSpanning
    if (!hasCells && !isSpanning) return

    const isCutting = isDeletion(key) || (shouldCrossBlockCut(key, metaKey, ctrlKey) && !isExtending(event))
    if (this.vorna.suggestInitials) {
      if (!isCutting) return
      event.preventDefault()
      this.vorna.eventCenter.emit('suggest-blocked', 'cross-paragraph')
    } else if (hasCells) {
      if (!isDeletion(key) || metaKey) return
      event.preventDefault()
      this.vorna.editor.history.asOneStep(() => deleteTableSelection(this))
    } else if (isCutting) {
      this._typeOver(event)
    }
  }

  private _typeOver(event: KeyboardEvent) {
    const { key } = event
    if (key === 'Enter') {
      event.preventDefault()
      this._breakOver(event)
      return
    }
    this._cutAsStep()
    // Tab would leave the editor.
    if (isDeletion(key) || key === 'Tab') event.preventDefault()
    // A character, or what an input method will make of the key.
    else if (key.length === 1 || key === 'Process' || key === 'Dead') this.vorna.editor.history.continueStep()
  }

  /** Enter joins what is left and splits it again; with Shift it only joins. */
  private _breakOver(event: KeyboardEvent) {
    this.vorna.editor.history.asOneStep(() => {
      this.cutHandler()
      const content = this.vorna.editor.activeContentBlock
      if (!event.shiftKey && content && isFormat(content)) content.enterHandler(event)
    })
  }

  /** Dictation, character pickers and editing commands come without a key. */
  private _beforeInput(event: Event) {
    if (!isInputEvent(event) || !event.cancelable || this.vorna.suggestInitials || !this._isSpanning) return
    event.preventDefault()
    const { inputType } = event
    const text = event.data ?? event.dataTransfer?.getData('text/plain') ?? ''
    if (/^insert(?:Text|ReplacementText|FromYank)$/.test(inputType)) {
      this.vorna.editor.history.asOneStep(() => this.replaceSelection(text))
    } else if (/^delete(?!ByDrag)|^insert(?:Paragraph|LineBreak)$/.test(inputType)) {
      this._cutAsStep()
    }
  }

  /** Puts text where the selection is, whatever that spans. */
  replaceSelection(text: string) {
    if (this._isSpanning) this.cutHandler()
    const content = this.vorna.editor.activeContentBlock
    const cursor = content?.getCursor()
    if (content && cursor) replaceRange(content, cursor.start.offset, cursor.end.offset, text)
  }

  /** What an input method composes cannot be cancelled. */
  private _beforeComposition() {
    const selection = this.selection.getSelection()
    if (!selection || selection.isSelectionInSameBlock) return
    const { focus } = selection
    if (this.vorna.suggestInitials) {
      focus.block.setCursor(focus.offset, focus.offset)
      this.vorna.eventCenter.emit('suggest-blocked', 'cross-paragraph')
    } else {
      this._cutAsStep()
      this.vorna.editor.history.continueStep()
    }
  }
}

/** With Shift these select more or less, and take nothing away. */
function isExtending({ key, shiftKey }: KeyboardEvent): boolean {
  return shiftKey && /^(?:Home|End|Page(?:Up|Down))$/.test(key)
}
