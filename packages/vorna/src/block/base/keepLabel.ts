import type { IEditRegion } from '../../review/suggest'
import type { IInlineToken, IReferenceLinkToken } from '../../types'
import { tokensAround } from './formatText'

const isLink = (token: IInlineToken): token is IReferenceLinkToken => token.type === 'reference_link'

/**
 * A link whose words are its label leads nowhere once they are corrected, so it gets the old label behind them.
 * `read` gives the tokens of a text.
 */
export function keepLabel(
  old: string,
  text: string,
  { at, removed, inserted }: IEditRegion,
  read: (text: string) => readonly IInlineToken[],
): string {
  const link = tokensAround(read(old), at).findLast(isLink)
  if (!link || link.isFullLink) return text
  const { start } = link.range
  const isClosed = link.raw.endsWith('[]')
  const end = link.range.end - (isClosed ? 3 : 1)
  const editEnd = at + removed.length
  // Whoever types on at the end of "[jones" may be about to name another one.
  if (at <= start || editEnd > end || (editEnd === end && !isClosed && !(removed && inserted))) return text
  const newEnd = end + inserted.length - removed.length
  const isStillLink = tokensAround(read(text), at).some((token) => isLink(token) && token.range.start === start)
  if (isStillLink || !text.slice(start + 1, newEnd).trim()) return text
  return `${text.slice(0, newEnd + 1)}[${link.label}]${text.slice(newEnd + (isClosed ? 3 : 1))}`
}
