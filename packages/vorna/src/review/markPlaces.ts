/** Where marks can stand in a text, so that all else in it is read as before. */
import { flattenTokens } from '../block/base/formatText'
import type { IInlineToken, IRange } from '../types'
import { isCritic } from './marks'

/** No more is tried: who reads marks wants to see what has changed. */
const MOST = 8

const isText = ({ type }: IInlineToken) => /^(?:text|backlash|soft_line_break)$/.test(type)

/**
 * Ever more around a part of a text in which no mark can stand: first the pieces that it cuts, such as code, a link or
 * a bold word, from the innermost on, then those beside it.
 */
export function* widened(tokens: readonly IInlineToken[], { start, end }: IRange): Generator<IRange> {
  const pieces = flattenTokens(tokens).filter((token) => !isText(token) && token.type !== 'header')
  const lengthOf = ({ range }: IInlineToken) => range.end - range.start
  const distanceOf = ({ range }: IInlineToken) => Math.max(range.start - end, start - range.end)
  for (let tries = 0; tries < MOST; tries++) {
    const others = pieces.filter(({ range }) => range.start < start || end < range.end)
    const cut = others.filter(({ range }) => range.start < end && start < range.end)
    const [next] =
      cut.length > 0
        ? cut.toSorted((a, b) => lengthOf(a) - lengthOf(b))
        : others.toSorted((a, b) => distanceOf(a) - distanceOf(b))
    if (!next) return
    start = Math.min(start, next.range.start)
    end = Math.max(end, next.range.end)
    yield { start, end }
  }
}

/** The formats that a text has as long as nothing is decided. */
export function formatsIn(tokens: readonly IInlineToken[]): string {
  return tokens
    .map((token): string => {
      if (!('children' in token) || !token.children) return isText(token) ? '' : `${token.type} `
      if (isCritic(token)) return token.kind === 'addition' || token.kind === 'comment' ? '' : formatsIn(token.children)
      return `${token.type}(${formatsIn(token.children)}) `
    })
    .join('')
}
