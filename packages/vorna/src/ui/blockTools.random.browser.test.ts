/*
 * Plays random acts on a document with many kinds of block and checks the editor after each one.
 * `play` draws a block, a target and an act, runs it, and notes the state whenever the history has
 * grown. At the end it undoes everything and expects the noted states in reverse order.
 */
import { afterEach, expect, it } from 'vitest'
import { choices } from '../../test/support/choices'
import { mount, unmountAll } from '../../test/support/editor'
import type { Parent } from '../block/base/parent'
import { deleteBlock, duplicateBlock, insertParagraphBeside } from '../editor/commands/blocks'
import { turnBlockInto } from '../editor/commands/paragraph'
import { moveBlock } from './blockDrag'
import { canTurnIntoMenu } from './paragraphFrontMenu'
import { moveLine } from './tableLineDrag'

afterEach(unmountAll)

const DOCUMENT = `---
a: b
---

# Title

text *with*
two lines

- one
- two

  more

between

* three

1. first
2. second
   - inner

> quote
>
> - in it

---

    indented

\`\`\`js
let x
\`\`\`

| a | b |
|:--|---|
| c | d |

- [x] done
- [ ] open

Under
===

[a]: b.c

<div>
html
</div>

$$
x
$$
`

/** What the handle, its menu and the tools of tables do, anywhere. */
function play(seed: number, steps: number) {
  const { below, pick } = choices(seed)
  const editor = mount(DOCUMENT, { caret: '‸', frontMatter: true })
  const { vorna } = editor
  const { scrollPage, history } = vorna.editor
  if (!scrollPage) return
  const done: string[] = []
  // The first entry is the state before any act, so this list is one longer than the stack of undo
  // steps.
  const states = [{ state: JSON.stringify(vorna.getState()), name: '' }]
  for (let step = 0; step < steps; step++) {
    const block = pick([...scrollPage.children])
    const target = pick([...scrollPage.children])
    const position = pick(['up', 'down'] as const)
    // The empty line in a new block of HTML ends it when it is read again.
    const labels = canTurnIntoMenu(block).filter(({ label }) => label !== 'table' && label !== 'html-block')
    // The acts are built anew in each round around the blocks just drawn, and only one of them is
    // run. Each returns a name for the failure message.
    const act: Array<() => string> = [
      () => {
        // `moveBlock` does not look out for front matter itself, so it is kept out here, both as
        // the block that moves and as the target.
        if (block.is('frontmatter') || target.is('frontmatter') || block === target) return 'nothing'
        // Put together before the move, which changes the offsets.
        const names = `${block.blockName} ${scrollPage.offset(block)} ${position} ${scrollPage.offset(target)}`
        moveBlock(block, { target, position })
        return `move ${names}`
      },
      () => {
        if (labels.length === 0) return 'nothing'
        const { label } = pick(labels)
        const name = `turn ${block.blockName} ${scrollPage.offset(block)} into ${label}`
        history.asOneStep(() => turnBlockInto(vorna, block, label))
        return name
      },
      () => {
        const [name, run] = pick([
          ['duplicate', duplicateBlock],
          ['delete', deleteBlock],
          ['new', (block: Parent) => insertParagraphBeside(block, 'after', 'new')],
        ] as const)
        const text = `${name} ${block.blockName} ${scrollPage.offset(block)}`
        // These commands are wrapped to count as one step, which `moveBlock` does for itself.
        history.asOneStep(() => run(block))
        return text
      },
      () => {
        const table = [...scrollPage.children].find((block) => block.is('table'))
        if (!table?.is('table')) return 'nothing'
        const axis = pick(['x', 'y'] as const)
        const count = axis === 'x' ? table.columnCount : table.rowCount
        const [from, to] = [below(count), below(count)]
        // The two are drawn independently and can be equal, in which case nothing is moved.
        if (from !== to) moveLine(table, axis, from, to)
        return `move line ${axis} ${from} to ${to}`
      },
    ]
    done.push(pick(act)())
    const difference = editor.disagreement()
    if (difference) throw new Error(`After ${done.slice(-8).join(' · ')}\n${difference}`)
    // Two equal neighbours that change places are a step too.
    const { length } = vorna.getHistory().stack.undo
    // An act may add one step at most. With only the first state noted, one step makes the length
    // 1, a difference of 0; two steps would make it 1 and fail. An act that does nothing gives -1,
    // and no state is noted.
    expect(length - states.length, done.at(-1)).toBeLessThanOrEqual(0)
    if (length === states.length) states.push({ state: JSON.stringify(vorna.getState()), name: done.at(-1) ?? '' })
  }
  // Undoing step 3 has to give state 2, and so on down to state 0, the document as it was mounted.
  for (let step = states.length - 1; step > 0; step--) {
    vorna.undo()
    expect(JSON.stringify(vorna.getState()), `undone: ${states[step]?.name}`).toBe(states[step - 1]?.state)
  }
}

it.each([1, 2, 3, 4])('blocks and lines go anywhere and come back, a step at a time (%i)', (seed) => play(seed, 60))
