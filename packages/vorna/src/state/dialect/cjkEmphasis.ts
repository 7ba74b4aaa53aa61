import type { MarkedExtension, TokenizerObject } from 'marked'
import markedCjkFriendly from 'marked-cjk-friendly'

const friendly = markedCjkFriendly().tokenizer?.emStrong

/**
 * How far apart the marks of one emphasis may stand. The search for the closing one starts anew at each opening one,
 * so a paragraph of nothing else would take minutes.
 */
const LONGEST = 5000

/** What can close an emphasis stands behind something, and "_" never within a word. */
const CLOSERS = { '*': /[^\s*]\*/g, _: /[^\s_]_+(?![_a-z\d])/gi }

/** The last place in a text where an emphasis can end. Texts are asked again at each of their marks. */
function lastCloser(text: string, mark: '*' | '_'): number {
  if (known.text !== text) known = { text, '*': null, _: null }
  known[mark] ??= [...text.matchAll(CLOSERS[mark])].at(-1)?.index ?? -1
  return known[mark]
}
let known: { text: string; '*': number | null; _: number | null } = { text: '', '*': null, _: null }

/**
 * Emphasis by the published rules for Chinese, Japanese and Korean, which know no spaces between words. Where they
 * find none there is none: the lexer's own rule is not asked.
 */
export const cjkAwareEmStrong: NonNullable<TokenizerObject['emStrong']> = function (src, maskedSrc, prevChar) {
  const mark = src[0]
  if ((mark !== '*' && mark !== '_') || lastCloser(maskedSrc, mark) < maskedSrc.length - src.length) return
  const beyond = Math.max(src.length - LONGEST, 0)
  const near = src.slice(0, src.length - beyond)
  return friendly?.call(this, near, maskedSrc.slice(0, maskedSrc.length - beyond), prevChar) || undefined
}

export function cjkEmStrongExtension(): MarkedExtension {
  return { tokenizer: { emStrong: cjkAwareEmStrong } }
}
