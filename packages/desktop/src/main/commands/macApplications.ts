/** What macOS offers for whole applications, by the names under which menus ask the system for it. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const SCRIPTS: Readonly<Record<string, string>> = {
  'hide:': 'set visible of (every process whose frontmost is true) to false',
  'hideOtherApplications:': 'set visible of (every process whose visible is true and frontmost is false) to false',
  'unhideAllApplications:': 'set visible of (every process whose background only is false) to true',
  'arrangeInFront:': 'set frontmost of (first process whose frontmost is true) to true',
}

/** Other systems have nothing of the kind. */
export async function sendToFirstResponder(action: string): Promise<void> {
  const script = SCRIPTS[action]
  if (process.platform !== 'darwin' || !script) return
  await promisify(execFile)('osascript', ['-e', `tell application "System Events" to ${script}`])
}
