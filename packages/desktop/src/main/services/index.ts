import type { Menu } from 'runtime'
import type { BootInfo } from '../../common/records'
import { registerI18nHandlers } from '../i18n'
import { registerBootInfo } from './bootInfo'
import { registerFsHandlers, registerPathHandlers } from './files'
import { registerRipgrepHandlers } from './search'
import { registerCmdHandlers, registerFontsHandlers, registerShellHandlers, registerWindowHandlers } from './shell'
import { registerUploaderHandlers } from './uploader'

/** Everything that pages ask of the machine; registered before any page exists. */
export function registerSandboxIpcHandlers(bootInfo: BootInfo, getApplicationMenu: () => Menu | null): void {
  registerBootInfo(bootInfo)
  registerFsHandlers()
  registerPathHandlers()
  registerRipgrepHandlers()
  registerUploaderHandlers()
  registerFontsHandlers()
  registerShellHandlers()
  registerWindowHandlers(getApplicationMenu)
  registerCmdHandlers()
  registerI18nHandlers()
}
