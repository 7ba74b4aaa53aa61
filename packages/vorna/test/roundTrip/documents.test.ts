/*
 * Takes the Markdown of installed packages through reading and writing. The first test writes each
 * document anew from its states and compares states, letters and HTML, so the writer may change
 * only what `settled`, `words` and `settledHtml` leave out. The second keeps the source text
 * beside the states and checks that an edit of one word leaves the rest of the text as it was.
 */
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { Layout } from '../../src/state/layout/authorsText'
import { MarkdownToState } from '../../src/state/markdownToState'
import { GFM, read, settled, settledHtml, write } from './compare'

const packages = fileURLToPath(new URL('../../../../node_modules', import.meta.url))

/** Real documents, of our own dependencies: their versions are pinned, and so are these texts. */
const DOCUMENTS = [
  '@biomejs/biome/README.md',
  '@lezer/markdown/README.md',
  'commonmark-spec/README.md',
  'commonmark-spec/spec.txt',
  'dompurify/README.md',
  'electron-log/README.md',
  'es-toolkit/README.md',
  'fflate/README.md',
  'flowchart.js/README.md',
  'fuse.js/README.md',
  'gemoji/readme.md',
  'iconv-lite/README.md',
  'katex/README.md',
  'marked/README.md',
  'mermaid/README.md',
  'micromark/readme.md',
  'picomatch/README.md',
  'pinia/README.md',
  'playwright/README.md',
  'prismjs/CHANGELOG.md',
  'turndown/README.md',
  'typescript/README.md',
  'vega-lite/README.md',
  'vite/LICENSE.md',
  'vue/README.md',
]

/** Whatever carries meaning; the writer may move spaces, markers and numbers, but never a word. */
const words = (markdown: string) => markdown.replace(/[^\p{L}\p{Extended_Pictographic}]+/gu, '').replaceAll('X', 'x')

test.each(DOCUMENTS)('%s comes back whole', (path) => {
  const file = `${packages}/${path}`
  expect(existsSync(file)).toBe(true)
  const markdown = readFileSync(file, 'utf8').replaceAll('\r\n', '\n')
  const states = read(markdown, GFM)
  const written = write(states)
  expect(settled(read(written, GFM))).toEqual(settled(states))
  expect(words(written)).toBe(words(markdown))
  expect(settledHtml(written)).toBe(settledHtml(markdown))
  // Once in the writer's form, a document does not change any more.
  const again = write(read(written, GFM))
  // Compares the second writing with the third; the first may still differ from the second.
  expect(write(read(again, GFM))).toBe(again)
})

test.each(DOCUMENTS)('%s keeps its layout around an edit', (path) => {
  const markdown = readFileSync(`${packages}/${path}`, 'utf8').replaceAll('\r\n', '\n')
  const reader = new MarkdownToState(GFM)
  const before = Layout.of(markdown, read(markdown, GFM), {
    read: (text) => reader.readSources(text),
    write,
  })
  expect(before.text.trimEnd()).toBe(markdown.trimEnd())

  // Looks in the second half for a small-letter word of four letters or more with plain words on
  // both sides. Half the length can be a fraction, which `slice` and `indexOf` both cut off: 50.5
  // for 101 characters becomes 50.
  const [word = ''] = /(?<=^[A-Z][a-z ]+ )[a-z]{4,}(?= [a-z])/m.exec(markdown.slice(markdown.length / 2)) ?? []
  const place = markdown.indexOf(word, markdown.length / 2)
  const edited = `${markdown.slice(0, place)}edited${markdown.slice(place + word.length)}`
  const after = before.after(read(edited, GFM)).text
  // With the word put back, the text must equal the earlier one to the character. `word` has only
  // small letters, so `replace` finds no `$` pattern in it.
  expect(after.replace('edited', word)).toBe(before.text)
})
