import type { TokenizerStartFunction } from 'marked'

const WINDOW = 1000

/**
 * A start hook: the first place where an opening pattern stands and a whole construct begins. The lexer asks for it at
 * every piece of text and hands over all that follows, so only the beginning is searched; where that has nothing, the
 * lexer is told to stop at its last space and asks again there.
 */
export function inlineStart(opening: RegExp, begins: (rest: string) => boolean = () => true): TokenizerStartFunction {
  return (src) => {
    const near = src.slice(0, WINDOW)
    for (const { index } of near.matchAll(opening)) if (begins(src.slice(index))) return index
    const space = near.lastIndexOf(' ')
    if (src.length > WINDOW && space > 0) return space
  }
}
