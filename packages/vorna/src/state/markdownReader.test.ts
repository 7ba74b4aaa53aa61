/*
 * Compares reading a text in stretches with reading it whole: both must give equal blocks. The
 * samples hold constructs that run over empty lines, such as fences, formulas and comments, where
 * a cut in the middle would change the result. The last case makes sure that the reader does stop
 * early.
 */
import { tests } from 'commonmark-spec'
import { describe, expect, it } from 'vitest'
import { generateText } from '../../test/page/generateText'
import { MarkdownReader } from './markdownReader'
import { MarkdownToState } from './markdownToState'

const toState = (markdown: string) => new MarkdownToState({ footnote: true }).generate(markdown)

function readInStretches(markdown: string, size: number) {
  const reader = new MarkdownReader(markdown, toState)
  // The first read comes before any look at isDone: an empty text is done from the start, yet must
  // still give its one empty paragraph.
  const stretches = [reader.read(size)]
  while (!reader.isDone) stretches.push(reader.read(size))
  return stretches
}

describe('reading in stretches gives what reading at once gives', () => {
  const examples = tests.map(({ markdown }) => markdown.replaceAll('→', '\t'))
  it.each([
    ['a long text', generateText(60_000)],
    ['all examples of CommonMark', examples.join('\n\nText.\n\n')],
    ['the same, run together', examples.join('\n')],
    ['front matter', '---\na: 1\n\nb: 2\n---\n\ntext\n\nmore\n'],
    ['long code', 'a\n\n```\nx\n\n# y\n\nz\n\nw\n```\n\nb\n\nc\n'],
    ['code that never ends', 'a\n\n```\nx\n\n# y\n\nz\n'],
    ['math', 'a\n\n$$\nx\n\ny\n\nz\n$$\n\nb\n\nc\n'],
    ['a comment', 'a\n\n<!-- x\n\ny\n\nz -->\n\nb\n\nc\n'],
    ['a footnote', '[^a]: one\n\n    two\n\nthree\n\n- four\n\n  five\n\nsix\n'],
    ['nothing', ''],
  ])('%s', (_name, markdown) => {
    // Size 1 tries nearly every possible cut, while 5000 swallows the short samples whole.
    for (const size of [1, 7, 100, 5000]) {
      expect(readInStretches(markdown, size).flat()).toEqual(toState(markdown))
    }
  })

  it('and reads no more than asked', () => {
    const stretches = readInStretches(generateText(60_000), 5000)
    // A read takes at least 5000 characters while that many are left, so a low count means that
    // reads run far past their size.
    expect(stretches.length).toBeGreaterThan(8)
  })
})
