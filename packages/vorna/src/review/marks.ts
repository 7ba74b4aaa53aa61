/** What a review mark means once the tokenizer has found it: who signed it, what it changes, where it lies. */
import data from '../data/review-marks.json'
import type { CriticKind, ICriticMark, ICriticToken, IInlineToken, IRange } from '../types'
import { firstIndex } from '../utils/firstIndex'

/** Marks that change the text. The others, comments and highlights, are the comments of a review. */
const CHANGE_KINDS: readonly string[] = data.changeKinds
const AUTHOR_PALETTE: readonly string[] = data.authorPalette

export type ReviewScope = 'all' | 'changes' | 'comments'

interface IAuthorNote {
  /** One to four capital letters; null when the comment is not signed. */
  initials: string | null
  note: string
}

const AUTHOR_NOTE = /^([A-Z]{1,4})(?::([\s\S]*))?$/

export const isCritic = (token: IInlineToken | undefined): token is ICriticToken => token?.type === 'critic'
export const isCriticComment = (token: IInlineToken | undefined): token is ICriticToken & { kind: 'comment' } =>
  isCritic(token) && token.kind === 'comment'
export const isCriticChange = (mark: ICriticToken) => CHANGE_KINDS.includes(mark.kind)

function neighbor({ parent, range }: ICriticToken, step: 1 | -1): IInlineToken | undefined {
  return parent[firstIndex(parent, (token) => token.range.start >= range.start) + step]
}

/** The comment directly after a mark of another kind: its author tag and note. */
export function attributionOf(mark: ICriticToken): ICriticToken | null {
  if (isCriticComment(mark)) return null
  const next = neighbor(mark, 1)
  return isCriticComment(next) ? next : null
}

/** The mark that a comment signs; null for a comment of its own and for every other kind. */
function signedMark(token: ICriticToken): ICriticToken | null {
  const previous = isCriticComment(token) ? neighbor(token, -1) : undefined
  return isCritic(previous) && !isCriticComment(previous) ? previous : null
}

export function isAttribution(token: ICriticToken): boolean {
  return signedMark(token) !== null
}

/** A comment that says who made a mark, and nothing else. */
export function isAuthorTag(token: ICriticToken): boolean {
  const { initials, note } = parseCriticNote(token.content)
  return isAttribution(token) && initials !== null && note === ''
}

/** The mark that a decision taken on a token applies to. */
export function criticTarget(token: ICriticToken): ICriticToken {
  return signedMark(token) ?? token
}

export function parseCriticNote(comment: string): IAuthorNote {
  const text = comment.trim()
  const match = AUTHOR_NOTE.exec(text)
  return match ? { initials: match[1] ?? null, note: (match[2] ?? '').trim() } : { initials: null, note: text }
}

/** Initials as a reviewer types them; null when they are none. */
export function normalizeInitials(input: string): string | null {
  const initials = input.trim().toUpperCase()
  return /^[A-Z]{1,4}$/.test(initials) ? initials : null
}

/** The same initials have the same colour everywhere, in exported pages too. */
export function authorColor(initials: string): string {
  let hash = 0
  for (let index = 0; index < initials.length; index++) {
    hash = (Math.imul(hash, 31) + initials.charCodeAt(index)) >>> 0
  }
  return AUTHOR_PALETTE[hash % AUTHOR_PALETTE.length] ?? ''
}

/** The comment that says who made a mark, and why. */
export function noteOf(mark: ICriticToken): IAuthorNote {
  const comment = isCriticComment(mark) ? mark : attributionOf(mark)
  return parseCriticNote(comment?.content ?? '')
}

export function authorOf(mark: ICriticToken): string | null {
  return noteOf(mark).initials
}

/** The range of a mark's content; of a substitution's old text. */
export function body(mark: ICriticToken): IRange {
  const start = mark.range.start + mark.openMarker.length
  return { start, end: start + mark.content.length }
}

/** The range of a substitution's new text. */
export function newSide(mark: ICriticToken): IRange {
  const start = body(mark).end + (mark.separator ?? '').length
  return { start, end: start + (mark.newContent ?? '').length }
}

/** A mark with its author tag. */
export function span(mark: ICriticToken): IRange {
  return { start: mark.range.start, end: (attributionOf(mark) ?? mark).range.end }
}

/** Both ends may touch the range's. */
export function within(lo: number, hi: number, { start, end }: IRange): boolean {
  return start <= lo && hi <= end
}

export function inScope(kind: CriticKind, scope: ReviewScope): boolean {
  return scope === 'all' || (scope === 'changes') === CHANGE_KINDS.includes(kind)
}

/** Every review mark in text order, nested ones too; marks in a substitution's new text are not looked for. */
export function collectCritics(tokens: readonly IInlineToken[]): ICriticToken[] {
  return tokens.flatMap((token) => {
    const nested = 'children' in token && token.children ? collectCritics(token.children) : []
    return isCritic(token) ? [token, ...nested] : nested
  })
}

/** The marks of one text, each with its author tag folded in. */
export function summarizeCritics(tokens: readonly IInlineToken[]): Array<Omit<ICriticMark, 'index'>> {
  return collectCritics(tokens)
    .filter((mark) => !isAttribution(mark))
    .map((mark) => ({
      kind: mark.kind,
      ...noteOf(mark),
      content: isCriticComment(mark) ? '' : mark.content,
      newContent: mark.newContent ?? null,
      ...span(mark),
    }))
}

/** Where two marks meet, the one that ends there wins; one around the offset wins over both. */
export function findCriticAt(tokens: readonly IInlineToken[], offset: number): ICriticToken | null {
  const marks = collectCritics(tokens)
  return (
    marks.find(({ range }) => range.start < offset && offset < range.end) ??
    marks.find(({ range }) => range.end === offset) ??
    marks.find(({ range }) => range.start === offset) ??
    null
  )
}

export function criticStartingAt(tokens: readonly IInlineToken[], start: number): ICriticToken | null {
  return collectCritics(tokens).find(({ range }) => range.start === start) ?? null
}
