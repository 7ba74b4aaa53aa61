/** The editor window as a writer uses it: several tabs, source mode, the mouse. */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication, storedStates } from './application'

let folder: string
const at = (name: string) => join(folder, name)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-window-'))
})
// The applications go first, since open() has them keep their data in this folder.
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

/**
 * A name without digits makes the first number in a block its place: "## one 25" and "Paragraph 25
 * of one." both give 25.
 */
const book = (name: string) =>
  Array.from({ length: 400 }, (_, index) => `## ${name} ${index}\n\nParagraph ${index} of ${name}.`).join('\n\n')

/**
 * Returns once the tabs are there and the editor has the focus, so a test can press keys at once.
 * mkdirSync throws if the data folder exists, so a test calls this once and restarts through
 * startApplication with the same userData.
 */
async function open(documents: Record<string, string>): Promise<Application> {
  for (const [name, text] of Object.entries(documents)) writeFileSync(at(name), text)
  mkdirSync(at('data'))
  // With automatic saving the unsaved mark could vanish without an undo, and the files would
  // change under the test. The preferences have to be written before the start.
  writeFileSync(at('data/preferences.json'), '{ "autoSave": false }')
  const application = await startApplication({ args: Object.keys(documents), cwd: folder, userData: at('data') })
  await application.until(async () => (await tabs(application)).length === Object.keys(documents).length)
  await application.until(() => application.evaluate('document.activeElement.classList.contains("vn-editor")'))
  return application
}

const tabs = (application: Application) =>
  application.evaluate<string[]>(
    '[...document.querySelectorAll(".tabs-container > li")].map((tab) => tab.innerText.trim())',
  )
const isMarkedUnsaved = (application: Application) =>
  application.evaluate<boolean>('document.querySelector(".tabs-container > .active").classList.contains("unsaved")')
/**
 * Counts from 1 in the order of the strip, so after a drag the same number means another document.
 */
const tab = (place: number) => `.tabs-container > li:nth-of-type(${place}) > .filename`
/** The first text in the window, and how far its top lies below the window's, once nothing moves any more. */
async function readingPlace(application: Application): Promise<string> {
  // Waits 150 ms in the page, then takes the first block whose lower edge lies below the top of
  // the editor, be it cut off above or not. The result reads like "Paragraph 25 of one. -8".
  const read = () =>
    application.evaluate<string>(`new Promise((resolve) => setTimeout(() => {
      const { top } = document.querySelector('.vn-editor').getBoundingClientRect()
      const first = [...document.querySelectorAll('.vn-content')].find((text) => text.getBoundingClientRect().bottom > top)
      resolve(first.textContent + ' ' + Math.round(first.getBoundingClientRect().top - top))
    }, 150))`)
  let place = await read()
  // Two readings in a row have to agree, text and offset alike; a window still scrolling gives
  // another offset and so another round.
  await application.until(async () => {
    const before = place
    place = await read()
    return place === before
  })
  return place
}

/**
 * Keys go to whatever has the focus, so this is awaited after a switch of tab or mode and before
 * typing.
 */
const hasFocus = (application: Application) =>
  application.until(() => application.evaluate('document.activeElement?.classList.contains("vn-editor")'))
/** Back to the text as it was opened: what was typed is one step or several, as the machine was quick or slow. */
async function undoAll(application: Application, isDone: (text: string) => boolean): Promise<void> {
  // The wait serves as the loop, with one press a round. The text is looked at before each press,
  // so no step older than the wanted state is undone.
  await application.until(async () => {
    if (isDone(await application.shownText())) return true
    await application.press('Control+Z')
    return false
  })
}

