/*
 * Saves, moves and closes documents through the messages that a page sends, against real files in
 * a temporary folder. Answers for the dialogs are queued beforehand, and the fake desktop records
 * what was asked, what was requested and what was sent to the page. Each test gets a new folder,
 * window and set of open files, so the records can be compared as a whole. Besides the results,
 * the tests pin down the order of saves and of questions.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { SaveRequest } from '../../src/common/records'
import { registerDocumentHandlers } from '../../src/main/documents'
import { movePath } from '../../src/main/documents/fileTurns'
import { unfollowedMoves } from '../../src/main/documents/unfollowedMoves'
import { log } from '../../src/main/logger'
import { OpenFiles } from '../../src/main/watcher'
import { answers, asked, type FakeWin, forget, openWindow, receive, requests, runtime } from './fakeDesktop'

vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))

// Several tests provoke failures, and their log lines would clutter the output.
log.transports.console.level = false
registerDocumentHandlers()

let folder: string
let win: FakeWin

let files: OpenFiles

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'save-'))
  win = openWindow()
  files = new OpenFiles(win)
  // Tests compare asked and requests as complete lists, so both have to begin empty.
  forget()
})
afterEach(() => {
  files.close()
  rmSync(folder, { recursive: true })
})

/**
 * The basic request is a new document without a path, in UTF-8 with one line end at its end. A
 * test overrides just what it is about.
 */
const request = (change: Partial<SaveRequest> = {}): SaveRequest => ({
  id: 'ov-1',
  filename: 'Untitled-1',
  pathname: '',
  markdown: 'text\n',
  options: {
    encoding: { encoding: 'utf8', isBom: false },
    lineEnding: 'lf',
    adjustLineEndingOnSave: false,
    trimTrailingNewline: 1,
  },
  defaultPath: folder,
  ...change,
})
/**
 * The fields travel as positional arguments, so their order here has to match that of the
 * handlers.
 */
const send = (
  channel: string,
  { id, filename, pathname, markdown, options, defaultPath, isAutomatic, isContested }: SaveRequest,
) => receive(win, channel, id, filename, pathname, markdown, options, defaultPath, isAutomatic, isContested)
const at = (name: string): string => join(folder, name)
const read = (name: string): string => readFileSync(at(name), 'utf8')

describe('a document without a path', () => {
  it('gets a name from its text, and the place that the user chooses', async () => {
    answers.save.push(at('chosen'))
    await send('ov::response-file-save', request({ markdown: 'a\n# Plan: 2024/25?\n' }))
    // The proposed name comes from the heading, although that is the second line, and loses the
    // colon, slash and question mark: Plan: 2024/25? becomes Plan 202425.
    expect(asked).toMatchObject([{ options: { defaultPath: at('Plan 202425.md') } }])
    expect(read('chosen.md')).toBe('a\n# Plan: 2024/25?\n')
    const pathname = at('chosen.md')
    expect(win.sent).toEqual([['ov::set-pathname', { id: 'ov-1', pathname, filename: 'chosen.md' }]])
    expect(files.paths).toEqual([pathname])
    expect(requests).toEqual([['recent', pathname]])
  })

  it('is found among the documents again, whatever full stops its name has', async () => {
    // What follows the last full stop counts as an extension in Plan.txt, but not in Dr. Smith or
    // Notes 1.1.2027, which get .md added.
    const names = { 'Dr. Smith': 'Dr. Smith.md', 'Notes 1.1.2027': 'Notes 1.1.2027.md', 'Plan.txt': 'Plan.txt' }
    for (const [typed, name] of Object.entries(names)) {
      answers.save.push(at(typed))
      await send('ov::response-file-save', request())
      expect(win.sent.at(-1)).toMatchObject(['ov::set-pathname', { pathname: at(name) }])
    }
  })

  it('is not saved when the dialog is cancelled, nor over a file that the dialog did not ask about', async () => {
    // No answer is queued, which counts as a cancelled dialog.
    await send('ov::response-file-save', request())
    writeFileSync(at('there.md'), 'old')
    answers.save.push(at('there'))
    await send('ov::response-file-save', request())
    // The two false entries are the save dialogs, which have no message. The third is the question
    // about there.md: the dialog returned there, so it could not ask about the name with its
    // extension.
    expect(asked.map(({ options }) => 'message' in options && options.message)).toEqual([
      false,
      false,
      'File exists there.md',
    ])
    expect([win.sent, requests, read('there.md')]).toEqual([[], [], 'old'])
    answers.save.push(at('there'))
    // Button 0 agrees to replace the file, while the unanswered question above left it alone.
    answers.message.push(0)
    await send('ov::response-file-save', request())
    expect(read('there.md')).toBe('text\n')
  })
})

