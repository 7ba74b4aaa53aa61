import { highlightTree } from '@lezer/highlight'
import { expect, it } from 'vitest'
import { classHighlighter, markdownMath } from '../../src/renderer/src/components/sourceMode/markdownMath'

const classesOf = (source: string): string[] => {
  const found: string[] = []
  highlightTree(markdownMath.parser.parse(source), classHighlighter, (from, to, classes) => {
    found.push(`${source.slice(from, to)}: ${classes}`)
  })
  return found
}

it.each([
  ['---\na: 1\n---\n*b*', ['---: cm-formatting', 'a: cm-atom', '---: cm-formatting', '*: cm-em cm-formatting']],
  // Without an end it is a rule.
  ['---\n\n*b*', ['---: cm-formatting', '*: cm-em cm-formatting']],
  ['a\n\n---\nb\n---', ['b\n: cm-header']],
])('tells front matter from headings: %j', (source, classes) => {
  expect(classesOf(source)).toEqual(expect.arrayContaining(classes))
})
