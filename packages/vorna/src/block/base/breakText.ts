/** Where formatted texts are parted, and where they become one. */
import { isCritic, span } from '../../review/marks'
import { trimEnd, trimStart } from '../../state/trim'
import { createParagraph } from '../registry'
import type { Content, IContentCursor } from './content'
import type { Format } from './format'
import { isFormat, tokensAround } from './formatText'
import { blocksAfter, joinNeighborLists, loosenAround, moveAfter, tightenAfter } from './lists'
import type { Parent } from './parent'

/** What one Backspace deletes: an emoji whole, of other characters one code point, as the page does. */
export function deletedLength(text: string): number {
  const [cluster = ''] = [...new Intl.Segmenter().segment(text.slice(-32))].slice(-1).map(({ segment }) => segment)
  const isEmoji = /\p{Extended_Pictographic}|\p{Regional_Indicator}|\u20e3/u.test(cluster)
  return isEmoji ? cluster.length : ([...cluster].at(-1) ?? '').length
}

/** At the end of the text, the next paragraph joins it. */
export function deleteForward(content: Format, event: Event) {
  const cursor = content.getCursor()
  if (!cursor?.isCollapsed) return
  const { offset } = cursor.start
  if (offset < content.text.length) return
  event.preventDefault()
  const block = content.parent
  const next = content.nextContentInContext()
  const paragraph = next?.parent
  if (!block || !paragraph || next.blockName !== 'paragraph.content' || content.blockName === 'table.cell.content')
    return
  if (staysApart(content, next)) {
    if (!content.text && !content.closestBlock('footnote')) removeWithEmptyContainers(block)
    next.setCursor(0, 0, true)
    return
  }

  content.markInput('deleteContentForward')
  const seam = joinNext(content, next)
  content.setCursor(seam, seam, true)
  // What came with the paragraph stays with it, unless it is what holds this block too.
  if (paragraph.parent && !content.isInBlock(paragraph.parent)) moveAfter(blocksAfter(paragraph), block)
  removeWithEmptyContainers(paragraph)
  content.checkInlineUpdate()
}

/** A comment that begins its line takes in the rest of the line where it ends: as text, whatever formats it has. */
const ENDS_IN_COMMENT = /(?:^|\n) {0,3}<!--(?:(?!-->)[\s\S])*-->.*$/

/** Whether a text and the next one must not become one: a note would lose its label, a hidden comment would grow. */
export function staysApart(content: Content, next: Content): boolean {
  return (
    content.closestBlock('footnote') !== next.closestBlock('footnote') ||
    (next.text !== '' && isFormat(content) && ENDS_IN_COMMENT.test(content.text))
  )
}

/** Removes a block, and every container that would be left without blocks. */
export function removeWithEmptyContainers(block: Parent) {
  let emptied = block
  while (emptied.isOnlyChild() && emptied.parent && !emptied.parent.isScrollPage) emptied = emptied.parent
  const { prev } = emptied
  emptied.remove()
  joinNeighborLists(prev)
  tightenAfter(block)
}

/** Whoever stands behind the last word of a review mark stands behind its author tag too: the two stay together. */
function behindAuthorTag(content: Format, offset: number): number {
  const mark = tokensAround(content.inlineRenderer.tokensOf(content), offset)
    .filter(isCritic)
    .find((mark) => mark.range.end - mark.closeMarker.length <= offset && offset <= mark.range.end)
  return mark ? span(mark).end : offset
}

/** A line break with what makes it a hard one. */
export const BREAK_AT_END = /(?: +|(?<!\\)\\)?\n$/

/**
 * The texts around the selection. The break between blocks stands for a line break before it. One behind it ends the new
 * line, which whoever breaks a text at the end of a line is about to write: without it the next line would go on there.
 */
export function splitText(content: Format, { start, end }: Pick<IContentCursor, 'start' | 'end'>): [string, string] {
  const before = content.textBetween(0, behindAuthorTag(content, start.offset))
  const after = content.textBetween(behindAuthorTag(content, end.offset), content.text.length)
  return [before.replace(BREAK_AT_END, ''), after === '\n' ? '' : after]
}

/**
 * Text of the next block joins that of a content: equal formats that meet become one, with the blanks between them. Gives
 * the place where they do.
 */
