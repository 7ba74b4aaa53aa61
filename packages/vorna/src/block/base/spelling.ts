/** What text spells while it is typed. The patterns stand in `typing-conversions.json`. */
import typingConversions from '../../data/typing-conversions.json'
import type { IRange } from '../../types'

export type Construct =
  | 'bullet-list'
  | 'task-list'
  | 'order-list'
  | 'atx-heading'
  | 'setext-heading'
  | 'block-quote'
  | 'indented-code'
  | 'thematic-break'

/** The place of a marker, with the blanks that belong to it. */
export interface ISpelled extends IRange {
  construct: Construct
  marker: string
  /** The whole part of the text that tells so. */
  match: IRange
}

export const NOTE_LABEL_REG = /^ {0,3}\[\^([^^[\]\s]+)\]:/

const { fragments, flags } = typingConversions
const patternOf = (sources: readonly string[]) => new RegExp(sources.join('|'), `${flags}dg`)
const ALL = patternOf(fragments.map(({ source }) => source))
/** A box is text where no bullet stands before it, and must not hide what the other lines spell. */
const NO_TASK = patternOf(fragments.map(({ construct, source }) => (construct === 'task-list' ? '(?!)()' : source)))

export function* spelledIn(text: string, canBeTask = true): Generator<ISpelled, undefined> {
  for (const { 0: match, index, indices = [] } of text.matchAll(canBeTask ? ALL : NO_TASK)) {
    // Each fragment has one group: the one that is set names the construct.
    const group = indices.findLastIndex(Boolean)
    const [start, end] = indices[group]!
    const construct = fragments[group - 1]?.construct as Construct
    yield { construct, start, end, marker: text.slice(start, end), match: { start: index, end: index + match.length } }
  }
}
