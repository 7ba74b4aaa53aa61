import type { Content } from '../../block/base/content'
import type { TreeNode } from '../../block/base/treeNode'
import { codeFor, neighborOf } from '../../selection/enterText'
import { comparePaths } from '../../selection/pagePlaces'
import type { Vorna } from '../../vorna'

/** A caret that outlives the blocks around it, as their texts stay in order. */
interface ICountedCaret {
  /** Texts before it, counted from `start`. */
  index: number
  /** In the text without a heading's marker. */
  offset: number
  hasLines: boolean
}

/** The block before the first of the texts; null at the start of the document. */
function blockAbove(contents: ReadonlyArray<Content | null>): TreeNode | null {
  const blocks = contents.map((content) => content?.outMostBlock)
  const [first, other] = blocks
  const isOtherFirst = first && other && first !== other && comparePaths(other.path, first.path) < 0
  return (isOtherFirst ? other : first)?.prev ?? null
}

/**
 * Runs a conversion and leaves the caret on its letter. The blocks are new ones afterwards, but the texts keep
 * their order: so a place is known by how many texts stand before it, from the block above on, which stays.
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
  const firstContent = () => codeFor((start?.isParent() ? start : scrollPage)?.firstContentInDescendant())

  const locate = (target: Content, offset: number): ICountedCaret | null => {
    let index = 0
    for (let content = firstContent(); content; content = neighborOf(content, true), index++) {
      if (content === target)
        return {
          index,
          offset: Math.max(0, offset - content.wordsOffset),
          hasLines: content.text.includes('\n'),
        }
    }
    return null
  }
  const places = ends.map(({ block, offset }) => block && locate(block, offset))

  convert()

  const [anchor, focus] = places.map((place) => {
    let content = firstContent()
    for (let index = place?.index ?? 0; content && index > 0; index--) content = neighborOf(content, true)
    if (!place || !content) return null
    let { offset } = place
    // A text of several lines may have become several texts.
    for (let next = neighborOf(content, true); next && place.hasLines; next = neighborOf(content, true)) {
      const { length } = content.text.slice(content.wordsOffset)
      if (offset <= length) break
      offset -= length + 1
      content = next
    }
    return { block: content, offset: Math.min(offset + content.wordsOffset, content.text.length) }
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
