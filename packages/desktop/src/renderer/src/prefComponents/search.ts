/** Finds settings by the words that stand on their rows, in the language of the page and in English. */
import { compact } from 'es-toolkit'
import { shallowRef } from 'vue'
import { inEnglish, t } from '../i18n'
import { searched } from '../util/searched'
import { PANES, type Pane, type PaneId, type PaneName, type Row, type Section } from './panes'

export interface SearchEntry {
  pane: PaneId
  /** The name of the pane, and of the section there that has one: two fonts can be chosen. */
  place: string
  label: string
  /** As `searched` gives them. */
  words: string[]
  row?: Row
}

const inBoth = (keys: ReadonlyArray<string | undefined>): string[] =>
  compact(keys).flatMap((key) => [searched(t(key)), searched(inEnglish(key))])

function toEntry(pane: PaneId, keys: ReadonlyArray<string | undefined>, row?: Row, titleKey?: string): SearchEntry {
  const category = `preferences.categories.${pane}`
  const [label = ''] = compact(keys)
  const place = compact([category, titleKey !== label && titleKey])
    .map((key) => t(key))
    .join(' › ')
  return { pane, place, label: t(label), words: inBoth([category, ...keys]), row }
}

/** What is no setting explains the one above it, or stands in its place. */
const EXPLANATIONS = ['note', 'buttons', 'separator']

function entriesOf(pane: PaneName, { titleKey, noteKey, head, rows }: Section): SearchEntry[] {
  const entries: SearchEntry[] = []
  for (const row of head ? [head, ...rows] : rows) {
    const { control, labelKey, nameKey, notesKey, preference, options = [] } = row
    if (EXPLANATIONS.includes(control)) entries.at(-1)?.words.push(...inBoth([labelKey]))
    else {
      const described = preference && `preferences.search.items.${preference}`
      const isDescribed = described && inEnglish(described) !== ''
      const texts = [labelKey, nameKey, titleKey, isDescribed ? described : undefined, notesKey, noteKey]
      const choices = typeof options === 'string' ? [] : options.map((option) => option.labelKey)
      entries.push(toEntry(pane, [...texts, ...choices], row, titleKey))
    }
  }
  return entries
}

export const getTranslatedSearchContent = (): SearchEntry[] => [
  ...(Object.entries(PANES) as Array<[PaneName, Pane]>).flatMap(([name, { sections }]) =>
    sections.flatMap((section) => entriesOf(name, section)),
  ),
  toEntry('keybindings', ['preferences.keybindings.description']),
]

export function findSettings(entries: readonly SearchEntry[], text: string): SearchEntry[] {
  const wanted = searched(text.trim())
  return entries.filter(({ words }) => words.some((word) => word.includes(wanted)))
}

/** This row shows itself as soon as it is there. */
export const soughtRow = shallowRef<Row | null>(null)
