import { basename, sep } from 'node:path'
import type { SearchOptions, SearchRequest } from '../../common/records'

/** What ripgrep is asked for one folder. Nothing that a user typed can be taken for an option. */
export function getSearchArguments({ mode, pattern, options = {} }: SearchRequest, folder: string): string[] {
  const walk = [...when(options.followSymlinks, '--follow'), ...getWalkOptions(options)]
  const inclusions = prepareGlobs(options.inclusions, folder).flatMap((glob) => ['--iglob', glob])
  if (mode === 'files') return ['--files', ...walk, ...inclusions, '--', folder]

  const expression = options.isRegexp ? prepareRegexp(pattern) : ''
  const { maxFileSize, leadingContextLineCount: before = 0, trailingContextLineCount: after = 0 } = options
  return [
    '--json',
    ...(options.isRegexp ? ['--regexp', expression] : ['--fixed-strings']),
    ...when(expression.includes('\\n'), '--multiline'),
    ...when(options.isRegexp, '--crlf'),
    options.isCaseSensitive ? '--case-sensitive' : '--ignore-case',
    ...when(options.isWholeWord, '--word-regexp'),
    ...when(options.followSymlinks, '--follow'),
    ...when(maxFileSize, '--max-filesize', String(maxFileSize)),
    ...getWalkOptions(options),
    ...when(before > 0, '--before-context', String(before)),
    ...when(after > 0, '--after-context', String(after)),
    ...inclusions,
    ...prepareGlobs(options.exclusions, folder).flatMap((glob) => ['--iglob', `!${glob}`]),
    '--',
    ...when(!options.isRegexp && pattern, pattern),
    folder,
  ]
}

/**
 * Bytes that are no UTF-8: none that begin a character, or too few behind one that does, or one without a beginning.
 * Ripgrep does not know lines that end with a carriage return alone either.
 */
const UNDECODED = [
  '\\r[\\x00-\\x09\\x0B-\\xFF]',
  '[\\xC0\\xC1\\xF5-\\xFF]',
  '[\\xC2-\\xF4](?:[\\x00-\\x7F\\xC0-\\xFF]|$)',
  '[\\xE0-\\xF4][\\x80-\\xBF](?:[\\x00-\\x7F\\xC0-\\xFF]|$)',
  '(?:^|[\\x00-\\x7F])[\\x80-\\xBF]',
].join('|')

/** Whether files in old encodings may hold what is looked for without ripgrep seeing it. */
export const findsOnlyUnicode = ({ pattern, options }: SearchRequest): boolean =>
  Boolean(options?.isRegexp) || /[^\0-\x7f]/.test(pattern)

/** Asks for the names of the files in old encodings. */
export function getUndecodedArguments(request: SearchRequest, folder: string): string[] {
  const options = { ...request.options, isRegexp: true, isCaseSensitive: true, isWholeWord: false }
  const args = getSearchArguments({ ...request, pattern: `(?-u)${UNDECODED}`, options }, folder)
  return ['--files-with-matches', ...args.filter((arg) => arg !== '--json' && arg !== '--crlf')]
}

const when = (condition: unknown, ...args: string[]): string[] => (condition ? args : [])

const getWalkOptions = ({ includeHidden, noIgnore }: SearchOptions): string[] => [
  ...when(includeHidden, '--hidden'),
  ...when(noIgnore, '--no-ignore'),
]

const ESCAPES_AND_SETS = /\\.|\[\^?\]?(?:\\.|[^\]\\])*\]/gs

/**
 * Two hyphens alone would end the options; an escaped slash is an escape that ripgrep does not know. A line ends as
 * its file has it.
 */
const prepareRegexp = (expression: string): string =>
  expression === '--'
    ? '\\-\\-'
    : expression.replace(ESCAPES_AND_SETS, (part) => (part === '\\n' ? '(?:\\r?\\n)' : part)).replaceAll('\\/', '/')

/** A glob fits at any depth, and what it names fits with all that is in it. It may begin with the folder's own name. */
function prepareGlobs(globs: string[] = [], folder: string): string[] {
  const project = basename(folder)
  return globs.flatMap((written) => {
    let glob = written.trim().replaceAll(sep, '/')
    if (!glob) return []
    if (glob === project) return ['**/*']
    if (glob.startsWith(`${project}/`)) glob = glob.slice(project.length + 1)
    glob = glob.replace(/\/$/, '')
    if (!glob.startsWith('**/')) glob = `**/${glob}`
    return glob.endsWith('/**') ? [glob] : [glob, `${glob}/**`]
  })
}