it('keeps caret, undo steps and reading place of each tab', async () => {
  const application = await open({ 'one.md': book('one'), 'two.md': 'short' })
  await application.press('Control+End')
  await application.type(' typed')
  // The caret stays at the end of the book while the view moves elsewhere, so neither can be
  // worked out from the other afterwards.
  await application.evaluate('document.querySelector(".vn-editor").scrollTop = 20000')
  const place = await readingPlace(application)

  await application.click(tab(2))
  await application.until(async () => (await application.shownText()) === 'short')
  await hasFocus(application)
  await application.type('very')
  expect(await application.shownText()).toBe('veryshort')

  await application.click(tab(1))
  await application.until(async () => (await application.shownText()).includes('one'))
  // Within a line: what is drawn anew around the place may round differently.
  const numberOf = (text: string) => Number(/\d+/.exec(text)?.[0])
  // The offset is left out and the numbers alone are compared. A heading and its paragraph share a
  // number, so a difference of 1 means three blocks at most.
  await application.until(async () => Math.abs(numberOf(await readingPlace(application)) - numberOf(place)) <= 1)
  await hasFocus(application)
  await application.type('!')
  await application.until(async () => (await application.shownText()).endsWith('Paragraph 399 of one. typed!'))
  await undoAll(application, (text) => text.endsWith('Paragraph 399 of one.'))
  await application.until(async () => !(await isMarkedUnsaved(application)))

  await application.press('Control+Tab')
  await application.until(async () => (await application.shownText()) === 'veryshort')
  await hasFocus(application)
  await undoAll(application, (text) => text === 'short')
})

it('shows a tab again with the empty paragraphs in which somebody was about to write', async () => {
  const application = await open({ 'one.md': 'one\n\ntwo\n', 'two.md': 'other' })
  // Enter before "one" leaves an empty paragraph above it, and the later one leaves another below
  // "two". Markdown has no writing for either, yet shownText gives them as the empty lines at both
  // ends of the text expected below.
  await application.press('Enter')
  await application.press('Control+End')
  await application.press('Enter')
  for (const text of ['other', '\none\ntwo\n']) {
    await application.press('Control+Tab')
    await application.until(async () => (await application.shownText()) === text)
  }
  await hasFocus(application)
  await application.type('x')
  await application.until(async () => (await application.shownText()) === '\none\ntwo\nx')
  await undoAll(application, (text) => text === 'one\ntwo')
  await application.until(async () => !(await isMarkedUnsaved(application)))
})

it('writes on at the same place after a restart, though empty paragraphs are gone by then', async () => {
  const first = await open({ 'one.md': 'one\n\ntwo\n\nthree\n' })
  // Puts an empty paragraph first, so "two" is the third block now and the second after the
  // restart. A caret kept as a plain block number would come back in "three".
  await first.press('Enter')
  await first.press('ArrowDown')
  await first.press('End')
  // End in "two" makes the offset 3. The kill has to wait until this is stored, or the restart
  // might find an older caret.
  await first.until(async () => storedStates(at('data')).some((state) => state.includes('"anchor":{"offset":3}')))
  await first.kill()

  const second = await startApplication({ userData: at('data') })
  await second.until(() => second.evaluate('document.activeElement.classList.contains("vn-editor")'))
  await second.until(async () => (await second.shownText()) === 'one\ntwo\nthree')
  const caret = '[getSelection().anchorNode.textContent, getSelection().anchorOffset]'
  await expect.poll(() => second.evaluate(caret), { timeout: 10_000 }).toEqual(['two', 3])
})

it('shows the same line of a very long paragraph after each restart', async () => {
  // Every ninth word is strong, as index % 9 is 0 there, which cuts the paragraph into stretches
  // of eight plain words and one strong one. No word occurs twice, so the text at a point tells
  // its place.
  const words = Array.from({ length: 9000 }, (_, index) => (index % 9 ? `word${index}` : `**strong${index}**`))
  const application = await open({ 'long.md': `# Title\n\n${words.join(' ')}\n` })
  await application.evaluate('document.querySelector(".vn-editor").scrollTop = 9000')
  const read = (shown: Application) =>
    shown.evaluate<string>(`new Promise((resolve) => setTimeout(() => {
      const { left, top, width } = document.querySelector('.vn-editor').getBoundingClientRect()
      resolve(document.caretPositionFromPoint(left + width / 2, top + 15).offsetNode.textContent)
    }, 500))`)
  const place = await read(application)
  await application.quit()
  // The second round starts from what the first one left behind, so a small shift at each restart
  // would show.
  for (let restart = 0; restart < 2; restart++) {
    const again = await startApplication({ userData: at('data') })
    await again.until(async () => (await read(again)) === place, 10_000)
    await again.quit()
  }
})

