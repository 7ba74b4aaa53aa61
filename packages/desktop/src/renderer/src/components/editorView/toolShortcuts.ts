/** The shortcuts that the engine's tools show: the user's own, not those that the engine would have by itself. */
import { inKeysOf } from '../../../../common/keyNames'
import { useCommandCenterStore } from '../../commands/center'
import { locale } from '../../i18n'
import { desktop } from '../../services/bridge'

/** By the label of a menu's item, or the format of a button. */
const COMMANDS: Readonly<Record<string, string>> = {
  paragraph: 'paragraph.paragraph',
  'thematic-break': 'paragraph.horizontal-line',
  frontmatter: 'paragraph.front-matter',
  'atx-heading 1': 'paragraph.heading-1',
  'atx-heading 2': 'paragraph.heading-2',
  'atx-heading 3': 'paragraph.heading-3',
  'atx-heading 4': 'paragraph.heading-4',
  'atx-heading 5': 'paragraph.heading-5',
  'atx-heading 6': 'paragraph.heading-6',
  table: 'paragraph.table',
  'math-block': 'paragraph.math-formula',
  'html-block': 'paragraph.html-block',
  'code-block': 'paragraph.code-fence',
  'block-quote': 'paragraph.quote-block',
  'order-list': 'paragraph.order-list',
  'bullet-list': 'paragraph.bullet-list',
  'task-list': 'paragraph.task-list',
  duplicate: 'edit.duplicate',
  new: 'edit.create-paragraph',
  delete: 'edit.delete-paragraph',
  strong: 'format.strong',
  em: 'format.emphasis',
  u: 'format.underline',
  del: 'format.strike',
  mark: 'format.highlight',
  inline_code: 'format.inline-code',
  inline_math: 'format.inline-math',
  link: 'format.hyperlink',
  image: 'format.image',
  clear: 'format.clear-format',
}

export function shortcutOf(label: string): string {
  const { subcommands } = useCommandCenterStore().rootCommand
  const keys = subcommands.find(({ id }) => id === COMMANDS[label])?.shortcut ?? []
  return keys.map((key) => inKeysOf(locale.value, key)).join(desktop.process.platform === 'darwin' ? '' : '+')
}
