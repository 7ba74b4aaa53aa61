/**
 * What there is to say of each kind of block. A new one begins with its state in `types.ts` and its record here; the
 * compiler then asks for its class (`registerBlocks.ts`) and, unless it holds blocks, for its Markdown
 * (`state/stateToMarkdown.ts`). Blocks in it are quoted unless `state/layout/containers.ts` says otherwise. It is read in
 * `state/markdownToState.ts`, from a token of its own (`state/dialect/tokens.ts`) where the lexer has none for it.
 * Nobody asks how it looks (`style/blocks.css`), nor what it is in copies and exported pages (`state/renderMarkdown.ts`).
 * This is plain data, since documents are read and written outside of a page too.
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
import type { DiagramType, IBlockState, IDiagramState } from '../types'

export type BlockName = IBlockState['name']
type StateOf<K extends BlockName> = Extract<IBlockState, { name: K }>

interface IKind<State> {
  /** What a new one begins as. Shared: take a copy with `emptyState`. */
  empty: State
  /**
   * "words" are Markdown, "source" is shown as it is written, and that of a "drawing" only at the caret. "blocks" can be
   * of every kind.
   */
  holds: 'words' | 'source' | 'drawing' | 'line' | 'blocks' | 'items' | 'rows' | 'cells'
  /** The element by which hosts know what is around the caret. That of a heading tells its level. */
  element: string | null
  /** Beside the block and in menus. Null for parts of other blocks, and where each entry of the menu has its own. */
  icon: IconNode | null
  /** Where and how menus offer it: not at all what is only typed, or comes with the block around it. */
  section: MenuSection | null
  menu: readonly IMenuEntry[]
}

interface IMenuEntry {
  /** In English, by which it is translated. */
  title: string
  subTitle: string
  icon?: IconNode
  /** Behind the kind's name in the label: "atx-heading 2". */
  parameter?: string
  /** What hosts call it when they ask for the block at the caret to become one. */
  command: string
  /** Pressed with Control, or with Command on a Mac. "Alt+" or "Shift+" can stand before the key's code. */
  keys?: string
}

export const MENU_SECTIONS = ['basic blocks', 'headings', 'advanced blocks', 'list blocks', 'diagrams'] as const
type MenuSection = (typeof MENU_SECTIONS)[number]

/** With the language in which its source is coloured. */
const DIAGRAMS: Readonly<Record<DiagramType, { title: string; icon: IconNode; lang: IDiagramState['meta']['lang'] }>> =
  {
    'vega-lite': { title: 'Vega Chart', icon: ChartColumn, lang: 'json' },
    mermaid: { title: 'Mermaid', icon: Network, lang: 'yaml' },
    plantuml: { title: 'Plantuml', icon: Shapes, lang: 'yaml' },
    flowchart: { title: 'Flowchart', icon: Workflow, lang: 'yaml' },
    sequence: { title: 'Sequence', icon: ArrowRightLeft, lang: 'yaml' },
  }
export const isDiagramType = (word: string): word is DiagramType => Object.hasOwn(DIAGRAMS, word)
export const DIAGRAM_TYPE = Object.keys(DIAGRAMS).filter(isDiagramType)
export const diagramMeta = (type: DiagramType): IDiagramState['meta'] => ({ type, lang: DIAGRAMS[type].lang })

const paragraph: StateOf<'paragraph'> = { name: 'paragraph', text: '' }
const cell: StateOf<'table.cell'> = { name: 'table.cell', meta: { align: 'none' }, text: '' }
const row: StateOf<'table.row'> = { name: 'table.row', children: [cell, cell] }
const item: StateOf<'list-item'> = { name: 'list-item', children: [paragraph] }
const task: StateOf<'task-list-item'> = { name: 'task-list-item', meta: { checked: false }, children: [paragraph] }

