import type { Content } from '../block/base/content'
import { isWin, URL_REG } from '../config'
import { h } from '../inlineRenderer/elements'
import { escapeImagePath, imageText, readImageText } from '../inlineRenderer/imageSource'
import { besideImage, isInPlace } from '../selection/imageSelection'
import type { ISelectedImage } from '../selection/types'
import type { IImagePath, IImageSource, IVornaOptions } from '../types'
import { namespace } from '../utils'
import type { Vorna } from '../vorna'
import { BaseFloat } from './baseFloat'
import { ImagePathPicker } from './imagePathPicker'
import { putInPlace } from './inlineEdits'

const debug = namespace('imageEditTool:')

interface IImageEditOptions {
  /** Stores a picture and answers the source to write. */
  imageAction?: IVornaOptions['imageAction']
  /** The host's dialog for picture files; empty when nothing was chosen. */
  imagePathPicker?: () => Promise<string>
  /** What the host offers for a path that is being typed. */
  imagePathAutoComplete?: (src: string) => Promise<IImagePath[]>
}

const TABS = [
  { label: 'Select', value: 'select' },
  { label: 'Embed link', value: 'link' },
] as const

const PLACEHOLDERS: Readonly<Record<keyof IImageSource, string>> = {
  alt: 'Alt text',
  src: 'Image link or local path',
  title: 'Image title',
}

/** Milliseconds for which a second Enter is taken as a double press and not as a new line of the text. */
const DOUBLE_PRESS = 500

