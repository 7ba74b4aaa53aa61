import './fakeBridge'
import { beforeEach, expect, it, vi } from 'vitest'
import { popupContextMenu } from '../../src/renderer/src/components/contextMenu/popup'
import { charactersWithSpaces, countOf, estimateTokens } from '../../src/renderer/src/components/documentStats'
import { relativeEdited } from '../../src/renderer/src/components/editorView/plugins/documentMeta'
import { sameLetter } from '../../src/renderer/src/components/sameLetter'
import { findMarkdownHeadingLine } from '../../src/renderer/src/components/sourceMode/sourceModeToc'
import { createWindowTitle } from '../../src/renderer/src/components/titleBar/windowTitle'
import { countText } from '../../src/renderer/src/components/wordCounter'
import { desktop } from '../../src/renderer/src/services/bridge'
import { main } from './fakeBridge'

beforeEach(() => main.reset())

it('estimates tokens and counts characters with their spaces', () => {
  expect(['', '  \n ', 'Hi', 'a'.repeat(400)].map(estimateTokens)).toEqual([0, 0, 1, 100])
  expect(charactersWithSpaces({ character: 11, word: 3 })).toBe(13)
  expect(charactersWithSpaces({ character: 0, word: 0 })).toBe(0)
  expect(charactersWithSpaces(countText('你好，世界。\n\nこんにちは world 漢字'))).toBe(21)
  expect([0, 1, 1234].map((count) => countOf(count, 'word'))).toEqual(['0 words', '1 word', '1,234 words'])
})

it('tells the time since an edit in the nearest unit', () => {
  const minute = 60_000
  const cases: Array<[number, string]> = [
    [-5, 'just now'],
    [59_400, 'just now'],
    [89_000, '1 minute ago'],
    [90_000, '2 minutes ago'],
    [59.5 * minute, '1 hour ago'],
    [90 * minute, '2 hours ago'],
    [36 * 60 * minute, '2 days ago'],
  ]
  for (const [passed, text] of cases) expect(relativeEdited(0, passed), String(passed)).toBe(text)
})

it('finds the line of a heading by its place in the table of contents', () => {
  const lines = (text: string) => [-1, 0, 1, 2, 3, 4].map((index) => findMarkdownHeadingLine(text, index))
  const document = '# First\n\ntext\n\n## Second\n\nSetext\n------\n\n### Third'
  expect(lines(document)).toEqual([-1, 0, 4, 6, 9, -1])
  expect(lines('```\n# no heading\ntext\n---\n~~~\n```\n# One')).toEqual([-1, 6, -1, -1, -1, -1])
  expect(lines('---\ntitle: no heading\n---\n\n# One\n\n---\n\nTwo\n===')).toEqual([-1, 4, 8, -1, -1, -1])
})

it('carries a caret to the same letter in another form of a text', () => {
  const given = '|a|long|\n|-|-|\n|1|2|\nlast row\n\n\n\n>quote\n>- in it\n\n* item  two\nend'
  const written =
    '| a   | long |\n| --- | ---- |\n| 1   | 2    |\n| last row | |\n\n> quote\n>\n> - in it\n\n* item  two\nend\n'
  const before = (text: string, letters: string) => {
    const lines = text.slice(0, text.indexOf(letters)).split('\n')
    const place = { line: lines.length - 1, ch: lines.at(-1)?.length ?? 0 }
    return { anchor: place, focus: place }
  }
  for (const letters of [
    'a',
    'long',
    'ng',
    '1',
    '2',
    'last',
    'row',
    'uote',
    'in it',
    '* item',
    'tem',
    ' two',
    'two',
    'end',
    'nd',
  ]) {
    expect(sameLetter(before(given, letters), given, written), letters).toEqual(before(written, letters))
    expect(sameLetter(before(written, letters), written, given), letters).toEqual(before(given, letters))
  }
})

