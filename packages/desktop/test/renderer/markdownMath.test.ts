/*
 * Parses Markdown with the source mode's parser and looks at two results: the highlight classes,
 * and the lines on which headings are found. Both depend on telling '---' as front matter from
 * '---' as a rule or a heading's underline.
 */
import { EditorState } from '@codemirror/state'
import { highlightTree } from '@lezer/highlight'
import { expect, it } from 'vitest'
import { classHighlighter, markdownMath } from '../../src/renderer/src/components/sourceMode/markdownMath'
import { findHeadingLine } from '../../src/renderer/src/components/sourceMode/scrollToLine'

/**
 * Lists each highlighted piece as 'text: classes'; text without a class does not appear.
 */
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

// Lines count from zero: '## Second' is the fifth line, hence 4. The closing -1 is for an index
// one past the last heading.
it.each([
  ['# First\n\ntext\n\n## Second\n\nSetext\n------\n\n### Third', [0, 4, 6, 9, -1]],
  ['```\n# no heading\ntext\n---\n~~~\n```\n# One', [6, -1]],
  ['````\n```\n````\n- item\n---\n\n<b>\n# no heading\n\n# One', [9, -1]],
  ['---\ntitle: no heading\n---\n\n# One\n\n---\n\nTwo\n===', [4, 8, -1]],
])('finds the line of a heading by its place in the table of contents: %j', (doc, lines) => {
  const state = EditorState.create({ doc, extensions: markdownMath })
  expect([...lines.keys()].map((index) => findHeadingLine(state, index))).toEqual(lines)
  expect(findHeadingLine(state, -1)).toBe(-1)
})
