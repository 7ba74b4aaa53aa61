/** The engine's own texts, in the language of the window. */
import { usePreferencesStore } from '../../../store/preferences'
import { listenToBus } from '../../busListeners'
import { getVornaLocale } from '../engineOptions'
import type { ViewPlugin } from '../view'

export const language: ViewPlugin = ({ vorna }) =>
  listenToBus({
    'language-changed': (code) => vorna.locale(getVornaLocale(code || usePreferencesStore().language)),
  })
