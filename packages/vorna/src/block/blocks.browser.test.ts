/*
 * Mounts real editors in a browser and checks the block tree from outside: what a block gives back
 * as its state, which element it has, how paths and texts lead through the tree, and what an edit
 * records. The state cases start from JSON, the path and edit cases from Markdown. The edit cases
 * compare the queue in `jsonState` right after a change, so they depend on reading it before
 * anything empties it. `unmountAll` runs after each test, so one test's editors do not reach into
 * the next.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import type { IBlockState, JSONPath } from '../types'
import { KINDS } from './kinds'
import { createBlock } from './registry'

afterEach(unmountAll)

/**
 * Throws instead of giving back null, so callers can use the block without a check. Its return
 * type also stands in for the type of a block in the structural edits below.
 */
const first = (editor: TestEditor) => {
  const block = editor.vorna.editor.scrollPage?.firstChild
  if (!block) throw new Error('The document is empty')
  return block
}
/**
 * The state goes in as JSON, not as Markdown, so that `getState` can be held against the very
 * object the block was made from.
 */
const open = (state: IBlockState) => mount('', { json: [state] })
const text = (words: string): IBlockState => ({ name: 'paragraph', text: words })

// Each row holds a name, a state and a selector. The selectors also pin down what comes from
// `meta`: a list with `start: 7` and the delimiter ")" must show both as attributes, and front
// matter of the style "{" must end in "}", while ";" is written three times on both sides.
it.each<[string, IBlockState, string]>([
  ['a paragraph', text('a'), 'p.vn-paragraph'],
  ['a heading', { name: 'atx-heading', text: '### a', meta: { level: 3 } }, 'h3.vn-atx-heading'],
  [
    'an underlined heading',
    { name: 'setext-heading', text: 'a', meta: { level: 2, underline: '-----' } },
    'h2.vn-setext-heading',
  ],
  ['a break', { name: 'thematic-break', text: '- - -' }, 'p.vn-thematic-break'],
  ['a quote', { name: 'block-quote', children: [text('a'), text('b')] }, 'blockquote.vn-block-quote'],
  [
    'a tight list',
    {
      name: 'bullet-list',
      meta: { marker: '+', loose: false },
      children: [{ name: 'list-item', children: [text('a')] }],
    },
    'ul.vn-bullet-list.vn-tight-list[data-marker="+"] > li.vn-list-item',
  ],
  [
    'a loose numbered list',
    {
      name: 'order-list',
      meta: { start: 7, delimiter: ')', loose: true },
      children: [{ name: 'list-item', children: [text('a')] }],
    },
    'ol.vn-order-list:not(.vn-tight-list)[start="7"][data-delimiter=")"]',
  ],
  [
    'a footnote',
    { name: 'footnote', meta: { identifier: 'n' }, children: [text('a')] },
    'figure.vn-footnote > .vn-footnote-input + p + .vn-footnote-backlink',
  ],
  [
    'front matter in braces',
    { name: 'frontmatter', text: '"a": 1', meta: { lang: 'json', style: '{' } },
    'pre.vn-frontmatter[frontmatterstart="{"][frontmatterend="}"]',
  ],
  [
    'front matter in semicolons',
    { name: 'frontmatter', text: '"a": 1', meta: { lang: 'json', style: ';' } },
    'pre[frontmatterstart=";;;"][frontmatterend=";;;"]',
  ],
  [
    'code',
    { name: 'code-block', text: 'a\n', meta: { type: 'fenced', lang: 'js x', fenceLength: 5 } },
    'pre.vn-code-block',
  ],
  ['HTML', { name: 'html-block', text: '<b>' }, 'figure.vn-html-block'],
  ['math', { name: 'math-block', text: 'x', meta: { mathStyle: 'gitlab' } }, 'figure.vn-math-block'],
  ['a diagram', { name: 'diagram', text: 'a', meta: { type: 'mermaid', lang: 'yaml' } }, 'figure.vn-diagram-block'],
])('%s gives its state back and has its element', (_, state, selector) => {
  // A state must survive twice, in the block and in its clone. The clone has no parent until
  // somebody inserts it. `toEqual` overlooks keys whose value is undefined, so a block may give
  // such a key back where the row has none.
  const editor = open(state)
  const block = first(editor)
  expect(block.getState()).toEqual(state)
  const copy = block.clone()
  expect(copy.getState()).toEqual(state)
  expect(copy.parent).toBeNull()
  expect(editor.vorna.domNode.querySelector(selector)).not.toBeNull()
})

// Goes through `KINDS` itself, so a kind added there is tested without a new row here. What a kind
// names as `empty` has to be complete: a default that the block fills in by itself would come back
// from `getState` and differ.
it('makes every kind of block from what a new one begins as', () => {
  const { vorna } = mount('')
  for (const { empty } of Object.values(KINDS)) expect(createBlock(vorna, empty).getState()).toEqual(empty)
})