it('opens again at what was read in plain text, far from the caret', async () => {
  const application = await open({ 'book.md': book('one') })
  await application.press('Control+E')
  await isInSource(application)
  await application.evaluate('document.querySelector(".source-code").scrollTop = 9000')
  const line = await application.evaluate<string>(`new Promise((resolve) => setTimeout(() => {
    const { left, top, width } = document.querySelector('.source-code').getBoundingClientRect()
    resolve(document.caretPositionFromPoint(left + width / 2, top + 60).offsetNode.textContent)
  }, 200))`)
  const numberOf = (text: string) => Number(/\d+/.exec(text)?.[0])
  // The caret is still at the start, so a number above 50 proves that the view has left it behind.
  // A text without a number would give NaN and fail here.
  expect(numberOf(line)).toBeGreaterThan(50)
  await application.quit()
  const again = await startApplication({ userData: at('data') })
  await hasFocus(again)
  // The window is expected back in the editor, not in source mode. The two views lay the text out
  // differently and are read at different heights, so a difference of 2 passes.
  await again.until(async () => Math.abs(numberOf(await readingPlace(again)) - numberOf(line)) <= 2, 10_000)
})

const isInSource = (application: Application) =>
  application.until(() => application.evaluate('document.activeElement?.classList.contains("cm-content")'))

it('gives the caret back as it was after a look at the plain text, also where that has no place for it', async () => {
  const application = await open({ 'one.md': 'one\n\n```js\n```\n\ntwo\n' })
  const look = async () => {
    await application.press('Control+E')
    await isInSource(application)
    await application.press('Control+E')
    await hasFocus(application)
  }
  await application.press('End')
  // Makes an empty paragraph below "one", which plain Markdown text cannot hold; "empty" has to
  // land in it all the same.
  await application.press('Enter')
  await look()
  await application.type('empty')
  expect(await application.shownText()).toBe('one\nempty\njs\n\ntwo')
  // Leads into the code block, which has no line between its fences in the source, so there is no
  // place there for the caret either.
  await application.press('ArrowDown')
  await look()
  await application.type('code')
  expect(await application.shownText()).toBe('one\nempty\njs\ncode\ntwo')
})

it('finds and replaces in the plain text, a tab at a time', async () => {
  const text = '# one\n\nfind *one*, [one](one.md)\n'
  const application = await open({ 'one.md': text, 'two.md': 'one\n' })
  const hasFound = (count: string, active: string) =>
    application.until(async () => {
      // The two expressions become the items of an array in the page, whose join gives "1 /
      // 1,find". A part that is missing adds an empty string, so the wait goes on.
      const shown = ['.search-result', '.cm-active-match'].map(
        (part) => `document.querySelector('${part}')?.textContent`,
      )
      return (await application.evaluate(`[${shown}].join()`)) === `${count},${active}`
    })
  await application.click(tab(1))
  await hasFocus(application)
  await application.press('Control+E')
  await isInSource(application)
  // Goes to the third line and selects its first word, "find", which Control+F then takes as what
  // to look for.
  for (const key of ['Control+Home', 'ArrowDown', 'ArrowDown', 'Control+Shift+ArrowRight', 'Control+F'])
    await application.press(key)
  await hasFound('1 / 1', 'find')
  // Case does not count: "ONE" is found in the title, the emphasis, the link text and the link
  // target, which makes 4.
  await application.type('ONE')
  await hasFound('1 / 4', 'one')
  await application.press('Enter')
  await hasFound('2 / 4', 'one')
  await application.press('Control+R')
  // Replaces the second match, the emphasised one. Three are left, and the second of those is now
  // the link text, which is why "two" ends up there below.
  await application.type('1')
  await application.press('Enter')
  await hasFound('2 / 3', 'one')
  await application.press('Escape')
  await isInSource(application)
  // What was found last is selected.
  await application.type('two')
  expect(await application.save(at('one.md'))).toBe(text.replace('*one*', '*1*').replace('[one]', '[two]'))
  await application.click(tab(2))
  await application.until(() => application.evaluate("document.querySelector('.cm-line').textContent === 'one'"))
  // "one" stands in this tab too, so a search carried over from the other tab would mark it.
  expect(await application.evaluate("document.querySelector('.cm-match')")).toBeNull()
})

