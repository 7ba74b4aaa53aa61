/** What the lists of the preferences offer. */
import { sortBy } from 'es-toolkit'
import { isDarkThemeId, THEMES } from '../../../common/theme'
import { ENCODING_NAME_MAP } from '../commands/encodings'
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

/** Light ones first, and in both groups that of the house. */
export const themes = sortBy([...THEMES], [({ id }) => isDarkThemeId(id), ({ id }) => !id.startsWith('folivane-')])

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
