/** What the lists of the preferences offer. */
import { ENCODING_NAME_MAP } from '../commands/encodings'
import themes from '../data/theme-cards.json'
import { t } from '../i18n'
import { holds, type Row, type RowOption } from './panes'

export interface Option {
  label: string
  value: RowOption['value']
}

/** "rose-pine-dawn" is the theme Rose Pine Dawn. */
const themeName = (id: string): string =>
  id
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ')

const LISTS: Readonly<Record<string, readonly Option[]>> = {
  encodings: Object.entries(ENCODING_NAME_MAP).map(([value, label]) => ({ label, value })),
  themes: themes.map(({ id }) => ({ label: themeName(id), value: id })),
}

export const textOf = ({ label, labelKey }: { label?: string; labelKey?: string }): string =>
  label ?? (labelKey ? t(labelKey) : '')

export function optionsOf({ options = [] }: Row): readonly Option[] {
  if (typeof options === 'string') return LISTS[options] ?? []
  return options
    .filter(({ shownWhen }) => holds(shownWhen))
    .map((option) => ({ label: textOf(option), value: option.value }))
}