// The same small document serves these tests: a quote at 0, a table at 1 and a code block at 2.
// The two items in the quote differ in kind and make two lists, so "c" stands below child 2 of the
// quote and not below child 1.
describe('a path', () => {
  // The sign for the caret is one that does not occur in the Markdown, where "|" belongs to the
  // table.
  const editor = () =>
    mount('> a\n>\n> - b\n> - [ ] c\n\n| d | e |\n| - | - |\n| f | g |\n\n```js\nh\n```\n', { caret: '¦' })

  it('leads to each content and back', () => {
    const { scrollPage } = editor().vorna.editor
    const found: Array<[string, JSONPath]> = []
    // Every content's own path has to lead back to that same node, compared by identity. The
    // language field "js" is a content too and comes before the code "h", with a path through
    // `meta` instead of `text`.
    scrollPage?.depthFirstTraverse((node) => {
      if (!node.isContent()) return
      expect(scrollPage.queryBlock([...node.path])).toBe(node)
      found.push([node.text, node.path])
    })
    expect(found.map(([words]) => words).join(' ')).toBe('a b c d e f g js h')
    expect(found[2]?.[1]).toEqual([0, 'children', 2, 'children', 0, 'children', 0, 'text'])
    expect(found[5]?.[1]).toEqual([1, 'children', 1, 'children', 0, 'text'])
    expect(found[7]?.[1]).toEqual([2, 'meta', 'lang'])
  })

  // An index out of range gives nothing, be it at the top or deep inside: the list at child 1 of
  // the quote has a single item, so 5 finds none. The empty path is the page itself. A path that
  // ends in `meta` leads to the block that owns it, as with the `align` of a cell.
  it.each<[JSONPath, string | undefined]>([
    [[], 'scrollpage'],
    [[9], undefined],
    [[0, 'children', 1, 'children', 5], undefined],
    [[1, 'children', 0], 'table.row'],
    [[1, 'children', 0, 'children', 1, 'meta', 'align'], 'table.cell'],
    [[2, 'meta'], 'code-block'],
    [[2, 'text'], 'codeblock.content'],
  ])('%j leads to %s', (path, name) => {
    expect(editor().vorna.editor.scrollPage?.queryBlock(path)?.blockName).toBe(name)
  })

  // Walks from content to content in both directions, across the borders of quote, lists, table
  // and code. The walk back puts each text in front of the others, so both lists must come out
  // equal.
  it('follows the order of the texts', () => {
    const { scrollPage } = editor().vorna.editor
    const texts: string[] = []
    for (let content = scrollPage?.firstContentInDescendant(); content; content = content.nextContentInContext()) {
      texts.push(content.text)
    }
    const back: string[] = []
    for (let content = scrollPage?.lastContentInDescendant(); content; content = content.previousContentInContext()) {
      back.unshift(content.text)
    }
    expect(texts.join(' ')).toBe('a b c d e f g js h')
    expect(back).toEqual(texts)
  })
})

// Each row makes one change to a page of three blocks, a paragraph at 0, a list at 1 and a
// paragraph at 2, and names the operations expected: "i" for an insertion, "r" for a removal, each
// with its path. Paths count from the state the earlier operations leave behind. Replacing block 2
// inserts at 2, which pushes the old block to 3, where it is removed. Moving block 0 before block
// 2 removes at 0, after which the target stands at 1. An empty list means the tree may change, but
// nothing is recorded, as when `append` is called without 'user'.
describe('structural edits', () => {
  it.each<
    [
      string,
      (page: ReturnType<typeof first>['parent'], at: (offset: number) => ReturnType<typeof first>) => void,
      unknown,
    ]
  >([
    [
      'replacing',
      (_, at) => at(2).replaceWith(at(0).clone()),
      [
        ['i', [2]],
        ['r', [3]],
      ],
    ],
    [
      'replacing a list',
      (_, at) => at(1).replaceWith(at(0).clone()),
      [
        ['i', [1]],
        ['r', [2]],
      ],
    ],
    [
      'appending two',
      (page, at) => page?.append(at(0).clone(), at(2).clone(), 'user'),
      [
        ['i', [3]],
        ['i', [4]],
      ],
    ],
    ['building', (page, at) => page?.append(at(0).clone()), []],
    ['moving nowhere', (_, at) => at(0).insertInto(at(0).parent ?? at(0), at(1)), []],
    [
      'moving down',
      (page, at) => page && at(0).insertInto(page, at(2)),
      [
        ['r', [0]],
        ['i', [1]],
      ],
    ],
    ['emptying', (_, at) => at(1).empty(), []],
    ['removing a text', (_, at) => at(0).firstContentInDescendant()?.remove(), []],
    ['replacing what is nowhere', (_, at) => at(0).clone().replaceWith(at(2)), []],
  ])('%s', (_, change, expected) => {
    const { editor } = mount('one\n\n- two\n\nthree').vorna
    const { scrollPage: page, jsonState } = editor
    // Offsets are looked up at the moment of the call, so a row must fetch its blocks before its
    // own change shifts them.
    const at = (offset: number) => {
      const block = page?.find(offset)
      if (!block) throw new Error('There is no such block')
      return block
    }
    change(page, at)
    // An operation is a path with an object behind it, whose first key tells the kind. The path is
    // what is left without that last part.
    const recorded = jsonState._operationCache.map((operation) => [
      Object.keys(operation?.at(-1) ?? {})[0],
      operation?.slice(0, -1),
    ])
    expect(recorded).toEqual(expected)
    jsonState.setContent('')
  })
})

// The reference stands in the second paragraph and the note behind 900 others, so the click has to
// lead to a place far outside the window. The scroll stops halfway for a moment, and
// `scrollHeight` is read again afterwards, because the height may have changed by then. The end is
// a position near the top, below 200 pixels, not an exact one.
it('finds the reference of a footnote however far away', async () => {
  const filler = Array.from({ length: 900 }, (_, index) => `Paragraph ${index}`).join('\n\n')
  const editor = mount(`one\n\nsee[^n] there\n\n${filler}\n\n[^n]: note`, { footnote: true })
  const { domNode } = editor.vorna
  domNode.scrollTop = domNode.scrollHeight / 2
  await new Promise((resolve) => setTimeout(resolve, 150))
  domNode.scrollTop = domNode.scrollHeight
  const backlink = () => domNode.querySelector('.vn-footnote-backlink')
  await expect.poll(backlink).not.toBeNull()
  await userEvent.click(backlink() ?? domNode)
  await expect.poll(() => domNode.scrollTop).toBeLessThan(200)
})
