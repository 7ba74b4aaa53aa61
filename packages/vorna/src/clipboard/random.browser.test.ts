/*
 * Builds small documents from seeded choices, then cuts or pastes at random selections and
 * compares the editor with recorded states. Each seed mounts one editor and takes four steps in
 * it, so later steps work on what earlier ones left. The text of the last cut is carried along, so
 * that it can be pasted back. A step that changed the state is also undone and redone, and a
 * failure names its seed, with which the run can be repeated.
 */
import { afterEach, it } from 'vitest'
import { looseDisagreement } from '../../test/support/agree'
import { choices } from '../../test/support/choices'
import { copy, paste } from '../../test/support/clipboard'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import type { Content } from '../block/base/content'
import type { ISelectionEndpoint } from '../selection/types'
import type { IBlockState } from '../types'

afterEach(unmountAll)

const BLOCKS = [
  'one *paragraph*',
  'another\nwith lines',
  '# Heading',
  '- a\n- b',
  '- a\n\n  more\n- b\n  - c\n  - d',
  '* s\n* t',
  '1. x\n2. y',
  '1. x\n\n   z\n\n2. y',
  '> q\n>\n> - r\n> - s',
  '| a   | b   |\n| --- | --- |\n| c   | d   |',
  '```js\nlet a\n\nb\n```',
  '- [ ] t\n- [x] u',
  '- l\n\n- m\n\n  ```\n  k\n  ```',
  '- > qi\n- # hi',
  '    indented\n    code',
]
const PASTES = [
  'word',
  'two lines\nof text',
  'one\n\nand another',
  '# Heading\n\ntext below',
  '- item\n- item two',
  '* star\n* star two\n\n  with more',
  '1. number\n2. number two',
  '- [ ] to do\n- [x] done',
  '> quoted\n>\n> twice',
  '```js\npasted()\n\ncode()\n```',
  '| x | y |\n| - | - |\n| z | w |\n',
  'before\n\n---\n\nafter',
  'Heading\n===\n\n- a\n\n  b\n- c\n\nend',
]

function contentsOf({ vorna }: TestEditor): Content[] {
  const contents: Content[] = []
  let content = vorna.editor.scrollPage?.firstContentInDescendant()
  for (; content; content = content.nextContentInContext()) contents.push(content)
  return contents
}

/** Markdown has no word for an empty paragraph between blocks, and half a fence is none. */
function isHalfWritten(state: IBlockState): boolean {
  if ('children' in state) return state.children.some(isHalfWritten)
  // Matches a text that is wholly empty or begins with three backticks; backticks further in do
  // not count.
  return state.name === 'paragraph' && /^$|^```/.test(state.text)
}

async function play(seed: number) {
  const { below, pick } = choices(seed)
  const markdown = Array.from({ length: 1 + below(4) }, () => pick(BLOCKS)).join('\n\n')
  const editor = mount(markdown, { caret: '‸' })
  const { vorna } = editor
  const end = (): ISelectionEndpoint => {
    const block = pick(contentsOf(editor))
    const { length } = block.text
    // A part of a break may be the marker of a list.
    const isAtEdge = block.is('thematicbreak.content') || below(2) === 0
    // The length itself is a valid offset, behind the last character: "word" allows 0 to 4.
    return { block, offset: isAtEdge ? pick([0, length]) : below(length + 1), path: block.path }
  }

  let taken = ''
  for (let step = 0; step < 4; step++) {
    // Both ends are drawn independently, so a selection may be collapsed, run backwards or span
    // several blocks.
    vorna.editor.selection.setSelection(end(), end())
    const before = vorna.getState()
    const selected = editor.marked()
    // Null stands for a cut. While nothing has been taken yet, a paste falls back to the fixed
    // texts.
    const text = below(2) === 0 ? null : taken && below(2) === 0 ? taken : pick(PASTES)
    if (text === null) taken = copy(editor, 'cut').text
    else await paste(editor, { text })
    const after = vorna.getState()

    const check = (what: string, expected: IBlockState[]) => {
      const isSame = JSON.stringify(vorna.getState()) === JSON.stringify(expected)
      // One half-written block anywhere in the expected state is enough for the looser comparison.
      const difference = expected.some(isHalfWritten) ? looseDisagreement(vorna) : editor.disagreement()
      if (isSame && !difference) return
      const action = text === null ? 'cut' : `paste of ${JSON.stringify(text)}`
      throw new Error(`Seed ${seed}, ${what}, ${action} in\n${selected}\ngave\n${editor.marked()}\n${difference}`)
    }
    check('done', after)
    // Without a change there is no step of its own to undo, and undoing would reach back into an
    // earlier one.
    if (JSON.stringify(before) === JSON.stringify(after)) continue
    vorna.undo()
    // A single undo has to restore the whole state from before the step.
    check('undone', before)
    vorna.redo()
    check('done again', after)
  }
  editor.destroy()
}

it.each([0, 50, 100, 150, 200, 250])(
  'cuts and pastes at random leave one document, and are undone as one step (%i)',
  async (first) => {
    // Each start covers fifty seeds, such as 50 to 99, so the ranges meet without overlapping.
    for (let seed = first; seed < first + 50; seed++) await play(seed)
  },
)
