/**
 * Keys that indent. They keep what a line has: the editor's own commands write the indentation anew, in spaces, and make
 * takes no recipe that begins with those.
 */
import { cursorLineEnd, insertTab } from '@codemirror/commands'
import { EditorSelection, type StateCommand } from '@codemirror/state'
import type { KeyBinding } from '@codemirror/view'

const STEP = '  '

/** A new line begins as the one that is broken. */
const breakLine: StateCommand = ({ state, dispatch }) => {
  const change = state.changeByRange(({ from, to }) => {
    const line = state.doc.lineAt(from)
    const [indent = ''] = /^\s*/.exec(line.text.slice(0, from - line.from)) ?? []
    return { changes: { from, to, insert: `\n${indent}` }, range: EditorSelection.cursor(from + 1 + indent.length) }
  })
  dispatch(state.update(change, { scrollIntoView: true, userEvent: 'input' }))
  return true
}

const moveLines =
  (isOut: boolean): StateCommand =>
  ({ state, dispatch }) => {
    const { doc, selection } = state
    const { from, to } = selection.main
    const first = doc.lineAt(from).number
    const last = doc.lineAt(to)
    // A line that is selected up to its start is not meant.
    const count = last.number - first + Number(to === from || to > last.from)
    const changes = Array.from({ length: count }, (_, index) => doc.line(first + index)).map(({ from, text }) => {
      const [step = ''] = /^(?:\t| {1,2})/.exec(text) ?? []
      if (isOut) return { from, to: from + step.length }
      return { from, insert: text && (step === '\t' ? step : STEP) }
    })
    dispatch(state.update({ changes, userEvent: isOut ? 'delete.dedent' : 'input.indent' }))
    return true
  }

const moveIn = moveLines(false)
const moveOut = moveLines(true)

export const indentationKeys: readonly KeyBinding[] = [
  { key: 'Enter', run: breakLine, shift: breakLine },
  { key: 'Mod-Enter', run: (view) => cursorLineEnd(view) && breakLine(view) },
  { key: 'Tab', run: (view) => (view.state.selection.main.empty ? insertTab : moveIn)(view), shift: moveOut },
  { key: 'Mod-]', run: moveIn },
  { key: 'Mod-[', run: moveOut },
]
