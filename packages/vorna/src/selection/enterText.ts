/**
 * Where a caret or the end of a selection comes to from outside a text. A rule has none to enter, and who comes from
 * above means the code and not its language. A block that shows something else than its source is marked whole or not
 * at all: nobody sees what else would be cut off there.
 */
import type { Content } from '../block/base/content'
import { DRAWN_BLOCKS } from '../block/kinds'
import { isBefore } from './pagePlaces'
import type { ITextPlace } from './types'

export const isMarkedWhole = (content: Content) =>
  content.is('thematicbreak.content') || DRAWN_BLOCKS.has(content.getAnchor()?.blockName ?? '')

/** A code block begins with its language, which nobody means who comes from elsewhere. */
export const codeFor = (content: Content | null | undefined): Content | null =>
  (content?.is('language-input') ? content.nextContentInContext() : content) ?? null

/** Any text, as the end of a selection meets it. Who moves up means the text above, not the language. */
export function neighborOf(content: Content, isForward: boolean, isVertical = false): Content | null {
  if (isForward) return codeFor(content.nextContentInContext())
  const previous = content.previousContentInContext()
  return (isVertical && previous?.is('language-input') ? previous.previousContentInContext() : previous) ?? null
}

/** The text that the caret comes to when it leaves another one. */
export function textBeside(from: Content, isForward: boolean, isVertical = false): Content | null {
  let next = neighborOf(from, isForward, isVertical)
  while (next?.is('thematicbreak.content')) next = neighborOf(next, isForward, isVertical)
  return next
}

/** The first or the last place of a text. */
export function placeIn(block: Content, isAtEnd: boolean): ITextPlace {
  return { block, offset: isAtEnd ? block.text.length : block.wordsOffset }
}

/** Both ends of a selection over several texts, without a part of what is marked whole. */
export function wholeEnds(anchor: ITextPlace, focus: ITextPlace) {
  const isForward = isBefore(anchor, focus)
  const widen = (end: ITextPlace, isFirst: boolean): ITextPlace => {
    const { text } = end.block
    const isWhole = end.offset === 0 || end.offset === text.length || !isMarkedWhole(end.block)
    return isWhole ? end : { ...end, offset: isFirst ? 0 : text.length }
  }
  return [widen(anchor, isForward), widen(focus, !isForward)] as const
}
