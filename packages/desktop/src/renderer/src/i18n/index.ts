/**
 * The page's texts. English is compiled in, so that a page can show its interface before anything is
 * loaded and fall back to it key by key; any other language is fetched once from the main process.
 */
import { type App, shallowReactive, shallowRef } from 'vue'
import en from '../../../../static/locales/en.json'
import { bus } from '../bus'
import { i18nUtils, ipc } from '../services/bridge'

type Table = Record<string, unknown>

const FALLBACK = 'en'
const messages = shallowReactive(new Map<string, Table>([[FALLBACK, en]]))
const inflightLoads = new Map<string, Promise<Table | null>>()

export const locale = shallowRef(FALLBACK)

function lookUp(table: Table | undefined, key: string): string | undefined {
  let value: unknown = table
  for (const part of key.split('.')) {
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, part)) return undefined
    value = (value as Table)[part]
  }
  return typeof value === 'string' ? value : undefined
}

/**
 * A key without a text stands for itself. Values go in as they are; a placeholder inside another pair of
 * braces is no placeholder, and its message is shown as written.
 */
export function t(key: string, values: Record<string, unknown> = {}): string {
  const message = lookUp(messages.get(locale.value), key) ?? lookUp(en, key)
  if (message === undefined) return key
  if (/\{[^}]*\{/.test(message)) return message
  return message.replace(/\{\s*([\w-]+)\s*\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : placeholder,
  )
}

/** Empty for a key without a text. */
export const inEnglish = (key: string): string => lookUp(en, key) ?? ''

/** The language asked for last: a table that arrives late must not win over it. */
let wanted = FALLBACK

/** Loads the language first when the page has not shown it yet. A table that cannot be had changes nothing. */
export async function setLanguage(language: string): Promise<void> {
  if (!language) return
  wanted = language
  if (!messages.has(language)) {
    let load = inflightLoads.get(language)
    if (!load) {
      load = i18nUtils.loadTranslations(language).finally(() => inflightLoads.delete(language))
      inflightLoads.set(language, load)
    }
    const table = await load
    if (!table) return
    if (!messages.has(language)) {
      messages.set(language, table)
      console.info(`🌐 Loaded and set new locale: ${language}`)
    }
  }
  if (wanted !== language) return
  locale.value = language
  // Japanese and Chinese write the same characters in different shapes.
  document.documentElement.lang = language
}

/** Makes `$t` known to every view; it follows the language. */
export const i18n = {
  install(app: App): void {
    app.config.globalProperties.$t = t
  },
}

declare module 'vue' {
  interface ComponentCustomProperties {
    $t: typeof t
  }
}

/** Views that build texts of their own do it on the bus event, which does not wait for the table. */
function follow(_event: unknown, language: string): void {
  setLanguage(language).catch((error: unknown) => console.error(`Cannot load the language "${language}":`, error))
  bus.emit('language-changed', language)
}

ipc.on('language-changed', follow)
ipc.send('ov::get-current-language')
ipc.on('ov::current-language', follow)
