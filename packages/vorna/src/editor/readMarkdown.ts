import { MarkdownToState } from '../state/markdownToState'
import type { IBlockState } from '../types'
import type { Vorna } from '../vorna'

/** Reads a piece of Markdown as the document is read. Front matter exists only at the start of the document. */
export function readMarkdown({ options }: Vorna, markdown: string, isAtStart = false): IBlockState[] {
  // Front matter ends with a whole line.
  const text = isAtStart && !markdown.endsWith('\n') ? `${markdown}\n` : markdown
  const reader = new MarkdownToState({ ...options, frontMatter: options.frontMatter && isAtStart })
  return reader.generate(text.toWellFormed())
}
