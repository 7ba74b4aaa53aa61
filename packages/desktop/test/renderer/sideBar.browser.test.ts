/*
 * Mounts the sidebar in a real browser page and checks it from outside: messages pushed through
 * `main` stand for the main process, keys and clicks for the user, and the DOM, the bus and the
 * recorded calls are what gets asserted. The bridge is imported first so that it has run before
 * the application modules below are evaluated. Page, bus, bridge and mounted app are shared by the
 * tests, so `beforeEach` rebuilds them. Pushed changes reach the page some time later, which is
 * why most checks poll before the next key goes out.
 */
import './fakeBridge'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { ICriticMark } from 'vorna'
import { type App, createApp, nextTick } from 'vue'
import type { SearchFileResult, SearchRequest, WatcherChange } from '../../src/common/records'
import { bus } from '../../src/renderer/src/bus'
import Recent from '../../src/renderer/src/components/recent.vue'
import SideBar from '../../src/renderer/src/components/sideBar/sideBar.vue'
import { i18n } from '../../src/renderer/src/i18n'
import { keepFocus } from '../../src/renderer/src/services/keptFocus'
import { useLayoutStore } from '../../src/renderer/src/store/layout'
import { useProjectStore } from '../../src/renderer/src/store/project'
import { useReviewStore } from '../../src/renderer/src/store/review'
import { main } from './fakeBridge'

const ROOT = '/notes'
/**
 * Kept outside the tests so that the next `beforeEach` can unmount what the last one mounted;
 * undefined before the first.
 */
let app: App | undefined

const file = (pathname: string): WatcherChange => ({
  type: 'add',
  change: {
    pathname,
    name: pathname.split('/').at(-1) ?? '',
    birthTime: 1,
    mtimeMs: 1,
    isFile: true,
    isDirectory: false,
    isMarkdown: true,
  },
})
/**
 * Sends all paths as arguments of a single push, so thousands of files arrive as one batch. Paths
 * are relative to the root: `b/one.md` is reported as `/notes/b/one.md` with the name `one.md`.
 */
const report = (...paths: string[]) =>
  main.push('ov::update-object-tree', ...paths.map((path) => file(`${ROOT}/${path}`)))

/**
 * Queries the page anew at each call, so a poll around it sees rows that have since come or gone.
 */
const all = <Found extends HTMLElement>(selector: string) => [...document.querySelectorAll<Found>(selector)]
/**
 * The text of nested elements runs together: a title `few.md` with its badge `8` reads `few.md8`.
 */
const texts = (selector: string) => all(selector).map(({ textContent }) => textContent.trim())
const get = <Found extends HTMLElement>(selector: string): Found => {
  const [found] = all<Found>(selector)
  if (!found) throw new Error(`Nothing is shown that fits "${selector}".`)
  return found
}

// The order matters. The old app is unmounted while its host still exists, and the bus is cleared
// before the new component can register, or its handlers would be dropped too. The pinia has to be
// active before a store is used outside a component, and the app gets that same pinia, so tests
// and panel share their stores.
beforeEach(() => {
  app?.unmount()
  bus.all.clear()
  main.reset()
  // The fixed height bounds the list, without which "only what is near" would have no measure.
  document.body.innerHTML = '<div id="host" style="display: flex; height: 600px"></div>'
  const pinia = createPinia()
  setActivePinia(pinia)
  const project = useProjectStore()
  project.listen()
  project.OPEN_PROJECT(ROOT)
  app = createApp(SideBar).use(pinia).use(i18n)
  app.mount('#host')
})