it('keeps the caret of each tab in source mode', async () => {
  const application = await open({ 'one.md': 'one\n\nlast\n', 'two.md': 'two\n\nend\n' })
  const show = async (place: number, text: string, isHere: (application: Application) => Promise<void>) => {
    await application.click(tab(place))
    await application.until(async () => (await application.shownText()).startsWith(text))
    await isHere(application)
  }
  await application.press('Control+End')
  await show(2, 'two', hasFocus)
  await application.press('Control+E')
  await isInSource(application)
  // Source mode was turned on in the other tab, yet this one is expected in it as well: the mode
  // holds for both tabs.
  await show(1, 'one', isInSource)
  // From behind "last" to before its "t". The step is made in source mode and checked by the "!"
  // typed in the editor at the end.
  await application.press('ArrowLeft')
  await show(2, 'two', isInSource)
  await application.press('Control+E')
  await hasFocus(application)
  await show(1, 'one', hasFocus)
  await application.type('!')
  expect(await application.shownText()).toBe('one\nlas!t')
})

it('takes back what was typed before and in source mode, also after a look at another tab', async () => {
  const application = await open({ 'one.md': 'one\n', 'two.md': 'two\n' })
  const isShown = (text: string) => application.until(async () => (await application.shownText()) === text)
  await isShown('one')
  await application.type('a')
  await application.press('Control+E')
  await isInSource(application)
  await application.type('b')
  await application.click(tab(2))
  await isShown('two')
  await application.click(tab(1))
  await isShown('abone')
  await application.press('Control+E')
  await hasFocus(application)
  // "b" was typed in source mode and "a" before it in the editor, so two presses have to undo them
  // one by one, newest first.
  for (const text of ['aone', 'one']) {
    await application.press('Control+Z')
    await isShown(text)
  }
  await application.until(async () => !(await isMarkedUnsaved(application)))
})

it('carries text and caret into source mode and back, with each undo step', async () => {
  const text = '# Title\n\n- first **item** here\n- second\n'
  const application = await open({ 'list.md': text })
  const source = () =>
    application.evaluate<string>(
      '[...document.querySelectorAll(".cm-line")].map((line) => line.textContent).join("\\n")',
    )
  // Hides the function of the same name outside. This one looks once and gives the answer, so it
  // is handed to until uncalled.
  const isInSource = () => application.evaluate('document.activeElement?.classList.contains("cm-content")')
  const isBack = () => application.evaluate('document.activeElement?.classList.contains("vn-editor")')

  await application.press('ArrowDown')
  await application.press('End')
  await application.type('<')
  await application.press('Control+E')
  await application.until(isInSource)
  expect(await source()).toBe(text.replace('here', 'here<'))
  await application.type('in')
  await application.press('Enter')
  await application.type('- new')
  await application.press('Control+E')
  await application.until(isBack)
  await application.type('>')
  expect(await application.shownText()).toBe('# Title\nfirst **item** here<in\nnew>\nsecond')

  // The steps come back one at a time: first ">", then the new item, then "in". What was typed in
  // source mode makes two steps here, though it was one visit.
  for (const items of ['<in\nnew\nsecond', '<in\nsecond', '<\nsecond']) {
    await application.press('Control+Z')
    await application.until(async () => (await application.shownText()) === `# Title\nfirst **item** here${items}`)
  }
  await application.press('Control+Z')
  await application.until(async () => !(await isMarkedUnsaved(application)))
  // Four steps were undone and three are done again, so ">" stays out of the saved file.
  for (let step = 0; step < 3; step++) await application.press('Control+Shift+Z')
  await application.press('Control+S')
  await application.until(async () => readFileSync(at('list.md'), 'utf8').includes('new'))
  expect(readFileSync(at('list.md'), 'utf8')).toBe('# Title\n\n- first **item** here<in\n- new\n- second\n')
})

