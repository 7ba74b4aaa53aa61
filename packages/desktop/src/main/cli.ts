/** The command line. */
import { lstatSync } from 'node:fs'
import { arch, release, type } from 'node:os'
import { join, resolve } from 'node:path'
import arg from 'arg'
import { VERSION_STRING } from '../common/product'
import { type Arguments, applicationFolder, isDevelopmentBuild } from './environment'
import { runtime } from './runtime'

/**
 * Turns the command line into the arguments the application starts with, and answers help and
 * version by itself. After those two, the data folder is settled: a given one becomes absolute,
 * otherwise the portable one is taken if it exists, otherwise it stays undefined. The help text is
 * a separate list, so a new option needs an entry in both tables.
 */
const OPTIONS = {
  '--debug': Boolean,
  '--safe': Boolean,
  '--new-window': Boolean,
  '-n': '--new-window',
  '--disable-gpu': Boolean,
  '--disable-spellcheck': Boolean,
  '--user-data-dir': String,
  '--help': Boolean,
  '-h': '--help',
  '--verbose': arg.COUNT,
  '-v': '--verbose',
  '--version': Boolean,
} as const

/**
 * When permissive, an unknown option lands among the paths in `_` instead of throwing.
 */
export const parseArgs = (argv = process.argv.slice(2), permissive = true): Arguments =>
  arg(OPTIONS, { argv, permissive })

const HELP: Array<[short: string, long: string, description: string]> = [
  ['', '--debug', 'Enable debug mode'],
  ['', '--safe', 'Disable plugins and other user configuration'],
  ['-n', '--new-window', 'Open a new window on second-instance'],
  ['', '--user-data-dir', 'Change the user data directory'],
  ['', '--disable-gpu', 'Disable GPU hardware acceleration'],
  ['', '--disable-spellcheck', 'Disable built-in spellchecker'],
  ['-v', '--verbose', 'Be verbose'],
  ['', '--version', 'Print version information'],
  ['-h', '--help', 'Print this help message'],
]

export const write = (text: string): void => {
  process.stdout.write(text)
}
const writeLine = (text: string): void => write(`${text}\n`)

function printHelp(): void {
  const lines = HELP.map(([short, long, description]) => {
    // Four spaces stand in for a missing short form, as wide as "-n, ", so the long names line up.
    // "    -n, --new-window" has 20 characters and gets 14 more before its description.
    const names = `    ${short ? `${short}, ` : '    '}${long}`
    return names.padEnd(34) + description
  })
  writeLine(['Usage: Folivane [commands] [path ...]', '', '  Available commands:', '', ...lines].join('\n'))
}

function printVersion(): void {
  writeLine(`Folivane: ${VERSION_STRING}`)
  for (const [component, version] of Object.entries(runtime.versions())) writeLine(`${component}: ${version}`)
  writeLine(`OS: ${type()} ${arch()} ${release()}`)
}

/** Portable use: a folder for the data beside the folder that holds the application. */
function portableUserData(): string | undefined {
  // Two levels up: from /opt/app/resources this gives /opt/orvella-user-data.
  const folder = resolve(applicationFolder, '../../orvella-user-data')
  // A missing folder gives undefined instead of an exception. Links are not followed, so a
  // symbolic link to a folder does not count.
  return lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ? folder : undefined
}

/** Parses this process's command line; help and version end the process here. */
export function cli(): Arguments {
  // A development run must never touch the user's data, whatever is given.
  const args = isDevelopmentBuild()
    ? parseArgs(['--user-data-dir', join(runtime.folder('appData'), 'orvella-dev')])
    : parseArgs()
  // Help is looked at first: with both options given, no version is printed.
  if (args['--help']) {
    printHelp()
    process.exit(0)
  }
  if (args['--version']) {
    printVersion()
    process.exit(0)
  }
  const folder = args['--user-data-dir']
  args['--user-data-dir'] = folder ? resolve(folder) : portableUserData()
  return args
}
