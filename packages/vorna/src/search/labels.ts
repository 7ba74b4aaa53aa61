/** The label of a note stands at its references and before the note itself: it changes in all places or in none. */
import type { Content } from '../block/base/content'
import type { Parent } from '../block/base/parent'
import type { TreeNode } from '../block/base/treeNode'
import { createBlock } from '../block/registry'
import type { IBlockState } from '../types'
import type { ITextEdit } from '../utils/ranges'
import { tokensIn } from './hidden'

/** Those that can be given without two notes becoming one. */
export function possibleLabels(wanted: ReadonlyMap<string, string>, states: readonly IBlockState[]) {
  // Labels that are about to be given up count as taken too, so swapping "a" and "b" in one go
  // drops both.
  const taken = new Set(notesIn(states))
  // A new label wanted for two notes stands here twice, and then both wishes are dropped, not just
  // the second.
  const given = [...wanted.values()]
  return new Map(
    [...wanted].filter(
      ([, label]) =>
        /^[^^[\]\s]+$/.test(label) && !taken.has(label) && given.indexOf(label) === given.lastIndexOf(label),
    ),
  )
}

function* notesIn(states: readonly IBlockState[]): Generator<string> {
  for (const state of states) {
    if (state.name === 'footnote') yield state.meta.identifier
    if ('children' in state) yield* notesIn(state.children)
  }
}

export function renameNotes(page: Parent<Parent>, labels: ReadonlyMap<string, string>) {
  const mayName = (state: IBlockState): boolean =>
    ('text' in state && state.text.includes('[^')) ||
    (state.name === 'footnote' && labels.has(state.meta.identifier)) ||
    ('children' in state && state.children.some(mayName))
  // State alone picks the blocks, and the list is complete before the first rename replaces a note
  // among the page's children.
  const named = [...page.children].filter((block) => mayName(block.peekState()))
  for (const block of named) rename(block, labels)
}

function rename(node: TreeNode, labels: ReadonlyMap<string, string>) {
  if (node.isContent()) return renameReferences(node, labels)
  if (!node.isParent()) return
  // Children come first, so that the state of a note is taken for its new block only after the
  // references inside have changed. The copy keeps the loop steady while a nested note is
  // replaced.
  for (const child of [...node.children]) rename(child, labels)
  const identifier = node.is('footnote') ? labels.get(node.meta.identifier) : undefined
  if (!identifier || !node.is('footnote')) return
  node.replaceWith(createBlock(node.vorna, { ...node.getState(), meta: { identifier } }))
}

function renameReferences(content: Content, labels: ReadonlyMap<string, string>) {
  // The range includes the brackets: "[^ab]" at 10 to 15 gives an edit from 12 to 14. All offsets
  // refer to the unedited text, so the edits go in with one call.
  const edits = tokensIn(content).flatMap((token): ITextEdit[] => {
    const text = token.type === 'footnote_identifier' ? labels.get(token.content) : undefined
    return text === undefined ? [] : [{ start: token.range.start + 2, end: token.range.end - 1, text }]
  })
  if (edits.length === 0) return
  content.edit(edits)
  if (content.isDrawn) content.refresh()
}
