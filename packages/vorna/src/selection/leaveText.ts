/** Where the caret goes that leaves a text: to the next one, or to a new line where there is none. */
import type { Content, IContentCursor } from '../block/base/content'
import { openAbove } from '../block/content/insertParagraph'
import { createParagraph } from '../block/registry'
import { isMarkedWhole, placeIn, textBeside } from './enterText'

/** Up or down. */
export function leaveLines(content: Content, isUp: boolean, { focus: { offset }, isCollapsed }: IContentCursor) {
  const isEnd = !isUp && !isCollapsed
  const { length } = content.text
  const start = placeIn(content, false)
  const target = textBeside(content, !isUp, isUp) ?? (isUp || isEnd || length === 0 ? null : appendParagraph(content))
  if (target) {
    if (isMarkedWhole(target)) {
      // Its lines can only be seen with the caret in it.
      target.enterWords(isUp)
      target.scrollPage?.showFocused()
    }
    const place = content.selection.column.find(target, isUp)
    content.update()
    if (place === null) target.enterWords(isUp)
    else target.setCursor(place, place, true)
  } else if (
    isUp &&
    !(isCollapsed && openAbove(content.previousContentInContext() ?? content)) &&
    offset > start.offset
  )
    content.follow({ anchor: start, focus: start }, true)
  else if (isEnd) content.setCursor(length, length, true)
}

/**
 * Sideways. Where no text is, the caret passes what is hidden at the end of this one, and a step by a letter makes room for
 * more.
 */
export function leaveLetters(content: Content, isForward: boolean, isByWord: boolean) {
  const edge = isForward ? content.text.length : 0
  const beside = textBeside(content, isForward)
  if (!beside && !content.isCaretAt(edge)) return content.setCursor(edge, edge, true)
  const target = beside ?? (isForward && !isByWord && content.text ? appendParagraph(content) : null)
  if (!target) return
  content.update()
  target.enterWords(!isForward)
}

/** An empty paragraph at the end of the document. */
export function appendParagraph({ vorna, scrollPage }: Content): Content | null {
  if (!scrollPage) return null
  const paragraph = createParagraph(vorna)
  vorna.editor.history.keepRedo(() => scrollPage.append(paragraph, 'user'))
  return paragraph.firstContentInDescendant()
}
