/*
 * Holds the state each kind of block starts from, and picks the language and delimiter style of
 * front matter. `emptyState` is the way to get one for use: it clones the constant, and callers
 * spread their own `meta` or `text` over the result.
 */
import type { IBlockState, IFrontmatterState, IListItemState, IParagraphState, ITableCellState } from '../types'

/**
 * These three objects stand in several entries at once: writing to one in place would change, for
 * example, paragraphs, quotes and lists together.
 */
const paragraph: IParagraphState = { name: 'paragraph', text: '' }
const cell: ITableCellState = { name: 'table.cell', meta: { align: 'none' }, text: '' }
const item: IListItemState = { name: 'list-item', children: [paragraph] }

/** What each new block begins as. Shared: take a copy with `emptyState`. */
export const emptyStates = {
  paragraph,
  'thematic-break': { name: 'thematic-break', text: '---' },
  frontmatter: { name: 'frontmatter', text: '', meta: { lang: 'yaml', style: '-' } },
  'atx-heading': { name: 'atx-heading', meta: { level: 1 }, text: '# ' },
  table: {
    name: 'table',
    children: [
      { name: 'table.row', children: [cell, cell] },
      { name: 'table.row', children: [cell, cell] },
    ],
  },
  'math-block': { name: 'math-block', text: '', meta: { mathStyle: '' } },
  'html-block': { name: 'html-block', text: '<div>\n\n</div>' },
  'code-block': { name: 'code-block', meta: { type: 'fenced', lang: '' }, text: '' },
  'block-quote': { name: 'block-quote', children: [paragraph] },
  'order-list': { name: 'order-list', meta: { start: 1, loose: true, delimiter: '.' }, children: [item] },
  'bullet-list': { name: 'bullet-list', meta: { marker: '-', loose: false }, children: [item] },
  'task-list': {
    name: 'task-list',
    meta: { marker: '-', loose: false },
    children: [{ name: 'task-list-item', meta: { checked: false }, children: [paragraph] }],
  },
  diagram: { name: 'diagram', text: '', meta: { lang: 'yaml', type: 'mermaid' } },
} as const satisfies { [K in IBlockState['name']]?: Extract<IBlockState, { name: K }> }

export type EmptyStateName = keyof typeof emptyStates

export function emptyState<K extends EmptyStateName>(name: K): Extract<IBlockState, { name: K }> {
  // The clone keeps references that are shared within one state: the four cells of a copied table
  // are one object, so put a new object in place of a cell rather than writing to it.
  return structuredClone<IBlockState>(emptyStates[name] as IBlockState) as Extract<IBlockState, { name: K }>
}

/** The attributes of front matter by its first character. */
export function frontmatterMeta(type: string): IFrontmatterState['meta'] {
  if (type === '+') return { lang: 'toml', style: '+' }
  // The style keeps the character, since JSON has two pairs of delimiters. Whatever matches no
  // case, "-" included, becomes YAML.
  if (type === ';' || type === '{') return { lang: 'json', style: type }
  return { lang: 'yaml', style: '-' }
}
