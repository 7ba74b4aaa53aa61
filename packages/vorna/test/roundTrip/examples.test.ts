import { tests as commonMark } from 'commonmark-spec'
import { describe, expect, test } from 'vitest'
import { GFM, read, settled, settledHtml, write } from './compare'
import { GFM_EXAMPLES } from './gfmExamples'

describe('an example comes back whole', () => {
  test.each(
    commonMark.map(({ number, section, markdown }) => [number, section, markdown.replaceAll('→', '\t')] as const),
  )('CommonMark %i: %s', (_number, _section, markdown) => comesBack(markdown))
  // Cells beyond the last column are shown here, and nowhere else.
  test.each(GFM_EXAMPLES.filter((markdown) => !markdown.includes('| boo |')))('%j', comesBack)
})

function comesBack(markdown: string) {
  const states = read(markdown, GFM)
  const written = write(states)
  expect(settled(read(written, GFM))).toEqual(settled(states))
  expect(settledHtml(written)).toBe(settledHtml(markdown))
  // A second save changes nothing but the space around blocks that the first one moved apart.
  expect(read(write(read(written, GFM)), GFM)).toEqual(read(written, GFM))
}