it('leads to the export where a name asks for it, and writes no false Word document', async () => {
  // Button 1 drops the matter and button 0 leads to the export, so one message is sent for the two
  // rounds and no file is written in either.
  for (const answer of [1, 0]) {
    answers.save.push(at('Bob.DOCX'))
    answers.message.push(answer)
    await send('ov::response-file-save-as', request({ pathname: at('a.md') }))
  }
  expect(existsSync(at('Bob.DOCX'))).toBe(false)
  expect(win.sent).toEqual([['ov::show-export-dialog', 'docx']])
})

it('changes a document without a tab only while it holds the text that the change was made for', async () => {
  mkdirSync(at('notes/deep'), { recursive: true })
  // The single byte for é is not valid UTF-8. The change has to read and write the file in its own
  // encoding and keep the CRLF, or the comparison below fails.
  writeFileSync(at('notes/deep/a.md'), Buffer.from('caf\xe9 [](b)\r\n', 'latin1'))
  writeFileSync(at('notes/deep/a.png'), '')
  const [path] = (await receive(win, 'ov::list-documents', at('notes'))) as string[]
  expect(path).toBe(at('notes/deep/a.md'))
  const text = (await receive(win, 'ov::read-document', path)) as string
  await receive(win, 'ov::change-document', path, text, text.replace('b', '../b'))
  expect(readFileSync(at('notes/deep/a.md'), 'latin1')).toBe('caf\xe9 [](../b)\r\n')
  // The file holds the changed text by now, so a change that was made for the first text must be
  // refused.
  await expect(receive(win, 'ov::change-document', path, text, 'lost')).rejects.toThrow('changed meanwhile')
})

it('hands a move on to the next run until every document follows it', async () => {
  const [src, dest] = [at('old'), at('new')]
  mkdirSync(src)
  writeFileSync(at('old/a.md'), 'a')
  unfollowedMoves.open(folder)
  await movePath(win, src, dest, async () => renameSync(src, dest))
  // The source has already gone, so this rename fails. The failed move must not alter where
  // old/a.md is said to be now.
  await expect(movePath(win, src, at('other'), async () => renameSync(src, at('other')))).rejects.toThrow('ENOENT')
  writeFileSync(at('new/b.md'), 'written since')
  // Sets a.md back to one second after the epoch, well before the move, while b.md is newer than
  // it. The listing with before can then tell the documents that were moved from those written
  // since.
  utimesSync(at('new/a.md'), 1, 1)

  // Opening the same folder again plays the next run, which knows the move only from what was
  // stored.
  unfollowedMoves.open(folder)
  expect(unfollowedMoves.placeOf(at('old/a.md'))).toBe(at('new/a.md'))
  // Asking for another folder must not use the move up. Once taken for its own folder, it is not
  // handed out a second time, as the empty list further down shows.
  expect(unfollowedMoves.takeWithin(at('elsewhere'))).toEqual([])
  const [move] = unfollowedMoves.takeWithin(folder)
  expect(move).toMatchObject({ src, dest })
  expect(await receive(win, 'ov::list-documents', dest, { before: move?.since })).toEqual([at('new/a.md')])
  expect(unfollowedMoves.takeWithin(folder)).toEqual([])
  // After this message the move must not come back, even when the store is opened once more.
  await receive(win, 'ov::move-followed', move)
  unfollowedMoves.open(folder)
  expect(unfollowedMoves.takeWithin(folder)).toEqual([])
})

// An object instead of a list, an empty entry, paths that are not strings and broken JSON all have
// to end in an empty list and not in an error.
it.each(['{}', '[null]', '[{ "src": 1, "dest": 2 }]', '[{'])(
  'moves of the last run that cannot be read: %s',
  (stored) => {
    writeFileSync(at('moves.json'), stored)
    unfollowedMoves.open(folder)
    expect(unfollowedMoves.takeWithin(folder)).toEqual([])
  },
)

