/** Texts that the main process shows, and the tables that the pages load. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import dialogTexts from './dialogTexts.json'
import { staticFolder } from './environment'
import { handleMessage, push } from './ipc'
import { log } from './logger'
import { runtime } from './runtime'

/** The order decides which language a system's locale gets when several begin like it. */
const SUPPORTED_LANGUAGES: readonly string[] = ['en', 'zh-CN', 'zh-TW', 'es', 'fr', 'de', 'ja', 'ko', 'pt', 'tr']

/** Groups of groups, with texts as leaves. */
type Translations = Record<string, unknown>

const tables = new Map<string, Translations>()
let currentLanguage = 'en'

const getSupportedLanguages = (): string[] => [...SUPPORTED_LANGUAGES]
const isLanguageSupported = (language: string): boolean => SUPPORTED_LANGUAGES.includes(language)

function readTable(language: string): Translations {
  // A code from a page or a settings file must not name any other file.
  const files = isLanguageSupported(language)
    ? ['.min.json', '.json'].map((ending) => join(staticFolder, 'locales', language + ending))
    : []
  const file = files.find((path) => existsSync(path))
  if (!file) throw new Error(`Translation file not found for language: ${language}`)
  return JSON.parse(readFileSync(file, 'utf8'))
}

/** A language without a readable table gets the English one; null when that is missing too. */
export function loadTranslations(language: string): Translations | null {
  const known = tables.get(language)
  if (known) return known
  try {
    const table = readTable(language)
    tables.set(language, table)
    return table
  } catch (error) {
    console.error('Error loading translation:', error)
    return language === 'en' ? null : loadTranslations('en')
  }
}

/** The text of a dotted key, or the key itself. Values go in as they are. */
export function getTranslation(key: string, language = 'en', parameters: Record<string, unknown> = {}): string {
  let value: unknown = loadTranslations(language)
  for (const name of key.split('.')) {
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, name)) return key
    value = (value as Translations)[name]
  }
  if (typeof value !== 'string') return key
  return Object.entries(parameters).reduce(
    (text, [name, parameter]) => text.replaceAll(`{${name}}`, () => String(parameter)),
    value,
  )
}

export const t = (key: string, parameters?: Record<string, unknown>): string =>
  getTranslation(key, currentLanguage, parameters)

export const getLanguage = (): string => currentLanguage

/** Tells every page; menus and their like are built anew by their owners. */
export function setLanguage(language: string): void {
  currentLanguage = language
  runtime.dialog.texts = new Map(Object.entries(dialogTexts)).get(language) ?? dialogTexts.en
  for (const win of runtime.windows) push(win, 'language-changed', language)
}

const SYSTEM_LANGUAGES: Record<string, string> = {
  'zh-CN': 'zh-CN',
  zh: 'zh-CN',
  'zh-TW': 'zh-TW',
  'zh-HK': 'zh-TW',
  en: 'en',
  'en-US': 'en',
  'en-GB': 'en',
  ja: 'ja',
  'ja-JP': 'ja',
  ko: 'ko',
  'ko-KR': 'ko',
  fr: 'fr',
  'fr-FR': 'fr',
  de: 'de',
  'de-DE': 'de',
  es: 'es',
  'es-ES': 'es',
  pt: 'pt',
  'pt-BR': 'pt',
}

/** The language of the first run: the system's, when there is a table for it. */
export function detectSystemLanguage(): string | null {
  try {
    const locale = runtime.languages[0] ?? ''
    log.info(`System locale detected: ${locale}`)
    if (isLanguageSupported(locale)) {
      log.info(`Using system language: ${locale}`)
      return locale
    }
    const [subtag = ''] = locale.split('-')
    const match = subtag && SUPPORTED_LANGUAGES.find((language) => language.startsWith(subtag))
    if (match) {
      log.info(`Using matched language: ${match}, for system locale: ${locale}`)
      return match
    }
    log.info(`System language ${locale} not supported, will use default language`)
  } catch (error) {
    log.error('Error detecting system language:', error)
  }
  return null
}

/** Serves a preferences file that names no language. */
export function languageOfSystem(): string {
  const locale = runtime.languages[0] ?? ''
  log.info(`System language detected: ${locale}`)
  return (Object.hasOwn(SYSTEM_LANGUAGES, locale) && SYSTEM_LANGUAGES[locale]) || 'en'
}

export function registerI18nHandlers(): void {
  handleMessage('ov::i18n::load', (_win, language) => loadTranslations(language))
  handleMessage('ov::i18n::supported', getSupportedLanguages)
  handleMessage('ov::i18n::is-supported', (_win, language) => isLanguageSupported(language))
}
