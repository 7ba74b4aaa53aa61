import type { ILocale } from '../types'
import type { Vorna } from '../vorna'
import deTable from './locales/de.json'
import enTable from './locales/en.json'
import esTable from './locales/es.json'
import frTable from './locales/fr.json'
import jaTable from './locales/ja.json'
import koTable from './locales/ko.json'
import ptTable from './locales/pt.json'
import trTable from './locales/tr.json'
import zhCNTable from './locales/zh-CN.json'
import zhTWTable from './locales/zh-TW.json'

export const de: ILocale = deTable
export const en: ILocale = enTable
export const es: ILocale = esTable
export const fr: ILocale = frTable
export const ja: ILocale = jaTable
export const ko: ILocale = koTable
export const pt: ILocale = ptTable
export const tr: ILocale = trTable
export const zhCN: ILocale = zhCNTable
export const zhTW: ILocale = zhTWTable

/** The engine's own texts, looked up by their English wording. */
export class I18n {
  lang: string
  private resources = new Map<string, ILocale['resource']>()

  constructor(
    public vorna: Vorna,
    locale: ILocale = en,
  ) {
    this.lang = locale.name
    this.resources.set(locale.name, locale.resource)
  }

  /** English is a fallback only once an English table was given; a text without an entry stands for itself. */
  t(key: string): string {
    return this.resources.get(this.lang)?.[key] || this.resources.get('en')?.[key] || key
  }

  locale({ name, resource }: ILocale) {
    this.lang = name
    this.resources.set(name, resource)
  }
}