test('the tree goes by keys, and only what is near has elements', async () => {
  report('b/one.md', 'b/two.md', 'c/deep/x.md', 'Über.md', 'unter.md')
  report(...Array.from({ length: 5000 }, (_, index) => `many/${index}.md`))
  const filesOf = (name: string) => useProjectStore().projectTree?.folders.find((folder) => folder.name === name)?.files
  await expect.poll(() => filesOf('many')?.length).toBe(5000)
  // Folders come first and start closed, so 5004 files make five rows. `Über.md` stands before
  // `unter.md` as a reader expects; by bare character codes it would come after.
  expect(texts('[role="treeitem"]')).toEqual(['b', 'c', 'many', 'Über.md', 'unter.md'])
  get('[role="tree"]').focus()
  // Focus stays on the tree itself, and the current row is the one whose id the attribute names.
  // With no attribute the lookup finds nothing and the poll goes on.
  const active = () => document.getElementById(get('[role="tree"]').getAttribute('aria-activedescendant') ?? '')
  // Each step starts where the last one ended. The first right arrow opens `b`, the second enters
  // it; a left arrow goes from a file to its folder, and on an open folder closes it. In the sixth
  // step `m` jumps to `many`, then End and two steps up pass `Über.md` and land on `4999.md`,
  // which is last only if numbers are compared as numbers: as text, `999.md` would be.
  for (const [keys, name] of [
    ['{ArrowRight}{ArrowRight}', 'one.md'],
    ['{ArrowDown}', 'two.md'],
    ['{ArrowLeft}', 'b'],
    ['{ArrowLeft}{ArrowDown}', 'c'],
    ['{End}', 'unter.md'],
    ['m{ArrowRight}{End}{ArrowUp}{ArrowUp}', '4999.md'],
    ['{ArrowLeft}', 'many'],
    ['{Home}', 'b'],
    ['un', 'unter.md'],
  ] as const) {
    await userEvent.keyboard(keys)
    await expect.poll(() => active()?.textContent.trim()).toBe(name)
    // Holds even while `many` is open with its 5000 files.
    expect(all('[role="treeitem"]').length).toBeLessThan(100)
  }
  await userEvent.keyboard('{Enter}')
  expect(main.messages('ov::open-file')).toEqual([[`${ROOT}/unter.md`, {}]])
})

test('a name that would read backwards shows the sign that turns it', async () => {
  // U+202E turns round what follows it, so the first name would be displayed as `adm.jpg` though
  // it ends in `.md`. Hebrew letters run from right to left by nature and need no sign, so the
  // second name stays as it is.
  report('a\u202Egpj.md', 'שלום.md')
  await expect.poll(() => texts('[role="treeitem"]')).toEqual(['a\uFFFDgpj.md', 'שלום.md'])
})

test('a name that is being changed outlives what happens around it, and a bad one changes nothing', async () => {
  const moves: string[][] = []
  main.invoke['ov::fs::move'] = (...paths: string[]) => moves.push(paths)
  report('b.md', 'c.md')
  await expect.poll(() => all('[role="treeitem"]').length).toBe(2)
  get('[role="tree"]').focus()
  await userEvent.keyboard('{Home}{F2}')
  await expect.poll(() => document.activeElement?.className).toBe('field rename')
  // Blanks alone, a path separator and the parent folder are refused. The field has to stay open
  // after each Enter, since the next name is typed into the same one.
  for (const name of ['   ', 'x/y', '..']) await userEvent.keyboard(`{Control>}a{/Control}${name}{Enter}`)
  expect(moves).toEqual([])
  await userEvent.keyboard('{Control>}a{/Control}new ')
  // The new files sort before `b.md` and push its row some 300 places down, far out of view, while
  // its name is half typed. The field must keep both the text and the focus.
  report(...Array.from({ length: 300 }, (_, index) => `a${index}.md`))
  await expect.poll(() => useProjectStore().projectTree?.files.length).toBe(302)
  await userEvent.keyboard('name{Enter}')
  // One move in all, so the refused names left nothing behind. The typed `new name` has got the
  // ending `.md` back.
  await expect.poll(() => moves).toEqual([[`${ROOT}/b.md`, `${ROOT}/new name.md`]])
  main.push('ov::update-object-tree', { type: 'unlink', change: { pathname: `${ROOT}/b.md` } })
  // The keys go on where they were.
  await expect.poll(() => document.activeElement?.getAttribute('role')).toBe('tree')
})

test('a folder that cannot be read does not pass for an empty one', async () => {
  // Stands in for the disk: a path ending in `/closed` fails, any other folder reads as empty.
  main.invoke['ov::fs::readdir'] = (folder: string) => {
    if (folder.endsWith('/closed')) throw new Error(`EACCES: permission denied, scandir '${folder}'`)
    return []
  }
  for (const name of ['closed', 'empty']) {
    const change = { pathname: `${ROOT}/${name}`, name, isCollapsed: true, isDirectory: true, isFile: false } as const
    const rest = { isMarkdown: false, folders: [], files: [] } as const
    main.push('ov::update-object-tree', { type: 'addDir', change: { ...change, ...rest } })
  }
  await expect.poll(() => texts('[role="treeitem"]')).toEqual(['closed', 'empty'])
  get('[role="tree"]').focus()
  // Opens `empty` first and `closed` second, so the single notification below also shows that an
  // empty folder raises none.
  await userEvent.keyboard('{End}{ArrowRight}{Home}{ArrowRight}')
  await expect.poll(() => texts('.ov-notification').join()).toContain('closed')
  expect(all('.ov-notification').length).toBe(1)
  // The root of a project can be unreadable as well, and that is reported like a folder inside the
  // tree.
  useProjectStore().OPEN_PROJECT('/other/closed')
  await expect.poll(() => all('.ov-notification').length).toBe(2)
})

