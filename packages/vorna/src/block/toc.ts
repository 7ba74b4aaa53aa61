import { tokenizer, tokensToPlainText } from '../inlineRenderer/tokenizer'
import type { IAtxHeadingState, IBlockState, ISetextHeadingState, ITocEntry } from '../types'
import { getUniqueId } from '../utils/text'
import type { Vorna } from '../vorna'
import type { TreeNode } from './base/treeNode'

type HeadingState = IAtxHeadingState | ISetextHeadingState

const slugs = new WeakMap<TreeNode, string>()
/** The table is read after every change, and hardly ever has a heading changed. */
const readings = new WeakMap<TreeNode, { source: string; content: string; githubSlug: string }>()

/**
 * The top-level headings, in order: headings in quotes, lists and footnotes are not listed. `slug` is the key
 * of the live block; `githubSlug` is what a link to the heading reads, and not unique.
 */
export function getTOC(vorna: Vorna): ITocEntry[] {
  const entries: ITocEntry[] = []
  const { scrollPage } = vorna.editor
  if (!scrollPage) return entries
  const { superSubScript, footnote } = vorna.options
  const { children } = scrollPage
  for (let block = children.head; block; block = children.after(block)) {
    if (!block.blockName.endsWith('-heading')) continue
    const heading = block.peekState()
    if (!isHeading(heading)) continue
    const { content, githubSlug } = read(block, heading, { superSubScript, footnote })
    entries.push({ content, lvl: heading.meta.level, slug: stableSlug(block), githubSlug })
  }
  return entries
}

function isHeading(state: IBlockState): state is HeadingState {
  return state.name === 'atx-heading' || state.name === 'setext-heading'
}

function read(block: TreeNode, { name, text }: HeadingState, options: { superSubScript: boolean; footnote: boolean }) {
  const source = (name === 'atx-heading' ? text.replace(/^\s*#{1,6}\s+/, '') : text).trim()
  const known = readings.get(block)
  if (known?.source === source) return known
  const content = tokensToPlainText(tokenizer(source, { hasBeginRules: false, options })).trim()
  const reading = { source, content, githubSlug: generateGithubSlug(content) }
  readings.set(block, reading)
  return reading
}

/** The heading's key: the same for as long as the live block lives. */
export function stableSlug(heading: TreeNode): string {
  const slug = slugs.get(heading) ?? getUniqueId()
  slugs.set(heading, slug)
  return slug
}

/** The anchor that GitHub gives a heading of this text. Only ASCII letters survive. */
export function generateGithubSlug(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_\s-]/g, '')
    .replace(/\s+/g, '-')
    .replace(/-+/g, '-')
}
