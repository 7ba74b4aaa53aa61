/*
 * Turns one Markdown document into states, looks up each row's anchor in them with findAnchor, and
 * walks the returned path down to the text it names, so a row states how that text begins, or null
 * where no place may be found.
 */
import { expect, test } from 'vitest'
import { findAnchor } from './anchors'
import { MarkdownToState } from './markdownToState'

const DOCUMENT = `[top](#x)

<a name="start"></a>

## Über uns!

## Options

text <a id='Mid' name=other></a> \`<a name="code">\`

> ## Options

## 🚀 A - b

<h2 align="center">In <b>HTML</b></h2>

## [Named][x] *link*

| a | <a name="cell"></a>b |
| --- | --- |
`

test.each([
  ['start', '## Über uns!'],
  ['über-uns', '## Über uns!'],
  ['%C3%BCber-uns', '## Über uns!'],
  ['ber-uns', '## Über uns!'],
  ['options', '## Options'],
  ['Options-1', '## Options', 3],
  ['Mid', 'text '],
  ['other', 'text '],
  ['code', null],
  ['-a---b', '## 🚀 A - b'],
  ['a-b', '## 🚀 A - b'],
  ['in-html', '<h2'],
  ['named-link', '## [Named]'],
  ['cell', '<a name="cell"></a>b'],
  ['nowhere', null],
])('#%s leads to %j', (anchor, start, depth = 0) => {
  const states = new MarkdownToState().generate(DOCUMENT)
  const path = findAnchor(states, anchor, { superSubScript: false, footnote: true, labels: new Map([['x', {}]]) })
  const text = path?.reduce<unknown>((value, key) => Reflect.get(Object(value), key), states)
  if (start === null) expect(path).toBeNull()
  else expect(text).toSatisfy((words: string) => words.startsWith(start))
  // Both "## Options" headings begin alike, so only the path's length tells them apart: two keys
  // for the top-level one, four for the quoted one.
  expect(path?.length ?? 0).toBeGreaterThanOrEqual(depth)
})
