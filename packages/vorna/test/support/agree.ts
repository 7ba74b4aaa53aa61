import { isEqual } from 'es-toolkit'
import type { Parent } from '../../src/block/base/parent'
import { getBlock } from '../../src/block/base/treeNode'
import { LongBlock } from '../../src/offscreen/longBlock'
import { getTextContent, PREVIEW_CLASSES } from '../../src/selection/dom'
import type { IBlockState } from '../../src/types'
import type { Vorna } from '../../src/vorna'

/**
 * What must hold after every edit, undo and redo. The live tree, the document state and the Markdown read in
 * again are one document; each element in the page shows its text character for character; and near blocks
 * have their elements in the order of the tree, while far ones have none. The first difference, or null.
 */
export function disagreement(vorna: Vorna): string | null {
  const difference = disagreementHere(vorna)
  if (difference) return difference
  const { jsonState } = vorna.editor
  const again = jsonState.markdownToState(vorna.getMarkdown())
  return compare('Markdown read again', writable(again), 'state', writable(vorna.getState()))
}

/**
 * The same for text that is typed at random. Half-typed syntax can read as another kind of block, such as a
 * paragraph that begins with "```", but no letter may be lost on the way.
 */
export function looseDisagreement(vorna: Vorna): string | null {
  const difference = disagreementHere(vorna)
  if (difference) return difference
  const { jsonState } = vorna.editor
  const markdown = vorna.getMarkdown()
  const again = jsonState.getMarkdownFromState(jsonState.markdownToState(markdown))
  // List numbers follow from the blocks around them.
  const letters = (text: string) => text.replace(/\d+[.)]|[^\p{L}\p{N}]/gu, '')
  return letters(again) === letters(markdown) ? null : `Letters were lost.\nbefore: ${markdown}\nafter: ${again}`
}

function disagreementHere(vorna: Vorna): string | null {
  vorna.flush()
  const { scrollPage } = vorna.editor
  if (!scrollPage) return 'There is no tree'
  const tree = scrollPage.map((block) => block.getState())
  return compare('tree', tree, 'state', vorna.getState()) ?? differentElement(vorna) ?? misplacedBlock(vorna)
}

/**
 * Markdown has no word for a blank paragraph beside others, such as Enter leaves behind, for white space around
 * a paragraph's lines, nor for the looseness of a list in which no two things stand apart.
 */
function writable(states: IBlockState[]): IBlockState[] {
  const isBlank = (state: IBlockState) => state.name === 'paragraph' && state.text.trim() === ''
  const told = states.filter((state) => !isBlank(state))
  return (told.length > 0 ? told : states.slice(0, 1)).map((state) => {
    if (state.name === 'paragraph') return { ...state, text: state.text.replace(/^\s+/gm, '').trimEnd() }
    if (state.name === 'atx-heading') {
      return {
        ...state,
        text: state.text
          .replace(/\s+#+\s*$/, '')
          .replace(/\s+/g, ' ')
          .trimEnd(),
      }
    }
    if (state.name === 'code-block') {
      // Indented code cannot stand everywhere, and some code needs a longer fence.
      return { ...state, meta: { type: 'fenced', lang: state.meta.lang.trim() } }
    }
    // Behind a marker of the same kind, a break takes another one.
    if (state.name === 'thematic-break') return { ...state, text: '---' }
    if (state.name === 'setext-heading' && !state.text.trim()) {
      return { name: 'atx-heading', text: '#'.repeat(state.meta.level), meta: { level: state.meta.level } }
    }
    if (state.name === 'table.cell') return { ...state, text: state.text.trim() }
    if (!('children' in state)) return state
    // One item cannot show whether all have the same number.
    if (state.name === 'order-list' && state.children.length < 2 && state.meta.repeatsNumber) {
      const { repeatsNumber: _, ...meta } = state.meta
      return writable([{ ...state, meta }])[0] ?? state
    }
    const children = writable(state.children)
    const [only] = children.length === 1 ? children : []
    const isList = (block: IBlockState) => 'meta' in block && 'loose' in block.meta
    const isSingle = only && 'children' in only && only.children.slice(1).every(isList)
    const meta = 'meta' in state && 'loose' in state.meta && isSingle ? { meta: { ...state.meta, loose: false } } : {}
    return Object.assign({}, state, meta, { children })
  })
}

function compare(left: string, a: IBlockState[], right: string, b: IBlockState[]): string | null {
  if (isEqual(a, b)) return null
  const at = [...a, null].findIndex((block, offset) => !isEqual(block, b[offset]))
  return `Block ${at} differs.\n${left}: ${JSON.stringify(a[at])}\n${right}: ${JSON.stringify(b[at])}`
}

function differentElement({ editor }: Vorna): string | null {
  for (const content of editor.scrollPage?.drawnContents() ?? []) {
    const shown = getTextContent(content.domNode, PREVIEW_CLASSES)
    if (shown !== content.text) {
      return `${content.path.join('/')} shows another text.\nelement: ${JSON.stringify(shown)}\ntext: ${JSON.stringify(content.text)}`
    }
  }
  return null
}

/** Also the check of the groups: every element of a top-level block is in one, and nothing else is. */
export function misplacedBlock({ editor }: Vorna): string | null {
  const page = editor.scrollPage
  if (!page) return null
  const groups = [...page.domNode.children].flatMap((shelf) => [...shelf.children])
  const elements = groups.flatMap((group) => [...group.children])
  const blocks = [...page.children].filter((block) => block.isDrawn)
  const at = [...elements, null].findIndex((element, index) => element !== (blocks[index]?.domNode ?? null))
  if (at >= 0) return `Element ${at} of ${elements.length} is not that of drawn block ${at} of ${blocks.length}.`
  const isFar = (group: Element | undefined) => group?.classList.contains('vn-far') ?? false
  if (groups.some((group) => isFar(group) !== (group.childElementCount === 0)))
    return 'A group is neither near nor far.'
  return blocks.map(misplacedChild).find((difference) => difference !== null) ?? null
}

/** Of a long list or table, far children have one element together. A note has its label and its way back besides. */
function misplacedChild(block: Parent): string | null {
  const inner = block.is('table') ? block.inner : block
  if (!(inner instanceof LongBlock)) return null
  const elements = [...inner.domNode.children].filter(
    (element) => getBlock(element) && !element.classList.contains('vn-far-children'),
  )
  const shown = inner.shownChildren()
  const isRight = elements.length === shown.length && shown.every(({ domNode }, index) => domNode === elements[index])
  return isRight
    ? null
    : `The ${elements.length} elements in a long block are not those of its ${shown.length} children.`
}
