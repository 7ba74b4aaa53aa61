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

/** By the label that menus give the block. */
const ICONS: Readonly<Record<string, IconNode>> = {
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

export const iconOfLabel = (label: string): IconNode => ICONS[label] ?? Pilcrow

/** The label of what a block is now. */
export function labelOf(block: Parent): string {
  if (block.is('atx-heading') || block.is('setext-heading')) return `atx-heading ${block.meta.level}`
  return block.is('diagram') ? `diagram ${block.meta.type}` : block.blockName
}
