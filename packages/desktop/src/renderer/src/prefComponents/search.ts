/** Finds settings by what they do. */
import { shallowRef } from 'vue'
import { preferenceSchema } from '../../../common/preferences'
import { t } from '../i18n'
import { isRowOf, PANES, type PaneName } from './panes'

export interface SearchEntry {
  key: string
  category: string
  categoryEn: string
  preference: string
  preferenceEn: string
  /** The pane of that name, or the first one. */
  routeCategory: string
  description: string
  enum?: ReadonlyArray<string | number>
}

const CATEGORIES = ['general', 'editor', 'markdown', 'spelling', 'theme', 'image', 'keybindings']

/** In the language of the page; the settings that nobody chooses by hand are left out. */
export function getTranslatedSearchContent(): SearchEntry[] {
  return Object.entries(preferenceSchema)
    .filter(([, { description }]) => !description.endsWith('--internal'))
    .map(([key, { description, enum: members }]) => {
      const [categoryEn = '', preferenceEn] = description.split('--')
      const name = categoryEn.toLowerCase()
      const category = name === 'custom css' ? name : name.replace(/\s+/g, '-')
      return {
        key,
        category: t(`preferences.search.categories.${category}`),
        categoryEn,
        preference: t(`preferences.search.items.${key}`),
        preferenceEn: preferenceEn || description,
        routeCategory: CATEGORIES.includes(category) ? category : 'general',
        description,
        enum: members,
      }
    })
}

export function findSettings(entries: readonly SearchEntry[], text: string): SearchEntry[] {
  const wanted = text.toLowerCase()
  return entries.filter(({ preference, category, preferenceEn, categoryEn }) =>
    [preference, category, preferenceEn, categoryEn].some((words) => words.toLowerCase().includes(wanted)),
  )
}

/** The row of this setting shows itself as soon as it is there. */
export const soughtSetting = shallowRef<string | null>(null)

/** Some settings stand in another pane than their category says. */
export function findPane({ key, routeCategory }: SearchEntry): string {
  const holdsIt = (name: PaneName) =>
    PANES[name].sections.some(({ head, rows }) => [...(head ? [head] : []), ...rows].some((row) => isRowOf(row, key)))
  return (Object.keys(PANES) as PaneName[]).find(holdsIt) ?? routeCategory
}
