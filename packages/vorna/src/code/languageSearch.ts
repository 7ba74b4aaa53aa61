/** Finds a language by what is typed of its name. Load this module when the first name is typed. */
import Fuse from 'fuse.js'
import { type ILanguageItem, langs } from './languages'

/** At most five names to offer for what has been typed, the best first. */
export function search(text: unknown): ILanguageItem[] {
  if (typeof text !== 'string' || text === '') return []
  // Only what begins like it: Enter takes the first, and would put another word in the place of one that nobody knows.
  const fuse = new Fuse(langs, { includeScore: true, keys: ['name', 'title', 'alias'], threshold: 0.1, distance: 0 })
  return fuse.search(text, { limit: 5 }).map(({ item }) => item)
}
