import { ExternalLink, Unlink } from 'lucide'
import type { Content } from '../block/base/content'
import { Format } from '../block/base/format'
import { CLASS_NAMES } from '../config'
import type { ILinkInfo } from '../types'
import type { Vorna } from '../vorna'
import { BaseBar, type IBarButton } from './baseBar'
import type { IFloatOptions } from './baseFloat'

interface ILinkToolsOptions extends Partial<IFloatOptions> {
  /** Opens the link. */
  jumpClick?: (link: ILinkInfo | null) => void
}

const DEFAULT_OPTIONS: IFloatOptions = {
  placement: 'bottom',
  offsetOptions: { mainAxis: 5, crossAxis: 0, alignmentAxis: 0 },
}

const SELECTED = `.${CLASS_NAMES.VN_INLINE_IMAGE_SELECTED}`

/** Milliseconds for the pointer to get from the link to the bar. */
const HIDE_DELAY = 500

/** The bar under the link on which the pointer rests. */
export class LinkTools extends BaseBar {
  static pluginName = 'linkTools'

  private _linkInfo: ILinkInfo | null = null
  private _linkBlock: Content | null = null
  private _showTimer: ReturnType<typeof setTimeout> | undefined
  private _hideTimer: ReturnType<typeof setTimeout> | undefined
  private _jumpClick: ILinkToolsOptions['jumpClick']

  constructor(vorna: Vorna, { jumpClick, ...options }: ILinkToolsOptions = {}) {
    super(vorna, 'vn-link-tools', { ...DEFAULT_OPTIONS, ...options })
    this._jumpClick = jumpClick
    this.listen()
  }

  override listen() {
    super.listen()
    this.vorna.eventCenter.subscribe('vorna-link-tools', (event) => {
      clearTimeout(this._showTimer)
      if (event.reference === null) {
        clearTimeout(this._hideTimer)
        this._hideTimer = setTimeout(() => this.hide(), HIDE_DELAY)
        return
      }
      const { reference, linkInfo, block } = event
      const isNew = !this.status || block !== this._linkBlock || linkInfo.range?.start !== this._linkInfo?.range?.start
      this._linkInfo = linkInfo
      this._linkBlock = block
      this._showTimer = setTimeout(() => {
        // A tap is a click too, after which the link is drawn anew. A picture that was clicked has tools of its own.
        const isGone = reference instanceof Element && (!reference.isConnected || reference.querySelector(SELECTED))
        if (isGone) return this.hide()
        this.show(reference)
        const { i18n } = this.vorna
        const unlink = { type: 'unlink', icon: Unlink, label: i18n.t('Remove link'), title: '' }
        const jump = { type: 'jump', icon: ExternalLink, label: i18n.t('Open link'), title: '' }
        this.draw(linkInfo.href ? [unlink, jump] : [unlink])
        if (isNew) this.letMouseThrough()
      })
    })
    this.container.addEventListener('mouseover', () => clearTimeout(this._hideTimer))
    this.container.addEventListener('mouseleave', () => this.hide())
  }

  override selectItem(_event: Event, { type }: IBarButton) {
    const { _linkBlock: block, _linkInfo: link } = this
    if (type === 'jump') this._jumpClick?.(link)
    else if (block instanceof Format && link?.range) {
      const { range, text = '' } = link
      this.vorna.editor.history.asOneStep(() => block.unlink({ range, text }))
    }
    this.hide()
  }

  keydownHandler(event: KeyboardEvent): boolean {
    this.hideOnEditingKey(event)
    return false
  }

  override destroy() {
    clearTimeout(this._showTimer)
    clearTimeout(this._hideTimer)
    super.destroy()
  }
}
