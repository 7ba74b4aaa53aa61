import type { Menu } from 'runtime'
import type { PopupMenuItem } from '../../common/records'

export function registerShellHandlers(): void {
  throw new Error('Not there yet')
}
/** `getApplicationMenu` gives the menu of the title bar's menu button. */
export function registerWindowHandlers(_getApplicationMenu: () => Menu | null): void {
  throw new Error('Not there yet')
}
export function registerCmdHandlers(): void {
  throw new Error('Not there yet')
}
export function registerFontsHandlers(): void {
  throw new Error('Not there yet')
}
export function isDangerousExecutableFile(_name: string): boolean {
  throw new Error('Not there yet')
}
/** Whether a shell would find the command. */
export async function commandExists(_name: string): Promise<boolean> {
  throw new Error('Not there yet')
}
export function buildMenu(_items: PopupMenuItem[] | undefined, _windowId: number): Menu {
  throw new Error('Not there yet')
}
