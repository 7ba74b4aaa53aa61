/*
 * Edits a mounted document at random, then walks its history back, forth and back again, comparing
 * the live tree with the recorded states at every step. The test makes its edits in bursts and
 * closes the history entry after each, so that one undo takes back one burst. A spy on the page's
 * rebuild shows whether the tree was changed in place throughout.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { disagreement } from '../../test/support/agree'
import { choices } from '../../test/support/choices'
import { mount, unmountAll } from '../../test/support/editor'
import type { Parent } from '../block/base/parent'
import type { TreeNode } from '../block/base/treeNode'
import { checkboxOf } from '../block/gfm/checkCascade'
import { createBlock } from '../block/registry'
import type { IBlockState } from '../types'

afterEach(unmountAll)

const DOCUMENT = `# Title

Some **text** with 😀 and more.

- one
- two

  under two

- [ ] open
- [x] done

  - [ ] nested

| a | b |
| :-- | --- |
| c | d |

\`\`\`js
code
\`\`\`

> quoted
>
> 1. first
> 2. second

$$
x
$$

<div>html</div>

The end.
`

/** One edit of the live tree, as a command or a key would make it. */
function edit(page: Parent, { below, pick }: ReturnType<typeof choices>) {
  const nodes: TreeNode[] = []
  page.depthFirstTraverse((node) => nodes.push(node))
  const node = pick(nodes)
  if (node.isContent()) {
    // Splitting by code point keeps an emoji whole, where slicing the string could cut its
    // surrogate pair in two.
    const characters = [...node.text]
    const from = below(characters.length + 1)
    const inserted = pick(['', 'x', 'äöü', '😀', 'two words'])
    node.text = [...characters.slice(0, from), inserted, ...characters.slice(from + below(3))]
      .join('')
      .replace('\n', '')
    node.update()
    if (node.parent?.is('code-block')) node.parent.lang = node.text
  } else if (node.is('table')) {
    const offset = below(4)
    // With even draws the five table edits are equally likely: 1/5, then 1/4 of the remaining 4/5,
    // 1/3 of 3/5 and 1/2 of 2/5.
    if (below(5) === 0) node.insertRow(offset)
    else if (below(4) === 0) node.insertColumn(offset)
    else if (below(3) === 0) node.removeRow(offset)
    else if (below(2) === 0) node.removeColumn(offset)
    else node.alignColumn(offset, pick(['left', 'center', 'right']))
  } else if (node.is('task-list-item')) {
    checkboxOf(node)?.update(!node.checked, 'user')
  } else if (node.is('paragraph') || node.is('block-quote') || node.is('code-block') || node.is('html-block')) {
    const block = createBlock(
      node.vorna,
      pick<IBlockState>([
        { name: 'paragraph', text: 'new' },
        { name: 'block-quote', children: [{ name: 'paragraph', text: 'new quote' }] },
        { name: 'atx-heading', text: '### New', meta: { level: 3 } },
      ]),
    )
    // An only child is replaced or given a sibling but never removed, so its parent is not emptied
    // here.
    if (below(3) === 0) node.replaceWith(block)
    else if (below(2) === 0 || node.isOnlyChild()) node.parent?.insertBefore(block, node)
    else node.remove()
  } else if (node.parent && node.parent.length() > 1 && (node.is('list-item') || node.is('bullet-list'))) {
    node.insertInto(node.parent, node.parent.find(below(node.parent.length())))
  }
}

it('follows undo and redo step by step, and never has to build the tree anew', () => {
  for (let seed = 0; seed < 12; seed++) {
    const random = choices(seed)
    // Seed 0 turns both options on, 1 neither, 2 just the first and 3 just the second.
    const { vorna } = mount(DOCUMENT, { caret: '¦', autoCheck: seed % 2 === 0, autoMoveCheckedToEnd: seed % 3 === 0 })
    const { scrollPage, history } = vorna.editor
    if (!scrollPage) throw new Error('The engine did not start')
    const rebuilt = vi.spyOn(scrollPage, 'updateState')
    const states = [vorna.getState()]
    for (let step = 0; step < 40; step++) {
      for (let edits = 1 + random.below(3); edits > 0; edits--) edit(scrollPage, random)
      history.cutoff()
      vorna.flush()
      // The starting state has no undo entry, so a new entry makes both lengths equal: 1 and 1
      // after the first. A burst that changed nothing leaves 1 against 2, and no state is added.
      if (vorna.editor.history._stack.undo.length === states.length) states.push(vorna.getState())
    }
    const read = () => scrollPage.map((block) => block.getState())
    expect(read(), `seed ${seed}`).toEqual(states.at(-1))
    for (const round of ['undo', 'redo', 'undo'] as const) {
      // Each round starts at the state where the last one ended, hence the first is skipped. The
      // copy from toReversed leaves the order intact for redo.
      const expected = round === 'undo' ? states.toReversed() : states
      for (const state of expected.slice(1)) {
        vorna[round]()
        expect(vorna.getState(), `seed ${seed}`).toEqual(state)
        expect(read(), `seed ${seed}`).toEqual(state)
      }
    }
    expect(disagreement(vorna)).toBeNull()
    expect(rebuilt, `seed ${seed}`).not.toHaveBeenCalled()
    vorna.destroy()
  }
})
