/*
 * Checks small renderer helpers with literal inputs and results: word counts, final newlines,
 * outline rows, the project tree and finding a search match again in changed text. The bare import
 * is evaluated before the renderer modules below it, so moving it down would change what they find
 * while loading. The tree functions change the tree they are given, so each tree test builds its
 * own root and reads the names back from it.
 */
import './fakeBridge'
import { describe, expect, test } from 'vitest'
import { wordCount } from 'vorna/utils'
import type { WatcherFileEntry } from '../../src/common/records'
import { listHeadings } from '../../src/renderer/src/components/sideBar/headingRows'
import { locateMatch } from '../../src/renderer/src/components/sideBar/openMatch'
import {
  addDirectory,
  addFile,
  createProjectRoot,
  type FolderEntry,
  type ProjectTree,
  resortTree,
  unlinkDirectory,
  updateFileMtime,
} from '../../src/renderer/src/util/projectTree'
import { adjustTrailingNewlines } from '../../src/renderer/src/util/trailingNewlines'

// Whitespace counts neither as a word nor as a character: the second text has 3 + 3 + 5 + 4 = 15
// characters, and a lone newline gives zero for both.
test.for([
  ['', 0, 0],
  ['one two\nthree\n\n\nfour', 4, 15],
  ['中文 and ab中cd', 5, 10],
  ['\n', 0, 0],
] as const)('%j is counted', ([text, word, character]) => {
  expect(wordCount(text)).toEqual({ word, character })
})

describe('trailing newlines', () => {
  // Rule 0 strips the final line breaks, CRLF included, but keeps the space in 'a '. Rule 1 leaves
  // exactly one newline, except that a text of newlines alone becomes empty. Rules 2 and 3 return
  // the text as it came.
  test.for([
    [0, 'why?\n\n', 'why?'],
    [0, 'a \r\n', 'a '],
    [1, 'a', 'a\n'],
    [1, 'a\n', 'a\n'],
    [1, 'a\n\n\n', 'a\n'],
    [1, '\n', ''],
    [1, '\n\n', ''],
    [2, 'a\n\n', 'a\n\n'],
    [3, 'a', 'a'],
  ] as const)('rule %i makes of %j', ([rule, text, expected]) => {
    expect(adjustTrailingNewlines(text, rule)).toBe(expected)
  })
})

describe('the rows of headings', () => {
  const rowsOf = (headings: Array<[lvl: number, githubSlug?: string]>, collapsed: string[] = []) =>
    listHeadings(
      headings.map(([lvl, githubSlug = 'x'], index) => ({ lvl, githubSlug, content: `${index}`, slug: `${index}` })),
      new Set(collapsed),
    )

  test.for([
    [
      [1, 2, 3, 2, 1],
      ['1 1/2', '2 1/2', '3 1/1', '2 2/2', '1 2/2'],
    ],
    [
      [2, 1, 3, 2],
      ['1 1/2', '1 2/2', '2 1/2', '2 2/2'],
    ],
    [
      [1, 4, 1, 4, 4],
      ['1 1/2', '2 1/1', '1 2/2', '2 1/2', '2 2/2'],
    ],
  ] as const)('levels %j nest, and skipped ones directly', ([levels, expected]) => {
    // A row's level is its depth in the outline, not the heading's number. For 2, 1, 3, 2 the
    // opening 2 has no parent and becomes a top row, the 3 sits directly under the 1 at depth 2,
    // and the last 2 joins it there as second of two.
    const rows = rowsOf(levels.map((level) => [level]))
    expect(rows.map(({ level, place, siblings }) => `${level} ${place}/${siblings}`)).toEqual(expected)
  })

  test('what is folded hides all that it holds', () => {
    const headings: Parameters<typeof rowsOf>[0] = [
      [1, 'a'],
      [2, 'b'],
      [3, 'c'],
      [2, 'd'],
      [1, 'e'],
    ]
    const shown = (...collapsed: string[]) => rowsOf(headings, collapsed).map(({ key }) => key)
    expect([shown(), shown('b'), shown('a', 'b'), shown('e')]).toEqual([
      ['a', 'b', 'c', 'd', 'e'],
      ['a', 'b', 'd', 'e'],
      ['a', 'e'],
      ['a', 'b', 'c', 'd', 'e'],
    ])
    // Undefined marks a row with nothing to fold, here 'e', while false is a folded row.
    expect(rowsOf(headings, ['a']).map(({ isExpanded }) => isExpanded)).toEqual([false, undefined])
  })

  test('every heading has a key of its own, which an edit elsewhere leaves as it is', () => {
    const keys = (slugs: string[]) => rowsOf(slugs.map((slug) => [1, slug])).map(({ key }) => key)
    expect(keys(['intro', 'intro', 'end', '', ''])).toEqual(['intro', 'intro-1', 'end', 'heading', 'heading-1'])
    // The suffix given to a repeated slug can meet a heading whose own slug already reads
    // 'intro-1', before or after it, and the four keys must still differ.
    for (const slugs of [
      ['intro', 'intro', 'intro-1', 'intro'],
      ['intro-1', 'intro', 'intro', 'intro-1'],
    ])
      expect(new Set(keys(slugs)).size).toBe(4)
  })
})

