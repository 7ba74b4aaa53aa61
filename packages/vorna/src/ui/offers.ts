/** What a text asks the tools for. */
import type { Format } from '../block/base/format'
import { notesFrom } from '../block/gfm/footnote'
import { CLASS_NAMES } from '../config'
import { getImageInfo } from '../inlineRenderer/images'
import { getCursorReference, getRectReference } from '../selection/dom'

/** For the shortcode around the caret, if there is one. */
export function offerEmoji(content: Format, offset: number) {
  const emoji = content._checkCursorInTokenType(content.text, offset, 'emoji')
  const reference = emoji && getCursorReference()
  if (emoji?.type !== 'emoji' || !reference) return
  content.vorna.eventCenter.emit('vorna-emoji-picker', { reference, emojiText: emoji.content, block: content })
}

/** For the selected words. */
export function offerFormats(content: Format) {
  const reference = getCursorReference()
  if (reference) content.vorna.eventCenter.emit('vorna-format-picker', { reference, block: content })
}

/** For the reference that was clicked. */
export function offerFootnote(content: Format, target: Element) {
  const reference = getRectReference(target.getBoundingClientRect(), content.domNode)
  const identifier = target.id.replace(/^noteref-/, '')
  content.vorna.eventCenter.emit('vorna-footnote-tool', {
    reference,
    identifier,
    footnotes: notesFrom(content),
    block: content,
  })
}

/** For the image around the caret, which was just made and has no source yet. */
export function offerImageSource(content: Format, caret: number) {
  const images = content.domNode.querySelectorAll<HTMLElement>(`.${CLASS_NAMES.VN_EMPTY_IMAGE}`)
  const wrapper = [...images].find((image) => {
    const { start, end } = getImageInfo(image).token.range
    return start < caret && caret < end
  })
  if (!wrapper) return
  const imageInfo = getImageInfo(wrapper)
  const reference = getRectReference(wrapper.getBoundingClientRect(), content.domNode)
  content.vorna.eventCenter.emit('vorna-image-selector', { block: content, reference, imageInfo })
}