/** Within their sections, menus show them in this order. */
export const KINDS: { readonly [K in BlockName]: IKind<StateOf<K>> } = {
  paragraph: {
    empty: paragraph,
    holds: 'words',
    element: 'p',
    icon: Pilcrow,
    section: 'basic blocks',
    menu: [{ title: 'Paragraph', subTitle: 'Lorem Ipsum text', command: 'paragraph', keys: 'Digit0' }],
  },
  'thematic-break': {
    empty: { name: 'thematic-break', text: '---' },
    holds: 'line',
    element: 'hr',
    icon: Minus,
    section: 'basic blocks',
    menu: [{ title: 'Horizontal Line', subTitle: '---', command: 'hr', keys: 'Alt+Minus' }],
  },
  frontmatter: {
    empty: { name: 'frontmatter', text: '', meta: { lang: 'yaml', style: '-' } },
    holds: 'source',
    element: 'pre',
    icon: FileSliders,
    section: 'basic blocks',
    menu: [{ title: 'Front Matter', subTitle: '--- Lorem Ipsum ---', command: 'front-matter', keys: 'Alt+KeyY' }],
  },
  'atx-heading': {
    empty: { name: 'atx-heading', meta: { level: 1 }, text: '# ' },
    holds: 'words',
    element: null,
    icon: null,
    section: 'headings',
    menu: [Heading1, Heading2, Heading3, Heading4, Heading5, Heading6].map((icon, index) => ({
      title: `Heading ${index + 1}`,
      subTitle: `${'#'.repeat(index + 1)} Lorem Ipsum...`,
      icon,
      parameter: `${index + 1}`,
      command: `heading ${index + 1}`,
      keys: `Digit${index + 1}`,
    })),
  },
  'setext-heading': {
    empty: { name: 'setext-heading', meta: { level: 1, underline: '===' }, text: '' },
    holds: 'words',
    element: null,
    icon: null,
    section: null,
    menu: [],
  },
  table: {
    empty: { name: 'table', children: [row, row] },
    holds: 'rows',
    element: 'figure',
    icon: Table,
    section: 'advanced blocks',
    menu: [{ title: 'Table Block', subTitle: '|Lorem | Ipsum |', command: 'table', keys: 'Shift+KeyT' }],
  },
  'table.row': { empty: row, holds: 'cells', element: null, icon: null, section: null, menu: [] },
  'table.cell': { empty: cell, holds: 'words', element: null, icon: null, section: null, menu: [] },
  'math-block': {
    empty: { name: 'math-block', text: '', meta: { mathStyle: '' } },
    holds: 'drawing',
    element: 'pre',
    icon: SquareSigma,
    section: 'advanced blocks',
    menu: [{ title: 'Display Math', subTitle: '$$ Lorem Ipsum $$', command: 'mathblock', keys: 'Alt+KeyM' }],
  },
  'html-block': {
    empty: { name: 'html-block', text: '<div>\n\n</div>' },
    holds: 'drawing',
    element: 'pre',
    icon: CodeXml,
    section: 'advanced blocks',
    menu: [{ title: 'HTML Block', subTitle: '<div> Lorem Ipsum </div>', command: 'html', keys: 'Alt+KeyJ' }],
  },
  'code-block': {
    empty: { name: 'code-block', meta: { type: 'fenced', lang: '' }, text: '' },
    holds: 'source',
    element: 'pre',
    icon: SquareCode,
    section: 'advanced blocks',
    menu: [{ title: 'Code Block', subTitle: '```java Lorem Ipsum ```', command: 'pre', keys: 'Alt+KeyC' }],
  },
  'block-quote': {
    empty: { name: 'block-quote', children: [paragraph] },
    holds: 'blocks',
    element: 'blockquote',
    icon: TextQuote,
    section: 'advanced blocks',
    menu: [{ title: 'Quote Block', subTitle: '>Lorem Ipsum ...', command: 'blockquote', keys: 'Alt+KeyQ' }],
  },
  'order-list': {
    empty: { name: 'order-list', meta: { start: 1, loose: true, delimiter: '.' }, children: [item] },
    holds: 'items',
    element: 'ol',
    icon: ListOrdered,
    section: 'list blocks',
    menu: [{ title: 'Order List', subTitle: '1. Lorem Ipsum ...', command: 'ol-order', keys: 'Alt+KeyO' }],
  },
  'bullet-list': {
    empty: { name: 'bullet-list', meta: { marker: '-', loose: false }, children: [item] },
    holds: 'items',
    element: 'ul',
    icon: List,
    section: 'list blocks',
    menu: [{ title: 'Bullet List', subTitle: '- Lorem Ipsum ...', command: 'ul-bullet', keys: 'Alt+KeyU' }],
  },
  'task-list': {
    empty: { name: 'task-list', meta: { marker: '-', loose: false }, children: [task] },
    holds: 'items',
    element: 'ul',
    icon: ListTodo,
    section: 'list blocks',
    menu: [{ title: 'To-do List', subTitle: '- [x] Lorem Ipsum ...', command: 'ul-task', keys: 'Alt+KeyX' }],
  },
  'list-item': { empty: item, holds: 'blocks', element: 'li', icon: null, section: null, menu: [] },
  'task-list-item': { empty: task, holds: 'blocks', element: 'li', icon: null, section: null, menu: [] },
  footnote: {
    empty: { name: 'footnote', meta: { identifier: '' }, children: [paragraph] },
    holds: 'blocks',
    element: null,
    icon: Asterisk,
    section: null,
    menu: [],
  },
  diagram: {
    empty: { name: 'diagram', text: '', meta: diagramMeta('mermaid') },
    holds: 'drawing',
    element: 'figure',
    icon: null,
    section: 'diagrams',
    menu: DIAGRAM_TYPE.map((type) => ({
      title: DIAGRAMS[type].title,
      icon: DIAGRAMS[type].icon,
      subTitle: `By ${type}`,
      parameter: type,
      command: type,
    })),
  },
}

export const isBlockName = (name: string): name is BlockName => Object.hasOwn(KINDS, name)
const BLOCK_NAMES = Object.keys(KINDS).filter(isBlockName)

const blocksWith = (content: IKind<unknown>['holds']): ReadonlySet<string> =>
  new Set(BLOCK_NAMES.filter((name) => KINDS[name].holds === content))
/** The blocks whose text is Markdown. */
export const FORMATTED_BLOCKS = blocksWith('words')
export const DRAWN_BLOCKS = blocksWith('drawing')

export function emptyState<K extends BlockName>(name: K): StateOf<K> {
  return structuredClone(KINDS[name].empty)
}

/** What menus offer, under the labels by which blocks are made: "atx-heading 2", "bullet-list", "diagram mermaid". */
export const OFFERED_BLOCKS = BLOCK_NAMES.flatMap((name) => {
  const { holds, section, menu } = KINDS[name]
  return menu.map((entry) => ({ ...entry, name, holds, section, label: `${name} ${entry.parameter ?? ''}`.trimEnd() }))
})
export const offeredAs = (label: string) => OFFERED_BLOCKS.find((block) => block.label === label)
export const iconOf = (label: string): IconNode =>
  offeredAs(label)?.icon ?? (isBlockName(label) ? KINDS[label].icon : null) ?? Pilcrow
