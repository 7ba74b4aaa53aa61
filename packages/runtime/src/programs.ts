/** Runs programs of the system. Arguments always go as a list: no shell ever reads them. */
import { type ChildProcess, spawn } from 'node:child_process'
import { delimiter, isAbsolute, join } from 'node:path'
import { isProgram } from './browsers.mjs'

export interface Outcome {
  /** Null when the program could not be started, was ended by a signal or is still running. */
  code: number | null
  output: string
  /** Why it could not be started, or what it complained about. */
  complaint: string
  isRunning: boolean
}

interface RunOptions {
  input?: string
  env?: NodeJS.ProcessEnv
  /** Do not wait longer; the program goes on by itself. */
  leaveAfter?: number
  /** For programs of Windows that read their command line in a way of their own: the quotes are in the arguments. */
  isQuoted?: boolean
  /** It opens a window, which Windows would hide along with the program's console. */
  isSeen?: boolean
}

/** Those that somebody waits for, an open file dialog among them. */
const awaited = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of awaited) child.kill()
})

/**
 * Where the system looks for a program, but never in the current folder, where Windows looks first: that may be the
 * folder of a document from elsewhere, with a program of any name beside it.
 */
export function findProgram(name: string): string | null {
  const { platform, env } = process
  const endings =
    platform === 'win32' && !/\.\w+$/.test(name) ? (env.PATHEXT || '.COM;.EXE;.BAT;.CMD').split(';') : ['']
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => isAbsolute(folder))
  for (const folder of platform === 'win32' ? [...systemFolders(), ...folders] : folders)
    for (const ending of endings) {
      const path = join(folder, name + ending)
      if (isProgram(path)) return path
    }
  return null
}

/** The system's own programs come first, whatever somebody has put on the path. */
function systemFolders({ SystemRoot = 'C:\\Windows' } = process.env): string[] {
  const system = join(SystemRoot, 'System32')
  return [system, SystemRoot, join(system, 'WindowsPowerShell', 'v1.0')]
}

export function run(program: string, args: string[], o: RunOptions = {}): Promise<Outcome> {
  const { input, env, leaveAfter, isQuoted = false, isSeen = false } = o
  const path = isAbsolute(program) ? program : findProgram(program)
  if (!path) return Promise.resolve({ code: null, output: '', complaint: `There is no ${program}.`, isRunning: false })
  return new Promise((resolve) => {
    const child = spawn(path, args, {
      // What goes on by itself must not hold our pipes nor end with us.
      detached: leaveAfter !== undefined,
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      env: env ? { ...process.env, ...env } : process.env,
      windowsHide: !isSeen,
      windowsVerbatimArguments: isQuoted,
    })
    let output = ''
    let complaint = ''
    let timer: NodeJS.Timeout | undefined
    if (leaveAfter === undefined) awaited.add(child)
    const done = (outcome: Partial<Outcome>) => {
      clearTimeout(timer)
      awaited.delete(child)
      resolve({ code: null, output, complaint: complaint.trim(), isRunning: false, ...outcome })
    }
    child.stdout?.setEncoding('utf8').on('data', (chunk) => {
      output += chunk
    })
    child.stderr?.setEncoding('utf8').on('data', (chunk) => {
      complaint += chunk
    })
    child.on('error', (error) => done({ complaint: error.message }))
    child.on('close', (code) => done({ code }))
    child.stdin?.on('error', () => {
      // The program does not read its input: its exit code tells the rest.
    })
    child.stdin?.end(input)
    if (leaveAfter === undefined) return
    timer = setTimeout(() => {
      child.unref()
      child.stdout?.destroy()
      child.stderr?.destroy()
      done({ isRunning: true })
    }, leaveAfter)
  })
}