test('a key that comes when its file has just gone means no other file, nor the whole folder', async () => {
  const trash = vi.fn()
  main.invoke['ov::fs-trash-item'] = trash
  report('a.md', 'b.md', 'c.md')
  await expect.poll(() => texts('[role="treeitem"]')).toHaveLength(3)
  get('[role="tree"]').focus()
  await userEvent.keyboard('{ArrowDown}{Delete}')
  expect(trash).toHaveBeenCalledWith(`${ROOT}/b.md`)
  // The file leaves the tree with this message, not with the call to the trash, so there is a time
  // in which further keys may still be under way.
  main.push('ov::update-object-tree', { ...file(`${ROOT}/b.md`), type: 'unlink' } as WatcherChange)
  await expect.poll(() => texts('[role="treeitem"]')).toEqual(['a.md', 'c.md'])
  // No row is current now. Delete must not fall to a neighbour or to the root, and F2 must open no
  // field, which would swallow the arrow key that follows.
  await userEvent.keyboard('{Delete}{F2}')
  expect(trash).toHaveBeenCalledOnce()
  // The place in the list is remembered although the row is gone: the arrow goes to `c.md`, which
  // moved up into it.
  await userEvent.keyboard('{ArrowDown}{Delete}')
  expect(trash).toHaveBeenLastCalledWith(`${ROOT}/c.md`)
})

/**
 * Each match sits on a row of its own. In the sample line `fox` takes columns 16 to 18, and the
 * end of the range, 19, is exclusive.
 */
const found = (name: string, count = 1): SearchFileResult => ({
  filePath: `${ROOT}/${name}.md`,
  matches: Array.from({ length: count }, (_, row) => ({
    matchText: 'fox',
    lineText: 'The quick brown fox',
    range: [
      [row, 16],
      [row, 19],
    ],
    leadingContextLines: [],
    trailingContextLines: [],
  })),
})

