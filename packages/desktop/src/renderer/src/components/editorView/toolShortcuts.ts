/** The shortcuts that the engine's tools show: the user's own, not those that the engine would have by itself. */
import { COMMANDS, type PageMessage } from '../../../../common/commands'
import { inKeysOf } from '../../../../common/keyNames'
import { useCommandCenterStore } from '../../commands/center'
import { locale } from '../../i18n'
import { isMac } from '../../services/bridge'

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

export function shortcutOf(request: string): string {
  const { subcommands } = useCommandCenterStore().rootCommand
  const command = COMMAND_IDS.get(ACTIONS[request] ?? request)
  const keys = subcommands.find(({ id }) => id === command)?.shortcut ?? []
  return keys.map((key) => inKeysOf(locale.value, key)).join(isMac ? '' : '+')
}