/** A file address as the path that people know. */
function withoutFileProtocol(src: string): string {
  return src.replace(isWin ? /^file:\/\/\/?/ : /^file:\/\//, '')
}

/** The panel for the source of a picture: an address, a path, or a file that is chosen. */
export class ImageEditTool extends BaseFloat {
  static pluginName = 'imageSelector'

  override capturesContentKeydown = true
  private _host: IImageEditOptions
  private _state: IImageSource = { alt: '', src: '', title: '' }
  private _tab: (typeof TABS)[number]['value'] = 'link'
  private _isFullMode = false
  private _image: ISelectedImage | null = null
  /** The path that was chosen last, as the disk has it. */
  private _chosenPath = ''
  /** Of the last question for paths: answers to older ones come too late. */
  private _query = 0
  private _panel = document.createElement('div')
  private _returning: ReturnType<typeof setTimeout> | undefined
  /** Where a picture was written: the characters behind it stay while its source is replaced. */
  private _written: { block: Content; rest: number } | null = null

  constructor(vorna: Vorna, options: IImageEditOptions = {}) {
    super(vorna, 'vn-image-selector', { placement: 'bottom', offsetOptions: 0 })
    this._host = options
    this.floatBox.classList.add('vn-image-selector-wrapper')
    this.container.append(this._panel)
    this.vorna.eventCenter.subscribe('vorna-image-selector', (event) => {
      if (event.reference === null) return this.hide()
      if (this.vorna.suggestInitials) return
      const { block, imageInfo, reference } = event
      const { src = '', alt = '', title = '' }: Record<string, string | undefined> = imageInfo.token.attrs
      this._image = { ...imageInfo, block }
      this._chosenPath = ''
      this._state = { alt: readImageText(alt), src: withoutFileProtocol(src), title: readImageText(title) }
      clearTimeout(this._returning)
      // A click on a picture makes no caret: whoever leaves it unchanged writes on beside it.
      this.vorna.editor.selection.keepPlace(block, imageInfo.token.range.end)
      // Those of another picture: a click on this one closes nothing.
      this.vorna.hideAllFloatTools()
      this.show(reference)
      this._render()
      this._takeFocus()
    })
    this.container.addEventListener('keydown', (event) => this._keydown(event))
  }

  private _field(name: string): HTMLInputElement | null {
    return this._panel.querySelector<HTMLInputElement>(`input.${name}`)
  }

  private _takeFocus() {
    const source = this._field('src')
    if (source) source.select()
    else this._panel.querySelector('button')?.focus()
  }

  private _render() {
    this._panel.replaceChildren(this._drawHeader(), this._tab === 'link' ? this._drawLink() : this._drawSelect())
  }

  private _drawHeader(): HTMLElement {
    const items = TABS.map(({ label, value }) => {
      const isActive = value === this._tab
      const tab = h('span', [], [this.vorna.i18n.t(label)], {
        role: 'tab',
        tabindex: 0,
        'aria-selected': String(isActive),
      })
      tab.addEventListener('click', () => {
        this._tab = value
        this._render()
        this._takeFocus()
      })
      return h('li', [isActive ? 'active' : ''], [tab], { role: 'presentation' })
    })
    return h('ul', ['header'], items, { role: 'tablist', 'aria-label': this.vorna.i18n.t('Edit Image') })
  }

  private _drawSelect(): HTMLElement {
    const { i18n } = this.vorna
    const choose = h('button', ['role-button', 'select'], [i18n.t('Choose Image')], { type: 'button' })
    choose.addEventListener('click', () => this._chooseFile())
    const hint = h('span', ['description'], [i18n.t('Choose image from your computer.')])
    return h('div', ['image-select-body'], [choose, hint])
  }

  private _drawLink(): HTMLElement {
    const { i18n } = this.vorna
    const names = this._isFullMode ? (['alt', 'src', 'title'] as const) : (['src'] as const)
    const fields = names.map((name) => this._drawField(name))
    const embed = h('button', ['role-button', 'link'], [i18n.t('Embed Image')], { type: 'button' })
    embed.addEventListener('click', () => this._confirm(this._state))
    const mode = h('a', [], [i18n.t(this._isFullMode ? 'simple mode' : 'full mode')], { role: 'button', tabindex: 0 })
    mode.addEventListener('click', () => {
      this._isFullMode = !this._isFullMode
      this._render()
      this._field('src')?.focus()
    })
    const hint = h('span', ['description'], [`${i18n.t('Paste web image or local image path. Use')} `, mode, '.'])
    return h('div', ['image-select-body'], [h('div', ['input-container'], fields), embed, hint])
  }

  private _drawField(name: keyof IImageSource): HTMLElement {
    const placeholder = this.vorna.i18n.t(PLACEHOLDERS[name])
    const field = document.createElement('input')
    field.className = name
    field.value = this._state[name]
    Object.assign(field, { placeholder, ariaLabel: placeholder, spellcheck: false, autocomplete: 'off' })
    field.addEventListener('input', () => {
      if (!this.status) return
      this._state[name] = field.value
      if (name === 'src') this._complete()
    })
    return field
  }

  // ---------------------------------------------------------------------------------------------
  // Keys while the focus is in the panel

  private _keydown(event: KeyboardEvent) {
    if (event.isComposing) return
    if (!this.status) return this._keydownAfterwards(event)
    const { target, key } = event
    const picker = this._openPicker()
    if (key === 'Escape') {
      if (picker) picker.hide()
      else this._leave()
    } else if (picker && target === this._field('src') && picker.keydownHandler(event)) {
      // It was the list's.
    } else if ((key === 'Enter' || key === ' ') && target instanceof HTMLElement && target.matches('[role]')) {
      target.click()
    } else if (key === 'Enter' && target instanceof HTMLInputElement) {
      this._confirm(this._state, true)
    } else return
    event.preventDefault()
    event.stopPropagation()
  }

  /** The panel is closed, but the focus is still in it. */
  private _keydownAfterwards(event: KeyboardEvent) {
    if (event.key === 'Enter') event.preventDefault()
    else this._returnFocus()
  }

  /** Behind the picture that was written, or to where the caret was. */
  private _returnFocus() {
    clearTimeout(this._returning)
    const written = this._written
    this._written = null
    const hasFocus = this.container.contains(document.activeElement)
    this.floatBox.inert = true
    if (!hasFocus) return
    if (!written?.block.outMostBlock) {
      // Whoever writes on does so beside the picture.
      this.vorna.editor.selection.clearImage()
      return this.vorna.focus()
    }
    const offset = written.block.text.length - written.rest
    this.vorna.domNode.focus({ preventScroll: true })
    written.block.setCursor(offset, offset, true)
  }

  private _leave() {
    this.hide()
    this._returnFocus()
  }

  // ---------------------------------------------------------------------------------------------
  // Paths

  private _openPicker(): ImagePathPicker | undefined {
    return [...this.vorna.ui.shownFloat].find((tool) => tool instanceof ImagePathPicker)
  }

  private async _complete() {
    const { imagePathAutoComplete } = this._host
    if (!imagePathAutoComplete) return
    const query = ++this._query
    const { src } = this._state
    const list = src ? await imagePathAutoComplete(src) : []
    const reference = this._field('src')
    if (query !== this._query || !this.status || !reference) return
    this.vorna.eventCenter.emit('vorna-image-picker', { reference, list, cb: ({ text }) => this._completeWith(text) })
  }

  private _completeWith(text: string) {
    const field = this._field('src')
    if (!field) return
    field.value = field.value.replace(/[^/\\]*$/, () => text)
    this._state.src = field.value
    this._chosenPath = field.value
    field.focus()
    field.setSelectionRange(field.value.length, field.value.length)
    // A folder shows what it holds.
    if (/[/\\]$/.test(text)) this._complete()
  }

  private async _chooseFile() {
    const { imagePathPicker } = this._host
    if (!imagePathPicker) {
      debug.warn('You need to add a imagePathPicker option')
      return
    }
    const { _image: image, _state: state } = this
    const src = await imagePathPicker()
    this._chosenPath = src
    // Meanwhile another picture may be edited here.
    if (image === this._image) this._confirm({ ...state, src })
  }

  // ---------------------------------------------------------------------------------------------
  // The text

  private _confirm(source: IImageSource, isByKey = false) {
    const { _image: image } = this
    this._image = null
    this.hide()
    if (image && source.src && isInPlace(image)) this._write(image, { ...source })
    if (!isByKey) return this._returnFocus()
    this.floatBox.inert = false
    this._returning = setTimeout(() => this._returnFocus(), DOUBLE_PRESS)
  }

  private _write({ block, token }: ISelectedImage, source: IImageSource) {
    const { editor } = this.vorna
    const attrs: Record<string, string | undefined> = token.attrs
    this._written = { block, rest: block.text.length - besideImage(block, token).end }
    const write = (text: string) => editor.history.asOneStep(() => putInPlace(block, token.range, text))
    // What was typed may be encoded; what was chosen, or where the host has stored it, is the path of a file.
    const typed = source.src === this._chosenPath ? '' : source.src
    const textOf = (image: IImageSource) =>
      imageText(token, image.src === typed ? image : { ...image, src: escapeImagePath(image.src) })
    const imageAction = this._host.imageAction
    if (imageAction && !URL_REG.test(source.src)) editor.clipboard.uploads.add(source, write, { imageAction, textOf })
    else if ((['alt', 'src', 'title'] as const).some((name) => source[name] !== (attrs[name] ?? '')))
      write(textOf(source))
  }

  override hide() {
    this._query++
    this._openPicker()?.hide()
    super.hide()
  }

  override destroy() {
    clearTimeout(this._returning)
    super.destroy()
  }
}