it('carries a caret to the same empty line of code', () => {
  const [given, written] = ['* a\n\n\n```\nb\n\n\n c\n```', '* a\n\n```\nb\n\n\n c\n```\n']
  const at = (line: number) => ({ anchor: { line, ch: 0 }, focus: { line, ch: 0 } })
  expect([5, 6, 7].map((line) => sameLetter(at(line), given, written))).toEqual([4, 5, 6].map(at))
  expect([4, 5, 6].map((line) => sameLetter(at(line), written, given))).toEqual([5, 6, 7].map(at))
})

it('carries a caret to the same empty cell', () => {
  const [given, written] = ['| c |  |  |', '| c   |     |     |']
  const at = (ch: number) => ({ anchor: { line: 0, ch }, focus: { line: 0, ch } })
  expect(sameLetter(at(6), given, written)).toEqual(at(8))
  expect(sameLetter(at(9), given, written)).toEqual(at(14))
  expect(sameLetter(at(15), written, given)).toEqual(at(9))
})

it('shows menus of plain entries, and runs what was chosen', () => {
  const chosen: unknown[] = []
  const choose = (name: string) => () => chosen.push(name)
  popupContextMenu(
    [
      { id: 'open', label: 'Open', click: choose('open') },
      null,
      { id: 'nothing', type: 'separator', label: 'ignored' },
      { label: 'More', enabled: false, submenu: [{ label: 'Inner', checked: true, click: choose('inner') }] },
    ],
    { x: 1, y: 2 },
  )
  const [[template, position]] = main.messages('ov::menu::popup') as [[Array<Record<string, unknown>>, unknown]]
  expect(position).toEqual({ x: 1, y: 2 })
  const number = Number(/^open-mi-(\d+)$/.exec(String(template[0]?.id))?.[1])
  expect(template).toMatchObject([
    { label: 'Open', enabled: true, checked: false },
    { type: 'separator' },
    { id: `mi-${number + 1}`, enabled: false, submenu: [{ id: `mi-${number + 2}`, checked: true }] },
  ])
  expect(template[1]).toEqual({ type: 'separator' })

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const fail = () => {
    throw new Error('no')
  }
  popupContextMenu([{ label: 'Fails', click: fail }], { x: 0, y: 0 })
  main.push('ov::menu::click', { windowId: 1, id: `mi-${number + 2}` })
  main.push('ov::menu::click', { windowId: 1, id: `mi-${number + 3}` })
  expect(chosen).toEqual(['inner'])
  expect(error).toHaveBeenCalledOnce()
  main.push('ov::menu::closed', { windowId: 1 })
  main.push('ov::menu::click', { windowId: 1, id: `open-mi-${number}` })
  expect(chosen).toHaveLength(1)
})

it('names the folder of a document in the title of its window', () => {
  vi.spyOn(desktop, 'process', 'get').mockReturnValue({ ...desktop.process, env: { HOME: '/home/ada' } })
  const notes = { name: 'notes', pathname: '/home/ada/notes' }
  const titles = [
    createWindowTitle({ filename: 'README.md', pathname: '/home/ada/notes/README.md', project: notes }),
    createWindowTitle({ filename: 'README.md', pathname: '/home/ada/notes/old/README.md', project: notes }),
    createWindowTitle({ filename: 'README.md', pathname: '/home/ada/drafts/README.md', project: notes }),
    createWindowTitle({ filename: 'README.md', pathname: '/srv/README.md', project: null }),
    createWindowTitle({ filename: 'Untitled-1', pathname: '', project: notes }),
    createWindowTitle({ filename: 'Untitled-1', pathname: '', project: null }),
    createWindowTitle({ project: notes }),
  ]
  expect(titles).toEqual([
    'README.md - notes',
    'README.md - notes/old',
    'README.md - ~/drafts',
    'README.md - /srv',
    'Untitled-1 - notes',
    'Untitled-1',
    'notes',
  ])
})
