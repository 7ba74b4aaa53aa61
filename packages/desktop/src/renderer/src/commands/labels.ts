/** What commands are called: in the palette, and in the list of keyboard shortcuts. */
import { camelCase } from 'es-toolkit'
import { t } from '../i18n'

/** Its text is called otherwise. */
const OTHER_NAMES: Readonly<Record<string, string>> = { 'file.line-ending': 'changeLineEnding' }

/** "file.save-as" is `commands.file.saveAs`. A command that nobody has named stands for itself. */
export function getCommandDescriptionById(id: string): string {
  const [group, ...name] = id.split('.')
  const key = `commands.${group}.${OTHER_NAMES[id] ?? camelCase(name.join('-'))}`
  const label = t(key)
  return label === key ? id : label
}
