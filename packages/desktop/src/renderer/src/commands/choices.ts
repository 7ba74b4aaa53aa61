/** How the current file is written: choices whose lists depend on it. */
import type { LineEnding, TrailingNewline } from '../../../common/records'
import { bus, type PaletteCommand } from '../bus'
import { t } from '../i18n'
import type { useEditorStore } from '../store/editor'
import { ENCODING_NAME_MAP, getEncodingName } from './encodings'
import { getCommandDescriptionById } from './labels'

type EditorStore = ReturnType<typeof useEditorStore>

/** An entry that opens a list of its own. */
abstract class FileChoice implements PaletteCommand {
  abstract readonly id: string
  description?: string
  /**
   * Empty until `run` has filled it from the file that is open at that moment.
   */
  subcommands: PaletteCommand[] = []
  subcommandSelectedIndex = -1

  constructor(protected readonly editor: EditorStore) {}

  get placeholder(): string {
    return t('commandPalette.placeholders.selectOption')
  }

  /**
   * An arrow function keeps its `this`, so the check still finds the editor when it is passed on
   * without its object.
   */
  isEnabled = (): boolean => this.editor.currentFile !== null
  /**
   * The payload is this object itself, so the palette gets the entries and the selected index as
   * the last `run` left them.
   */
  async execute(): Promise<void> {
    bus.emit('show-command-palette', this)
  }

  /** The current one is marked and selected. */
  protected list(entries: PaletteCommand[], current: number): void {
    // The marked entry is a copy, so the one that was passed in keeps its plain description. An
    // index of -1 matches nothing: no entry is marked or selected.
    this.subcommands = entries.map((entry, index) =>
      index === current
        ? { ...entry, description: t('commandPalette.choices.current', { name: entry.description }) }
        : entry,
    )
    this.subcommandSelectedIndex = current
  }
}

const BOM_SUFFIX = '-bom'

export class FileEncodingCommand extends FileChoice {
  readonly id = 'file.change-encoding'
  /**
   * Fields are set in the order in which they stand, so `id` has to come first.
   */
  override description = getCommandDescriptionById(this.id)

  async run(): Promise<void> {
    const current = this.editor.currentFile?.encoding ?? { encoding: '', isBom: false }
    const names = Object.entries(ENCODING_NAME_MAP).map(([id, description]) => ({ id, description }))
    const own = names.find(({ id }) => id === current.encoding)
    // With a BOM the file gets a row of its own above all the names, and the same encoding without
    // one can still be chosen below. Otherwise its name moves to the top, and an encoding that the
    // map does not know leaves the list unmarked.
    if (current.isBom)
      this.list([{ id: current.encoding + BOM_SUFFIX, description: getEncodingName(current) }, ...names], 0)
    else if (own) this.list([own, ...names.filter((name) => name !== own)], 0)
    else this.list(names, -1)
  }
  async executeSubcommand(id: string): Promise<void> {
    // The row with the suffix stands for what the file has already, so choosing it sends nothing.
    if (!id.endsWith(BOM_SUFFIX)) bus.emit('ov::set-file-encoding', id)
  }
  unload(): void {
    this.subcommands = []
  }
}

const LINE_ENDINGS: readonly LineEnding[] = ['crlf', 'lf']

export class LineEndingCommand extends FileChoice {
  readonly id = 'file.line-ending'
  override description = getCommandDescriptionById(this.id)

  async run(): Promise<void> {
    const tab = this.editor.currentFile
    // Without a file the list stays as it was.
    if (!tab) return
    const entries = LINE_ENDINGS.map((value) => ({
      id: `${this.id}-${value}`,
      description: t(`commandPalette.choices.${value}`),
      value,
    }))
    // The indexes follow the order of LINE_ENDINGS. Whatever is not "crlf" counts as "lf".
    this.list(entries, tab.lineEnding === 'crlf' ? 0 : 1)
  }
  async executeSubcommand(_id: string, value: LineEnding): Promise<void> {
    bus.emit('ov::set-line-ending', value)
  }
}

/**
 * The order matters: `run` turns the stored value into a position in this list.
 */
const TRAILING_NEWLINES: ReadonlyArray<{ name: string; value: TrailingNewline; label: string }> = [
  { name: 'trim', value: 0, label: 'trimNewlines' },
  { name: 'single', value: 1, label: 'singleNewline' },
  { name: 'disabled', value: 3, label: 'disabled' },
]

export class TrailingNewlineCommand extends FileChoice {
  readonly id = 'file.trailing-newline'
  override description = getCommandDescriptionById(this.id)

  async run(): Promise<void> {
    const tab = this.editor.currentFile
    if (!tab) return
    const entries = TRAILING_NEWLINES.map(({ name, value, label }) => ({
      id: `${this.id}-${name}`,
      description: t(`commandPalette.choices.${label}`),
      value,
    }))
    // 0 and 1 are their own positions, and 3 becomes 2, the row "disabled".
    this.list(entries, Math.min(tab.trimTrailingNewline, 2))
  }
  async executeSubcommand(_id: string, value: TrailingNewline): Promise<void> {
    bus.emit('ov::set-final-newline', value)
  }
}
