/** What the tools write into a text: the names of emoji, links and pictures. */
import type { Content } from '../block/base/content'
import type { Format } from '../block/base/format'
import { emptiedFormats, syntaxOf, tokensAround } from '../block/base/formatText'
import { changedImageTag, imageText } from '../inlineRenderer/imageSource'
import type { IImageInfo, IImageSource, IRange } from '../types'

/** The caret is in a tool, or nowhere. */
export function putInPlace(content: Content, range: IRange, text: string) {
  content.text = content.changed(range, content.read(text), { isWritten: true }).text
  content.update()
}

/** Gives the shortcode at the caret another name. */
export function setEmoji(content: Format, name: string) {
  const { anchor } = content.selection
  const token = anchor && content._checkCursorInTokenType(content.text, anchor.offset, 'emoji')
  if (token) content.replace(token.range, `:${name}:`)
}

/** What is between its markers stays as it is written: pictures and formulas too. */
export function unlink(content: Format, range: IRange, text: string) {
  const tokens = tokensAround(content.inlineRenderer.tokensOf(content), range.start, range.end)
  const link = tokens.find(({ type, range: { start } }) => start === range.start && /link$|^html_tag$/.test(type))
  const [opening, closing] = link ? syntaxOf(link) : []
  const inside = opening && closing ? content.text.slice(opening.end, closing.start) : text
  content.replace(range, inside)
  content.vorna.eventCenter.emit('vorna-link-tools', { reference: null })
}

export function replaceImage(content: Format, { token }: IImageInfo, source: Partial<IImageSource>) {
  putInPlace(content, token.range, imageText(token, { alt: '', src: '', title: '', ...source }))
}

/** Changes one attribute of an "img" tag, and selects the image again. */
export function updateImage(content: Format, { token }: IImageInfo, attribute: string, value: string) {
  const changes: Record<string, string> = { [attribute]: value }
  if (attribute === 'width' && token.type !== 'image') changes.height = heightAt(value, token)
  putInPlace(content, token.range, changedImageTag(token, changes))
  content.domNode.querySelector<HTMLElement>(`.vn-inline-image[id$="_${token.range.start}"] img`)?.click()
}

/** A height that is written goes along with the width; one that stood alone would squeeze the picture. */
function heightAt(width: string, { attrs }: IImageInfo['token']): string {
  const { width: before, height }: Record<string, string | undefined> = attrs
  return before && height ? String(Math.round((Number(height) * Number(width)) / Number(before))) : ''
}

export function deleteImage(content: Format, { token }: IImageInfo) {
  // A link without words would stay behind, and nobody would see it.
  const [outermost = token] = emptiedFormats(content.inlineRenderer.tokensOf(content), token.range)
  content.replace(outermost.range, '')
  const { eventCenter } = content.vorna
  eventCenter.emit('vorna-transformer', { reference: null })
  eventCenter.emit('vorna-image-toolbar', { reference: null })
}