it('takes back a change of several blocks at once in source mode, also after a look at another tab', async () => {
  const text = 'one\n\ntwo\n\nthree\n'
  const application = await open({ 'one.md': text, 'two.md': 'other\n' })
  const isShown = (text: string) => application.until(async () => (await application.shownText()) === text)
  await application.click(tab(1))
  await isShown('one\ntwo\nthree')
  await application.press('Control+E')
  await isInSource(application)
  for (const keys of ['Control+A', 'Delete', 'x', 'Control+E']) await application.press(keys)
  await hasFocus(application)
  await application.click(tab(2))
  await isShown('other')
  await application.click(tab(1))
  await isShown('x')
  await application.press('Control+Z')
  await isShown('one\ntwo\nthree')
  await application.until(async () => !(await isMarkedUnsaved(application)))
})

it('takes back empty lines that were typed in source mode, also after a look at another tab', async () => {
  const application = await open({ 'one.md': 'one\n\ntwo\n', 'two.md': 'other\n' })
  const isShown = (text: string) => application.until(async () => (await application.shownText()) === text)
  await application.click(tab(1))
  await isShown('one\ntwo')
  await application.press('Control+E')
  await isInSource(application)
  // The second line is empty, and Enter there adds a third line break between the blocks. The
  // shown text is the same with or without it, so the saved file has to tell.
  for (const keys of ['ArrowDown', 'Enter', 'Control+E']) await application.press(keys)
  await hasFocus(application)
  expect(await application.save(at('one.md'))).toBe('one\n\n\ntwo\n')
  await application.click(tab(2))
  await isShown('other')
  await application.click(tab(1))
  await isShown('one\ntwo')
  await application.press('Control+Z')
  expect(await application.save(at('one.md'))).toBe('one\n\ntwo\n')
})

it('selects all when asked while source mode is still loading', async () => {
  const application = await open({ 'one.md': 'one two\n' })
  // The keys follow without a wait for the focus. Were Control+A or Delete lost, "one two" would
  // still be there beside the "x".
  for (const keys of ['Control+E', 'Control+A', 'Delete', 'x']) await application.press(keys)
  await isInSource(application)
  expect(await application.evaluate('document.activeElement.innerText.trim()')).toBe('x')
})

it('gives a text back as it was after everything was undone, whatever the editor would write', async () => {
  // Tight table cells, three blank lines, asterisks as bullets and a fence of tildes are valid
  // Markdown that can be written in other ways too, so the exact text comes back only if it was
  // kept.
  const text = '|a|b|\n|-|:-:|\n|1|2|\n\n\n\n* one\n* two\n\n~~~\ncode\n~~~\n'
  const application = await open({ 'table.md': text })
  await application.type('x')
  await application.until(() => isMarkedUnsaved(application))
  await application.press('Control+Z')
  await application.until(async () => !(await isMarkedUnsaved(application)))

  await application.press('Control+E')
  await application.until(() => application.evaluate('document.activeElement?.classList.contains("cm-content")'))
  await application.type('y')
  await application.until(() => isMarkedUnsaved(application))
  // Takes the "y" away by a key of its own, not by undo; the mark has to go because the text is
  // equal again.
  await application.press('Backspace')
  await application.press('Control+E')
  await application.until(async () => !(await isMarkedUnsaved(application)))
  expect(await application.save(at('table.md'))).toBe(text)
})

