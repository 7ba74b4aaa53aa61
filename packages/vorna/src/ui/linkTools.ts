import { ExternalLink, Unlink } from 'lucide'
import type { Content } from '../block/base/content'
import { Format } from '../block/base/format'
import { CLASS_NAMES } from '../config'
import type { ILinkInfo } from '../events'
import type { Vorna } from '../vorna'
import { BaseBar, type IBarButton } from './baseBar'

interface ILinkToolsOptions {
  /** Opens the link. */
  jumpClick?: (link: ILinkInfo | null) => void
}

const SELECTED = `.${CLASS_NAMES.VN_INLINE_IMAGE_SELECTED}`

const UNLINK: IBarButton = { type: 'unlink', icon: Unlink, label: 'Remove link', title: '' }
const JUMP: IBarButton = { type: 'jump', icon: ExternalLink, label: 'Open link', title: '' }

/** Milliseconds for the pointer to get from the link to the bar. */
const HIDE_DELAY = 500

/** The bar under the link on which the pointer rests. */
export class LinkTools extends BaseBar {
  static pluginName = 'linkTools'

  private _linkInfo: ILinkInfo | null = null
  private _linkBlock: Content | null = null
  private _jumpClick: ILinkToolsOptions['jumpClick']

  constructor(vorna: Vorna, { jumpClick }: ILinkToolsOptions = {}) {
    super(vorna, 'vn-link-tools', { placement: 'bottom', offsetOptions: 5 })
    this._jumpClick = jumpClick
    this.vorna.eventCenter.subscribe('vorna-link-tools', (event) => {
      if (event.reference === null) return this.later(() => this.hide(), HIDE_DELAY)
      const { reference, linkInfo, block } = event
      const isNew = !this.status || block !== this._linkBlock || linkInfo.range?.start !== this._linkInfo?.range?.start
      this._linkInfo = linkInfo
      this._linkBlock = block
      this.later(() => {
        // A tap is a click too, after which the link is drawn anew. A picture that was clicked has tools of its own.
        const isGone = reference instanceof Element && (!reference.isConnected || reference.querySelector(SELECTED))
        if (isGone) return this.hide()
        this.show(reference)
        this.draw(linkInfo.href ? [UNLINK, JUMP] : [UNLINK])
        if (isNew) this.letMouseThrough()
      })
    })
    this.stayUnderPointer()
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
}
