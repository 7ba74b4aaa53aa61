/** The system's clipboard, reached through a page of the browser. */
import { fileURLToPath } from 'node:url'
import { findProgram, run } from './programs'
import type { Clipboard } from './types'

/** Runs a script in some live page, which counts as focused meanwhile. */
type RunInPage = (script: string) => Promise<unknown>

/** The first local file of a "text/uri-list". */
export function firstFile(list: string): string {
  for (const line of list.split(/\r?\n/)) {
    if (!line.startsWith('file://')) continue
    try {
      return fileURLToPath(line.trim())
    } catch {
      // A file of another machine.
    }
  }
  return ''
}

async function readFilePath(): Promise<string> {
  if (process.platform === 'darwin') {
    // The coercion fails when the clipboard holds no file, so a code other than 0 becomes an empty
    // path.
    const script = 'POSIX path of (the clipboard as «class furl»)'
    const { code, output } = await run('osascript', ['-e', script])
    return code === 0 ? output.trim() : ''
  }
  if (process.platform === 'win32') {
    // Without UTF-8 output, names beyond the console's code page would arrive garbled. Only the
    // first file is taken.
    const script = '[Console]::OutputEncoding = [Text.Encoding]::UTF8; (Get-Clipboard -Format FileDropList)[0].FullName'
    return (await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script])).output.trim()
  }
  const type = 'text/uri-list'
  // Wayland goes first; without wl-paste it falls through to xclip, which needs an X display.
  if (process.env.WAYLAND_DISPLAY && findProgram('wl-paste'))
    return firstFile((await run('wl-paste', ['--no-newline', '--type', type])).output)
  if (!process.env.DISPLAY || !findProgram('xclip')) return ''
  return firstFile((await run('xclip', ['-selection', 'clipboard', '-target', type, '-out'])).output)
}

export function createClipboard(runInPage: RunInPage): Clipboard {
  return {
    readText: async () => {
      // The script's result is untyped, so anything but a string reads as empty text.
      const text = await runInPage('navigator.clipboard.readText()')
      return typeof text === 'string' ? text : ''
    },
    writeText: async (text) => {
      // Stringifying yields a quoted literal, so quotes and line breaks in the text cannot end it
      // early.
      await runInPage(`navigator.clipboard.writeText(${JSON.stringify(text)})`)
    },
    readFilePath,
  }
}