describe('a document with a path', () => {
  it('is answered in the order of its saves', async () => {
    const pathname = at('a.md')
    // Windows code page 1252 has no 中, so the third save fails. The saves are sent without waiting
    // for one another, yet the failure must be reported in its place and must not stop the fourth.
    const saves = ['one', 'two', '中', 'four'].map((markdown, index) => {
      const encoding = { encoding: 'cp1252', isBom: false }
      const options = { ...request().options, encoding }
      return send('ov::response-file-save', request({ id: `${index}`, pathname, markdown, options }))
    })
    await Promise.all(saves)
    expect(win.sent.map(([channel, id]) => [channel, id])).toEqual([
      ['ov::tab-saved', '0'],
      ['ov::tab-saved', '1'],
      ['ov::tab-save-failure', '2'],
      ['ov::tab-saved', '3'],
    ])
    expect(read('a.md')).toBe('four')
  })

  it('goes over the text of another program only when told to', async () => {
    writeFileSync(at('a.md'), 'theirs')
    // The refusal comes first, while the file still holds the other text; the second round then
    // overwrites it.
    for (const [answer, text] of [
      [1, 'theirs'],
      [0, 'text\n'],
    ] as const) {
      answers.message.push(answer)
      await send('ov::response-file-save', request({ pathname: at('a.md'), isContested: true }))
      expect(read('a.md')).toBe(text)
    }
  })

  it('asks for its place when its folder has gone', async () => {
    // The folder volume is never created. Saving must not create it either, but ask, with the old
    // path as the proposal.
    const pathname = at('volume/a.md')
    files.add(pathname)
    await send('ov::response-file-save', request({ pathname }))
    expect(asked).toMatchObject([{ kind: 'save', options: { defaultPath: pathname } }])
    expect(existsSync(at('volume'))).toBe(false)
  })

  // Needs a second file system, which /dev/shm provides on Linux; elsewhere the test is skipped.
  // The link makes the same path lead to that disk first.
  it.skipIf(!existsSync('/dev/shm'))('asks for its place when another disk is there', async () => {
    const disk = mkdtempSync('/dev/shm/disk-')
    const pathname = at('drive/a.md')
    symlinkSync(disk, at('drive'))
    files.add(pathname)
    await send('ov::response-file-save', request({ pathname }))
    expect(asked).toEqual([])
    // The disk goes and an ordinary folder takes its name, as when a drive is no longer mounted.
    // The path would be writable, but the document must not land there without a question.
    rmSync(disk, { recursive: true })
    rmSync(at('drive'))
    mkdirSync(at('drive'))
    await send('ov::response-file-save', request({ pathname }))
    expect(asked).toMatchObject([{ kind: 'save', options: { defaultPath: pathname } }])
    expect(existsSync(pathname)).toBe(false)
  })

  it('moves with Save As, unless the place is its own', async () => {
    writeFileSync(at('a.md'), 'old')
    const pathname = at('a.md')
    files.add(pathname)
    // The first answer serves the Save As below, the second the one at the end, which picks the
    // path that its request already has.
    answers.save.push(at('b.md'), at('a.md'))
    await send('ov::response-file-save-as', request({ pathname, markdown: 'new' }))
    expect(files.paths).toEqual([at('b.md')])
    expect([read('a.md'), read('b.md')]).toEqual(['old', 'new'])
    // An automatic save that the page sent before it heard of the new path.
    await send('ov::response-file-save', request({ id: 'ov-3', pathname, markdown: 'newer' }))
    expect([read('a.md'), read('b.md')]).toEqual(['old', 'newer'])
    expect(win.sent.at(-1)).toEqual(['ov::set-pathname', { id: 'ov-3', pathname: at('b.md'), filename: 'b.md' }])

    win.sent.length = 0
    await send('ov::response-file-save-as', request({ id: 'ov-2', pathname }))
    // Saving to its own place is an ordinary save, so the page hears of no new path.
    expect(win.sent).toEqual([['ov::tab-saved', 'ov-2']])
  })
})

