/** Texts that the main process shows, and the tables that the pages load. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { ENGLISH_TEXTS } from 'runtime'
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

const isLanguageSupported = (language: string): boolean => SUPPORTED_LANGUAGES.includes(language)

function readTable(language: string): Translations {
  // A code from a page or a settings file must not name any other file.
  if (!isLanguageSupported(language)) throw new Error(`There are no texts in the language "${language}".`)
  return JSON.parse(readFileSync(join(staticFolder, 'locales', `${language}.json`), 'utf8'))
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
  runtime.dialog.texts = new Map(Object.entries(dialogTexts)).get(language) ?? ENGLISH_TEXTS
  for (const win of runtime.windows) push(win, 'language-changed', language)
}

/** The language of the first run: the system's, when there is a table for it. */
export function detectSystemLanguage(): string | null {
  const locale = runtime.languages[0] ?? ''
  const [subtag = ''] = locale.split('-')
  const isLike = (language: string) => subtag !== '' && language.startsWith(subtag)
  const language = isLanguageSupported(locale) ? locale : SUPPORTED_LANGUAGES.find(isLike)
  log.info(`System locale: ${locale}; language: ${language ?? 'the default'}`)
  return language ?? null
}

export function registerI18nHandlers(): void {
  handleMessage('ov::i18n::load', (_win, language) => loadTranslations(language))
}