test('a search shows what the last pattern finds, up to a hundred files, and many matches page by page', async () => {
  const searches: SearchRequest[] = []
  main.invoke['ov::rg::start'] = (request: SearchRequest) => searches.push(request)
  // Plays a whole answer to the search with that index: progress and match for each file, then the
  // closing message. The id is taken from the recorded request, so an answer can be sent for a
  // search that has been replaced.
  const answer = (index: number, results: SearchFileResult[], end = 'done') => {
    const searchId = searches[index]?.searchId
    results.forEach((payload, place) => {
      main.push('ov::rg::progress', { searchId, num: place + 1 })
      main.push('ov::rg::match', { searchId, payload })
    })
    main.push(`ov::rg::${end}`, { searchId })
  }
  get('.sidebar-search-field').click()
  await expect.poll(() => document.activeElement?.tagName).toBe('INPUT')
  await userEvent.keyboard('fo')
  await expect.poll(() => searches.map(({ pattern }) => pattern)).toEqual(['f', 'fo'])
  // The first search was replaced when the second letter came; its file `late` must appear nowhere
  // below.
  answer(0, [found('late')], 'cancelled')
  const { searchId } = searches[1]!
  main.push('ov::rg::match', { searchId, payload: found('few', 8) })
  // Whoever waits sees that there is something already.
  await expect.poll(() => texts('.cancel-area span')).toEqual(['8 matches in 1 file'])
  // Until the search is done there is just the running count, not the list.
  expect(all('.search-result-item')).toEqual([])
  // Adds to the file that came before: 8 + 25 + 15 makes 48 matches in 3 files. `some 10` arrives
  // first but is listed after `some 9`.
  answer(1, [found('some 10', 25), found('some 9', 15)])
  await expect.poll(() => texts('.search-result-item .title')).toEqual(['few.md8', 'some 9.md15', 'some 10.md25'])
  expect(texts('.search-result-info')).toEqual(['48 matches in 3 files'])
  expect(texts('.match')[0]).toBe('...brown fox')
  // Takes an index from zero, while `nth-child` counts from one.
  const item = (index: number) => `.search-result-item:nth-child(${index + 1})`
  const shown = () => [0, 1, 2].map((index) => all(`${item(index)} .match`).length)
  // Eight matches fit on the first page, 15 are cut to ten, and the file with 25 starts closed.
  expect(shown()).toEqual([8, 10, 0])
  get(`${item(2)} .title`).click()
  get(`${item(1)} .show-more`).click()
  await expect.poll(shown).toEqual([8, 15, 10])
  get(`${item(2)} .show-more`).click()
  await expect.poll(shown).toEqual([8, 15, 25])
  expect(all('.show-more')).toEqual([])

  // These clicks from script did not move the focus, so the walk starts in the search field.
  const reach = async (keys: string) => {
    await userEvent.keyboard(keys)
    return document.activeElement?.textContent.trim()
  }
  expect(await reach('{ArrowDown}')).toMatch('few')
  expect(await reach('{ArrowDown}')).toBe('...brown fox')
  // The first left arrow goes from the match to its file, the second closes that file, which is
  // why its count below is 0.
  expect(await reach('{ArrowLeft}{ArrowLeft}{ArrowDown}')).toMatch('some 9')
  expect(shown()).toEqual([0, 15, 25])
  expect(await reach('{ArrowUp}{ArrowRight}{ArrowRight}')).toBe('...brown fox')
  // Goes back from the match to the top and on into the field, so that `x` is typed as part of the
  // pattern.
  await userEvent.keyboard('{Home}{ArrowUp}')
  await userEvent.keyboard('x')
  await expect.poll(() => searches.length).toBe(3)
  // Here the search that ends as cancelled is the current one, so what it found is still shown,
  // though no more than 100 of the 150 files.
  answer(
    2,
    Array.from({ length: 150 }, (_, index) => found(`n${index}`)),
    'cancelled',
  )
  await expect.poll(() => all('.search-result-item').length).toBe(100)
  expect(texts('.search-message-section')[0]).toContain('first 100 results')

  // What a few letters find in many places closes no file for the whole word.
  for (const [search, count, open] of [
    [3, 25, 0],
    [4, 2, 2],
  ] as const) {
    await userEvent.keyboard('y')
    await expect.poll(() => searches.length).toBe(search + 1)
    answer(search, [found('one', count)])
    await expect.poll(() => texts('.search-result-item .title')).toEqual([`one.md${count}`])
    // The same file is closed with 25 matches and open with 2: having been closed for the earlier
    // pattern must not be remembered as the user's wish.
    expect(all('.match').length).toBe(open)
  }
})

test('in a window without a document its field takes what the menu does to a text', async () => {
  const empty = createApp(Recent).use(i18n)
  empty.mount(document.body.appendChild(document.createElement('div')))
  get('.sidebar-search-field').click()
  await expect.poll(() => document.activeElement?.tagName).toBe('INPUT')
  const field = get<HTMLInputElement>('.side-bar-search input')
  await userEvent.keyboard('fox')
  // The command arrives over the bus and not as a key, so the field itself has to carry it out.
  bus.emit('selectAll', 'selectAll')
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 3])
  await userEvent.keyboard('{Delete}')
  expect(field.value).toBe('')
  bus.emit('undo', 'undo')
  expect(field.value).toBe('fox')
  // `beforeEach` unmounts just the sidebar, so this second app has to be taken down here.
  empty.unmount()
})

test('the review panel counts all marks, shows those of one author, and forgets an author who has gone', async () => {
  const mark = (index: number, kind: ICriticMark['kind'], initials: string | null) =>
    ({ index, kind, initials, note: '', content: `text ${index}`, newContent: null }) as ICriticMark
  const marks = [mark(0, 'addition', 'AB'), mark(1, 'deletion', 'KM'), mark(2, 'comment', null)]
  const review = useReviewStore()
  review.SET_MARKS(marks)
  useLayoutStore().SET_LAYOUT({ rightColumn: 'review' })
  await nextTick()
  // The mark without initials gets no chip; in the list its badge is a question mark.
  expect(texts('.chip')).toEqual(['Everyone', 'AB', 'KM'])
  all('.chip')[2]?.click()
  await nextTick()
  expect(texts('.review-item .badge')).toEqual(['KM'])
  // The filter shows one row, yet the count covers all three marks: an addition and a deletion are
  // changes, the comment is counted apart.
  expect(texts('.count')).toEqual(['Changes: 2 · Comments: 1'])

  const decided = vi.fn()
  const selected = vi.fn()
  bus.on('review-decide', decided)
  bus.on('review-select', selected)
  get('.actions button').click()
  // The message carries the mark's own index 1, not its place 0 in the filtered list, and the
  // click on the button does not also select the row.
  expect([decided.mock.calls, selected.mock.calls]).toEqual([[[{ index: 1, decision: 'accept' }]], []])
  review.SET_MARKS(marks.filter(({ initials }) => initials !== 'KM'))
  // With the chosen author gone the filter falls back to everyone; had it stayed on `KM`, the list
  // would be empty.
  await expect.poll(() => texts('.review-item .badge')).toEqual(['AB', '?'])
})

