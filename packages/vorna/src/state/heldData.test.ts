/*
 * Checks that long image data is swapped for short names and comes back unchanged, in single
 * strings and through a Markdown round trip.
 */
import { expect, test } from 'vitest'
import { giveData, holdData, urlOfHeld } from './heldData'
import { MarkdownToState } from './markdownToState'
import { ExportMarkdown } from './stateToMarkdown'

const data = (letter: string, length: number) => `data:image/png;charset=x;base64,${letter.repeat(length)}==`

test('data stands outside of the texts, and comes back whole', () => {
  const [long, other] = [data('A', 10_000_000), data('B', 3000)]
  const texts = [
    '',
    long,
    `![](${long}) ![](${other}) <img src="${long}">`,
    `data:image/ ${data('C', 10)}`,
    `a${long}=b`,
  ]
  for (const text of texts) {
    const short = holdData(text)
    expect(short.length).toBeLessThan(300)
    // Showing one picture leaves the others alone.
    urlOfHeld(short)
    expect(giveData(short) === text).toBe(true)
    // The names are far shorter than the limit for data, so holding a text twice changes nothing.
    expect(holdData(short)).toBe(short)
  }
})

test('what shows its source holds the data', () => {
  const long = data('D', 3000)
  const text = `![](${long})\n\n<p><img src="${long}"></p>\n\n- \`\`\`css\n  ${long}\n  \`\`\`\n`
  const states = new MarkdownToState().generate(text)
  // Three parts mean two occurrences: of the three addresses in the text, one stays a short name.
  expect(JSON.stringify(states).split(long)).toHaveLength(3)
  expect(new ExportMarkdown().generate(states)).toBe(text)
})
