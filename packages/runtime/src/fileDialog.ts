/** The system's own file dialogs, through the small programs that offer them to others. */
import { randomUUID } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { findProgram, type Outcome, run } from './programs'
import type { FileFilter } from './types'

export interface FileQuestion {
  kind: 'open' | 'save' | 'folder'
  title: string
  /** A folder, or a file in it. */
  start: string
  filters: FileFilter[]
  multiple: boolean
  /** Number of the window that the dialog belongs to, where the window system has such. */
  parent?: string
}

/** The chosen paths, empty when cancelled; null when no dialog could be shown. */
type Answer = string[] | null

export function isFolder(path: string): boolean {
  return existsSync(path) && statSync(path).isDirectory()
}

/** Patterns of shells care about case, people do not. */
function patterns({ extensions }: FileFilter): string {
  const both = extensions.flatMap((extension) => [extension.toLowerCase(), extension.toUpperCase()])
  return [...new Set(both)].map((extension) => (extension === '*' ? '*' : `*.${extension}`)).join(' ')
}

/** A helper that failed must not pass for a user who has thought better of it: nothing at all would happen then. */
function readPaths({ code, output }: Outcome, separator: string, isCancelled = code === 1): Answer {
  if (isCancelled) return []
  if (code !== 0) return null
  return output
    .replace(/\r?\n$/, '')
    .split(separator)
    .filter(Boolean)
}

async function askZenity({ kind, title, start, filters, multiple, parent }: FileQuestion): Promise<Answer> {
  // A name may hold any sign that one would choose to part two paths.
  const separator = `|${randomUUID()}|`
  const args = ['--file-selection', `--title=${title}`, `--filename=${isFolder(start) ? join(start, '/') : start}`]
  if (kind === 'folder') args.push('--directory')
  if (kind === 'save') args.push('--save', '--confirm-overwrite')
  if (multiple) args.push('--multiple', `--separator=${separator}`)
  if (parent) args.push('--modal', `--attach=${parent}`)
  for (const filter of filters) args.push(`--file-filter=${filter.name} | ${patterns(filter)}`)
  return readPaths(await run('zenity', args), separator)
}

async function askKdialog({ kind, title, start, filters, multiple, parent }: FileQuestion): Promise<Answer> {
  const command = { open: '--getopenfilename', save: '--getsavefilename', folder: '--getexistingdirectory' }[kind]
  const args = [`--title=${title}`, ...(parent ? ['--attach', parent] : [])]
  if (multiple) args.push('--multiple', '--separate-output')
  args.push(command, start)
  if (kind !== 'folder') args.push(filters.map((filter) => `${filter.name} (${patterns(filter)})`).join('\n'))
  return readPaths(await run('kdialog', args), '\n')
}

const APPLE_SCRIPT = `on run argv
  set {question, caption, startFolder, startName, many} to {item 1 of argv, item 2 of argv, item 3 of argv, item 4 of argv, item 5 of argv}
  set types to {}
  if (count of argv) > 5 then set types to items 6 thru -1 of argv
  set place to POSIX file startFolder as alias
  if question is "save" then
    set chosen to {choose file name with prompt caption default name startName default location place}
  else if question is "folder" then
    set chosen to choose folder with prompt caption default location place multiple selections allowed (many is "1")
  else if types is {} then
    set chosen to choose file with prompt caption default location place multiple selections allowed (many is "1")
  else
    set chosen to choose file with prompt caption of type types default location place multiple selections allowed (many is "1")
  end if
  if class of chosen is not list then set chosen to {chosen}
  set output to ""
  repeat with entry in chosen
    set output to output & POSIX path of entry & linefeed
  end repeat
  return output
end run`

async function askMac({ kind, title, start, filters, multiple }: FileQuestion): Promise<Answer> {
  const [folder, name] = splitStart(start)
  const extensions = filters.flatMap((filter) => filter.extensions)
  const types = extensions.includes('*') ? [] : extensions
  const outcome = await run('osascript', [
    '-e',
    APPLE_SCRIPT,
    kind,
    title,
    folder,
    name,
    multiple ? '1' : '0',
    ...types,
  ])
  return readPaths(outcome, '\n', outcome.complaint.includes('(-128)'))
}

/** PowerShell itself ends with 1 when a policy forbids the script or it fails. */
const CANCELLED = 10

/** Values come from the environment, so that nothing in them can become part of the script. */
const POWERSHELL = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($env:RT_KIND -eq 'folder') {
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.Description = $env:RT_TITLE
  $dialog.SelectedPath = $env:RT_FOLDER
  if ($dialog.ShowDialog($owner) -ne 'OK') { exit ${CANCELLED} }
  $dialog.SelectedPath
} else {
  $dialog = if ($env:RT_KIND -eq 'save') { New-Object System.Windows.Forms.SaveFileDialog } else { New-Object System.Windows.Forms.OpenFileDialog }
  $dialog.Title = $env:RT_TITLE
  $dialog.InitialDirectory = $env:RT_FOLDER
  $dialog.FileName = $env:RT_NAME
  $dialog.Filter = $env:RT_FILTER
  if ($env:RT_KIND -eq 'open') { $dialog.Multiselect = $env:RT_MULTIPLE -eq '1' }
  if ($dialog.ShowDialog($owner) -ne 'OK') { exit ${CANCELLED} }
  $dialog.FileNames -join '|'
}`

async function askWindows({ kind, title, start, filters, multiple }: FileQuestion): Promise<Answer> {
  const [folder, name] = splitStart(start)
  const filter = filters.map((entry) => `${entry.name}|${patterns(entry).replaceAll(' ', ';')}`).join('|')
  const env = {
    RT_KIND: kind,
    RT_TITLE: title,
    RT_FOLDER: folder,
    RT_NAME: name,
    RT_FILTER: filter,
    RT_MULTIPLE: multiple ? '1' : '0',
  }
  const outcome = await run('powershell.exe', ['-NoProfile', '-STA', '-Command', POWERSHELL], { env })
  return readPaths(outcome, '|', outcome.code === CANCELLED)
}

/** A folder that exists, and the name of a file that need not. The folder asked for may be gone, or not be made yet. */
export function splitStart(start: string): [folder: string, name: string] {
  const path = resolve(start)
  if (isFolder(path)) return [path, '']
  let folder = dirname(path)
  while (!isFolder(folder) && dirname(folder) !== folder) folder = dirname(folder)
  return [folder, basename(path)]
}

type Ask = (question: FileQuestion) => Promise<Answer>

/** Those that this system has, the one in its own looks first. */
export function findNativeDialogs(): Ask[] {
  if (process.platform === 'darwin') return [askMac]
  if (process.platform === 'win32') return [askWindows]
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return []
  const isKde = /kde/i.test(process.env.XDG_CURRENT_DESKTOP ?? '')
  const helpers = [
    { name: 'zenity', ask: askZenity },
    { name: 'kdialog', ask: askKdialog },
  ]
  return (isKde ? helpers.toReversed() : helpers).filter(({ name }) => findProgram(name)).map(({ ask }) => ask)
}

/** Null when this system has none, or none that works here. */
export async function askNatively(question: FileQuestion): Promise<Answer> {
  for (const ask of findNativeDialogs()) {
    const answer = await ask(question)
    if (answer) return answer
  }
  return null
}
