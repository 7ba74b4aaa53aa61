/** The palette's list of dictionaries. */
import { bus, type PaletteCommand } from '../bus'
import { t } from '../i18n'
import { notification } from '../services/notification'
import { SpellChecker } from '../services/spellChecker'
import { getLanguageName } from '../util/languageName'
import { getCommandDescriptionById } from './labels'

/** The palette that the command was chosen in closes first. */
const CLOSING = 100

/**
 * The list goes through three states: empty until run() has filled it, read by
 * executeSubcommand(), and empty again after unload(). An id can therefore be resolved only
 * between run() and unload().
 */
export class SpellcheckerLanguageCommand implements PaletteCommand {
  readonly id = 'spellchecker.switch-language'
  description?: string = getCommandDescriptionById(this.id)
  readonly shortcut = null
  subcommands: PaletteCommand[] = []
  subcommandSelectedIndex = -1

  constructor(readonly spellchecker: SpellChecker) {}

  get placeholder(): string {
    return t('commandPalette.placeholders.selectLanguage')
  }

  async run(): Promise<void> {
    const languages = await SpellChecker.getAvailableDictionaries()
    // Without any dictionary reported the list still holds one entry, en-US. Ids carry the
    // command's own id in front, so German becomes "spellchecker.switch-language-id-de" when its
    // value is "de".
    this.subcommands = (languages.length > 0 ? languages : ['en-US']).map((value) => ({
      id: `${this.id}-id-${value}`,
      description: getLanguageName(value),
      value,
    }))
    // Gives -1, the same as at the start, when the spellchecker's language is not in the list.
    this.subcommandSelectedIndex = this.subcommands.findIndex(({ value }) => value === this.spellchecker.lang)
  }

  async execute(): Promise<void> {
    // Passes the command itself along, so the palette opens again on it. The returned promise does
    // not wait for the timer.
    setTimeout(() => bus.emit('show-command-palette', this), CLOSING)
  }

  async executeSubcommand(id: string): Promise<void> {
    const language = this.subcommands.find((entry) => entry.id === id)?.value
    if (this.spellchecker.isEnabled) bus.emit('switch-spellchecker-language', String(language))
    else {
      notification
        .notify({
          title: t('preferences.categories.spelling'),
          type: 'warning',
          message: t('editor.spellcheck.disabled'),
        })
        .catch(() => {})
    }
  }

  unload(): void {
    this.subcommands = []
  }
}
