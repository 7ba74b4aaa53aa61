/** The engine's floating tools, in the order in which they are made. They belong to the page, not to one engine. */
import {
  CodeBlockLanguageSelector,
  EmojiSelector,
  FootnoteTool,
  type ILinkInfo,
  ImageEditTool,
  ImagePathPicker,
  ImageResizeBar,
  ImageToolBar,
  InlineFormatToolbar,
  type IUiPlugin,
  LinkTools,
  ParagraphFrontButton,
  ParagraphFrontMenu,
  ParagraphQuickInsertMenu,
  PreviewToolBar,
  ReviewTools,
  TableColumnToolbar,
  TableDragBar,
  TablePicker,
  TableRowColumMenu,
  Vorna,
} from 'vorna'
import { useEditorStore } from '../../store/editor'
import { vornaImageAction } from './images/imageAction'
import { imagePathAutoComplete, imagePathPicker } from './images/imagePaths'

interface Tool {
  plugin: IUiPlugin
  options?: Record<string, unknown>
}

function jumpClick(link: ILinkInfo | null): void {
  if (link) useEditorStore().FORMAT_LINK_CLICK({ data: { href: link.href }, dirname: globalThis.DIRNAME })
}

/** Options may reach the stores, but nothing of a view: that can be gone. */
const TOOLS: readonly Tool[] = [
  { plugin: TablePicker },
  { plugin: ParagraphQuickInsertMenu },
  { plugin: CodeBlockLanguageSelector },
  { plugin: EmojiSelector },
  { plugin: ImagePathPicker },
  { plugin: ImageEditTool, options: { imageAction: vornaImageAction, imagePathPicker, imagePathAutoComplete } },
  { plugin: ImageResizeBar },
  { plugin: ImageToolBar },
  { plugin: InlineFormatToolbar },
  { plugin: ParagraphFrontButton },
  { plugin: ParagraphFrontMenu },
  { plugin: PreviewToolBar },
  { plugin: LinkTools, options: { jumpClick } },
  { plugin: ReviewTools },
  { plugin: FootnoteTool },
  { plugin: TableColumnToolbar },
  { plugin: TableDragBar },
  { plugin: TableRowColumMenu },
]

let areRegistered = false

/** Before the page's first engine. */
export function registerTools(): void {
  if (areRegistered) return
  areRegistered = true
  for (const { plugin, options } of TOOLS) Vorna.use(plugin, options)
}
