/** Whatever a writer does, no tab says "saved" when it is not, and no text is lost. */
import './fakeBridge'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { bus } from '../../src/renderer/src/bus'
import type { IFileState } from '../../src/renderer/src/documents/openDocument'
import { main } from './fakeBridge'
import { SourceView } from './fakeViews'
import { openWindow, type TestWindow } from './window'

// The promise of notify never settles, so code that waits for an answer to a notification goes no
// further in these tests.
vi.mock('../../src/renderer/src/services/notification', () => ({
  notification: { name: 'notify', notify: vi.fn(() => new Promise(() => {})), clear: vi.fn() },
}))

beforeEach(() => {
  // Auto-save and the storing of the state wait on timers. With fake ones a test decides when they
  // are due, and must advance the clock itself.
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

/**
 * Pushes the message that another program has changed a file. Whether the tab reloads, merges or
 * asks is up to the store, and that is what the journeys check.
 */
const outsideChange = (pathname: string, markdown: string) => {
  const data = main.document(pathname, markdown)
  main.push('ov::update-file', { type: 'change', change: { pathname, data, mtimeMs: 1 } })
}

/** As its cross does. */
const hideQuestion = (tab: IFileState) => {
  // The entry is replaced by a hidden copy and stays in the list. A hidden question is therefore
  // still unanswered, which matters for auto-save below.
  tab.notifications[0] = { ...tab.notifications[0]!, isHidden: true }
}

/**
 * One story about the tab of /a.md. The steps may end with text that no frame has passed on yet,
 * because the runner adds a last frame before it compares the ends.
 */
interface Journey {
  settings?: Record<string, unknown>
  /** Starts with one tab: the file /a.md, saved, its text "one". */
  steps(window: TestWindow): void | Promise<void>
  /** Text and mark of that tab at the end. */
  ends: [markdown: string, isSaved: boolean]
}

/**
 * Each entry becomes a test named after its key. A save stays in main.pending until main.write,
 * main.fail or main.cancel answers it, so the steps choose what happens while it is under way.
 */
const journeys: Record<string, Journey> = {
  'type, and undo back to the text on disk': {
    steps({ view }) {
      view.type(' two')
      // Nothing was written, yet the tab counts as saved again, because its text equals the one on
      // disk. Having been edited is not what decides.
      view.undo()
    },
    ends: ['one', true],
  },
  'type in the same frame as the save': {
    steps({ view, save }) {
      view.type(' two')
      // No frame has passed since the typing. The save has to fetch the latest words itself, or
      // "one" would be written and " two" would be marked as saved without being on disk.
      save()
      main.write()
    },
    ends: ['one two', true],
  },
  'type during a save': {
    steps({ view, save }) {
      view.type(' two')
      save()
      // The request already carries "one two". Its answer can vouch for that text alone, so the
      // longer text in the tab stays unsaved.
      view.type(' three')
      view.frame()
      main.write()
    },
    ends: ['one two three', false],
  },
  'type during a save, then undo back to what was sent': {
    steps({ view, save }) {
      view.type(' two')
      save()
      view.type(' three')
      view.frame()
      main.write()
      // The write put "one two" on disk while the tab held more. This undo lands exactly on that
      // text, so the mark returns without another save.
      view.undo()
    },
    ends: ['one two', true],
  },
  'save, then undo back to the text from before': {
    steps({ view, save }) {
      view.type(' two')
      save()
      main.write()
      // Since the write the disk holds "one two". The old text "one" was saved at the start but is
      // now the one that differs.
      view.undo()
    },
    ends: ['one', false],
  },
  'two saves under way, answered one by one': {
    steps({ view, save }) {
      view.type(' two')
      save()
      view.type(' three')
      save()
      // Answers just one of the two requests. The first carried "one two", which is no proof that
      // "one two three" has arrived.
      main.write()
    },
    ends: ['one two three', false],
  },
  'cancel "save as", save, and undo back to the text of the dialog': {
    steps({ view, store, save }) {
      view.type(' two')
      store.FILE_SAVE_AS()
      // Nothing was written for the dialog, so its text "one two" must not be remembered as saved.
      // The disk receives "one two three" later, and the undo leads away from it.
      main.cancel()
      view.type(' three')
      save()
      main.write()
      view.undo()
    },
    ends: ['one two', false],
  },
  'a save that fails, then undo': {
    steps({ view, store, save }) {
      view.type(' two')
      save()
      main.fail()
      expect(store.currentFile?.notifications).toMatchObject([{ style: 'crit' }])
      view.undo()
      // The text equals the one on disk again, but the notice of the failure still stands. It goes
      // once this save has been written.
      save()
      main.write()
      expect(store.currentFile?.notifications).toHaveLength(0)
    },
    ends: ['one', true],
  },
  'auto-save fails while the disk is full, and nobody types again': {
    settings: { autoSave: true, autoSaveDelay: 1000 },
    async steps({ view, store }) {
      view.type(' two')
      view.frame()
      await vi.advanceTimersByTimeAsync(1000)
      main.fail()
      expect(store.currentFile?.notifications).toMatchObject([{ style: 'crit' }])
      // Dismissed by hand, so that the check after the second failure can tell whether another
      // notice was raised.
      store.currentFile!.notifications.splice(0)
      await vi.advanceTimersByTimeAsync(60_000)
      // Auto-save has tried again within a minute without any typing. Otherwise the text would
      // stay unsaved until the next key.
      expect(main.pending).toHaveLength(1)
      main.fail()
      // The same trouble is not reported again after the writer has dismissed it, although the
      // attempts go on.
      expect(store.currentFile?.notifications).toHaveLength(0)
      await vi.advanceTimersByTimeAsync(60_000)
      main.write()
    },
    ends: ['one two', true],
  },
  'auto-save fails in the old place, once the text is saved in another': {
    settings: { autoSave: true, autoSaveDelay: 1000 },
    async steps({ view, store }) {
      view.type(' two')
      view.frame()
      store.FILE_SAVE_AS()
      // Now two requests wait: the dialog and the auto-save to /a.md. The first is answered with
      // the new place, so the failure that follows concerns a path the tab has left and must not
      // raise a notice.
      await vi.advanceTimersByTimeAsync(1000)
      main.write('/elsewhere.md')
      main.fail()
      expect(store.currentFile?.notifications).toHaveLength(0)
    },
    ends: ['one two', true],
  },
  'a save that fails, then a change on disk': {
    steps({ view, store, save }) {
      view.type(' two')
      save()
      main.fail()
      outsideChange('/a.md', 'theirs')
      // The expected array has to match in length too: the question about the change has taken the
      // place of the failure notice instead of joining it.
      expect(store.currentFile?.notifications).toMatchObject([{ exclusiveType: 'file_changed' }])
    },
    ends: ['one two', false],
  },
  'a character that the encoding lacks, saved as UTF-8': {
    steps({ view, store, save }) {
      store.currentFile!.encoding = { encoding: 'cp1252', isBom: false }
      view.type(' →')
      save()
      // Sent by hand because this failure needs a further argument. Taking the request out of the
      // list leaves the next main.write to answer the retry.
      main.push('ov::tab-save-failure', main.pending.shift()?.id, 'cannot hold it', true)
      // Accepting the offer sends a new save, and the notice is gone once that has been written.
      store.currentFile!.notifications[0]?.action(true)
      main.write()
      expect(store.currentFile?.notifications).toHaveLength(0)
    },
    ends: ['one →', true],
  },
  'save in the source view': {
    steps({ store, save }) {
      const source = new SourceView(store)
      source.set('one source')
      save()
      main.write()
      source.leave()
    },
    ends: ['one source', true],
  },
  'type in the source view during a save': {
    steps({ store, save }) {
      const source = new SourceView(store)
      source.set('one source')
      save()
      // The write answers for "one source" alone. Leaving the source view afterwards must not turn
      // the longer text into a saved one.
      source.set('one source more')
      main.write()
      source.leave()
    },
    ends: ['one source more', false],
  },
  'a line feed added in the source view during a save': {
    steps({ store, save }) {
      const source = new SourceView(store)
      source.set('one source\n')
      save()
      // The two texts differ only by a line feed at the end. A comparison that ignored trailing
      // line feeds would call the second one saved.
      source.set('one source\n\n')
      main.write()
    },
    ends: ['one source\n\n', false],
  },
  'edit in the source view, leave it, undo': {
    steps({ store, view }) {
      const source = new SourceView(store)
      source.set('one source')
      source.leave()
      // What was typed in the source view arrives as an edit that the other view can undo, and
      // "one" is still what the disk holds.
      view.undo()
    },
    ends: ['one', true],
  },
  'edit in the source view, go to another tab and back, undo': {
    steps({ store, view, open, tab }) {
      view.type(' two')
      view.frame()
      const source = new SourceView(store)
      source.set('other text')
      open('/b.md', 'b')
      // The source view leaves after /b.md has become the current tab. Its text has to go to the
      // tab it was editing, and not to whichever tab is current by then.
      source.leave()
      store.UPDATE_CURRENT_FILE(tab('/a.md'))
      // Undo does not bring back the text from before the source view: "other text" remains, and
      // is unsaved because the disk holds "one".
      view.undo()
    },
    ends: ['other text', false],
  },
  'type and delete in the source view, and go to another tab': {
    steps({ store, open }) {
      const source = new SourceView(store)
      source.set('one source')
      // Back at the text on disk, so the tab has to count as saved even though another tab is in
      // front when the source view leaves.
      source.set('one')
      open('/b.md', 'b')
      source.leave()
    },
    ends: ['one', true],
  },
  'edit in the source view, go to another tab and back, type the text on disk': {
    steps({ store, view, open, tab }) {
      const source = new SourceView(store)
      source.set('on')
      open('/b.md', 'b')
      source.leave()
      store.UPDATE_CURRENT_FILE(tab('/a.md'))
      // "on" and "e" make "one", the text on disk. The saved text has to be remembered across both
      // views and the change of tabs for the mark to return.
      view.type('e')
    },
    ends: ['one', true],
  },
  'an empty line at the end': {
    steps({ view, store }) {
      store.currentFile!.trimTrailingNewline = 3
      // Line feeds at the end are text as well: they have to be kept, and they make the document
      // differ from its file.
      view.type('\n\n')
    },
    ends: ['one\n\n', false],
  },
  'rename with unsaved text': {
    steps({ view, store }) {
      view.type(' two')
      store.RENAME('b')
      // Takes the paths from the request itself, so the answer confirms just what the store has
      // asked for. The name was given without an extension, and the result has to be b.md.
      const [request] = main.messages('ov::rename')[0] as [{ id: string; pathname: string; newPathname: string }]
      main.rename(request.id, request.pathname, request.newPathname)
      expect(store.currentFile).toMatchObject({ pathname: '/b.md', filename: 'b.md' })
    },
    ends: ['one two', false],
  },
  'rename, then undo back to the text on disk': {
    steps({ view, store }) {
      view.type(' two')
      view.frame()
      main.rename(store.currentFile!.id, '/a.md', '/b.md')
      // Renaming moves the file but leaves its content alone. "one" is therefore the saved text
      // under the new path too.
      view.undo()
    },
    ends: ['one', true],
  },
  'a save to the old path that ends after a rename': {
    steps({ view, store, save }) {
      view.type(' two')
      save()
      // The save was sent for /a.md, and by the time it is answered the tab belongs to /new.md.
      // The write proves nothing about the new path, so the tab stays unsaved.
      main.rename(store.currentFile!.id, '/a.md', '/new.md')
      main.write()
    },
    ends: ['one two', false],
  },
  'a changed file is reloaded at once, which no undo takes back': {
    settings: { autoSave: true },
    steps({ view }) {
      // The tab has no edits of its own, so the new text is taken in without a question. If undo
      // could bring back "one", auto-save might write it over the other program's text.
      outsideChange('/a.md', 'outside')
      expect(view.text).toBe('outside')
      view.undo()
    },
    ends: ['outside', true],
  },
  'the own text is given up for another one, and taken back': {
    steps({ view, store }) {
      view.type(' two')
      view.frame()
      outsideChange('/a.md', 'outside')
      // Accepts the other text and gives up the own one. Here undo may bring "one two" back,
      // because the writer made that choice; it is unsaved, since the disk holds "outside".
      store.currentFile?.notifications[0]?.action(true)
      expect(store.currentFile).toMatchObject({ markdown: 'outside', isSaved: true })
      view.undo()
    },
    ends: ['one two', false],
  },
  'a changed file is reloaded in the background': {
    settings: { autoSave: true },
    steps({ view, store, open, tab, save }) {
      view.type(' two')
      save()
      main.write()
      open('/b.md', 'b')
      // /a.md is not the current tab now. Its text is replaced all the same, and undo after the
      // return must not lead back to "one two".
      outsideChange('/a.md', 'outside')
      store.UPDATE_CURRENT_FILE(tab('/a.md'))
      view.undo()
    },
    ends: ['outside', true],
  },
  'keep typing while the question about a changed file is open': {
    settings: { autoSave: true, autoSaveDelay: 1000 },
    async steps({ view }) {
      view.type(' two')
      view.frame()
      outsideChange('/a.md', 'outside')
      view.type(' three')
      view.frame()
      // Five times the delay of auto-save. It has to hold back while the question is open, since a
      // write would settle the matter before the writer did.
      await vi.advanceTimersByTimeAsync(5000)
      expect(main.pending).toHaveLength(0)
    },
    ends: ['one two three', false],
  },
  'answer the question after saving over the change': {
    steps({ view, store, save }) {
      view.type(' two')
      view.frame()
      outsideChange('/a.md', 'outside')
      expect(store.currentFile?.notifications).toHaveLength(1)
      // Saving by hand decides for the own text. The question stays until the write is answered,
      // and then there is nothing left to ask.
      save()
      main.write()
      expect(store.currentFile?.notifications).toHaveLength(0)
    },
    ends: ['one two', true],
  },
  'another program changes another paragraph': {
    settings: { autoSave: true, autoSaveDelay: 1000 },
    async steps({ view, store, save }) {
      view.type('\n\ntwo')
      save()
      main.write()
      view.type(' mine')
      view.frame()
      // Both sides start from "one", a blank line and "two". The other program changed the first
      // paragraph and the writer the last, so the two are merged without a question.
      outsideChange('/a.md', 'one theirs\n\ntwo')
      expect(store.currentFile?.notifications).toHaveLength(0)
      expect(view.text).toBe('one theirs\n\ntwo mine')
      // The merged text is on no disk yet, so auto-save has to write it although nobody has typed
      // since.
      await vi.advanceTimersByTimeAsync(1000)
      main.write()
    },
    ends: ['one theirs\n\ntwo mine', true],
  },
  'the question about a changed file is closed, and typing goes on': {
    settings: { autoSave: true, autoSaveDelay: 1000 },
    async steps({ view, store, save }) {
      view.type(' two')
      view.frame()
      outsideChange('/a.md', 'outside')
      // Closing the question is no answer. Auto-save keeps waiting after more typing, just as it
      // does while the question can be seen.
      hideQuestion(store.currentFile!)
      view.type(' three')
      view.frame()
      await vi.advanceTimersByTimeAsync(5000)
      expect(main.pending).toHaveLength(0)
      save()
      // A save by hand is still sent, but marked as contested, and the question is shown again.
      // Cancelling then leaves the text unsaved.
      expect(main.pending).toMatchObject([{ isContested: true }])
      expect(store.currentFile?.notifications).toMatchObject([{ isHidden: false }])
      main.cancel()
    },
    ends: ['one two three', false],
  },
  'a file that is converted while somebody types': {
    settings: { autoSave: true, autoSaveDelay: 1000 },
    async steps({ view, store }) {
      view.type(' two')
      view.frame()
      const data = main.document('/a.md', 'one')
      // The text is still "one"; only its line endings and byte order mark are new. The tab takes
      // these over beside the unsaved words, so the next save does not undo the conversion.
      const converted = { ...data, lineEnding: 'crlf', encoding: { encoding: 'utf8', isBom: true } }
      main.push('ov::update-file', { type: 'change', change: { pathname: '/a.md', data: converted, mtimeMs: 1 } })
      expect(store.currentFile?.notifications).toHaveLength(0)
      await vi.advanceTimersByTimeAsync(1000)
      expect(main.pending).toMatchObject([{ options: { lineEnding: 'crlf', encoding: { isBom: true } } }])
      main.write()
    },
    ends: ['one two', true],
  },
  'a file that is removed, then undo': {
    steps({ view }) {
      view.type(' two')
      view.frame()
      main.files.delete('/a.md')
      main.push('ov::update-file', { type: 'unlink', change: { pathname: '/a.md' } })
      // Undo leads back to the text that was loaded, but no file holds it any more, so it cannot
      // count as saved.
      view.undo()
    },
    ends: ['one', false],
  },
  'a file that is removed and written again, as many programs save': {
    steps({ store }) {
      main.push('ov::update-file', { type: 'unlink', change: { pathname: '/a.md' } })
      // The file comes back with the same text. The tab is saved once more, and no notice of the
      // removal may be left behind.
      outsideChange('/a.md', 'one')
      expect(store.currentFile?.notifications).toHaveLength(0)
    },
    ends: ['one', true],
  },
  'a file that is removed and comes back with another text': {
    settings: { autoSave: true },
    steps({ store }) {
      main.push('ov::update-file', { type: 'unlink', change: { pathname: '/a.md' } })
      // The tab has no edits of its own, so the new text is taken in like any other change, and
      // the removal needs no answer.
      outsideChange('/a.md', 'newer')
      expect(store.currentFile?.notifications).toHaveLength(0)
    },
    ends: ['newer', true],
  },
  'another line ending, then an undo': {
    steps({ view, store }) {
      view.type(' two')
      view.frame()
      store.SET_LINE_ENDING('crlf')
      // Undo takes back the words but not the line ending. The file still has the old one, so
      // "one" alone does not make the tab saved.
      view.undo()
    },
    ends: ['one', false],
  },
  'another encoding during a save': {
    steps({ view, store, save }) {
      view.type(' two')
      save()
      // The request went out with the former encoding. The text on disk is the same, but its bytes
      // are not what the tab now asks for, so the tab stays unsaved.
      store.SET_ENCODING('latin1')
      main.write()
    },
    ends: ['one two', false],
  },
  'auto-save after a rename writes the latest text to the new path': {
    settings: { autoSave: true, autoSaveDelay: 5000 },
    async steps({ view, store }) {
      view.type(' two')
      view.frame()
      await vi.advanceTimersByTimeAsync(3000)
      main.rename(store.currentFile!.id, '/a.md', '/new.md')
      view.type(' three')
      view.frame()
      // The typing at 3000 ms has started the delay of 5000 ms anew. The save is due at 8000 and
      // must not come at 7999.
      await vi.advanceTimersByTimeAsync(4999)
      expect(main.pending).toHaveLength(0)
      await vi.advanceTimersByTimeAsync(1)
      // The request has to be made from the tab as it is when the timer fires. Path and text kept
      // from 3000 ms earlier would write "one two" to a path that is gone.
      expect(main.pending).toMatchObject([{ pathname: '/new.md', markdown: 'one two three' }])
      main.write()
    },
    ends: ['one two three', true],
  },
  '"save as" onto the file of a saved tab': {
    steps({ view, store, open }) {
      const other = open('/b.md', 'b')
      store.UPDATE_CURRENT_FILE(store.tabs[0]!)
      view.type(' two')
      store.FILE_SAVE_AS()
      // The dialog ends on the file of the other tab. That tab has nothing unsaved, so it is
      // dropped, and no two tabs share one path.
      main.write('/b.md')
      expect(store.tabs).not.toContain(other)
      expect(store.currentFile?.pathname).toBe('/b.md')
    },
    ends: ['one two', true],
  },
  '"save as" onto the file of a tab with unsaved text': {
    steps({ view, store, open }) {
      const other = open('/b.md', 'b')
      view.type(' unsaved')
      store.UPDATE_CURRENT_FILE(store.tabs[0]!)
      store.FILE_SAVE_AS()
      main.write('/b.md')
      // This tab has words that are in no file, so it may not be dropped. It gives up the path and
      // lives on as an untitled document.
      expect(other).toMatchObject({ pathname: '', filename: 'Untitled-1', markdown: 'b unsaved', isSaved: false })
      store.UPDATE_CURRENT_FILE(other)
      view.undo()
      // "b" was the saved text once, but the file now holds "one". Undoing to it therefore does
      // not make the tab saved.
      expect(other).toMatchObject({ markdown: 'b', isSaved: false })
    },
    ends: ['one', true],
  },
  'close the tab, choose "Save", and type on while it is being written': {
    steps({ view, store }) {
      view.type(' two')
      store.CLOSE_TAB()
      const id = main.pending[0]!.id
      view.type(' three')
      main.write()
      // The main process reports that the tab may go, but it has written only "one two". The tab
      // has to refuse, or " three" would be lost.
      main.push('ov::force-close-tabs-by-id', [id])
      expect(store.tabs).toHaveLength(1)
    },
    ends: ['one two three', false],
  },
  'close the tab, cancel the question, save, and undo to the text of the question': {
    steps({ view, store, save }) {
      view.type(' two')
      store.CLOSE_TAB()
      // The question held "one two" but nothing was written. As after a cancelled dialog, an undo
      // to that text must not show as saved.
      main.cancel()
      view.type(' three')
      save()
      main.write()
      view.undo()
    },
    ends: ['one two', false],
  },
  'save all': {
    steps({ view, store, open }) {
      view.type(' two')
      open('/b.md', 'b')
      view.type(' more')
      store.ASK_FOR_SAVE_ALL(false)
      main.write()
      main.write()
    },
    ends: ['one two', true],
  },
}

describe('the mark, the file and the closing question agree after', () => {
  test.for(Object.entries(journeys))('%s', async ([, { settings, steps, ends }]) => {
    const window = openWindow(settings)
    window.open('/a.md', 'one')
    await steps(window)
    // Gives typed text its last frame, so the store has it before the comparison. Without this,
    // words typed in the final step could still be on their way.
    window.view.frame()
    // The first tab is that of /a.md in each journey, also where another tab has come to the
    // front.
    const tab = window.store.tabs[0]
    expect([tab?.markdown, tab?.isSaved]).toEqual(ends)
    await window.expectAgreement()
  })
})

test('a document that the side bar has renamed is followed from where it was', () => {
  const { store, open } = openWindow()
  open('/old/a.md', 'one')
  // The folder is renamed, not the file itself, so the new path is made from the part of the old
  // one that follows /old.
  store.RENAME_IF_NEEDED({ src: '/old', dest: '/new' })
  expect(store.tabs[0]?.pathname).toBe('/new/a.md')
  // A change to its file that was not told yet would be lost with a watch that begins anew.
  expect(main.messages('ov::window-add-file-path')).toEqual([['/new/a.md', '/old/a.md']])
  expect(main.messages('ov::window-tab-closed')).toEqual([])
})

test('auto-save that is switched on saves what was typed before', async () => {
  const { view, open, preferences } = openWindow({ autoSave: false, autoSaveDelay: 1000 })
  open('/a.md', 'one')
  view.type(' two')
  view.frame()
  await vi.advanceTimersByTimeAsync(2000)
  expect(main.pending).toHaveLength(0)
  // Nobody types after this point. Switching auto-save on has to plan the save itself for text
  // that is already waiting.
  preferences.SET_USER_PREFERENCE({ autoSave: true })
  await vi.advanceTimersByTimeAsync(2000)
  expect(main.pending).toMatchObject([{ pathname: '/a.md' }])
})

test("a save that another program's change overtook is made up for", async () => {
  const { view, open, save } = openWindow({ autoSave: false })
  open('/a.md', 'one')
  view.type(' two')
  save()
  main.push('ov::tab-save-overtaken', main.pending[0]!.id)
  await vi.advanceTimersByTimeAsync(2000)
  // The first request and one that replaces it. Auto-save is off, so the second can only come from
  // the save that was overtaken.
  expect(main.messages('ov::response-file-save')).toHaveLength(2)
})

test("another program's change of a file does not disturb whoever writes in another one", () => {
  const { open } = openWindow()
  open('/b.md', 'b')
  open('/a.md', 'one')
  const flushed = vi.fn()
  // Set up after both files were opened, with /a.md in front. A flush fetches the latest words
  // from the editor, which is needed only when the change concerns the document being written in.
  bus.on('flush-active-editor', flushed)
  outsideChange('/b.md', 'theirs')
  expect(flushed).not.toHaveBeenCalled()
  outsideChange('/a.md', 'theirs')
  expect(flushed).toHaveBeenCalled()
})

describe('closing', () => {
  test('what is just being written closes without a question', async () => {
    const { view, store, open, save } = openWindow({ autoSave: false })
    open('/a.md', 'one')
    view.type(' two')
    save()
    // The save for this very text is under way, so closing waits for its answer and does not ask
    // whether to save.
    store.CLOSE_TAB()
    main.write()
    await vi.advanceTimersByTimeAsync(100)
    expect(store.tabs).toHaveLength(0)
    expect(main.messages('ov::save-and-close-tabs')).toHaveLength(0)
  })

  test('a tab closes only after the question was answered', () => {
    const { view, store, open } = openWindow()
    open('/a.md', 'one')
    view.type(' two')
    store.CLOSE_TAB()
    expect(store.tabs).toHaveLength(1)
    // This is the answer to the question. Only now does the tab go, and the main process is told
    // that its file is no longer open.
    main.push('ov::force-close-tabs-by-id', [main.pending[0]!.id])
    expect(store.tabs).toHaveLength(0)
    expect(main.messages('ov::window-tab-closed')).toEqual([['/a.md']])
  })

  test('a window whose state is stored closes without a question, and what was typed meanwhile is stored too', async () => {
    const { view, open } = openWindow({ startUpAction: 'restoreAll' })
    open('/a.md', 'one')
    view.type(' two')
    main.invoke['update-buffer-state'] = (state: { tabs: Array<{ markdown: string }> }) => {
      // push returns the new length, so the extra words are typed only while the first state is
      // being stored. The window then has to store a second time before it goes.
      if (main.storedStates.push(state) === 1) view.type(' three')
      return true
    }
    main.push('ov::ask-for-close')
    // Advancing by 0 ms lets promises and timers that are already due run, without reaching any
    // later one.
    await vi.advanceTimersByTimeAsync(0)
    expect(main.storedStates.at(-1)).toMatchObject({ tabs: [{ markdown: 'one two three', isSaved: false }] })
    expect(main.messages('ov::close-window')).toHaveLength(1)
    expect(main.messages('ov::close-window-confirm')).toHaveLength(0)
  })

  test('with auto-save on, the last words are in the file before the window goes', async () => {
    const { view, open } = openWindow({ autoSave: true, startUpAction: 'restoreAll' })
    open('/a.md', 'one')
    main.invoke['update-buffer-state'] = () => true
    view.type(' two')
    main.push('ov::ask-for-close')
    await vi.advanceTimersByTimeAsync(50)
    // The state is stored at once here, but the write to the file has no answer yet, and the
    // window has to wait for it.
    expect(main.messages('ov::close-window')).toHaveLength(0)
    main.write()
    await vi.advanceTimersByTimeAsync(50)
    expect(main.files.get('/a.md')?.markdown).toBe('one two')
    expect(main.messages('ov::close-window')).toHaveLength(1)
  })

  test('with auto-save on, a tab is written and goes without a question', async () => {
    const { view, store, open } = openWindow({ autoSave: true })
    open('/a.md', 'one')
    view.type(' two')
    store.CLOSE_TAB()
    main.write()
    await vi.advanceTimersByTimeAsync(50)
    expect(main.files.get('/a.md')?.markdown).toBe('one two')
    expect(store.tabs).toHaveLength(0)
    expect(main.messages('ov::save-and-close-tabs')).toHaveLength(0)
  })

  test('keys that follow the one that closes a tab are for the next document, however slow the disk is', async () => {
    const { view, store, open, tab } = openWindow({ autoSave: true })
    for (const name of ['a', 'b', 'c']) open(`/${name}.md`, name)
    store.UPDATE_CURRENT_FILE(tab('/a.md'))
    for (const word of [' one', ' two']) {
      view.type(word)
      // Closing brings the next tab to the front before the write of the old one is answered. So "
      // one" goes into a, " two" into b and " three" into c, which stays open and unsaved.
      main.push('ov::editor-close-tab')
    }
    view.type(' three')
    view.frame()
    while (main.pending.length > 0) main.write()
    await vi.advanceTimersByTimeAsync(50)
    expect([...main.files.values()].map(({ markdown }) => markdown)).toEqual(['a one', 'b two', 'c'])
    expect(store.tabs.map(({ markdown }) => markdown)).toEqual(['c three'])
  })

  test('a tab in which nobody typed never offers its old text in place of a newer one', () => {
    const { store, open } = openWindow()
    open('/a.md', 'one')
    main.push('ov::update-file', {
      type: 'change',
      change: { pathname: '/a.md', mtimeMs: 1, data: main.document('/a.md', 'theirs') },
    })
    expect(store.tabs[0]?.notifications).toHaveLength(1)
    // The tab shows a question but has no edits of its own. Asking to save would offer "one" in
    // place of the newer "theirs", so it simply closes.
    store.CLOSE_TAB()
    expect(store.tabs).toHaveLength(0)
  })

  test('a file that was removed is not written again by itself', async () => {
    const { view, store, open } = openWindow({ autoSave: true })
    open('/a.md', 'one')
    main.push('ov::update-file', { type: 'unlink', change: { pathname: '/a.md' } })
    view.type(' two')
    await vi.advanceTimersByTimeAsync(60_000)
    expect(main.pending).toHaveLength(0)
    // Accepting the notice of the removal is what allows the file to be written again, this time
    // with the words typed since.
    store.tabs[0]?.notifications[0]?.action(true)
    expect(main.pending).toMatchObject([{ markdown: 'one two' }])
  })

  test('a view that commits at every flush does not keep the window open', async () => {
    const { store, open } = openWindow({ startUpAction: 'restoreAll' })
    const { id, markdown } = open('/a.md', 'one')
    // Reports the same text as a change at each flush. If a mere report counted as new text, the
    // window would store its state over and over and never close.
    bus.on('flush-active-editor', () => store.LISTEN_FOR_CONTENT_CHANGE({ id, markdown }))
    main.push('ov::ask-for-close')
    await vi.advanceTimersByTimeAsync(0)
    expect(main.messages('ov::close-window')).toHaveLength(1)
  })

  // An answer of false and a rejected promise both mean that the state was not stored. The window
  // must then ask and hand over the unsaved text instead of closing.
  test.for([
    ['refused', (): unknown => false],
    ['failed', (): unknown => Promise.reject(new Error('disk full'))],
  ] as const)('a window whose state was %s asks', async ([, answer]) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const { view, open } = openWindow({ startUpAction: 'restoreAll' })
    open('/a.md', 'one')
    view.type(' two')
    main.invoke['update-buffer-state'] = answer
    main.push('ov::ask-for-close')
    await vi.advanceTimersByTimeAsync(0)
    expect(main.messages('ov::close-window-confirm')).toMatchObject([[[{ markdown: 'one two' }]]])
    expect(main.messages('ov::close-window')).toHaveLength(0)
  })
})

describe('the stored state', () => {
  test('text that is nowhere else leaves the page within a second, however long the typing lasts', async () => {
    const { view, open } = openWindow()
    open('/a.md', '')
    await vi.advanceTimersByTimeAsync(2000)
    for (let i = 0; i < 50; i++) {
      view.type('x')
      view.frame()
      await vi.advanceTimersByTimeAsync(100)
      const stored = main.storedStates.at(-1) as { tabs: Array<{ markdown: string }> }
      // A letter comes every 100 ms, so at most 9 unstored ones keep the gap below a second. A
      // delay that began anew with each key would store nothing until the typing stopped.
      expect(i + 1 - stored.tabs[0]!.markdown.length).toBeLessThanOrEqual(9)
    }
  })

  test('a text is stored before it is written, so a crash brings back none that is older than the file', () => {
    const { view, open, save } = openWindow()
    open('/a.md', 'one')
    view.type(' two')
    save()
    const channels = main.sent.map(([channel]) => channel)
    expect(channels.lastIndexOf('update-buffer-state')).toBeGreaterThan(0)
    // Compares the last storing with the first write, so the whole storing precedes the writing.
    // The other way round, a crash in between would restore a text older than the file.
    expect(channels.lastIndexOf('update-buffer-state')).toBeLessThan(channels.indexOf('ov::response-file-save'))
  })

  test('a restored unsaved text stays unsaved after an undo, and a restored saved one is saved', async () => {
    const first = openWindow()
    first.open('/a.md', 'one')
    first.open('/b.md', 'b')
    first.view.type(' unsaved')
    first.view.frame()
    await vi.advanceTimersByTimeAsync(1000)
    const state = main.storedStates.at(-1)

    // A second window plays the restart. It is given the state that the first one stored last.
    const { store, view } = openWindow()
    main.push('ov::load-state', state)
    expect(store.currentFile).toMatchObject({ pathname: '/b.md', markdown: 'b unsaved', isSaved: false })
    store.UPDATE_CURRENT_FILE(store.tabs[0]!)
    view.type('!')
    view.undo()
    expect(store.currentFile).toMatchObject({ pathname: '/a.md', isSaved: true })
    store.UPDATE_CURRENT_FILE(store.tabs[1]!)
    view.type('!')
    // Returns to the restored text, which was unsaved before the restart. Being the first text
    // this view has shown does not make it the one on disk.
    view.undo()
    expect(store.currentFile).toMatchObject({ pathname: '/b.md', markdown: 'b unsaved', isSaved: false })
  })

  test('knows after a restart what the file held, so that a change in another place is merged', async () => {
    const first = openWindow()
    first.open('/a.md', 'one\n\ntwo\n\nthree')
    first.view.type(' mine')
    first.view.frame()
    await vi.advanceTimersByTimeAsync(1000)
    const state = main.storedStates.at(-1)

    const { store } = openWindow()
    main.push('ov::load-state', state)
    // The tab holds "three mine", and the other program has changed the first paragraph. Merging
    // needs the text the file had before, so the stored state has to carry that too.
    outsideChange('/a.md', 'theirs\n\ntwo\n\nthree')
    expect(store.currentFile).toMatchObject({
      markdown: 'theirs\n\ntwo\n\nthree mine',
      isSaved: false,
      notifications: [],
    })
  })

  test('holds the question about a changed file until it is answered', async () => {
    const { store, view, open } = openWindow()
    open('/a.md', 'one')
    view.type(' mine')
    outsideChange('/a.md', 'theirs')
    await vi.advanceTimersByTimeAsync(1000)
    const questions = () => (main.storedStates.at(-1) as { restoreWarnings: unknown[] }).restoreWarnings
    expect(questions()).toMatchObject([{ pathname: '/a.md', exclusiveType: 'file_changed', showConfirm: true }])
    // Takes the question out of the list and declines it. The next stored state must no longer
    // contain it, or it would be asked again after a restart.
    store.currentFile?.notifications.shift()?.action(false)
    await vi.advanceTimersByTimeAsync(1000)
    expect(questions()).toEqual([])
  })

  test('a restore that comes late keeps what was typed meanwhile, and is stored again', async () => {
    const first = openWindow()
    first.open('/a.md', 'one')
    await vi.advanceTimersByTimeAsync(1000)
    const state = main.storedStates.at(-1)

    const { store, view } = openWindow()
    store.NEW_UNTITLED_TAB()
    view.type('typed')
    // The state arrives when the window already has a tab with text. The restored tab is put in
    // front of it and replaces nothing, and the combined list is stored once more.
    main.push('ov::load-state', state)
    expect(store.tabs.map(({ markdown }) => markdown)).toEqual(['one', 'typed'])
    expect(view.text).toBe(store.currentFile?.markdown)
    await vi.advanceTimersByTimeAsync(1000)
    expect(main.storedStates.at(-1)).toMatchObject({ tabs: [{ markdown: 'one' }, { markdown: 'typed' }] })
  })
})

describe('opening a file', () => {
  // A blank tab gives way to the opened file, which leaves one tab. With a single key pressed and
  // no frame passed yet, the tab has to be kept, which makes two.
  test.for([
    ['a blank tab', '', 1],
    ['a tab in which a key was just pressed', 'x', 2],
  ] as const)('beside %s', ([, typed, tabs]) => {
    const { store, view, open } = openWindow()
    store.NEW_UNTITLED_TAB()
    if (typed) view.type(typed)
    open('/a.md', 'one')
    expect(store.tabs).toHaveLength(tabs)
    expect(view.text).toBe('one')
  })

  test('a line feed that came and went leaves a new document untouched', () => {
    const { store } = openWindow()
    store.NEW_UNTITLED_TAB()
    const source = new SourceView(store)
    // Passes through a lone line feed and a letter, ending empty each time. With the document back
    // at its first text, it must count as saved.
    for (const text of ['\n', '', 'x', '']) source.set(text)
    expect(store.currentFile).toMatchObject({ markdown: '', isSaved: true })
  })

  test('text that came from elsewhere is not taken for saved', () => {
    const { store, open } = openWindow()
    // The text belongs to no file, so the new tab starts out unsaved. That also keeps it from
    // giving way to the opened file as a blank tab would.
    main.push('ov::new-untitled-tab', true, 'converted text')
    open('/a.md', 'one')
    expect(store.tabs.map(({ markdown, isSaved }) => [markdown, isSaved])).toEqual([
      ['converted text', false],
      ['one', true],
    ])
  })
})
