import type { IHighlight, IRange } from '../types'

/** The part of a highlight that lies in a token; null when they only touch. */
export function union({ start, end }: IRange, highlight: IHighlight): IHighlight | null {
  if (end <= highlight.start || highlight.end <= start) return null
  return {
    start: Math.max(start, highlight.start),
    end: Math.min(end, highlight.end),
    active: highlight.active,
  }
}

/** Whether two closed ranges share a point: touching ranges do. */
export function conflict([a0, a1]: [number, number], [b0, b1]: [number, number]): boolean {
  return !(a1 < b0 || b1 < a0)
}

/** How many entries two lists share at their beginning, and how many behind those at their end. */
export function sameEnds<T>(a: readonly T[], b: readonly T[], isSame: (a: T, b: T) => boolean = Object.is): IRange {
  const length = Math.min(a.length, b.length)
  // No `at`: this runs over all of a long document at each key.
  const areSame = (left: T | undefined, right: T | undefined) =>
    left !== undefined && right !== undefined && (left === right || isSame(left, right))
  let start = 0
  while (start < length && areSame(a[start], b[start])) start++
  let end = 0
  while (end < length - start && areSame(a[a.length - 1 - end], b[b.length - 1 - end])) end++
  return { start, end }
}

/** A text in the place of a range; nothing where it is only cut. */
export interface ITextEdit extends IRange {
  text?: string
}

/** The edits are in the order of the text. */
export function edited(text: string, edits: readonly ITextEdit[]): string {
  let result = ''
  let from = 0
  for (const { start, end, text: put = '' } of edits) {
    result += text.slice(from, start) + put
    from = end
  }
  return result + text.slice(from)
}

/** Where a place of the text is after the edits. One in a range that was replaced is behind the new text. */
export function movedBy(edits: readonly ITextEdit[], place: number): number {
  let moved = place
  for (const { start, end, text = '' } of edits) {
    if (start >= place && end > place) break
    moved += text.length - (end - start) + Math.max(0, end - place)
  }
  return moved
}

/** The edit that makes one text of another. */
export function editBetween(before: string, after: string): ITextEdit {
  const { start, end, growth } = changeBetween(before, after)
  return { start, end, text: after.slice(start, end + growth) }
}

/** What has changed in a text: a place in the old one, and by how much the rest has moved. */
export interface IChange extends IRange {
  growth: number
}

/** So many characters are compared as one text, which is many times as fast as one by one. */
const CHUNK = 1000

export function changeBetween(before: string, after: string): IChange {
  const length = Math.min(before.length, after.length)
  const growth = after.length - before.length
  let start = 0
  while (start + CHUNK <= length && before.slice(start, start + CHUNK) === after.slice(start, start + CHUNK))
    start += CHUNK
  while (start < length && before.charCodeAt(start) === after.charCodeAt(start)) start++
  let end = before.length
  const least = before.length - (length - start)
  while (end - CHUNK >= least && before.slice(end - CHUNK, end) === after.slice(end + growth - CHUNK, end + growth))
    end -= CHUNK
  while (end > least && before.charCodeAt(end - 1) === after.charCodeAt(end + growth - 1)) end--
  return { start, end, growth }
}
