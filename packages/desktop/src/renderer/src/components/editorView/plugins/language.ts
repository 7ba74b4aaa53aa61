/** The engine's own texts, in the language of the window. */
import { watch } from 'vue'
import { usePreferencesStore } from '../../../store/preferences'
import { listenToBus } from '../../busListeners'
import { getVornaLocale } from '../engineOptions'
import type { ViewPlugin } from '../view'

export const language: ViewPlugin = ({ vorna }) => {
  const preferences = usePreferencesStore()
  const speak = (code: string) => {
    const locale = getVornaLocale(code || preferences.language)
    if (locale.name !== vorna.i18n.lang) vorna.locale(locale)
  }
  // At the start the window may hear of its language before there is an engine, and the preferences come after it.
  watch(() => preferences.language, speak)
  listenToBus({ 'language-changed': speak })
}
