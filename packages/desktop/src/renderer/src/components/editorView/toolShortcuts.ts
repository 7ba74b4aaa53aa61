/** The shortcuts that the engine's tools show: the user's own, not those that the engine would have by itself. */
import { COMMANDS, type PageMessage } from '../../../../common/commands'
import { shortcutOf } from '../../commands/shortcuts'

/** What a command asks of the text: a kind of block, a format or an action. */
function requestOf([channel, request]: PageMessage): string | null {
  if (channel === 'ov::editor-edit-action') return request
  return channel === 'ov::editor-paragraph-action' || channel === 'ov::editor-format-action' ? request.type : null
}
const COMMAND_IDS = new Map(
  Object.entries(COMMANDS).flatMap(([id, { tells = [] }]) => tells.map((message) => [requestOf(message), id])),
)
/** What the menu of a block calls them. */
const ACTIONS: Readonly<Record<string, string>> = { new: 'createParagraph', delete: 'deleteParagraph' }

export const shortcutFor = (request: string): string => shortcutOf(COMMAND_IDS.get(ACTIONS[request] ?? request) ?? '')
