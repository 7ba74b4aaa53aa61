/**
 * The braces of review marks are never shown. To the browser each of their characters is a place for the caret and
 * something to delete: a key would seem to do nothing, or would break the mark. So the keys begin beyond them.
 */
import { tokensAround } from '../block/base/formatText'
import type { ICriticToken, IInlineToken, IRange } from '../types'
import { body, isAuthorTag, isCritic, isCriticComment, newSide } from './marks'

interface IHidden extends IRange {
  /** To pass it is all that an arrow key does: it is seen, or a comment opens. */
  isStep: boolean
}

interface IWay {
  isForward: boolean
  /** Takes a letter of the text, and none of a comment that is closed. */
  isDeletion: boolean
}

/** Where the caret comes to when it passes what is hidden beside it. */
export function passMarks(
  tokens: readonly IInlineToken[],
  from: number,
  way: IWay,
): { offset: number; isStep: boolean } {
  const passed = { offset: from, isStep: false }
  const isBeside = ({ start, end }: IRange) =>
    way.isForward ? start <= passed.offset && passed.offset < end : start < passed.offset && passed.offset <= end
  const next = () =>
    tokensAround(tokens, passed.offset)
      .filter(isCritic)
      .flatMap((mark) => hiddenIn(mark, from, way))
      .find(isBeside)
  for (let hidden = next(); hidden; hidden = next()) {
    passed.offset = way.isForward ? hidden.end : hidden.start
    passed.isStep ||= hidden.isStep
    // Behind a signature one writes beside the mark, and before it in the mark: nothing may come between the two.
    if (passed.isStep && way.isForward && !way.isDeletion) break
  }
  return passed
}

function hiddenIn(mark: ICriticToken, caret: number, { isDeletion }: IWay): IHidden[] {
  const { start, end } = mark.range
  const isClosed = caret < start || end < caret
  const isWrittenIn = start < caret && caret < end
  const isComment = isCriticComment(mark)
  const isWhole = isAuthorTag(mark) ? !isWrittenIn : isComment && isClosed && isDeletion
  if (isWhole) return [{ start, end, isStep: true }]
  const inner = body(mark)
  const last = mark.separator === undefined ? inner : newSide(mark)
  const isStep = isComment && isClosed
  return [
    { start, end: inner.start, isStep },
    { start: inner.end, end: last.start, isStep },
    { start: last.end, end, isStep },
  ]
}
