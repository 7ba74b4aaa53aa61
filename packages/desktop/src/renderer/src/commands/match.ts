/** Which commands are meant by a few letters. */
import { compact, sortBy } from 'es-toolkit'
import { COMMANDS, type Command } from '../../../common/commands'
import type { PaletteCommand } from '../bus'
import { t } from '../i18n'

/** They take away what others wrote, so nobody gets them who has pressed Enter too early. */
const DESTRUCTIVE = ['review.delete-comments', 'review.finalize', 'review.reject-all']

const labelOf = ({ description = '' }: PaletteCommand): string => description.toLowerCase()

/** What its item in the menus is called, and what can be chosen in its list. */
function otherWordsOf({ id, subcommands = [] }: PaletteCommand): string {
  const { menu }: Command = Object.hasOwn(COMMANDS, id) ? COMMANDS[id as keyof typeof COMMANDS] : {}
  return compact([menu && t(`menu.${menu}`).toLowerCase(), ...subcommands.map(labelOf)]).join('\n')
}

/**
 * Those whose label holds the query, the earlier the better, and the shortest of equals first: "un" is "Undo" before it
 * is "Underline", and "fi" is "Find" before it is "Export File". Behind them come those that only other words lead to.
 */
export function matchCommands(commands: readonly PaletteCommand[], query: string): PaletteCommand[] {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return [...commands]
  const holds = (command: PaletteCommand) => labelOf(command).includes(wanted)
  // What a list offers need not be looked for there, if it can be done at once.
  const all = commands.flatMap((command) => [
    command,
    ...(command.subcommands ?? []).filter((entry) => entry.execute && holds(entry)),
  ])
  return sortBy(
    all.filter((command) => holds(command) || otherWordsOf(command).includes(wanted)),
    [
      (command) => !holds(command),
      ({ id }) => DESTRUCTIVE.includes(id),
      (command) => labelOf(command).indexOf(wanted),
      (command) => labelOf(command).length,
    ],
  )
}
