/*
 * Shapes a mixed document with 80 random key presses per seed and compares the editor's state
 * after every one, so that a failure names the keys that led to it. At the end it undoes
 * everything and expects the Markdown it started from.
 */
import { afterEach, expect, test } from 'vitest'
import { looseDisagreement } from '../../../test/support/agree'
import { choices } from '../../../test/support/choices'
import { mount, unmountAll } from '../../../test/support/editor'
import type { IBlockState } from '../../types'

afterEach(unmountAll)

const DOCUMENT = `# Title

First paragraph.

- one
  - inner
- two

1. first
2. second

> quoted
>
> - deep

- [ ] task
- [x] done

| a | b |
| - | - |
| c | d |

Last.
`
/**
 * A key that is listed more often is picked more often: Enter and Backspace stand here three
 * times, Tab once.
 */
const KEYS = [
  ...['x', 'y', 'x', 'y', '{Enter}', '{Enter}', '{Enter}', '{Backspace}', '{Backspace}', '{Backspace}', '{Delete}'],
  ...['{Tab}', '{Shift>}{Tab}{/Shift}', '{Home}', '{End}', '{ArrowUp}', '{ArrowDown}', '{ArrowLeft}', '{ArrowRight}'],
  ...['{Home}- ', '{Home}1. ', '{Home}> ', '{Home}# ', '{Home}[[ ] ', '{End}{Shift>}{Enter}{/Shift}z'],
]

/**
 * Looks through nested blocks, too. A paragraph counts when its last line is blank: "" and "a\n"
 * do, "a" does not.
 */
function hasBlankParagraph(states: IBlockState[]): boolean {
  return states.some((state) => {
    if ('children' in state) return hasBlankParagraph(state.children)
    return state.name === 'paragraph' && /(?:^|\n)\s*$/.test(state.text)
  })
}

/** Only keys that a writer presses to shape a document: whatever they give must read back as it is. */
test.each([1, 2, 3, 5])(
  'shaping a document at random (%i)',
  async (seed) => {
    const { below, pick } = choices(seed)
    // The table is full of pipes, so the caret needs another sign here.
    const editor = mount(DOCUMENT, { caret: '‸' })
    // Read anew for each jump of the caret, as the keys before it may have added or removed
    // blocks.
    const contents = () =>
      editor.vorna.editor.scrollPage?.drawnContents().filter(({ blockName }) => blockName !== 'language-input') ?? []
    const original = editor.markdown
    const done: string[] = []
    for (let step = 0; step < 80; step++) {
      if (below(8) === 0) {
        const content = pick(contents())
        // The start and the end are offered beside a random place, since Enter, Backspace and
        // Delete act on blocks there.
        const offset = pick([0, below(content.text.length + 1), content.text.length])
        content.setCursor(offset, offset, true)
        done.push(`caret at ${content.path.join('/')}:${offset}`)
      }
      const before = editor.marked()
      const keys = pick(KEYS)
      await editor.press(keys)
      done.push(keys)
      // Markdown leaves blank paragraphs out, and what stood apart from them moves.
      const isPlain = !hasBlankParagraph(editor.vorna.getState())
      const difference = isPlain ? editor.disagreement() : looseDisagreement(editor.vorna)
      if (difference)
        throw new Error(`After ${done.slice(-4).join(' · ')}\nin ${JSON.stringify(before)}\n${difference}`)
    }
    // More rounds than steps, because one step can type several keys, such as "{Home}1. ".
    for (let count = 0; count < 200; count++) editor.vorna.undo()
    expect(editor.markdown).toBe(original)
    expect(editor.disagreement()).toBeNull()
  },
  60_000,
)
