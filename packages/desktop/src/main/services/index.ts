/*
 * Gathers the registration of handlers for files, paths, search, uploads, shell, windows and
 * translations in one call, so that startup needs to know none of these modules.
 */
import { registerI18nHandlers } from '../i18n'
import { registerFsHandlers, registerPathHandlers } from './files'
import { registerImagePathHandlers } from './imagePaths'
import { registerRipgrepHandlers } from './search'
import { registerCmdHandlers, registerFontsHandlers, registerShellHandlers, registerWindowHandlers } from './shell'
import { registerUploaderHandlers } from './uploader'

/** Everything that pages ask of the machine; registered before any page exists. */
export function registerServices(): void {
  registerImagePathHandlers()
  registerFsHandlers()
  registerPathHandlers()
  // Only installs the handlers; ripgrep is looked for no earlier than a search runs.
  registerRipgrepHandlers()
  registerUploaderHandlers()
  registerFontsHandlers()
  registerShellHandlers()
  registerWindowHandlers()
  registerCmdHandlers()
  registerI18nHandlers()
}
