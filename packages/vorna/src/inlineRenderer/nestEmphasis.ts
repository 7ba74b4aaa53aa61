import type { IEmphasisToken, IInlineToken } from '../types'
import { findEmphases, type IEmphasis, readRuns } from './emphasisRuns'

const MARK = /[*_]/

/**
 * Puts what stands between the marks of an emphasis into it, once all else of a text is read: marks in code, addresses
 * and tags are none. So many emphases can stand in one another; the marks of deeper ones are text.
 */
export function nestEmphasis(text: string, tokens: IInlineToken[], deepest: number): IInlineToken[] {
  const hasMarks = (token: IInlineToken) => token.type === 'text' && MARK.test(token.raw)
  if (!tokens.some(hasMarks)) return tokens
  const emphases = new Map(findEmphases(readRuns(withoutOtherMarks(tokens))))
  if (emphases.size === 0) return tokens

  const offset = tokens[0]!.range.start
  const all: IInlineToken[] = []
  const open: IEmphasisToken[] = []
  let list = all
  const put = (token: IInlineToken) => {
    token.parent = list
    list.push(token)
  }
  const putText = (start: number, end: number) => {
    const raw = text.slice(start - offset, end - offset)
    if (raw) put({ type: 'text', raw, content: raw, range: { start, end }, parent: list })
  }
  for (const token of tokens) {
    if (!hasMarks(token)) {
      put(token)
      continue
    }
    const { start, end } = token.range
    let from = start
    for (let place = start; place < end; ) {
      const inner = open.at(-1)
      const found = open.length < deepest && emphasisAt(emphases, text, place - offset)
      if (inner && place === inner.range.end - inner.marker.length) {
        putText(from, place)
        place += inner.marker.length
        from = place
        open.pop()
        list = inner.parent
      } else if (found) {
        putText(from, place)
        const raw = text.slice(place - offset, found.end)
        const emphasis: IEmphasisToken = {
          type: found.size === 2 ? 'strong' : 'em',
          marker: raw.slice(0, found.size),
          children: [],
          backlash: '',
          raw,
          range: { start: place, end: offset + found.end },
          parent: list,
        }
        list.push(emphasis)
        open.push(emphasis)
        list = emphasis.children
        place += found.size
        from = place
      } else place++
    }
    putText(from, end)
  }
  return all
}

/** The same text, in which only marks that can belong to an emphasis are any. */
function withoutOtherMarks(tokens: readonly IInlineToken[]): string {
  return tokens
    .map(({ type, raw }, index) => {
      if (type !== 'text') return raw.replace(/[*_\\]/g, '.')
      return tokens[index - 1]?.type === 'backlash' ? raw.replace(/^[*_]/, '.') : raw
    })
    .join('')
}

/** Of two around the same words the strong one is the outer one. */
function emphasisAt(emphases: Map<number, IEmphasis>, text: string, index: number): IEmphasis | undefined {
  const found = emphases.get(index)
  const inside = emphases.get(index + 1)
  if (found?.size !== 1 || inside?.size !== 2 || inside.end !== found.end - 1) return found
  if (text.charAt(index) !== text.charAt(index + 1)) return found
  emphases.delete(index + 1)
  emphases.set(index + 2, { end: found.end - 2, size: 1 })
  return { end: found.end, size: 2 }
}
