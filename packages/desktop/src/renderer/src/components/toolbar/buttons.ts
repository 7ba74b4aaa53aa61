/** The buttons of the formatting toolbar. What a press does, and which keys do the same, is told by the command. */

import type { CommandId } from '../../../../common/commands'
import { bus } from '../../bus'
import { runCommand } from '../../commands/run'
import {
  Bold,
  Check,
  FileOutput,
  Highlighter,
  type IconComponent,
  Image,
  Italic,
  Link,
  List,
  ListChecks,
  ListOrdered,
  MessageSquarePlus,
  PanelRight,
  Redo2,
  Strikethrough,
  Table,
  Underline,
  Undo2,
  X,
} from '../../icons'
import { useLayoutStore } from '../../store/layout'

/** What the caret must allow: a decision needs a change under it. */
type Need = 'format' | 'block' | 'comment' | 'mark'

export interface ButtonEntry {
  id: string
  icon: IconComponent
  run(): void
  /** Its keys are shown in the tooltip. */
  command?: CommandId
  needs?: Need
  /** Pressed while the caret is in it. */
  format?: string
  block?: string
  /** When it goes into the More menu as the window gets narrower. Without one it stays. */
  leaves?: Leaving
}

/**
 * One after the other, each before a name would be cut: up to which width of the toolbar, in pixels. They are those of
 * the language with the longest words.
 */
export const LEAVING = { first: 850, second: 700, third: 640, fourth: 560, fifth: 400, last: 330 }
export type Leaving = keyof typeof LEAVING

const button = (id: string, icon: IconComponent, command: CommandId, rest: Partial<ButtonEntry> = {}): ButtonEntry => ({
  id,
  icon,
  command,
  run: () => runCommand(command),
  ...rest,
})
const format = (id: string, icon: IconComponent, command: CommandId, format: string, leaves?: Leaving): ButtonEntry =>
  button(id, icon, command, { needs: 'format', format, leaves })
const list = (id: string, icon: IconComponent, command: CommandId, block: string): ButtonEntry =>
  button(id, icon, command, { needs: 'block', block, leaves: 'first' })

export const EDIT_BUTTONS: readonly ButtonEntry[] = [
  button('undo', Undo2, 'edit.undo', { leaves: 'last' }),
  button('redo', Redo2, 'edit.redo', { leaves: 'last' }),
]

export const TEXT_BUTTONS: readonly ButtonEntry[] = [
  format('bold', Bold, 'format.strong', 'strong'),
  format('italic', Italic, 'format.emphasis', 'em'),
  format('underline', Underline, 'format.underline', 'u', 'fifth'),
  format('strike', Strikethrough, 'format.strike', 'del', 'fifth'),
  format('highlight', Highlighter, 'format.highlight', 'mark', 'fifth'),
  format('link', Link, 'format.hyperlink', 'link', 'last'),
]

export const LIST_BUTTONS: readonly ButtonEntry[] = [
  list('bullets', List, 'paragraph.bullet-list', 'ul'),
  list('numbering', ListOrdered, 'paragraph.order-list', 'ol'),
  list('checklist', ListChecks, 'paragraph.task-list', 'task'),
]
export const INSERT_BUTTONS: readonly ButtonEntry[] = [
  button('table', Table, 'paragraph.table', { needs: 'block', leaves: 'first' }),
  button('image', Image, 'format.image', { needs: 'format', leaves: 'first' }),
]

export const REVIEW_BUTTONS: readonly ButtonEntry[] = [
  button('comment', MessageSquarePlus, 'format.add-comment', { needs: 'comment', leaves: 'third' }),
  { id: 'accept', icon: Check, run: () => runCommand('review.accept-change'), needs: 'mark', leaves: 'third' },
  { id: 'reject', icon: X, run: () => runCommand('review.reject-change'), needs: 'mark', leaves: 'third' },
  {
    id: 'reviewPanel',
    icon: PanelRight,
    run: () => useLayoutStore().SHOW_COLUMN('review'),
    leaves: 'second',
  },
  { id: 'exportWord', icon: FileOutput, run: () => bus.emit('showExportDialog', 'docx'), leaves: 'second' },
]

/** In the order of the menu. */
export const STYLES = [
  { id: 'normal', command: 'paragraph.paragraph' },
  { id: 'heading1', command: 'paragraph.heading-1' },
  { id: 'heading2', command: 'paragraph.heading-2' },
  { id: 'heading3', command: 'paragraph.heading-3' },
  { id: 'quote', command: 'paragraph.quote-block' },
] as const

/** A heading in a quote is a heading, and the menu offers no deeper level than the third. */
export function currentStyle(blocks: Readonly<Record<string, true>>): (typeof STYLES)[number]['id'] {
  if (blocks.h1) return 'heading1'
  if (blocks.h2) return 'heading2'
  if (blocks.h3) return 'heading3'
  if (blocks.blockquote) return 'quote'
  return blocks.h4 || blocks.h5 || blocks.h6 ? 'heading3' : 'normal'
}
