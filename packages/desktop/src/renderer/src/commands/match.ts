/** Which commands are meant by a few letters. */
import type { PaletteCommand } from '../bus'

/**
 * Those whose label holds the query anywhere, in their order. Labels that begin with it come first, the shortest before
 * the others: "un" is "Undo" before it is "Underline", and "fi" is "Find" before it is "Export File".
 */
export function matchCommands(commands: readonly PaletteCommand[], query: string): PaletteCommand[] {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return [...commands]
  const begins: PaletteCommand[] = []
  const others: PaletteCommand[] = []
  for (const command of commands) {
    const place = (command.description ?? '').toLowerCase().indexOf(wanted)
    if (place === 0) begins.push(command)
    else if (place > 0) others.push(command)
  }
  const lengthOf = ({ description = '' }: PaletteCommand) => description.length
  return [...begins.sort((a, b) => lengthOf(a) - lengthOf(b)), ...others]
}
