/*
 * Builds a callback that changes each heading or code token in place, so that later steps can read
 * its written form from the token.
 */
import type { Token } from 'marked'
import type { BlockToken } from './tokens'

/**
 * Needs a line break before the underline: "Title\n===\n" yields "===", while "# Title\n" yields
 * nothing and counts as atx.
 */
const SETEXT = /\n {0,3}(=+|-+)[ \t]*\n*$/

interface IWalkOptions {
  math?: boolean
  isGitlabCompatibilityEnabled?: boolean
}

/** Records on each token how its heading or code was written, and turns "math" fences into formulas. */
export function walkTokens({ math, isGitlabCompatibilityEnabled }: IWalkOptions): (token: Token | BlockToken) => void {
  return (anyToken) => {
    const token = anyToken as BlockToken
    if (token.type === 'heading') {
      const underline = SETEXT.exec(token.raw)?.[1]
      token.headingStyle = underline ? 'setext' : 'atx'
      token.marker = underline ?? ''
    } else if (token.type === 'code') {
      if (token.codeBlockStyle === 'indented') token.lang = ''
      else if (typeof token.lang === 'string') token.codeBlockStyle = 'fenced'
      if (token.lang === 'math' && math && isGitlabCompatibilityEnabled) {
        // These two fields belong to code only; `raw` and `text` stay and serve the formula.
        delete token.lang
        delete token.codeBlockStyle
        Object.assign(token, { type: 'multiplemath', mathStyle: 'gitlab', displayMode: true })
      }
    }
  }
}
