/*
 * Renders a review mark as its opening braces, one or more bodies and its closing braces, in
 * source order. The kind of the token decides the middle: a comment shows its own source text,
 * while the other kinds dispatch their children, so syntax nested in them is rendered too. A
 * substitution has two bodies with its separator between them. The initials and the note read from
 * the token at the start feed the colour, the tooltips and the badge of a collapsed comment.
 */
import { CLASS_NAMES } from '../../config'
import { authorColor, isAuthorTag, noteOf } from '../../review/marks'
import type { CriticKind, ICriticToken } from '../../types'
import { h, type Piece } from '../elements'
import type { IRenderContext } from '../renderer'

const { VN_GRAY, VN_HIDE, VN_INLINE_RULE } = CLASS_NAMES

/**
 * The verbs are also the keys for translation, alone or as "Added by {name}", so a changed word
 * here needs its translations changed too. Comments have no verb, as their title is made in
 * collapsed.
 */
const KIND_VERB: Record<Exclude<CriticKind, 'comment'>, string> = {
  addition: 'Added',
  deletion: 'Deleted',
  substitution: 'Changed',
  highlight: 'Highlighted',
}

/** Spoken too: else old and new words would be read as one sentence. */
const ROLES: Partial<Record<string, string>> = {
  addition: 'insertion',
  deletion: 'deletion',
  'substitution-old': 'deletion',
  'substitution-new': 'insertion',
}

/** A review mark. Its braces stay hidden even at the caret: reviewers read words, not syntax. */
export function critic(token: ICriticToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const { initials, note } = noteOf(token)
  const { i18n } = renderer.vorna
  const marker = (from: number, to: number) => {
    const braces = renderer.marker(context, token, from, to, VN_HIDE)
    braces.dataset.braces = ''
    return braces
  }
  // The attributes are spread last, so a caller can override style and role. A highlight or a
  // comment has no entry in ROLES and gets no role.
  const body = (kind: string, content: Piece[], classes: string[], attributes: Record<string, string | undefined>) =>
    h('span', [VN_INLINE_RULE, 'vn-critic', `vn-critic-${kind}`, ...classes], content, {
      style: initials ? `--critic-author: ${authorColor(initials)}` : undefined,
      role: ROLES[kind],
      ...attributes,
    })

  const bodies = () => {
    // In the gray state the text shows without badge or tooltip. In other states collapsed adds
    // both.
    if (token.kind === 'comment') {
      const text = renderer.highlight(context, token, start + token.openMarker.length, end - token.closeMarker.length)
      if (renderer.getClassName(context, token) === VN_GRAY) return [body('comment', text, [], {})]
      return [body('comment', text, ...collapsed(token, initials, note, i18n.t('By {name}')))]
    }
    const verb = KIND_VERB[token.kind]
    const title = initials ? i18n.t(`${verb} by {name}`).replace('{name}', initials) : i18n.t(verb)
    const content = renderer.dispatchAll(token.children, context)
    if (token.kind !== 'substitution') return [body(token.kind, content, [], { title })]
    // The separator follows the old words directly. With start 0, an opening marker of 3
    // characters, old text of 3 and a separator of 2, it runs from 6 to 8.
    const separatorStart = start + token.openMarker.length + token.content.length
    const separatorEnd = separatorStart + (token.separator ?? '').length
    return [
      body('substitution-old', content, [], { title }),
      marker(separatorStart, separatorEnd),
      body('substitution-new', renderer.dispatchAll(token.newChildren ?? [], context), [], { title }),
    ]
  }
  return [marker(start, start + token.openMarker.length), ...bodies(), marker(end - token.closeMarker.length, end)]
}

/** Classes and attributes of a comment's badge: the initials alone for an author tag, a balloon for a note. */
function collapsed(
  token: ICriticToken,
  initials: string | null,
  note: string,
  by: string,
): [classes: string[], attributes: Record<string, string | undefined>] {
  // Empty parts are filtered out, so no stray blank or colon is left. Initials "AB" with the note
  // "typo" give the label "💬 AB" and the title "AB: typo". Without a note the title is the
  // signature, and without initials as well there is none.
  const isTag = isAuthorTag(token)
  const label = [isTag ? null : '💬', initials].filter(Boolean).join(' ')
  const signature = initials ? by.replace('{name}', initials) : undefined
  const title = note ? [initials, note].filter(Boolean).join(': ') : signature
  return [[isTag ? 'vn-critic-tag' : 'vn-critic-note', 'vn-critic-collapsed'], { 'data-label': label, title }]
}
