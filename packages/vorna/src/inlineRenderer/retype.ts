import type { IInlineToken } from '../types'
import { firstIndex } from '../utils/firstIndex'
import type { IChange } from '../utils/ranges'

const LETTERS = /^[a-z]*$/i
const LETTERS_BEFORE = /[a-z]*$/i
const LETTERS_BEHIND = /^[a-z]*/i
/** A longer word is hardly one. */
const MAX_WORD = 100
/** A word between these is read alike whatever its letters are; beside others it may be a tag, an address, an emoji. */
const BEFORE_WORD = /^[\s*_~)}$\\`[]?$/
const BEHIND_WORD = /^[\s*_~$\\!&<`[\]]?$/

/**
 * Makes the tokens of a known text those of one that differs by some letters in the middle of a word; false if it does
 * not. Then all syntax is what it was, and only places have moved: to read a very long paragraph anew, or to copy its
 * tokens, takes several times as long.
 */
export function retype(known: string, tokens: readonly IInlineToken[], text: string, place: IChange): boolean {
  const change = changedWord(known, text, place)
  const holders = change && holdersOf(tokens, change)
  if (holders) move(tokens, holders, change, text)
  return holders !== null
}

/** The word that has changed, as it stood before. */
function changedWord(before: string, after: string, { start: same, end: oldEnd, growth }: IChange): IChange | null {
  const newEnd = oldEnd + growth
  if (oldEnd - same > MAX_WORD || newEnd - same > MAX_WORD) return null
  if (!LETTERS.test(before.slice(same, oldEnd)) || !LETTERS.test(after.slice(same, newEnd))) return null
  const start = same - (LETTERS_BEFORE.exec(before.slice(Math.max(same - MAX_WORD, 0), same))?.[0].length ?? 0)
  const end = oldEnd + (LETTERS_BEHIND.exec(before.slice(oldEnd, oldEnd + MAX_WORD))?.[0].length ?? 0)
  const [char, next] = [before.charAt(start - 1), before.charAt(end)]
  // A word that begins or goes between blanks: behind others, and not where a definition of a link may end.
  if (start === end || start === end + growth) {
    if (char !== ' ' || !/^(?: \S|$)/.test(before.slice(end, end + 2))) return null
    // Behind "#" it takes the end of a heading away.
    if (before.slice(0, start).trimEnd().endsWith('#')) return null
    if (/^\s*\[/.test(before) || !/[a-z]/i.test(before.slice(0, start))) return null
  }
  // An attribute of a tag.
  const tag = start > 0 ? before.lastIndexOf('<', start - 1) : -1
  if (tag >= 0 && !before.slice(tag, start).includes('>')) return null
  return BEFORE_WORD.test(char) && BEHIND_WORD.test(next) ? { start, end, growth } : null
}

/** The plain text around the word, which may stand in emphasis or in the words of a link, and what that stands in. */
function holdersOf(tokens: readonly IInlineToken[], { start, end }: IChange): ReadonlySet<IInlineToken> | null {
  const holders = new Set<IInlineToken>()
  let among = tokens
  while (true) {
    const token = among[firstIndex(among, ({ range }) => range.end >= end)]
    if (!token || token.range.start > start) return null
    holders.add(token)
    if (token.type === 'text') return holders
    if (token.type !== 'strong' && token.type !== 'em' && token.type !== 'del' && token.type !== 'link') return null
    among = token.children
  }
}

function move(tokens: readonly IInlineToken[], holders: ReadonlySet<IInlineToken>, change: IChange, text: string) {
  const first = firstIndex(tokens, ({ range }) => range.end >= change.start)
  for (let index = first; index < tokens.length; index++) {
    const token = tokens[index]!
    const { range } = token
    const isHolder = holders.has(token)
    if (isHolder || range.start >= change.end) range.end += change.growth
    if (!isHolder && range.start >= change.end) range.start += change.growth
    if (isHolder) token.raw = text.slice(range.start, range.end)
    if (isHolder && token.type === 'text') token.content = token.raw
    if (isHolder && token.type === 'link')
      token.anchor = text.slice(range.start + 1, range.start + 1 + token.anchor.length + change.growth)
    if ('children' in token && token.children) move(token.children, holders, change, text)
    if (token.type === 'critic' && token.newChildren) move(token.newChildren, holders, change, text)
  }
}
