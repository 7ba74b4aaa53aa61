/*
 * Checks by generated documents that `readWithRuns` gives the same state as a plain read of the
 * whole text. The seed is the only input to each draw, and the Markdown is the message of a
 * failure, so a failing case can be read and repeated.
 */
import { expect, test } from 'vitest'
import { choices } from '../../test/roundTrip/generate'
import { random } from '../../test/support/random'
import { readWithRuns } from './itemRuns'
import { MarkdownToState } from './markdownToState'

/**
 * A stretch draws one of these sets, and each of its items draws a marker from it, so numbers may
 * run out of order. `- ` stands twice to come up more often.
 */
const MARKERS = [['- '], ['- '], ['* '], ['12. ', '1. ', '7. '], ['2) '], ['- [ ] ', '- [x] '], ['1. [ ] ']]
const WORDS = ['a', 'b c', '**a** d', '[l](m) n', '2024 x']
/** What makes another block of an item's line, or of the lines around it. */
const ODD = '- b,1. c,# h,[a]: b,[^a]: b,* *,**,$$,x$$,$x$,```,|,---,<div>,a ,-->,[ ]'.split(',')
/**
 * Several of these open a block and never close it, which changes how the items after them are
 * read.
 */
const AROUND = ['', 'a', '```', '$$', '<!--', '<div>', '[r]: /u', '    x', '- ```', '- x', '[^n]: note', '> q']

test('a long list is read as its items are one by one, whatever stands around and between them', () => {
  const reader = new MarkdownToState({ footnote: true })
  const read = (markdown: string) => reader.generate(markdown)
  let shortened = 0
  for (let seed = 1; seed <= 10_000; seed++) {
    const { number, of } = choices(random(seed))
    const stretches = Array.from({ length: 1 + number(4) }, () => {
      const indent = ' '.repeat(of([0, 0, 0, 2, 3, 4, 6]))
      const markers = of(MARKERS)
      const gap = of(['\n', '\n', '\n\n'])
      return [
        of(AROUND),
        ...Array.from({ length: number(8) }, () => indent + of(markers) + of(number(8) ? WORDS : ODD)),
      ].join(gap)
    })
    const markdown = `${stretches.join('\n')}\n`
    const readShort = (text: string) => {
      // Counts the calls that get another text than the whole document.
      if (text !== markdown) shortened += 1
      return read(text)
    }
    expect(readWithRuns(markdown, readShort, 4), markdown).toEqual(read(markdown))
  }
  // Without this the test would also pass if no list were ever shortened, since both sides would
  // then read the same text.
  expect(shortened).toBeGreaterThan(1000)
})
