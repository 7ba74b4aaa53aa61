/** The engine's floating tools, in the order in which they are made. They belong to the page, not to one engine. */
import {
  InlineFormatToolbar,
  type IUiPlugin,
  ParagraphFrontButton,
  ParagraphFrontMenu,
  ParagraphQuickInsertMenu,
  ReviewTools,
  Vorna,
} from 'vorna'

interface Tool {
  plugin: IUiPlugin
  options?: Record<string, unknown>
}

/** Options may reach the stores, but nothing of a view: that can be gone. */
const TOOLS: readonly Tool[] = [
  { plugin: ParagraphQuickInsertMenu },
  { plugin: InlineFormatToolbar },
  { plugin: ParagraphFrontButton },
  { plugin: ParagraphFrontMenu },
  { plugin: ReviewTools },
]

let areRegistered = false

/** Before the page's first engine. */
export function registerTools(): void {
  if (areRegistered) return
  areRegistered = true
  for (const { plugin, options } of TOOLS) Vorna.use(plugin, options)
}
