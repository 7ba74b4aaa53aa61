/*
 * Brings the block classes together in one table and puts them into the registry, from which
 * blocks fetch each other by name. The registry takes only a type from here, so importing it loads
 * none of these classes. Until the function has run, a lookup by name finds nothing.
 */
import { BlockQuote } from './commonMark/blockQuote'
import { BulletList } from './commonMark/bulletList'
import { Code } from './commonMark/code'
import { CodeBlock } from './commonMark/codeBlock'
import { AtxHeading, SetextHeading } from './commonMark/heading'
import { HeadingCopyLink } from './commonMark/headingCopyLink'
import { HTMLBlock, HTMLContainer, HTMLPreview } from './commonMark/html'
import { ListItem } from './commonMark/listItem'
import { OrderList } from './commonMark/orderList'
import { Paragraph } from './commonMark/paragraph'
import { ThematicBreak } from './commonMark/thematicBreak'
import { AtxHeadingContent } from './content/atxHeadingContent'
import { CodeBlockContent } from './content/codeBlockContent'
import { LangInputContent } from './content/langInputContent'
import { ParagraphContent } from './content/paragraphContent'
import { SetextHeadingContent } from './content/setextHeadingContent'
import { TableCellContent } from './content/tableCellContent'
import { ThematicBreakContent } from './content/thematicBreakContent'
import { Frontmatter } from './extra/frontmatter'
import { DiagramBlock, DiagramContainer, DiagramPreview } from './gfm/diagram'
import { Footnote } from './gfm/footnote'
import { MathBlock, MathContainer, MathPreview } from './gfm/math'
import { Table } from './gfm/table'
import { TableBodyCell } from './gfm/tableBodyCell'
import { TableInner } from './gfm/tableInner'
import { TableRow } from './gfm/tableRow'
import { TaskList } from './gfm/taskList'
import { TaskListCheckbox } from './gfm/taskListCheckbox'
import { TaskListItem } from './gfm/taskListItem'
import type { BlockName } from './kinds'
import { type IBlockClass, register } from './registry'
import { ScrollPage } from './scrollPage'

/** Under the name that each class declares. */
const BLOCK_CLASSES = {
  scrollpage: ScrollPage,
  paragraph: Paragraph,
  'paragraph.content': ParagraphContent,
  'atx-heading': AtxHeading,
  'atxheading.content': AtxHeadingContent,
  'setext-heading': SetextHeading,
  'setextheading.content': SetextHeadingContent,
  'heading-copy-link': HeadingCopyLink,
  'block-quote': BlockQuote,
  'thematic-break': ThematicBreak,
  'thematicbreak.content': ThematicBreakContent,
  'code-block': CodeBlock,
  code: Code,
  'language-input': LangInputContent,
  'codeblock.content': CodeBlockContent,
  'order-list': OrderList,
  'list-item': ListItem,
  'bullet-list': BulletList,
  'task-list': TaskList,
  'task-list-item': TaskListItem,
  'task-list-checkbox': TaskListCheckbox,
  table: Table,
  'table.inner': TableInner,
  'table.row': TableRow,
  'table.cell': TableBodyCell,
  'table.cell.content': TableCellContent,
  'html-block': HTMLBlock,
  'html-container': HTMLContainer,
  'html-preview': HTMLPreview,
  'math-block': MathBlock,
  'math-container': MathContainer,
  'math-preview': MathPreview,
  frontmatter: Frontmatter,
  diagram: DiagramBlock,
  'diagram-container': DiagramContainer,
  'diagram-preview': DiagramPreview,
  footnote: Footnote,
}

/**
 * Gives `loadBlock` its exact result: for 'task-list-checkbox' the class TaskListCheckbox. A key
 * must equal the `blockName` of its class, because registration goes by the latter; with two
 * different names, a lookup by the key would compile and find nothing.
 */
export type BlockClasses = typeof BLOCK_CLASSES
/**
 * The block itself instead of its class: for 'task-list' a TaskList.
 */
export type BlockOf<K extends keyof BlockClasses> = InstanceType<BlockClasses[K]>

/** Every engine calls this when it starts; the registry is one for the page. */
export function registerBlocks() {
  // The annotation makes the compiler ask for a class for each name in `KINDS`: without the entry
  // `footnote` this line would fail. Further entries, such as 'table.inner', are allowed.
  const classes: Readonly<Record<BlockName, IBlockClass>> = BLOCK_CLASSES
  // The narrower type takes nothing away at run time, so inner parts such as 'task-list-checkbox'
  // are registered too. A second call sets the same classes again and does no harm.
  for (const blockClass of Object.values(classes)) register(blockClass)
}
