/** Deciding and selecting the review marks of the whole document. */

import { removeWithEmptyContainers } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import { Format } from '../block/base/format'
import { touching } from '../block/base/formatText'
import type { IBlockState, ICriticMark, ICriticToken } from '../types'
import type { IOrderedRange, Vorna } from '../vorna'
import { type Decision, insertCriticComment, resolveAllCritics, resolveCritic } from './decide'
import { criticStartingAt, findCriticAt, normalizeInitials, type ReviewScope, summarizeCritics } from './marks'

/** As the text is shown: a label that is defined elsewhere makes a link of what would be a mark. */
const tokensOf = (content: Content) => content.inlineRenderer.tokensOf(content)

/** The live selection; a trip into a menu or a dialog leaves the stored one. */
const selectedRange = (vorna: Vorna): IOrderedRange | null =>
  vorna._liveSelectionRange() ?? vorna._orderedSelectionRange()

const mayHoldMarks = (state: IBlockState): boolean =>
  ('text' in state && state.text.includes('{')) || ('children' in state && state.children.some(mayHoldMarks))

/** The formatted texts that can hold marks, in document order. Most hold none, and reading them is what costs. */
function* markedContents({ editor }: Vorna): Generator<Format> {
  for (const block of editor.scrollPage?.children ?? []) {
    if (!block.isParent() || !mayHoldMarks(block.peekState())) continue
    const last = block.lastContentInDescendant()
    let content = block.firstContentInDescendant()
    for (; content; content = content === last ? null : content.nextContentInContext()) {
      if (content instanceof Format && content.text.includes('{')) yield content
    }
  }
}

type Summary = ReturnType<typeof summarizeCritics>
const known = new WeakMap<Content, { text: string; labels: unknown; marks: Summary }>()

/** The host asks after every pause in the typing, and only one text has changed. */
function marksOf(content: Format): Summary {
  const { text, inlineRenderer } = content
  const { labels } = inlineRenderer
  const before = known.get(content)
  if (before?.text === text && before.labels === labels) return before.marks
  const { read } = content.source()
  const marks = summarizeCritics(read(text)).map((mark) => {
    // Who has commented on some words did so before others were suggested among them.
    const isMixed = mark.kind === 'highlight' && mark.content.includes('{')
    return isMixed ? { ...mark, content: resolveAllCritics(mark.content, 'reject', 'all', read(mark.content)) } : mark
  })
  known.set(content, { text, labels, marks })
  return marks
}

/** The review marks of the whole document; `index` is what selects one. */
export function getCriticMarks(vorna: Vorna): ICriticMark[] {
  const marks: ICriticMark[] = []
  for (const content of markedContents(vorna)) {
    for (const mark of marksOf(content)) marks.push({ ...mark, index: marks.length })
  }
  return marks
}

/** False when there is no such mark. The caret goes behind it, where a decision finds it. */
export function selectCriticMark(vorna: Vorna, index: number): boolean {
  let before = 0
  for (const content of markedContents(vorna)) {
    const marks = marksOf(content)
    const mark = marks[index - before]
    before += marks.length
    if (!mark) continue
    content.setCursor(mark.end, mark.end, true)
    vorna.editor.scrollPage?.jumpTo(content)
    return true
  }
  return false
}

function criticAtCursor(vorna: Vorna): { content: Format; mark: ICriticToken } | null {
  const range = selectedRange(vorna)
  if (!(range?.last instanceof Format) || !range.last.outMostBlock) return null
  // Asked at each key: the text has been read to be shown.
  const tokens = range.last.inlineRenderer.tokensOf(range.last)
  const mark = findCriticAt(touching(tokens, range.lastOffset), range.lastOffset)
  return mark && { content: range.last, mark }
}

export const hasCriticAtCursor = (vorna: Vorna): boolean => criticAtCursor(vorna) !== null

/** False when the caret is not on a mark. */
export function resolveCriticAtCursor(vorna: Vorna, decision: Decision): boolean {
  const found = criticAtCursor(vorna)
  if (found) decide(found.content, found.mark, decision)
  return found !== null
}

/** False when no mark starts there any more, or the content has left the document. */
export function resolveCriticInBlock(content: Content, start: number, decision: Decision): boolean {
  if (!(content instanceof Format) || !content.outMostBlock) return false
  const mark = criticStartingAt(tokensOf(content), start)
  if (mark) decide(content, mark, decision)
  return mark !== null
}

function decide(content: Format, mark: ICriticToken, decision: Decision) {
  content.vorna.editor.history.asOneStep(() => {
    const { text, caret } = resolveCritic(content.text, mark, decision, content.source().read)
    content.write(text, caret)
    settle(content, decision)
  })
}

/** The number of texts that changed. All of them are one undo step. */
export function resolveAllInDocument(vorna: Vorna, decision: Decision, scope: ReviewScope): number {
  const changed: Format[] = []
  vorna.editor.history.asOneStep(() => {
    for (const content of markedContents(vorna)) {
      const text = resolveAllCritics(content.text, decision, scope, tokensOf(content))
      if (text === content.text) continue
      changed.push(content)
      content.text = text
      content.refresh()
    }
    for (const content of changed) if (content.outMostBlock) settle(content, decision)
  })
  return changed.length
}

/** Accepted text may spell another block, as when it is typed. A block of which nothing is left goes. */
function settle(content: Format, decision: Decision) {
  const block = content.parent
  const isEmpty = content.text.length <= content.wordsOffset
  const isHeading = decision === 'accept' && (block?.is('atx-heading') || block?.is('setext-heading'))
  if (!isEmpty || !block || !(isHeading || block.is('paragraph'))) {
    if (decision === 'accept') content.checkInlineUpdate()
    return
  }
  const isOpening = block.isFirstChild() && !block.isOnlyChild()
  const before = content.previousContentInContext()
  const beside = before ?? content.nextContentInContext()
  if (!beside || (isOpening && !block.isOutMostBlock)) return
  const hasCaret = content.getCursor() !== null
  removeWithEmptyContainers(block)
  const offset = before ? before.text.length : 0
  if (hasCaret) beside.setCursor(offset, offset, true)
}

/** Puts a note for the reviewer to write at the selection. False when there is no text to comment. */
export function addComment(vorna: Vorna, input: string): boolean {
  const initials = normalizeInitials(input)
  const range = selectedRange(vorna)
  const content = range?.last
  if (!initials || !range || !(content instanceof Format) || !content.outMostBlock) return false
  const marker = content.wordsOffset
  const end = Math.max(range.lastOffset, marker)
  const start = range.first === content ? Math.max(range.firstOffset, marker) : end
  const { text, caret } = insertCriticComment(
    content.text,
    start,
    end,
    initials,
    tokensOf(content),
    content.source().read,
  )
  content.write(text, caret)
  return true
}
