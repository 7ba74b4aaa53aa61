/*
 * Offers the spellchecker's dictionaries as a palette command whose entries are fetched from the
 * main process each time the list is asked for. The current language is asked for along with them,
 * so that its entry can be marked, and choosing an entry sends its language back over the same
 * bridge.
 */
import type { PaletteCommand } from '../bus'
import { t } from '../i18n'
import { ipc } from '../services/bridge'
import { usePreferencesStore } from '../store/preferences'
import { getLanguageName } from '../util/languageName'
import { getCommandDescriptionById } from './labels'

const ID = 'spellchecker.switch-language'

/** The dictionaries. What is chosen holds for this window. */
export const spellingLanguages = (): PaletteCommand => ({
  id: ID,
  description: getCommandDescriptionById(ID),
  placeholder: t('commandPalette.placeholders.selectLanguage'),
  // Reads the store at each call, so the answer follows the preference.
  isEnabled: () => usePreferencesStore().spellcheckerEnabled,
  async list() {
    const languages = await ipc.invoke('ov::spellchecker-get-available-dictionaries')
    const current = await ipc.invoke('ov::spellchecker-get-language')
    return languages.map((language) => ({
      id: language,
      description: getLanguageName(language) ?? language,
      execute: () => void ipc.invoke('ov::spellchecker-switch-language', language),
      isCurrent: language === current,
    }))
  },
})
