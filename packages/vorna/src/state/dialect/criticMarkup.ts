/*
 * Teaches marked to read review marks and to render them as HTML. The tokenizer picks the kind by
 * its opening marker, reads the content as inline tokens and takes in a comment behind the mark,
 * whose initials and note land on the same token. The renderer then draws the change from those
 * tokens and adds a byline from the initials and note.
 */
import type { MarkedExtension } from 'marked'
import { criticMarkupRules } from '../../inlineRenderer/rules'
import { authorColor, parseCriticNote } from '../../review/marks'
import { escapeHTML } from '../../utils/text'
import { inlineStart } from './inlineStart'

/** Each with its opening and its closing marker. */
const KINDS = [
  ['addition', '{++', '++}', criticMarkupRules.critic_addition],
  ['deletion', '{--', '--}', criticMarkupRules.critic_deletion],
  ['substitution', '{~~', '~~}', criticMarkupRules.critic_substitution],
  ['highlight', '{==', '==}', criticMarkupRules.critic_highlight],
  ['comment', '{>>', '<<}', criticMarkupRules.critic_comment],
] as const

/** Review marks, each with the comment right behind it that says who made it. */
export function criticMarkupExtension(): MarkedExtension {
  // The last text without the closing marker: each later opening in it asks about an end of the same text.
  const unclosed = new Map<string, string>()
  const isClosed = (src: string, closing: string) => {
    // The rest of a text without the marker lacks it too: once "{++a {++b" has failed, "{++b" is
    // answered without another search. An entry kept from an earlier text stays true, since only
    // the string itself counts.
    if (unclosed.get(closing)?.endsWith(src)) return false
    if (src.includes(closing)) return true
    unclosed.set(closing, src)
    return false
  }

  return {
    extensions: [
      {
        name: 'critic',
        level: 'inline',
        childTokens: ['tokens', 'newTokens'],
        start: inlineStart(/\{(?:\+\+|--|~~|>>|==)/g),
        tokenizer(src) {
          for (const [kind, opening, closing, rule] of KINDS) {
            // Looking for a marker is much faster than a pattern that fails at the end of a long text.
            if (!src.startsWith(opening) || !isClosed(src, closing)) continue
            const match = rule.exec(src)
            // No other kind shares this opening, so the remaining ones need not be tried.
            if (!match) return
            const { content = '', newContent } = match.groups ?? {}
            const isComment = kind === 'comment'
            // The raw text below covers both matches, so the lexer goes on behind the comment:
            // "{++a++}{>>b<<}" becomes one token, and the comment is not drawn a second time.
            const comment = isComment ? null : criticMarkupRules.critic_comment.exec(src.slice(match[0].length))
            return {
              type: 'critic',
              raw: match[0] + (comment?.[0] ?? ''),
              kind,
              tokens: isComment ? [] : this.lexer.inlineTokens(content),
              newTokens: newContent === undefined ? [] : this.lexer.inlineTokens(newContent),
              ...parseCriticNote(isComment ? content : (comment?.groups?.content ?? '')),
            }
          }
        },
        renderer({ kind, tokens, newTokens, initials, note }) {
          const style = initials ? ` style="color: ${authorColor(initials)}"` : ''
          const change = (element: 'ins' | 'del', children: typeof tokens) =>
            `<${element} class="critic"${style}>${this.parser.parseInline(children ?? [])}</${element}>`
          const byline = critiqueByline(initials, note, style)
          switch (kind) {
            case 'addition':
              return change('ins', tokens) + byline
            case 'deletion':
              return change('del', tokens) + byline
            case 'substitution':
              return change('del', tokens) + change('ins', newTokens) + byline
            case 'highlight':
              // Only the byline takes the author's color here.
              return `<mark class="critic">${this.parser.parseInline(tokens ?? [])}</mark>${byline}`
            default:
              return byline
          }
        },
      },
    ],
  }
}

/**
 * Initials "AB" with the note "why" give a superscript AB and "[AB: why]"; without initials it is
 * "[why]", without a note the superscript alone, and with neither an empty string.
 */
function critiqueByline(initials: string | null, note: string, style: string): string {
  const author = initials ? `<sup class="critic-author"${style}>${escapeHTML(initials)}</sup>` : ''
  const text = initials ? `${initials}: ${note}` : note
  return author + (note ? `<span class="critic-note">[${escapeHTML(text)}]</span>` : '')
}
