/** The emoji, and the search among them. */

import { gemoji } from 'gemoji?catalogue'
import { groupBy } from 'es-toolkit'
import Fuse from 'fuse.js'

export interface IEmoji {
  emoji: string
  description: string
  category: string
  /** The names that a shortcode can have, the usual one first. */
  aliases: string[]
  /** Further words that lead to it. */
  tags: string[]
}

export type EmojisByCategory = Readonly<Record<string, readonly IEmoji[]>>

const emojis: readonly IEmoji[] = gemoji.map(({ names, ...emoji }) => ({ ...emoji, aliases: names }))

const emojisForSearch: EmojisByCategory = groupBy(emojis, ({ category }) => category)

export class Emoji {
  private _cache = new Map<string, EmojisByCategory>()
  private _fuse: Fuse<IEmoji> | null = null

  /** The categories in their usual order, without those in which nothing fits; the best emoji of each comes first. */
  search(text: string): EmojisByCategory {
    const known = this._cache.get(text)
    if (known) return known
    // Anything looser offers a muscle for a smile.
    const keys = [{ name: 'aliases', weight: 2 }, 'tags']
    this._fuse ??= new Fuse(emojis, { includeScore: true, keys, threshold: 0.1 })
    const found = groupBy(
      this._fuse.search(text).map(({ item }) => item),
      ({ category }) => category,
    )
    const categories = Object.keys(emojisForSearch).filter((category) => category in found)
    const result = Object.fromEntries(categories.map((category) => [category, found[category] ?? []]))
    this._cache.set(text, result)
    return result
  }

  destroy() {
    this._cache.clear()
  }
}
