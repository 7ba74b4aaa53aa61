/** Which commands are meant by a few letters. */
import { sortBy } from 'es-toolkit'
import type { PaletteCommand } from '../bus'

/** They take away what others wrote, so nobody gets them who has pressed Enter too early. */
const DESTRUCTIVE = ['review.delete-comments', 'review.finalize', 'review.reject-all']

/**
 * Those whose label holds the query, the earlier the better, and the shortest of equals first: "un" is "Undo" before it
 * is "Underline", and "fi" is "Find" before it is "Export File".
 */
export function matchCommands(commands: readonly PaletteCommand[], query: string): PaletteCommand[] {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return [...commands]
  const labelOf = ({ description = '' }: PaletteCommand) => description.toLowerCase()
  return sortBy(
    commands.filter((command) => labelOf(command).includes(wanted)),
    [
      ({ id }) => DESTRUCTIVE.includes(id),
      (command) => labelOf(command).indexOf(wanted),
      (command) => labelOf(command).length,
    ],
  )
}
