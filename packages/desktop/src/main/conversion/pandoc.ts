/** Pandoc converts other formats to Markdown and back. It is a program of its own that users install. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { buffer, text } from 'node:stream/consumers'
import { findProgram, type Win } from 'runtime'
import { app } from '../application'
import { applicationFolder } from '../environment'
import { isFile2, writeFile } from '../filesystem'
import { t } from '../i18n'
import { log } from '../logger'
import { runtime } from '../runtime'

type PandocContext = 'import' | 'export'

const pandocCommand = process.platform === 'win32' ? 'pandoc.exe' : 'pandoc'
const DOWNLOAD_PAGE = 'https://pandoc.org/installing.html'
const INSTALL_COMMANDS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'brew install pandoc',
  linux: 'sudo apt install pandoc',
  win32: 'winget install --id JohnMacFarlane.Pandoc',
}

/** Milliseconds after which a conversion is given up. */
const TIMEOUT = 120_000
/** Some short texts keep it at work for ever, and a book takes its time. So do the photos in it. */
const timeoutFor = (text: string, pictureBytes = 0): number =>
  18_000 + Math.round(text.length / 10 + pictureBytes / 500)

/** It heeds no other while it is deep in a text. */
const KILL = 'SIGKILL'

interface Guard {
  args: string[]
  /** Not every pandoc knows it, and says so first of all, where no text of the file can stand. */
  refusal: RegExp
}
const limitMemory = (size: string): Guard => ({
  args: ['+RTS', `-M${size}`, '-RTS'],
  refusal: /^\S+ Most RTS options are disabled/,
})
const SANDBOX: Guard = { args: ['--sandbox'], refusal: /^(?:\S+ )?un\w+ option [`'"]?--sandbox/i }
const IMPORT_GUARDS = [limitMemory('1g'), SANDBOX]
/** A new file may hold many photos. */
const EXPORT_GUARDS = [limitMemory('4g')]

/** A path that somebody named for pandoc, if it still leads to a file, else the program of the system. */
function findPandoc(): string | null {
  const shipped = join(applicationFolder, 'pandoc', pandocCommand)
  const named = [process.env.ORVELLA_PANDOC, app.preferences.getItem('pandocPath'), shipped]
  return named.find((path) => path && isFile2(path)) ?? findProgram(pandocCommand)
}

export const hasPandoc = (): boolean => findPandoc() !== null

interface RunOptions {
  program?: string
  cwd?: string
  timeout?: number
}

/** Arguments reach the program as they are; no shell reads them. What it complains of is the reason when it fails. */
async function run(args: string[], input = '', { program, ...options }: RunOptions = {}): Promise<Buffer> {
  const path = program ?? findPandoc() ?? join(applicationFolder, pandocCommand)
  const child = spawn(path, args, { ...options, killSignal: KILL, windowsHide: true })
  // A program that ends before it has read everything says why by itself.
  child.stdin.on('error', () => {}).end(input)
  // Some files keep it at work for ever, and after our end nobody would stop it.
  const end = () => child.kill()
  process.once('exit', end)
  const closed = new Promise<number | string | null>((resolve, reject) =>
    child.once('error', reject).once('close', (code, signal) => resolve(code ?? signal)),
  ).finally(() => process.off('exit', end))
  const [code, output, complaint] = await Promise.all([closed, buffer(child.stdout), text(child.stderr)])
  if (code === KILL) throw new Error(t('dialog.conversionTooLong'))
  if (code !== 0) throw new Error(complaint.trim() || `Pandoc exited with code ${code}`)
  return output
}

/**
 * A file of another format as Markdown. It may be a stranger's: it brings neither other files nor the answers of servers
 * along, and ends what it takes too much of.
 */
export async function pandocToMarkdown(input: string, ...args: string[]): Promise<string> {
  const output = await withGuards(IMPORT_GUARDS, (options) =>
    run([...options, '-s', input, ...args], '', { timeout: TIMEOUT }),
  )
  return output.toString()
}

async function withGuards<Result>(
  guards: readonly Guard[],
  convert: (options: string[]) => Promise<Result>,
): Promise<Result> {
  try {
    return await convert(guards.flatMap(({ args }) => args))
  } catch (error) {
    const known = guards.filter(({ refusal }) => !(error instanceof Error && refusal.test(error.message)))
    if (known.length === guards.length) throw error
    return withGuards(known, convert)
  }
}

/**
 * What pandoc reads in a text, as data of its own. A text may be a stranger's: here it can name whatever it wants. When
 * the text itself becomes a Word document, all that it calls a picture is fetched before a filter sees it.
 */
export async function pandocMarkdownToJson(markdown: string, ...args: string[]): Promise<string> {
  const output = await withGuards([...EXPORT_GUARDS, SANDBOX], (options) =>
    run([...options, '-s', '-t', 'json', ...args], markdown, { timeout: timeoutFor(markdown) }),
  )
  return output.toString()
}

interface PandocOutput {
  resourcePath?: string
  extraArgs?: string[]
  pictureBytes?: number
}

export async function pandocMarkdownToFile(
  markdown: string,
  writer: string,
  outputPath: string,
  { resourcePath, extraArgs = [], pictureBytes }: PandocOutput = {},
): Promise<void> {
  const resources = resourcePath ? [`--resource-path=${resourcePath}`] : []
  const args = ['-s', '-f', 'markdown', '-t', writer, '-o', outputPath, ...resources, ...extraArgs]
  await withGuards(EXPORT_GUARDS, (options) =>
    run([...options, ...args], markdown, {
      cwd: resourcePath || undefined,
      timeout: timeoutFor(markdown, pictureBytes),
    }),
  )
}

/** The user may have chosen a document of their own, which a failure must not take away. */
export async function pandocWriteDefaultReferenceDocx(outputPath: string): Promise<void> {
  await writeFile(outputPath, await run(['--print-default-data-file', 'reference.docx']))
}

export async function verifyPandocBinary(path: string): Promise<boolean> {
  try {
    // Any program may have been picked, also one that opens a window and stays.
    const output = await run(['--version'], '', { program: path, timeout: 5000 })
    return /^pandoc[\s.]/i.test(output.toString().trim())
  } catch {
    return false
  }
}

/** Lets the user point at pandoc, and remembers it. Null when they do not, or when it is something else. */
export async function locatePandoc(win: Win): Promise<string | null> {
  const filters = process.platform === 'win32' ? [{ name: 'Pandoc', extensions: ['exe'] }] : undefined
  const [path] = await runtime.dialog.open(win, { filters })
  if (!path) return null
  if (await verifyPandocBinary(path)) {
    app.preferences.setItem('pandocPath', path)
    return path
  }
  await runtime.dialog.message(win, {
    type: 'error',
    message: t('dialog.pandoc.notPandocTitle'),
    detail: t('dialog.pandoc.notPandocDetail', { path }),
    buttons: [t('dialog.ok')],
  })
  return null
}

/** Shown in place of a conversion when there is no pandoc: how to get it. */
export async function promptForPandoc(win: Win, context: PandocContext = 'import'): Promise<void> {
  const command = INSTALL_COMMANDS[process.platform]
  const actions: Array<[label: string, act: () => Promise<unknown>]> = [
    [t('dialog.pandoc.locate'), () => locatePandoc(win)],
    [t('dialog.pandoc.download'), () => runtime.shell.openExternal(DOWNLOAD_PAGE)],
  ]
  if (command) actions.unshift([t('dialog.pandoc.copyCommand'), () => runtime.clipboard.writeText(command)])
  const { response } = await runtime.dialog.message(win, {
    type: 'warning',
    message: t(context === 'export' ? 'dialog.pandoc.exportTitle' : 'dialog.pandoc.importTitle'),
    detail: command ? t('dialog.pandoc.detailWithCommand', { command }) : t('dialog.pandoc.detail'),
    buttons: [...actions.map(([label]) => label), t('dialog.cancel')],
    defaultId: 0,
    cancelId: actions.length,
  })
  await actions[response]?.[1]()
}

export function noticePandocNotFound(win: Win, context: PandocContext = 'import'): void {
  promptForPandoc(win, context).catch((error) => log.error('Failed to show the Pandoc install prompt:', error))
}
