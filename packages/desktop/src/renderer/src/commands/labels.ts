/** What commands are called: in the palette, and in the list of keyboard shortcuts. */
import { t } from '../i18n'
import labelKeys from './labelKeys.json'

/** By command id. It also names commands that no palette offers, since they have shortcuts too. */
export const COMMAND_KEY_MAP: Readonly<Record<string, string>> = labelKeys

/** A command that nobody has named stands for itself. */
export function getCommandDescriptionById(id: string): string {
  const key = COMMAND_KEY_MAP[id]
  return key === undefined ? id : t(key)
}
