/** How the plain text shows what was found in it. */
import { StateEffect, StateField } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view'

const MATCH = Decoration.mark({ class: 'cm-match' })
const ACTIVE_MATCH = Decoration.mark({ class: 'cm-match cm-active-match' })

const setMarks = StateEffect.define<DecorationSet>()
/** They move with the text until it is searched again. */
export const searchMarks = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update: (marks, { changes, effects }) => effects.find((effect) => effect.is(setMarks))?.value ?? marks.map(changes),
  provide: (field) => EditorView.decorations.from(field),
})

/** In their order. */
export function markMatches(
  matches: ReadonlyArray<{ start: number; end: number }>,
  active: number,
): StateEffect<unknown> {
  const marks = matches.map(({ start, end }, index) => (index === active ? ACTIVE_MATCH : MATCH).range(start, end))
  return setMarks.of(Decoration.set(marks))
}
