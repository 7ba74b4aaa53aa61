/** The panes as tables of rows. A new setting is one more row there. */

import type { Preferences } from '../../../common/preferences'
import { docsUrl } from '../../../common/product'
import table from '../data/preference-panes.json'
import { isMac } from '../services/bridge'
import { type PreferencesState, type UserData, usePreferencesStore } from '../store/preferences'

export type PaneName = keyof typeof table
/** Shortcuts have a pane that is no table. */
export type PaneId = PaneName | 'keybindings'

/** What must hold, each by the setting's name: one of these values, or any (`true`), or none (`false`). */
type Condition = Readonly<Partial<Record<keyof PreferencesState | 'onMac', boolean | readonly unknown[]>>>

interface Text {
  /** A text that is the same in every language. */
  label?: string
  labelKey?: string
}

export interface RowAction extends Text {
  action:
    | 'SET_EXPORT_REFERENCE_DOCX'
    | 'CREATE_EXPORT_REFERENCE_DOCX'
    | 'SET_PANDOC_PATH'
    | 'SET_IMAGE_FOLDER_PATH'
    | 'SHOW_IMAGE_FOLDER'
    | 'SELECT_DEFAULT_DIRECTORY_TO_OPEN'
  /** Without one the main process lets the user choose. */
  value?: string
  enabledWhen?: Condition
}

export interface RowOption extends Text {
  value: string | number | boolean
  /** A setting whose value stands behind the label. */
  shows?: keyof Preferences
  button?: RowAction
  shownWhen?: Condition
}

export interface Row extends Text {
  control: string
  preference?: keyof Preferences
  /** In place of a preference. */
  userData?: keyof UserData
  /** For screen readers, when the label stands above the section. */
  nameKey?: string
  notesKey?: string
  placeholderKey?: string
  /** The address of a page, or the name of one of the product's documentation. */
  help?: string
  /** Named lists stand in `options.ts`. */
  options?: readonly RowOption[] | string
  max?: number
  step?: number
  unit?: string
  fontKind?: 'proportional' | 'monospace'
  pattern?: string
  /** What the pattern takes, in words. */
  reasonKey?: string
  /** The path of one: whoever mistypes it is told so. */
  isProgram?: boolean
  disabled?: boolean
  /** Of a control that stands for no setting. */
  value?: boolean
  enabledWhen?: Condition
  shownWhen?: Condition
  buttons?: readonly RowAction[]
  /** The row of a page width that is no preset. */
  custom?: Row
}

export interface Section {
  titleKey?: string
  /** A switch in place of a title. */
  head?: Row
  noteKey?: string
  shownWhen?: Condition
  rows: readonly Row[]
}

export interface Pane {
  titleKey: string
  sections: readonly Section[]
}

// A text of a JSON file is any text to the compiler.
export const PANES = table as Readonly<Record<PaneName, Pane>>

export function holds(condition: Condition = {}): boolean {
  const preferences = usePreferencesStore()
  const names = Object.keys(condition) as Array<keyof Condition>
  return names.every((name) => {
    const wanted = condition[name]
    const value = name === 'onMac' ? isMac : preferences[name]
    return Array.isArray(wanted) ? wanted.includes(value) : Boolean(value) === wanted
  })
}

export const helpAddress = (help = ''): string => (help === '' || help.includes(':') ? help : docsUrl(help))
