/** Finds a language by what is typed of its name. */
import { sortBy } from 'es-toolkit'
import { type ILanguageItem, langs } from './languages'

/** Behind "p" people mean Python, and not one of the many that hardly anybody knows. */
const COMMON = [
  ...['javascript', 'typescript', 'python', 'java', 'json', 'html', 'css', 'bash', 'c', 'cpp', 'csharp', 'sql'],
  ...['go', 'rust', 'ruby', 'php', 'yaml', 'xml', 'markdown', 'shell', 'swift', 'kotlin', 'powershell', 'scss'],
]
const rankOf = ({ name }: ILanguageItem): number => (COMMON.includes(name) ? COMMON.indexOf(name) : COMMON.length)

/**
 * At most five names to offer for what has been typed, the best first. Only what begins like it: Enter takes the first,
 * and would put another word in the place of one that nobody knows.
 */
export function search(text: string): ILanguageItem[] {
  const typed = text.toLowerCase()
  if (typed === '') return []
  const begins = (word = '') => word.toLowerCase().startsWith(typed)
  const found = langs.filter(({ name, title, alias = [] }) => [name, title, ...alias].some(begins))
  return sortBy(found, [({ name }) => name !== typed, rankOf, ({ name }) => !begins(name)]).slice(0, 5)
}