test('whoever decides marks by keyboard goes on with the next one', async () => {
  const marks = [0, 1, 2].map((index) => ({ index, kind: 'addition', initials: 'AB', note: '', content: `${index}` }))
  const review = useReviewStore()
  const show = (count: number) => review.SET_MARKS(marks.slice(0, count) as ICriticMark[])
  show(3)
  useLayoutStore().SET_LAYOUT({ rightColumn: 'review' })
  await nextTick()
  const text = document.createElement('input')
  document.body.append(text)
  // Acts as the editor would: it pulls the focus into the text and sets a list that is one mark
  // shorter. The panel has to fetch the focus back after that.
  bus.on('review-decide', () => {
    text.focus()
    show(review.marks.length - 1)
  })
  const rows = () => all('.review-item')
  // Gives -1 when the focus is outside the rows, so a focus left in the text fails the poll.
  const row = () => rows().findIndex((item) => item.contains(document.activeElement))
  rows()[1]?.querySelector<HTMLElement>('.actions button')?.focus()
  await userEvent.keyboard('{Enter}')
  // Place 1 of three is kept with two rows left. With one row left it is clamped to 0, and with
  // none the focus goes to the notice of the empty list.
  await expect.poll(() => [rows().length, row()]).toEqual([2, 1])
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => [rows().length, row()]).toEqual([1, 0])
  await userEvent.keyboard('{Enter}')
  const isAtEnd = () => document.activeElement?.classList.contains('empty')
  await expect.poll(isAtEnd).toBe(true)
  show(3)
  bus.on('review', () => {
    text.focus()
    show(0)
  })
  // The rows and the bulk button have to be rendered again before one can be focused.
  await nextTick()
  get('.bulk button').focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(isAtEnd).toBe(true)
  text.remove()
})

test('where a narrow window folds it, it opens for who asks, and collapsing it there says nothing about wide ones', () => {
  const layout = useLayoutStore()
  // Run in order on one store, with `isRail` read after each step. Two toggles while folded leave
  // the wide window open. Collapsed when wide, it is still a rail after folding, but asking for a
  // column opens it and also lifts the wide collapse, hence the last `false`.
  const states = [
    () => layout.FOLD(true),
    () => layout.SHOW_COLUMN('search'),
    () => layout.TOGGLE_SIDEBAR_COLLAPSED(),
    () => layout.TOGGLE_SIDEBAR_COLLAPSED(),
    () => layout.FOLD(false),
    () => layout.TOGGLE_SIDEBAR_COLLAPSED(),
    () => layout.FOLD(true),
    () => layout.SHOW_COLUMN('review'),
    () => layout.FOLD(false),
  ].map((act) => {
    act()
    return layout.isRail
  })
  expect(states).toEqual([true, false, true, false, false, true, true, false, false])
})

test('a field that goes away under the keys leaves them to the text', async () => {
  const layout = useLayoutStore()
  keepFocus()
  const leave = vi.fn()
  bus.on('editor-focus', leave)
  // The field can vanish in two ways: the whole sidebar is hidden, or another column takes its
  // place.
  for (const change of [{ showSideBar: false }, { rightColumn: 'toc' }] as const) {
    layout.SET_LAYOUT({ showSideBar: true, rightColumn: 'search' })
    bus.emit('sidebar-focus-search')
    await expect.poll(() => document.activeElement?.matches('.side-bar-search input')).toBe(true)
    // Forgets calls made while the field was being opened, so the count of one belongs to the
    // change below.
    leave.mockClear()
    layout.SET_LAYOUT(change)
    await expect.poll(() => leave.mock.calls.length).toBe(1)
  }
})