describe('closing with unsaved documents', () => {
  // One document has a path and the other has none, so saving both needs a dialog for the second
  // alone. Both keep the same default file name.
  const documents = () => [request({ id: 'old', pathname: at('old.md') }), request({ id: 'new' })]

  // Button 0 saves, 1 discards and 2 cancels. With 1 and 2, a is discarded, b is cancelled and c
  // is never asked about.
  it.each([
    ['Cancel leaves the rest', [1, 2], ['a', 'b']],
    ['and so does a save dialog that is cancelled', [0], ['a']],
    ['all are decided', [1, 1, 1], ['a', 'b', 'c']],
  ])('asks about one tab after the other, which shows: %s', async (_, buttons, expected) => {
    answers.message.push(...buttons)
    answers.save.push('')
    const ids = ['a', 'b', 'c']
    await Promise.all(ids.map((id) => receive(win, 'ov::save-and-close-tabs', [request({ id, filename: id })])))
    expect(asked.flatMap(({ kind, options }) => (kind === 'message' ? [options.title] : []))).toEqual(expected)
    const shown = win.sent.filter(([channel]) => channel === 'ov::show-asked-tab')
    // Each question after the first is announced to the page, so its tab can be shown: for a, b
    // and c that makes b and c.
    expect(shown.map(([, id]) => id)).toEqual(expected.slice(1))
    // Rows that never open a save dialog leave its answer in the queue, where the next test would
    // pick it up.
    answers.message.length = answers.save.length = 0
  })

  // The last column lists the tabs that get closed, and undefined means that no such message is
  // sent. When the dialog for the new document is cancelled, the old one is still saved and
  // closed.
  it.each([
    ['Save, with a place for the new one', 0, 'new.md', ['old', 'new']],
    ['Save, with its dialog cancelled', 0, '', ['old']],
    ["Don't Save", 1, '', ['old', 'new']],
    ['Cancel', 2, '', undefined],
  ])('tabs: %s', async (_, button, name, closed) => {
    answers.message.push(button)
    // An empty name has to stay empty to mean a cancelled dialog; joined to the folder, it would
    // become the path of the folder.
    answers.save.push(name && at(name))
    await receive(win, 'ov::save-and-close-tabs', documents())
    const sent = win.sent.filter(([channel]) => channel === 'ov::force-close-tabs-by-id')
    expect(sent).toEqual(closed ? [['ov::force-close-tabs-by-id', closed]] : [])
    expect(existsSync(at('old.md'))).toBe(button === 0)
    expect(asked[0]?.options).toMatchObject({ message: 'Save changes', title: 'Untitled-1, Untitled-1' })
  })

  it.each(['ov::save-and-close-tabs', 'ov::close-window-confirm'])(
    'the text is as old as the question about it: %s',
    async (channel) => {
      let answeredAt = 0
      const box = vi.spyOn(runtime.dialog, 'message').mockImplementationOnce(async () => {
        // Holds the answer back, so that the time of the question and that of the answer can be
        // told apart.
        await delay(50)
        answeredAt = performance.now()
        return { response: 0 }
      })
      const look = vi.spyOn(files.add(at('old.md')), 'changedMeanwhile')
      await receive(win, channel, [request({ pathname: at('old.md') })])
      expect(look).toHaveBeenCalled()
      // The time that is compared with the file must come from before the question, or changes
      // made while it was open would go unnoticed. With an answer at 1050 ms it has to lie below
      // 1010, which leaves 10 ms of the delay as room for the timer.
      for (const [, sentAt] of look.mock.calls) expect(sentAt).toBeLessThan(answeredAt - 40)
      box.mockRestore()
    },
  )

  it.each([
    ['everything saved', [0], 'new.md', true],
    ['a save dialog cancelled', [0], '', false],
    ['discarded', [1], '', true],
    ['cancelled', [2], '', false],
    ['a failure, kept open', [0, 1], 'folder.md', false],
    ['a failure, closed all the same', [0, 0], 'folder.md', true],
  ])('the window: %s', async (_, buttons, name, isClosed) => {
    // A folder takes the name of the document, so a save to folder.md has to fail. The second
    // button then answers the question about that failure: 0 closes anyway, 1 keeps the window.
    mkdirSync(at('folder.md'))
    answers.message.push(...buttons)
    answers.save.push(name && at(name))
    await receive(win, 'ov::close-window-confirm', documents())
    const closed = requests.filter(([what]) => what === 'close')
    expect(closed).toEqual(isClosed ? [['close', win.id]] : [])
    if (buttons.length > 1) {
      const detail = `"${at('folder.md')}" is not a file.\nClose: Changes will be lost`
      expect(asked.at(-1)?.options).toMatchObject({ message: 'Save failure', detail })
    }
  })
})
