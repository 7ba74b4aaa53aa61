import type { IInlineToken } from '../types'

const LETTERS = /^[a-z]*$/i
const LETTERS_BEFORE = /[a-z]*$/i
const LETTERS_BEHIND = /^[a-z]*/i
/** A longer word is hardly one. */
const MAX_WORD = 100
/** A word between these is read alike whatever its letters are; beside others it may be a tag, an address, an emoji. */
const BESIDE_WORD = /^[\s*_~]?$/

interface IChange {
  /** The word that has changed, as it stood before. */
  start: number
  end: number
  growth: number
}

/**
 * The tokens of a text that differs from a known one by some letters in the middle of a word; null if it does not. Then
 * all syntax is what it was, and only places have moved: to read a very long paragraph anew takes several times as long.
 */
export function retype(known: string, tokens: readonly IInlineToken[], text: string): IInlineToken[] | null {
  const change = changedWord(known, text)
  const holders = change && holdersOf(tokens, change)
  return holders ? move(tokens, holders, change, text) : null
}

function changedWord(before: string, after: string): IChange | null {
  const length = Math.min(before.length, after.length)
  let same = 0
  while (same < length && before.charCodeAt(same) === after.charCodeAt(same)) same++
  let rest = 0
  while (
    rest < length - same &&
    before.charCodeAt(before.length - 1 - rest) === after.charCodeAt(after.length - 1 - rest)
  )
    rest++
  const [oldEnd, newEnd] = [before.length - rest, after.length - rest]
  if (oldEnd - same > MAX_WORD || newEnd - same > MAX_WORD) return null
  if (!LETTERS.test(before.slice(same, oldEnd)) || !LETTERS.test(after.slice(same, newEnd))) return null
  const start = same - (LETTERS_BEFORE.exec(before.slice(Math.max(same - MAX_WORD, 0), same))?.[0].length ?? 0)
  const end = oldEnd + (LETTERS_BEHIND.exec(before.slice(oldEnd, oldEnd + MAX_WORD))?.[0].length ?? 0)
  const growth = after.length - before.length
  if (start === end || start === end + growth) return null
  // An attribute of a tag.
  if (start > 0 && before.lastIndexOf('<', start - 1) > before.lastIndexOf('>', start - 1)) return null
  return BESIDE_WORD.test(before.charAt(start - 1)) && BESIDE_WORD.test(before.charAt(end))
    ? { start, end, growth }
    : null
}

/** The plain text around the word, which may stand in emphasis, and what that stands in. */
function holdersOf(tokens: readonly IInlineToken[], { start, end }: IChange): ReadonlySet<IInlineToken> | null {
  const holders = new Set<IInlineToken>()
  let among = tokens
  while (true) {
    const token = among.find(({ range }) => range.start <= start && end <= range.end)
    if (!token) return null
    holders.add(token)
    if (token.type === 'text') return holders
    if (token.type !== 'strong' && token.type !== 'em' && token.type !== 'del') return null
    among = token.children
  }
}

function move(
  tokens: readonly IInlineToken[],
  holders: ReadonlySet<IInlineToken>,
  change: IChange,
  text: string,
): IInlineToken[] {
  const moved: IInlineToken[] = []
  for (const token of tokens) {
    const isHolder = holders.has(token)
    const isBehind = !isHolder && token.range.start >= change.end
    const range = {
      start: token.range.start + (isBehind ? change.growth : 0),
      end: token.range.end + (isBehind || isHolder ? change.growth : 0),
    }
    const copy = { ...token, range, parent: moved }
    if (isHolder) copy.raw = text.slice(range.start, range.end)
    if (isHolder && copy.type === 'text') copy.content = copy.raw
    if ('children' in copy && copy.children) copy.children = move(copy.children, holders, change, text)
    if (copy.type === 'critic' && copy.newChildren) copy.newChildren = move(copy.newChildren, holders, change, text)
    moved.push(copy)
  }
  return moved
}
