import type { IBlockState } from '../types'

/** The blocks whose text is Markdown. All others show theirs as it is written. */
export const FORMATTED_BLOCKS: ReadonlySet<IBlockState['name']> = new Set([
  'paragraph',
  'atx-heading',
  'setext-heading',
  'table.cell',
])