it('copies, cuts and pastes a whole document by the keys of the menu', async () => {
  const application = await open({ 'parts.md': '# One\n\nfirst\n\n- a\n- b\n' })
  const isShown = (text: string) => application.until(async () => (await application.shownText()) === text)
  await application.press('Control+A')
  await application.press('Control+A')
  await application.press('Control+C')
  // "- b" is the last item as Markdown, so its presence shows that the copy reaches the end of the
  // document before the cut starts.
  await application.until(async () =>
    (await application.evaluate<string>('desktop.clipboard.readText()')).includes('- b'),
  )
  await isShown('# One\nfirst\na\nb')
  await application.press('Control+X')
  await isShown('')
  await application.press('Control+V')
  await isShown('# One\nfirst\na\nb')
})

it('reorders tabs by dragging, closes them with the middle button, and keeps the current one in view', async () => {
  const names = Array.from({ length: 12 }, (_, index) => `a document with a long name ${index}.md`)
  const application = await open(Object.fromEntries(names.map((name) => [name, name])))
  const [first, second, third] = names
  await application.drag(tab(1), tab(2))
  await application.until(async () => (await tabs(application))[0] === second)
  expect((await tabs(application)).slice(0, 3)).toEqual([second, first, third])
  await application.drag(tab(2), { x: 300, y: 300 })
  expect((await tabs(application)).slice(0, 3)).toEqual([second, first, third])

  // What is selected, the button would also paste.
  const text = await application.shownText()
  await application.press('Control+a')
  await application.press('End')
  await application.click(tab(1), undefined, { button: 'middle' })
  await application.until(async () => (await tabs(application)).length === 11)
  expect(await application.shownText()).toBe(text)
  expect((await tabs(application))[0]).toBe(first)

  const isInView = (application: Application) =>
    application.evaluate(`(() => {
      const strip = document.querySelector('.scrollable-tabs').getBoundingClientRect()
      const tab = document.querySelector('.tabs-container > .active').getBoundingClientRect()
      return tab.left >= strip.left - 1 && tab.right <= strip.right + 1
    })()`)
  // The first tab is current, so going back leads round to the last one, the longest way for the
  // strip to scroll.
  await application.press('Control+Shift+Tab')
  await application.until(async () => (await application.shownText()) === names.at(-1))
  await application.until(() => isInView(application))
  await application.press('Control+Tab')
  await application.until(async () => (await application.shownText()) === first)
  await application.until(() => isInView(application))

  // By no more than it has to, in an enlarged window too.
  await application.evaluate('desktop.ipc.send("ov::set-user-preference", { zoom: 2 })')
  await application.until(() => application.evaluate('document.documentElement.currentCSSZoom === 2'))
  await application.press('Control+6')
  // Seen from the first tab the sixth lies to the right, so the least scrolling ends when the
  // right edges meet, with the left edge of the tab in view.
  await application.until(() =>
    application.evaluate(`(() => {
      const strip = document.querySelector('.scrollable-tabs').getBoundingClientRect()
      const tab = document.querySelector('.tabs-container > .active').getBoundingClientRect()
      return tab.left > strip.left && Math.abs(tab.right - strip.right) < 2
    })()`),
  )
  await application.quit()
  // No key is pressed after the restart; the current tab has to come into view without one.
  const next = await startApplication({ userData: at('data') })
  await next.until(async () => (await tabs(next)).length === 11)
  await next.until(() => isInView(next))
})

it('gives the keys back to the text when a rename onto another file is called off', async () => {
  const application = await open({ 'one.md': 'one', 'two.md': 'two' })
  const hasFocus = (selector: string) => () => application.evaluate(`document.activeElement.matches('${selector}')`)
  await application.press('Control+End')
  await application.choose(['File', 'Rename'])
  await application.until(hasFocus('.rename-dialog input'))
  await application.press('Control+A')
  await application.type('two.md')
  await application.press('Enter')
  // "two.md" exists already, so Enter raises a question first. Cancel has to leave that file alone
  // and give the focus back to the editor with the caret behind "one".
  await application.choose(['Cancel'])
  await application.until(hasFocus('.vn-editor'))
  await application.type('!')
  await application.until(async () => (await application.shownText()) === 'one!')
  expect(readFileSync(at('two.md'), 'utf8')).toBe('two')
})