export function joinNext(content: Content, next: Content): number {
  const isCell = content.blockName === 'table.cell.content'
  const [own, others] = [trimEnd(content.text, ' '), trimStart(next.text, ' ')]
  const pieces = content.read(isCell ? others.replaceAll('\n', '<br/>') : others)
  const behind = content.text.slice(own.length)
  const blanks = behind + next.text.slice(0, next.text.length - others.length)
  // Emphasis that Enter has parted there leaves them out.
  const around = pieces[0]?.formats ?? []
  const emphasis = around.slice(0, around.findLastIndex(({ isTight }) => isTight) + 1)
  const gap = { source: blanks, seen: blanks, formats: emphasis }
  const { text, start } = content.changed({ start: own.length, end: content.text.length }, [gap, ...pieces])
  content.text = text
  return start + behind.length
}

/** The text behind the selection moves into a new paragraph. The selected text goes. */
export function splitParagraph(content: Format) {
  const cursor = content.getCursor()
  const block = content.parent
  if (!cursor || !block) return
  const [partedBreak = ''] = BREAK_AT_END.exec(content.text.slice(0, cursor.start.offset)) ?? []
  const [before, after] = splitText(content, cursor)
  const paragraph = createParagraph(content.vorna, after)
  content.text = before
  content.update()
  block.parent?.insertAfter(paragraph, block)
  loosenAround(paragraph)
  placeCursorIn(paragraph)
  const { anchorBlock: next } = content.selection
  if (next && isFormat(next)) next.typing.partedBreak = partedBreak
  content.checkInlineUpdate()
}

/** At the start of a new block, whose text may spell another one. */
export function placeCursorIn(block: Parent) {
  const content = block.firstContentInDescendant()
  content?.setCursor(0, 0, true)
  if (!content || !isFormat(content)) return
  content.checkInlineUpdate()
  content.typing.continuedAt = 0
}

/** Where it would leave an empty line, which ends a paragraph, it makes one. */
export function insertLineBreak(content: Format, event: Event) {
  event.preventDefault()
  event.stopPropagation()
  if (content.typing.isPaired) content.typing.end()
  // Markers do not hold beside a line break, as little as beside a blank.
  content.typing.dropFormats()
  const cursor = content.getCursor()
  if (!cursor) return
  const before = content.text.slice(0, cursor.start.offset)
  const after = content.text.slice(cursor.end.offset)
  const isLineEmpty = /(?:^|\n)[ \t]*$/.test(before)
  const isAtLineEnd = /^(?:[ \t]*|\\)\n/.test(after)
  // What follows the address of a link begins a paragraph for every reader.
  const isInAddress =
    /^\S/.test(after) &&
    content.inlineRenderer.tokensOf(content, before).some(({ type }) => type === 'reference_definition')
  if (!isLineEmpty && !isAtLineEnd && !isInAddress) {
    return content.replaceSelected('\n')
  }
  content.markInput('insertParagraph', '\n')
  splitParagraph(content)
  if (isAtLineEnd && !isLineEmpty) markOpenedLine(content)
}

function markOpenedLine({ selection: { anchorBlock: line } }: Format) {
  if (line && isFormat(line)) Object.assign(line.typing, { isOpenedLine: true, partedBreak: '' })
}

/** A line that has lost its words ends the paragraph for every reader, and stands alone until others come. */
export function openEmptiedLine(content: Format): boolean {
  const { text } = content
  const offset = content.is('paragraph.content') ? (content.getCursor()?.end.offset ?? 0) : 0
  const [start, end] = [text.lastIndexOf('\n', offset - 1), text.indexOf('\n', offset)]
  if (offset === 0 || start < 0 || end < 0 || text.slice(start, end).trim()) return false
  splitParagraph(content)
  markOpenedLine(content)
  return true
}

/** With its first letters the line that was opened between two others is one of them, and ends as they do. */
export function closeOpenedLine(line: Format) {
  const paragraph = line.parent
  const previous = line.previousContentInContext()
  if (!paragraph || !previous?.is('paragraph.content') || previous.parent !== paragraph.prev) return
  const caret = line.getCursor()?.end.offset ?? 0
  const [lineBreak = '\n'] = /(?: {2,}|\\)?\n/.exec(line.text) ?? []
  // A bracket that Enter has closed goes on, too.
  const { atEnd } = previous.pairs
  const before = previous.text.slice(0, previous.text.length - atEnd.length) + lineBreak
  const text = before + line.text + atEnd
  removeWithEmptyContainers(paragraph)
  previous.write(text, before.length + caret)
}
