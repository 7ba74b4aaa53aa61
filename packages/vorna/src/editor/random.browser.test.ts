/*
 * Plays seeded runs of keystrokes, undo, redo, caret jumps and tab switches on a mounted editor,
 * and looks for a disagreement after every step. The draws come from the seed, so a failing run
 * can be repeated as long as the draws keep their order and the lists their lengths. Two documents
 * share one editor: a switch stores the state and history of one and loads those of the other.
 */
import { afterEach, it } from 'vitest'
import { looseDisagreement } from '../../test/support/agree'
import { choices } from '../../test/support/choices'
import { drawInParts, mount, nextFrame, unmountAll } from '../../test/support/editor'
import type { IHistorySnapshot } from '../state/historyEntry'
import type { IBlockState } from '../types'

afterEach(unmountAll)

const DOCUMENTS = [
  '# A **title**\n\nSome *text* with `code`, $x^2$ and a [link](https://a.b/c).\n\n- one\n- two\n\n> quoted 🌲\n\n| a   | b   |\n| --- | --- |\n| c   | d   |\n\n```js\nlet a\n```\n',
  'plain\nlines  \nof text\n\n---\n\n1. first\n2. second\n   - [ ] task\n\n***both*** and ![](missing.png)\n\nlast\n',
]
const NESTED = [
  '**one *two `three` $x$* four ~~five *six*~~** [a *b* c\nd `e`](f) <u>g *h* i **j**</u> {++k *l* m++}\n\nlast\n',
  '*a **b `c` d***\ne **f  \n*g* h** ![](missing.png) [**i** j *k*](l)\n',
]
const CHARACTERS = [...'abc  **__~~``$$([])"\'#->1.|\\x:!']
const KEYS = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'Backspace', 'Delete', 'Enter', 'Tab']

interface ITab {
  state: IBlockState[]
  history: IHistorySnapshot | null
}

/** Whatever somebody may do in two tabs. Fails with what was done last. */
async function play(seed: number, documents: readonly string[], steps: number) {
  const { below, pick } = choices(seed)
  // A document can hold table pipes, so the caret needs a sign of its own.
  const editor = mount(documents[0], { caret: '‸' })
  const { vorna } = editor
  const tabs: ITab[] = documents.map((text) => ({ state: vorna.editor.jsonState.markdownToState(text), history: null }))
  let current = 0

  const actions: Array<() => Promise<string> | string> = [
    () => {
      vorna.undo()
      return 'undo'
    },
    () => {
      vorna.redo()
      return 'redo'
    },
    () => {
      vorna.flush()
      // The clone cuts the stored history off from objects that the editor may go on changing.
      tabs[current] = { state: vorna.getState(), history: structuredClone(vorna.getHistory()) }
      // Works for exactly two documents: 0 becomes 1, and 1 becomes 0.
      current = 1 - current
      const { state, history } = tabs[current] as ITab
      vorna.setContent(state, true)
      if (history) vorna.setHistory(history)
      return `tab ${current}`
    },
    () => {
      const content = pick(vorna.editor.scrollPage?.drawnContents() ?? [])
      // One more than the length, so that the caret can also land behind the last character or in
      // an empty text.
      const offset = below(content.text.length + 1)
      content.setCursor(offset, offset, true)
      return `caret at ${content.path.join('/')}:${offset}`
    },
  ]
  const press = async () => {
    const key = below(3) === 0 ? pick(KEYS) : pick(CHARACTERS)
    // Named keys go in braces. A single [ is doubled, as the keyboard syntax would read it as the
    // start of a key code.
    const keys = key.length > 1 ? `{${key}}` : key.replace(/[[{]/, '$&$&')
    const isExtending = key.startsWith('Arrow') && below(4) === 0
    await editor.press(isExtending ? `{Shift>}${keys}{/Shift}` : keys)
    return isExtending ? `Shift+${key}` : key
  }

  const done: string[] = []
  for (let step = 0; step < steps; step++) {
    // About one step in twelve is an action, so 100 steps have some eight of them among the keys.
    done.push(await (below(12) === 0 ? pick(actions) : press)())
    await nextFrame()
    const difference = looseDisagreement(vorna)
    if (difference) throw new Error(`After ${done.slice(-15).join(' · ')}\n${difference}`)
  }
}

it.each([
  ['whole', 1, DOCUMENTS],
  ['in parts', 2, DOCUMENTS],
  ['in parts', 3, NESTED],
])(
  'tree, state, Markdown and page agree whatever is done (drawn %s, %i)',
  async (drawn, seed, documents) => {
    if (drawn === 'in parts') drawInParts()
    await play(seed, documents, 100)
  },
  120_000,
)
