/** Makes the items of menus: for commands, for preferences, and for what only a menu does. */
import type { MenuItemTemplate, MenuTemplate, Win } from 'runtime'
import { COMMANDS, type CommandId, isCommand } from '../../common/commands'
import { inKeysOf } from '../../common/keyNames'
import type { Preferences } from '../../common/preferences'
import { app } from '../application'
import { type Action, perform, runCommand, tell } from '../commands'
import { getLanguage, t } from '../i18n'

export interface MenuSources {
  getAccelerator(commandId: CommandId): string | null
  preferences: Preferences
  /** A click changes the item's mark by itself, which the page may not follow. */
  clicked?(win: Win): void
}

/** A command by its id. What is false is left out. */
type Entry = CommandId | MenuItemTemplate | false

export const LINE: MenuItemTemplate = { type: 'separator' }

const isMac = process.platform === 'darwin'

/** There menus have no access keys, which stand in brackets behind a Chinese, Japanese or Korean title. */
export const labelOf = (key: string): string => (isMac ? t(key).replace(/\(&\w\)$/, '') : t(key))

/** All commands that a menu names, in the order of their table. */
export const commandsOf = (menu: string): Entry[] =>
  Object.keys(COMMANDS)
    .filter(isCommand)
    .filter((id) => COMMANDS[id].menu?.startsWith(`${menu}.`))
    .flatMap((id) => (COMMANDS[id].opens ? [LINE, id] : [id]))

/** On a Mac keys have signs, which are the same everywhere. */
function shown(accelerator: string | null): string | undefined {
  if (!accelerator) return undefined
  return isMac ? accelerator : inKeysOf(getLanguage(), accelerator)
}

/** Does what no command does. */
export const item = (labelKey: string, action: Action, rest: MenuItemTemplate = {}): MenuItemTemplate => ({
  ...rest,
  label: labelOf(labelKey),
  click: (_item, win) => void perform(action, win),
})

const store = (preference: string, value: unknown, win: Win) =>
  void perform(() => app.preferences.setItem(preference, value), win)

const TEXT_COMMAND = /^(?:format|paragraph|review)\.|^edit\.(?:duplicate|(?:create|delete)-paragraph)$/

export function createItems({ getAccelerator, preferences, clicked }: MenuSources) {
  /** A menu can call a command by a name of its own. */
  function command(id: CommandId, labelKey = `menu.${COMMANDS[id].menu}`): MenuItemTemplate {
    const run: Action = (win) => {
      if (TEXT_COMMAND.test(id)) tell(['ov::text-command-chosen'])(win)
      runCommand(id, win)
      clicked?.(win)
    }
    const type = COMMANDS[id].mark ? 'checkbox' : undefined
    return item(labelKey, run, { id, type, accelerator: COMMANDS[id].keys && shown(getAccelerator(id)) })
  }

  const items = (entries: readonly Entry[]): MenuTemplate =>
    entries.flatMap((entry) => (typeof entry === 'string' ? command(entry) : entry || []))

  const submenu = (labelKey: string, entries: readonly Entry[], rest: MenuItemTemplate = {}): MenuItemTemplate => ({
    ...rest,
    label: labelOf(labelKey),
    submenu: items(entries),
  })

  /** Switches a preference. */
  const toggle = (preference: keyof Preferences, labelKey: string): MenuItemTemplate => ({
    id: preference,
    type: 'checkbox',
    label: labelOf(labelKey),
    checked: Boolean(preferences[preference]),
    click: ({ checked }, win) => store(preference, checked, win),
  })

  /** Gives a preference one of its values. */
  const choice = (
    preference: keyof Preferences,
    value: string,
    labelKey: string,
    rest: MenuItemTemplate = {},
  ): MenuItemTemplate => ({
    id: value,
    type: 'radio',
    ...rest,
    label: labelOf(labelKey),
    checked: preferences[preference] === value,
    click: (chosen, win) => {
      // Choosing it again does not switch it off.
      chosen.checked = true
      store(preference, value, win)
    },
  })

  return { command, items, submenu, toggle, choice }
}
