/** Misspelled words are marked and replaced, in the language that the user chose. */
import { watch } from 'vue'
import { bus } from '../../../bus'
import { SpellcheckerLanguageCommand } from '../../../commands/spellcheckerLanguage'
import { t } from '../../../i18n'
import { ipc, isMac } from '../../../services/bridge'
import { notification } from '../../../services/notification'
import { SpellChecker } from '../../../services/spellChecker'
import { usePreferencesStore } from '../../../store/preferences'
import { afterPaint } from '../../afterPaint'
import { listenToBus } from '../../busListeners'
import { SpellingMarks } from '../spelling/marks'
import type { ViewPlugin } from '../view'

/** The palette's own commands come first. */
const REGISTRATION = 100

export const spelling: ViewPlugin = ({ vorna }) => {
  const preferences = usePreferencesStore()
  const checker = new SpellChecker(preferences.spellcheckerEnabled, preferences.spellcheckerLanguage)
  const command = new SpellcheckerLanguageCommand(checker)
  const registration = setTimeout(() => bus.emit('cmd::register-command', command), REGISTRATION)

  const marks = new SpellingMarks({
    host: vorna.domNode,
    texts: () => vorna.editor.scrollPage?.drawnContents().map(({ domNode }) => domNode) ?? [],
    language: () => ipc.invoke('ov::spellchecker-get-language'),
    check: (words) => ipc.invoke('ov::spellchecker-check-words', words),
    choose: (word) => ipc.send('ov::spellchecker-choose-word', word),
  })
  let isStopped = false
  void afterPaint().then(() => {
    if (!isStopped && preferences.spellcheckerEnabled) void marks.begin()
  })
  const stopListening = ipc.on('ov::spellchecker-changed', () => void marks.begin())

  watch(
    () => preferences.spellcheckerEnabled,
    (on) => {
      // A checker that fails to start has switched itself off.
      if (on) checker.activateSpellchecker(preferences.spellcheckerLanguage).catch(() => {})
      else checker.deactivateSpellchecker()
    },
  )
  watch(
    () => preferences.spellcheckerLanguage,
    (language) => {
      checker.lang = language
    },
  )

  const tell = (type: 'warning' | 'error', message: string): void => {
    notification.notify({ title: t('editor.spellcheck.title'), type, message }).catch(() => {})
  }
  async function switchSpellcheckLanguage(languageCode: string): Promise<void> {
    if (!checker.isEnabled) throw new Error(t('editor.spellcheck.disabledError'))
    try {
      if (!(await checker.switchLanguage(languageCode)))
        tell('warning', t('editor.spellcheck.languageMissing', { languageCode }))
    } catch (reason) {
      console.error(t('editor.spellcheck.errorSwitchingLanguage', { languageCode }), reason)
      const error = reason instanceof Error ? reason.message : String(reason)
      tell('error', t('editor.spellcheck.switchError', { languageCode, error }))
    }
  }

  const stopBus = listenToBus({
    'switch-spellchecker-language': (language) => void switchSpellcheckLanguage(language),
    'open-command-spellchecker-switch-language': () => {
      if (!isMac) bus.emit('show-command-palette', command)
    },
    'replace-misspelling': ({ word, replacement }) => vorna.replaceCurrentWordInlineUnsafe(word, replacement),
  })
  return () => {
    isStopped = true
    clearTimeout(registration)
    stopListening()
    stopBus()
    marks.stop()
  }
}
