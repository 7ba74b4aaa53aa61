/** PicGo, a command-line uploader: where it lands when it is installed, and what it says. */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join } from 'node:path'
import { findProgram } from 'runtime'

/** Programs that are started from a desktop often miss these folders in their search path. */
export const PICGO_LOCATIONS: readonly string[] = [
  '/opt/homebrew/bin/picgo',
  '/usr/local/bin/picgo',
  '/usr/bin/picgo',
  join(homedir(), '.npm-global/bin/picgo'),
  join(homedir(), '.npm/bin/picgo'),
  '/usr/local/lib/node_modules/.bin/picgo',
]

/** The program with its first arguments; null when there is no PicGo. */
export async function resolvePicgoBinary(): Promise<[program: string, ...args: string[]] | null> {
  const isWindows = process.platform === 'win32'
  for (const candidate of isWindows ? ['picgo', 'picgo.exe'] : ['picgo', ...PICGO_LOCATIONS]) {
    const found = isAbsolute(candidate) ? existsSync(candidate) && candidate : findProgram(candidate)
    if (!found) continue
    // A command script would have its arguments read by a shell, so what it starts is started directly.
    const script = join(dirname(found), 'node_modules/picgo/bin/picgo')
    return isWindows && /\.(cmd|bat)$/i.test(found) && existsSync(script) ? [process.execPath, script] : [found]
  }
  return null
}

/** The address of the uploaded image in what the program wrote; null when there is none. */
export function parsePicgoOutput(output: string): string | null {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: colours of a terminal begin with one
  const text = output.replace(/\u001b\[[\d;]*m/g, '')
  for (const line of text.split(/\r?\n/)) {
    const address = readRecord(line.trim()) ?? /(?:success|succeeded|uploaded)\s*:?\s*(https?:\/\/\S+)/i.exec(line)?.[1]
    if (address) return address
  }
  const last = text.split('[PicGo SUCCESS]:').slice(1).pop()?.trim() ?? ''
  return /^https?:\/\//i.test(last) ? last : null
}

function readRecord(line: string): string | undefined {
  if (!/^(\{.*\}|\[.*\])$/.test(line)) return undefined
  try {
    const record: { success?: unknown; imgUrl?: unknown; result?: unknown; url?: unknown } = JSON.parse(line)
    if (record.success !== true) return undefined
    if (typeof record.imgUrl === 'string') return record.imgUrl
    if (Array.isArray(record.result) && record.result.length > 0) return String(record.result.at(-1))
    return typeof record.url === 'string' ? record.url : undefined
  } catch {
    // Brackets around ordinary words, as in "[PicGo INFO]".
    return undefined
  }
}
