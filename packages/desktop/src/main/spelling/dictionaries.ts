/** Which languages can be checked: those that come with the application, and those that the system has. */
import { existsSync, readdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import shipped from './dictionaries.json'

const load = createRequire(import.meta.url)

/** The two files of a dictionary: how its words change, and the words. */
export interface DictionaryFiles {
  affixes: string
  words: string
}

const SYSTEM_FOLDERS = [
  '/usr/share/hunspell',
  '/usr/share/myspell',
  '/usr/share/myspell/dicts',
  '/usr/local/share/hunspell',
  '/opt/homebrew/share/hunspell',
  '/Library/Spelling',
  join(homedir(), '.local/share/hunspell'),
  join(homedir(), 'Library/Spelling'),
  ...(process.env.DICPATH?.split(process.platform === 'win32' ? ';' : ':') ?? []),
]

/** `de_DE_frami` is a variety of what pages call `de-DE`. */
const toLanguage = (name: string): string | undefined =>
  /^[a-z]{2,3}(?:[_-][A-Z][a-z]{3})?(?:[_-][A-Z]{2})?(?=$|[_-])/.exec(name)?.[0].replaceAll('_', '-')

function* shippedDictionaries(): Generator<[language: string, DictionaryFiles]> {
  for (const [language, name] of Object.entries(shipped)) {
    try {
      const folder = dirname(load.resolve(name))
      yield [language, { affixes: join(folder, 'index.aff'), words: join(folder, 'index.dic') }]
    } catch {
      // Left out of this installation.
    }
  }
}

function* systemDictionaries(folders: readonly string[]): Generator<[language: string, DictionaryFiles]> {
  for (const folder of folders.filter((folder) => folder !== '' && existsSync(folder)))
    for (const file of readdirSync(folder).sort()) {
      const language = file.endsWith('.aff') && toLanguage(basename(file, '.aff'))
      const words = join(folder, file.replace(/\.aff$/, '.dic'))
      if (language && existsSync(words)) yield [language, { affixes: join(folder, file), words }]
    }
}

/** By language tag, in alphabetical order. */
export function findDictionaries(folders = SYSTEM_FOLDERS): ReadonlyMap<string, DictionaryFiles> {
  const found = new Map<string, DictionaryFiles>()
  for (const [language, files] of [...shippedDictionaries(), ...systemDictionaries(folders)])
    if (!found.has(language)) found.set(language, files)
  return new Map([...found].sort(([a], [b]) => (a < b ? -1 : 1)))
}
