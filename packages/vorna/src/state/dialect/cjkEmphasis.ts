import type { MarkedExtension, TokenizerObject } from 'marked'
import { type Emphases, findEmphases, readRuns } from '../../inlineRenderer/emphasisRuns'

/** Each emphasis goes around its text once more: who nests them that deep has no text in mind. */
const DEEPEST = 100

/** Texts are asked again at each of their marks. */
let known: { text: string; emphases: Emphases; depth: number } = { text: '', emphases: new Map(), depth: 0 }

/**
 * Emphasis by the published rules for Chinese, Japanese and Korean, which know no spaces between words. Where they
 * find none there is none: the lexer's own rule is not asked. It also loses the outer one of "**a *b*c**".
 */
const cjkAwareEmStrong: NonNullable<TokenizerObject['emStrong']> = function (src, maskedSrc) {
  if (!/^[*_]/.test(src)) return
  const { depth } = known
  if (known.text !== maskedSrc) known = { text: maskedSrc, emphases: findEmphases(readRuns(maskedSrc)), depth }
  const start = maskedSrc.length - src.length
  const found = known.emphases.get(start)
  if (!found || depth >= DEEPEST) return
  const raw = src.slice(0, found.end - start)
  const text = raw.slice(found.size, -found.size)
  const outer = known
  known = { ...outer, depth: depth + 1 }
  const tokens = this.lexer.inlineTokens(text)
  known = outer
  return found.size === 2 ? { type: 'strong', raw, text, tokens } : { type: 'em', raw, text, tokens }
}

export function cjkEmStrongExtension(): MarkedExtension {
  return { tokenizer: { emStrong: cjkAwareEmStrong } }
}
