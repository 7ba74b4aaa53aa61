/*
 * Folds a first rule, the paragraphs below it and a closing rule into one front matter block, and
 * answers false before touching the page when the shape does not fit.
 */
import { placeCursorIn } from '../base/breakText'
import { removeRow } from '../base/lists'
import type { Parent } from '../base/parent'
import { emptyState } from '../kinds'
import { createBlock, createParagraph } from '../registry'

const textOf = (block: Parent) => block.firstContentInDescendant()?.text ?? ''

/** Enter behind the second "---" of a document that began with one: what was written in between says something of it. */
export function openTypedFrontMatter(end: Parent): boolean {
  const page = end.parent
  const [first, ...others] = page?.isScrollPage
    ? [...page.children].slice(0, page.offset(end)).filter((block) => block.isParent())
    : []
  const isOpened = first?.is('thematic-break') && [first, end].every((rule) => textOf(rule) === '---')
  // `every` is also true of no paragraphs, hence the length check below. A space must follow the
  // colon before a value: "title: a\ntags:" passes, "title:a" does not.
  const isData = others.every((block) => block.is('paragraph') && /^(?:[\w-]+:(?: .*)?(?:\n|$))+$/.test(textOf(block)))
  if (!isOpened || !isData || others.length === 0) return false
  const meta = { lang: 'yaml', style: '-' } as const
  const text = others.map(textOf).join('\n')
  removeRow(others)
  first.replaceWith(createBlock(end.vorna, { ...emptyState('frontmatter'), meta, text }))
  const next = createParagraph(end.vorna)
  end.replaceWith(next)
  placeCursorIn(next)
  return true
}