describe('the project tree', () => {
  const root = () => createProjectRoot('/root') as ProjectTree
  const file = (pathname: string, times: { birthTime?: number; mtimeMs?: number } = {}) =>
    ({
      pathname,
      name: pathname.split('/').at(-1),
      isFile: true,
      isDirectory: false,
      isMarkdown: true,
      ...times,
    }) as WatcherFileEntry
  const names = (tree: ProjectTree) => tree.files.map(({ name }) => name)

  test('names sort naturally, and a file is listed once', () => {
    const tree = root()
    for (const name of ['a10.md', 'B.md', 'a9.md', 'a9.md']) addFile(tree, file(`/root/${name}`))
    // Digits compare as numbers, so a9 comes before a10, and case is ignored, or 'B.md' would
    // lead.
    expect(names(tree)).toEqual(['a9.md', 'a10.md', 'B.md'])
  })

  test('newest first; equal times by ascending name, no time last', () => {
    const tree = root()
    const times = { 'none.md': undefined, 'b.md': 5, 'new.md': 9, 'a.md': 5 }
    for (const [name, birthTime] of Object.entries(times))
      addFile(tree, file(`/root/${name}`, { birthTime }), 'created', 'desc')
    // Descending turns the times round but not the tie at 5, where a stays before b.
    expect(names(tree)).toEqual(['new.md', 'a.md', 'b.md', 'none.md'])
    resortTree(tree, 'title', 'desc')
    expect(names(tree)).toEqual(['none.md', 'new.md', 'b.md', 'a.md'])
  })

  test('a changed file moves only when the times decide', () => {
    const tree = root()
    addFile(tree, file('/root/a.md', { mtimeMs: 1 }), 'modified')
    addFile(tree, file('/root/b.md', { mtimeMs: 2 }), 'modified')
    // The new time 3 is past b's 2, but under 'created' it must not move the row. The same call
    // under 'modified' takes it behind b.
    updateFileMtime(tree, { pathname: '/root/a.md', mtimeMs: 3 }, 'created')
    expect(names(tree)).toEqual(['a.md', 'b.md'])
    updateFileMtime(tree, { pathname: '/root/a.md', mtimeMs: 4 }, 'modified')
    expect(names(tree)).toEqual(['b.md', 'a.md'])
  })

  test('folders on the way are made, and go with everything in them', () => {
    const tree = root()
    addFile(tree, file('/root/x/y/z.md'))
    addDirectory(tree, { pathname: '/root/a' })
    // Both x and y come from the path of z.md alone. The list is sorted, so a precedes x though
    // added later, and the destructuring below relies on that.
    expect(tree.folders.map(({ name, isCollapsed }) => [name, isCollapsed])).toEqual([
      ['a', true],
      ['x', true],
    ])
    const [, x] = tree.folders as [FolderEntry, FolderEntry]
    expect(names(x.folders[0]!)).toEqual(['z.md'])
    unlinkDirectory(tree, { pathname: '/root/x' })
    expect(tree.folders.map(({ name }) => name)).toEqual(['a'])
    expect(() => addDirectory(tree, { pathname: 'relative' })).toThrow('Invalid path!')
  })
})

describe('a match that was found on the disk', () => {
  const text = 'one fox\n\ntwo foxes\nthree fox'
  // Rows and columns count from 0, and the stored place may be stale. Row 9 lies beyond the four
  // lines, so of the three lines holding 'fox' the last is the nearest.
  test.for([
    ['is where it was', 'fox', [0, 4], 'one fox', 4],
    ['has moved down', 'two', [0, 0], 'two foxes', 0],
    ['has moved up, the nearer one', 'fox', [9, 9], 'three fox', 6],
    ['has gone', 'cat', [2, 3], 'two foxes', 3],
  ] as const)('%s', ([, matchText, [row, column], line, ch]) => {
    const { anchor, focus } = locateMatch(text, {
      matchText,
      range: [
        [row, column],
        [row, column],
      ],
    })
    expect([text.split('\n')[anchor.line], anchor.ch]).toEqual([line, ch])
    // For 'cat' nothing is selected: anchor and focus coincide at the stored place.
    expect(focus.ch - anchor.ch).toBe(text.includes(matchText) ? matchText.length : 0)
  })

  test('is on its line in the text of an old Mac, which is one line in the source view', () => {
    const place = (isInSource: boolean) =>
      locateMatch(
        'a fox\rb fox\rc fox',
        {
          matchText: 'fox',
          range: [
            [1, 2],
            [1, 5],
          ],
        },
        isInSource,
      ).anchor
    // Seen as one line, the five characters and the break of the first line come before the
    // match's own line, so column 2 becomes 6 + 2 = 8.
    expect([place(false), place(true)]).toEqual([
      { line: 1, ch: 2 },
      { line: 0, ch: 8 },
    ])
  })
})
