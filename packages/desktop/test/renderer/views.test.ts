/*
 * Covers what a window shows around the text: document statistics, context menus and the title.
 * For menus the fake bridge plays the other end: the test reads the template that was sent and
 * pushes clicks and the closing back. Ids connect a click to its callback, and their numbers run
 * on from menu to menu, so the steps of that test depend on their order.
 */
import './fakeBridge'
import { beforeEach, expect, it, vi } from 'vitest'
import { popupContextMenu } from '../../src/renderer/src/components/contextMenu/popup'
import { charactersWithSpaces, countOf, estimateTokens } from '../../src/renderer/src/components/documentStats'
import { createWindowTitle } from '../../src/renderer/src/components/windowTitle'
import { countText } from '../../src/renderer/src/documents/wordCounter'
import { desktop } from '../../src/renderer/src/services/bridge'
import { main } from './fakeBridge'

beforeEach(() => main.reset())

it('estimates tokens and counts characters with their spaces', () => {
  expect(['', '  \n ', 'Hi', 'a'.repeat(400)].map(estimateTokens)).toEqual([0, 0, 1, 100])
  // Each gap between two words counts as one space, so 3 words add 2 to 11. No words must give 0,
  // not minus one.
  expect(charactersWithSpaces({ character: 11, word: 3 })).toBe(13)
  expect(charactersWithSpaces({ character: 0, word: 0 })).toBe(0)
  // There are 18 characters without blanks and three gaps between the runs of text, which makes
  // 21; neighbouring Chinese characters add no space.
  expect(charactersWithSpaces(countText('你好，世界。\n\nこんにちは world 漢字'))).toBe(21)
  expect([0, 1, 1234].map((count) => countOf(count, 'word'))).toEqual(['0 words', '1 word', '1,234 words'])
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
  // Earlier menus may have used up numbers, so the first one is read and the others are counted
  // from it. The separator takes none.
  const number = Number(/^open-mi-(\d+)$/.exec(String(template[0]?.id))?.[1])
  expect(template).toMatchObject([
    { label: 'Open', enabled: true, checked: false },
    { type: 'separator' },
    { id: `mi-${number + 1}`, enabled: false, submenu: [{ id: `mi-${number + 2}`, checked: true }] },
  ])
  // toMatchObject lets extra fields pass, so this makes sure that the separator lost its id and
  // label.
  expect(template[1]).toEqual({ type: 'separator' })

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const fail = () => {
    throw new Error('no')
  }
  popupContextMenu([{ label: 'Fails', click: fail }], { x: 0, y: 0 })
  // The first menu's entries still answer after the second has opened. That one went on counting,
  // so 'Fails' has number + 3, and its exception ends in console.error instead of reaching the
  // push.
  main.push('ov::menu::click', { windowId: 1, id: `mi-${number + 2}` })
  main.push('ov::menu::click', { windowId: 1, id: `mi-${number + 3}` })
  expect(chosen).toEqual(['inner'])
  expect(error).toHaveBeenCalledOnce()
  main.push('ov::menu::closed', { windowId: 1 })
  // Once the menu is closed its ids lead nowhere, so the late click runs nothing.
  main.push('ov::menu::click', { windowId: 1, id: `open-mi-${number}` })
  expect(chosen).toHaveLength(1)
})

it('names the folder of a document in the title of its window', () => {
  vi.spyOn(desktop, 'process', 'get').mockReturnValue({ ...desktop.process, env: { HOME: '/home/ada' } })
  const notes = { name: 'notes', pathname: '/home/ada/notes' }
  // The folder is told from the project down if it lies inside, with ~ under the home directory,
  // and in full elsewhere. Without a path the project's name stands in.
  const titles = [
    createWindowTitle({ filename: 'README.md', pathname: '/home/ada/notes/README.md' }, notes),
    createWindowTitle({ filename: 'README.md', pathname: '/home/ada/notes/old/README.md' }, notes),
    createWindowTitle({ filename: 'README.md', pathname: '/home/ada/drafts/README.md' }, notes),
    createWindowTitle({ filename: 'README.md', pathname: '/srv/README.md' }, null),
    createWindowTitle({ filename: 'Untitled-1', pathname: '' }, notes),
    createWindowTitle({ filename: 'Untitled-1', pathname: '' }, null),
    createWindowTitle(null, notes),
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
