/*
 * Finds the icon for a kind of block by way of a label. `labelOf` makes the label from a block,
 * adding the level or diagram type where the block's name alone would not settle the icon, and
 * `iconOfLabel` looks it up in `ICONS`.
 */
import {
  ArrowRightLeft,
  Asterisk,
  ChartColumn,
  CodeXml,
  FileSliders,
  Heading1,
  Heading2,
  Heading3,
  Heading4,
  Heading5,
  Heading6,
  type IconNode,
  List,
  ListOrdered,
  ListTodo,
  Minus,
  Network,
  Pilcrow,
  Shapes,
  SquareCode,
  SquareSigma,
  Table,
  TextQuote,
  Workflow,
} from 'lucide'
import type { Parent } from '../block/base/parent'
import type { WritableState } from '../state/siblings'
import type { DiagramType, HeadingLevel } from '../types'

type Label =
  | Exclude<WritableState['name'], 'atx-heading' | 'setext-heading' | 'diagram'>
  | `atx-heading ${HeadingLevel}`
  | `diagram ${DiagramType}`

/**
 * The key type demands an entry for each label, so a new block state or diagram type does not
 * compile until it has an icon here.
 */
const ICONS: Readonly<Record<Label, IconNode>> = {
  paragraph: Pilcrow,
  'thematic-break': Minus,
  frontmatter: FileSliders,
  'atx-heading 1': Heading1,
  'atx-heading 2': Heading2,
  'atx-heading 3': Heading3,
  'atx-heading 4': Heading4,
  'atx-heading 5': Heading5,
  'atx-heading 6': Heading6,
  table: Table,
  'math-block': SquareSigma,
  'html-block': CodeXml,
  'code-block': SquareCode,
  'block-quote': TextQuote,
  'order-list': ListOrdered,
  'bullet-list': List,
  'task-list': ListTodo,
  'diagram vega-lite': ChartColumn,
  'diagram mermaid': Network,
  'diagram plantuml': Shapes,
  'diagram flowchart': Workflow,
  'diagram sequence': ArrowRightLeft,
  footnote: Asterisk,
}

/**
 * Own keys only, so a string such as "toString" is no label and gets the Pilcrow.
 */
const isLabel = (label: string): label is Label => Object.hasOwn(ICONS, label)
export const iconOfLabel = (label: string): IconNode => (isLabel(label) ? ICONS[label] : Pilcrow)

/** The label of what a block is now. */
export function labelOf(block: Parent): string {
  // Both kinds of heading share the labels: a setext heading of level 2 is "atx-heading 2".
  if (block.is('atx-heading') || block.is('setext-heading')) return `atx-heading ${block.meta.level}`
  return block.is('diagram') ? `diagram ${block.meta.type}` : block.blockName
}
