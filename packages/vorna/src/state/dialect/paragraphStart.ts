import type { TokenizerStartFunction } from 'marked'

/**
 * A start hook: where in the paragraph at hand a line begins a block of the engine's own. The lexer hands over
 * the whole rest of the document at every paragraph, so the search ends with the paragraph: by the line, since
 * even the search for an empty line can run through a long document each time.
 */
export function paragraphStart(begins: (rest: string) => boolean): TokenizerStartFunction {
  return function start(src) {
    // Elsewhere (in list items) text is read line by line and needs no cut.
    if (!this.lexer.state.top) return
    const { lheadingLineInterrupt } = this.lexer.tokenizer.rules.other
    let newline = src.indexOf('\n')
    while (newline >= 0) {
      const rest = src.slice(newline + 1)
      if (begins(rest)) return newline + 1
      if (lheadingLineInterrupt.test(rest)) return
      newline = src.indexOf('\n', newline + 1)
    }
  }
}
