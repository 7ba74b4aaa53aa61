/** Finds a language by what is typed of its name. Load this module when the first name is typed. */
import Fuse from 'fuse.js'
import { type ILanguageItem, langs } from './languages'

/** At most five names to offer for what has been typed, the best first. */
export function search(text: unknown): ILanguageItem[] {
  if (typeof text !== 'string' || text === '') return []
  const fuse = new Fuse(langs, { includeScore: true, keys: ['name', 'title', 'alias'] })
  return fuse.search(text, { limit: 5 }).map(({ item }) => item)
}
