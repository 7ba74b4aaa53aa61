/** Message boxes: drawn in a window, and the system's own for errors while there is none. */
import { findProgram, run } from './programs'
import { placeInMiddle } from './screens'
import type { BoxAnswer, BoxOptions } from './types'
import type { PageWindow } from './window'

let lastId = 0

/** Null when the window closed under the box. */
export async function showBox(win: PageWindow, options: BoxOptions, isAlone = false): Promise<BoxAnswer | null> {
  const id = ++lastId
  return win.ask({ t: 'box', id, options, isAlone }, async (message) => {
    if (message.t === 'box-size' && isAlone) await placeInMiddle(win, message.width, message.height, win.bounds)
    return message.t === 'box-answer' && message.id === id ? message.answer : undefined
  })
}

/** What it means that a box was closed without a button. */
export function cancelled({ buttons, cancelId }: BoxOptions): BoxAnswer {
  return { response: cancelId ?? buttons.length - 1 }
}

const POWERSHELL =
  'Add-Type -AssemblyName System.Windows.Forms;' +
  '[void][System.Windows.Forms.MessageBox]::Show($env:RT_CONTENT, $env:RT_TITLE, "OK", "Error")'

/** Resolves when the user has closed it; false when the system has nothing to show it with. */
export async function showNativeError(title: string, content: string): Promise<boolean> {
  if (process.platform === 'darwin') {
    const script = 'on run argv\ndisplay alert (item 1 of argv) message (item 2 of argv) as critical\nend run'
    return (await run('osascript', ['-e', script, title, content])).code === 0
  }
  if (process.platform === 'win32') {
    const env = { RT_TITLE: title, RT_CONTENT: content }
    return (
      (await run('powershell.exe', ['-NoProfile', '-STA', '-Command', POWERSHELL], { env, isSeen: true })).code === 0
    )
  }
  const helpers: [name: string, args: string[]][] = [
    ['zenity', ['--error', '--no-markup', '--width=480', `--title=${title}`, `--text=${content}`]],
    ['kdialog', [`--title=${title}`, '--error', content]],
    ['xmessage', ['-center', `${title}\n\n${content}`]],
  ]
  for (const [name, args] of helpers) {
    const code = findProgram(name) ? (await run(name, args)).code : null
    // 1 is a box closed by its frame; anything above means that none was shown.
    if (code === 0 || code === 1) return true
  }
  return false
}
