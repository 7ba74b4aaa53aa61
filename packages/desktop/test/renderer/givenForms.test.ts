/*
 * Runs GivenForms through pairs of texts: the form a document was given in and the form the editor
 * writes for it. give() or add() supplies the given side, compare() supplies the written side
 * through a function, and restore() turns a later written text back into the given layout. The
 * later tests pass in their own layOut, so the layout between blocks is followed as well as the
 * end of the document. They also call restore() repeatedly on one object, because earlier answers
 * affect later ones.
 */
import { expect, test } from 'vitest'
import { GivenText } from 'vorna'
import { GivenForms } from '../../src/renderer/src/documents/givenForms'

// The columns are given, written, edited and expected. In the first row the written form cuts
// three line ends to one, so 'ab\n' must get its three back.
test.for([
  ['three line ends', 'a\n\n\n', 'a\n', 'ab\n', 'ab\n\n\n'],
  ['no line end', 'a', 'a\n', 'ab\n', 'ab'],
  ['a paragraph added above many line ends', 'a\n\n\n\n', 'a\n', 'a\n\n\n', 'a\n\n\n\n'],
  ['lines added at the end', 'a', 'a\n', 'a\n\n\n', 'a\n\n\n'],
  ['a new document', '', '\n', 'ab\n', 'ab\n'],
  ['nothing left', 'a\n\n\n', 'a\n', '\n', ''],
  ['everything undone', '* a\n\n', '- a\n', '- a\n', '* a\n\n'],
] as const)('the end of a document: %s', ([, given, written, edited, expected]) => {
  const forms = new GivenForms()
  forms.give(given)
  // The first written text already leads back to the given one before compare() has run.
  expect(forms.restore(written)).toBe(given)
  forms.compare(() => written)
  expect(forms.restore(edited)).toBe(expected)
})

test('the end that was given last counts', () => {
  const forms = new GivenForms()
  forms.add('a\n\n\n', 'a\n')
  forms.add('b\n', 'b\n')
  // With the first pair's ending this would be 'bc\n\n\n'.
  expect(forms.restore('bc\n')).toBe('bc\n')
})

test('the layout around an edit stays, and taking it back leads to the old text', () => {
  // Runs of line ends collapse to one here, so '# A\nb' and '# A\n\nb' read alike and differ only
  // in layout.
  const layOut = ({ given, written }: { given: string; written: string }) =>
    GivenText.of(given, written, (text) => [{ name: 'paragraph', text: text.replace(/\n+/g, '\n') }])
  const forms = new GivenForms(layOut)
  forms.give('# A\nb\n\nc')
  forms.compare(() => '# A\n\nb\n\nc\n')
  expect(forms.restore('# A\n\nb\n\ncd\n')).toBe('# A\nb\n\ncd')
  // The new paragraph brings its own blank line, while the heading stays tight against 'b'.
  expect(forms.restore('# A\n\nb\n\nnew\n\ncd\n')).toBe('# A\nb\n\nnew\n\ncd')
  expect(forms.restore('# A\n\nb\n\ncd\n')).toBe('# A\nb\n\ncd')
  expect(forms.restore('# A\n\nb\n\nc\n')).toBe('# A\nb\n\nc')
  expect(forms.restore('# A\n\nbc\n\nc\n')).toBe('# A\nbc\n\nc')
})

test('what was undone at once comes back as it was', () => {
  const layOut = ({ given, written }: { given: string; written: string }) =>
    GivenText.of(given, written, (text) => [{ name: 'paragraph', text: text.replace(/\n+/g, '\n') }])
  const forms = new GivenForms(layOut)
  forms.give('# A\nb\n\nc')
  forms.compare(() => '# A\n\nb\n\nc\n')
  const steps = ['# A\n\nc\n', '# A\n\nbd\n\nc\n']
  const [, last] = steps.map((written) => forms.restore(written))
  // Jumps straight to the starting text, past the step in which 'b' was missing.
  forms.restore('# A\n\nb\n\nc\n')
  expect(forms.restore(steps[1]!)).toBe(last)
})

test('many steps that are taken back at once and made again lead to the same texts', () => {
  const layOut = ({ given, written }: { given: string; written: string }) =>
    GivenText.of(given, written, (text) => [{ name: 'paragraph', text: text.replace(/\n+/g, '\n') }])
  const forms = new GivenForms(layOut)
  const items = ['- a', '- b', '- c']
  const write = () => `${items.join('\n\n')}\n`
  forms.give('- a\n- b\n\n- c')
  forms.compare(write)
  const steps = Array.from({ length: 100 }, (_, index) => {
    // Two insertions and one removal in turn let the list grow from 3 to 37 items over the 100
    // steps.
    if (index % 3 === 2) items.splice(1, 1)
    else items.splice(index % items.length, 0, `- ${index}`)
    return { written: write(), given: forms.restore(write()) }
  })
  // The jumps go both ways and far apart, so an answer may not depend on the step before it.
  for (const index of [70, 20, 21, 99, 50, 5, 98, 0, 99])
    expect(forms.restore(steps[index]!.written)).toBe(steps[index]!.given)
})

test('what is typed again after another program has laid out the text anew leaves that layout', () => {
  const layOut = ({ given, written }: { given: string; written: string }) =>
    GivenText.of(given, written, (text) => [{ name: 'paragraph', text: text.replace(/\n+/g, '\n') }])
  const forms = new GivenForms(layOut)
  const type = (words: string) => forms.restore(`# A\n\nb\n\n${words}\n`)
  forms.give('# A\nb\n\nc')
  forms.compare(() => '# A\n\nb\n\nc\n')
  for (const words of ['cd', 'cde', 'cd', 'c']) type(words)
  // Same written text, but the given one now has two blank lines under the heading. The answer
  // remembered for 'cd' is therefore out of date.
  forms.add('# A\n\n\nb\n\nc', '# A\n\nb\n\nc\n')
  expect(type('cd')).toBe('# A\n\n\nb\n\ncd')
})
