/** Which commands are meant by a few letters. */
import { compact, sortBy } from 'es-toolkit'
import { COMMANDS, isCommand } from '../../../common/commands'
import type { PaletteCommand } from '../bus'
import { t } from '../i18n'
import { searched } from '../util/searched'

/** They take away what others wrote, so nobody gets them who has pressed Enter too early. */
const DESTRUCTIVE = ['review.delete-comments', 'review.finalize', 'review.reject-all']

/** Its choices say by themselves what they do. */
const OPEN_LIST = 'file.export-file'

const labelOf = ({ description }: PaletteCommand): string => searched(description)

/** What its item in the menus is called, and what can be chosen in its list. */
function otherWordsOf({ id, choices = [] }: PaletteCommand): string {
  const menu = isCommand(id) && COMMANDS[id].menu
  return compact([menu && searched(t(`menu.${menu}`)), ...choices.map(labelOf)]).join('\n')
}

/**
 * Those whose label holds the query, the earlier the better, and the shortest of equals first: "un" is "Undo" before it
 * is "Underline", and "fi" is "Find" before it is "Export File". Behind them come those that only other words lead to.
 */
export function matchCommands(commands: readonly PaletteCommand[], query: string): PaletteCommand[] {
  const wanted = searched(query.trim())
  if (!wanted) return [...commands]
  const holds = (command: PaletteCommand) => labelOf(command).includes(wanted)
  const open = commands.find(({ id }) => id === OPEN_LIST)?.choices ?? []
  const all = [...commands, ...open.filter(holds)]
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
