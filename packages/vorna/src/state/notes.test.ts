/*
 * Parses Markdown with footnotes into blocks, hands these to the note functions and compares the
 * Markdown exported from the result. An expected text therefore depends on parser and exporter
 * too. Renaming goes through one shared helper, while the folding tests keep the parsed blocks and
 * fold them directly.
 */
import { expect, test } from 'vitest'
import { MarkdownToState } from './markdownToState'
import { foldInnerNotes, separateNotes, sharedNames } from './notes'
import { ExportMarkdown } from './stateToMarkdown'

const rename = (markdown: string, taken: readonly string[] = []) =>
  new ExportMarkdown().generate(
    separateNotes(new MarkdownToState({ footnote: true }).generate(markdown), new Set(taken)),
  )

/**
 * The second chapter lists its notes in reverse, so its note 2 refers to one further down. No note
 * follows the last line, which must fall back to the nearest one before it.
 */
const CHAPTERS = `One[^1] and[^2].

[^1]: See[^2].

[^2]: Two.

Other[^1] \`[^1]\` \\[^1] again[^2].

[^2]: Second, as in[^1].

[^1]: First.

Last[^1]: end.
`

test('notes of one name in joined chapters each keep their references', () => {
  expect(rename(CHAPTERS)).toBe(`One[^1] and[^2].

[^1]: See[^2].

[^2]: Two.

Other[^1-2] \`[^1]\` \\[^1] again[^2-2].

[^2-2]: Second, as in[^1-2].

[^1-2]: First.

Last[^1-2]: end.
`)
})

test('a reference finds its note whatever the case of their letters', () => {
  expect(rename('One[^Note] and[^a].\n\n[^note]: Its text.\n\n[^A]: B.\n')).toBe(
    'One[^note] and[^A].\n\n[^note]: Its text.\n\n[^A]: B.\n',
  )
})

// For note 1, "1" is taken and "1-2" belongs to the other note, so it becomes "1-3". [^3] has no
// note here and stays.
test('notes take free names beside those that are there', () => {
  expect(rename('a[^1] b[^1-2] c[^3]\n\n[^1]: A\n\n[^1-2]: B\n', ['1', '3'])).toBe(
    'a[^1-3] b[^1-2] c[^3]\n\n[^1-3]: A\n\n[^1-2]: B\n',
  )
})

test('a note in a note stands there in brackets, once, and others are named by their number', () => {
  const states = new MarkdownToState({ footnote: true }).generate(`A[^a] again[^a], b[^b]; \`[^c]\`

[^a]: See[^in], [^b] and [^none].

[^in]: Inner *words*,[^deep]

    with more.

[^deep]: deep[^in]

[^b]: Also[^in]
`)
  const fold = (areShared: boolean) => new ExportMarkdown().generate(foldInnerNotes(states, areShared))
  expect(fold(true)).toContain('[^a]: See (Inner *words*, (deep<sup>1</sup>) with more.), <sup>2</sup> and [^none].\n')
  // The words of "in" already stand in note a, which is number 1, so b only points there.
  expect(fold(true)).toContain('[^b]: Also<sup>1</sup>\n')
  expect(fold(true)).toContain('A[^a] again[^a], b[^b];')
  expect(fold(false)).toContain('A[^a] again<sup>1</sup>, b[^b];')
  expect(sharedNames(states)).toEqual([])
  expect(sharedNames([...states, ...states])).toEqual(['a', 'in', 'deep', 'b'])
})

// Nothing reaches b, so its words join the text; c is reached through b alone and stays a note.
test('a note that nothing refers to becomes text, and what it refers to stays a note', () => {
  const states = new MarkdownToState({ footnote: true }).generate('A[^a]\n\n[^a]: A\n\n[^b]: B[^c]\n\n[^c]: C\n')
  const folded = new ExportMarkdown().generate(foldInnerNotes(states, true))
  expect(folded).toBe('A[^a]\n\n[^a]: A\n\nB[^c]\n\n[^c]: C\n')
})
