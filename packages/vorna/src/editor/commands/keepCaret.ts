import { clamp } from 'es-toolkit'
import type { Content } from '../../block/base/content'
import type { TreeNode } from '../../block/base/treeNode'
import { codeFor, neighborOf, placeIn } from '../../selection/enterText'
import { comparePaths } from '../../selection/pagePlaces'
import type { ITextPlace } from '../../selection/types'
import type { Vorna } from '../../vorna'

/** The block before the first of the texts; null at the start of the document. */
function blockAbove(contents: ReadonlyArray<Content | null>): TreeNode | null {
  const blocks = contents.map((content) => content?.outMostBlock)
  const [first, other] = blocks
  const isOtherFirst = first && other && first !== other && comparePaths(other.path, first.path) < 0
  return (isOtherFirst ? other : first)?.prev ?? null
}

/** Letters, without a marker. A rule has none. */
const lengthOf = (content: Content) =>
  content.is('thematicbreak.content') ? 0 : content.text.length - content.wordsOffset

/**
 * Runs a conversion and leaves the caret on its letter. The blocks are new ones afterwards, but the letters keep their
 * order: so a place is known by how many stand before it, from the block above on, which stays. The end of a line counts as
 * that of a text, which it may become.
 */
export function keepCaret(vorna: Vorna, convert: () => void) {
  const { scrollPage, selection } = vorna.editor
  // A selected picture has no caret, and the browser's own would stand at the start of the document.
  selection.leaveImage()
  const live = vorna.getSelection()
  const ends = live
    ? [live.anchor, live.focus]
    : [selection.anchorBlock, selection.focusBlock].map((block, end) => ({
        block,
        offset: (end === 0 ? selection.anchor : selection.focus)?.offset ?? 0,
      }))
  const start = blockAbove(ends.map(({ block }) => block))
  function* texts() {
    let content = codeFor((start?.isParent() ? start : scrollPage)?.firstContentInDescendant())
    for (; content; content = neighborOf(content, true)) yield content
  }
  const counts = ends.map(({ block, offset }) => {
    let count = 0
    for (const content of texts()) {
      if (content === block) return count + clamp(offset - content.wordsOffset, 0, lengthOf(content))
      count += lengthOf(content) + 1
    }
    return null
  })

  convert()

  const [anchor, focus] = counts.map((count) => {
    if (count === null) return null
    let left = count
    let end: ITextPlace | null = null
    for (const content of texts()) {
      if (left <= lengthOf(content)) return { block: content, offset: content.wordsOffset + left }
      left -= lengthOf(content) + 1
      end = placeIn(content, true)
    }
    return end
  })
  if (!anchor || !focus) return
  if (anchor.block === focus.block) {
    anchor.block.setCursor(Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset), true)
    return
  }
  scrollPage?.reveal(focus.block)
  vorna.editor.activeContentBlock = focus.block
  selection.setSelection(anchor, focus)
}
