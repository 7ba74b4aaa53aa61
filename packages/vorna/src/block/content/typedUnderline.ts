import { placeCursorIn } from '../base/breakText'
import type { Format } from '../base/format'
import { createBlock, createParagraph } from '../registry'

/**
 * Enter behind a line of dashes or equals signs that was typed below a title, about as long as that: the two are a heading.
 * Three equals signs mean nothing else, below whatever title.
 */
export function underlineTitle({ parent: line, text: underline, typing, vorna }: Format): boolean {
  const title = line?.prev
  if (typing.continuedAt === null || !title?.is('paragraph') || !/^(?:={3,}|-{4,})$/.test(underline)) return false
  const { text = '' } = title.firstContentInDescendant() ?? {}
  const isAsLong = underline === '===' || Math.abs(text.length - underline.length) <= 2
  if (!text.trim() || text.includes('\n') || !isAsLong) return false
  const level = underline.startsWith('=') ? 1 : 2
  title.replaceWith(createBlock(vorna, { name: 'setext-heading', meta: { level, underline }, text }))
  const next = createParagraph(vorna)
  line?.replaceWith(next)
  placeCursorIn(next)
  return true
}
