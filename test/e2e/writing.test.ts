/** Whole documents, typed key by key as writers do: corrections, commands and the search bar included. */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication } from './application'

/**
 * Both are set anew for each test. `open` writes `file` before the application starts, and tests
 * that need more documents put them beside it in `folder`.
 */
let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-writing-'))
  file = join(folder, 'text.md')
})
// The applications end before their folder goes, so that none still works in a folder that is
// being removed.
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

/**
 * The default for `args` is worked out at each call, so it names the file of the running test. An
 * empty `text` still makes a file, and a test that passes its own `args` has to name `file` itself
 * if it wants it open.
 */
async function open(text = '', args = [file]): Promise<Application> {
  writeFileSync(file, text)
  const application = await startApplication({ args })
  // Keys go to whatever has the focus, so nothing may be typed before the editor has it.
  await application.until(() => application.evaluate('document.activeElement?.classList.contains("vn-editor")'))
  return application
}

/** Text with keys in it: "one{Enter}two{Ctrl+B}". A "{{" is a brace. */
async function write(application: Application, script: string): Promise<void> {
  // Three kinds of part are tried in this order: a key, whose name starts with a capital letter,
  // then "{{", then a run without an opening brace. "one{Enter}two" gives three steps: type "one",
  // press Enter, type "two". A single "{" before a small letter or a digit fits none of them and
  // is dropped silently, so braces in a text have to be doubled.
  for (const [part, key] of script.matchAll(/\{([A-Z][^}]*)\}|\{\{|[^{]+/g)) {
    if (key) await application.press(key)
    else await application.type(part === '{{' ? '{' : part)
  }
}

/** Until the text changes no more. */
async function repeat(application: Application, key: string): Promise<void> {
  // One press without a change is not enough; three in a row are, and any change sets the count
  // back to 0. Texts a, b, b, b, b end it after five presses. As `last` starts empty, a document
  // that is empty after the first press counts at once.
  let [last, same] = ['', 0]
  while (same < 3) {
    await application.press(key)
    const text = await application.shownText()
    same = text === last ? same + 1 : 0
    last = text
  }
}

/** By the wheel, without which a document that has just been opened goes back to its place. */
const scrollTo = (application: Application, top: number) =>
  application.evaluate(`(() => {
    const text = document.querySelector('.vn-editor')
    text.dispatchEvent(new WheelEvent('wheel'))
    text.scrollTop = ${top}
    return new Promise((done) => requestAnimationFrame(() => setTimeout(done, 100)))
  })()`)

/** The text before the caret in its block. */
const beforeCaret = (application: Application) =>
  application.evaluate<string>(`(() => {
    const range = getSelection().getRangeAt(0).cloneRange()
    const text = range.startContainer.parentElement.closest('.vn-content') ?? range.startContainer
    range.setStart(text, 0)
    return range.toString()
  })()`)

// Each row holds a name, the keys and the whole file expected. In the first, Backspace joins the
// new paragraph to "Instal" again, so that "l" completes the heading; "Run:" gets its "2." from
// the list, and Enter in an empty item leaves it. ArrowDown leaves the code and the table, Tab
// goes on to the next cell and Ctrl+Enter adds a row. In the second, Tab and Shift+Tab nest an
// item and bring the next one out again.
it.each([
  [
    'a manual',
    '# Folivane{Enter}A *small* tool for `*.md` files; it costs $5 (3 * 4 = 12).{Enter}## Instal{Enter}{Backspace}l{Enter}' +
      '1. Get it from [the site](https://example.org/a_b?c=d).{Enter}Run:{Enter}{Enter}' +
      '```sh{Enter}cd ~/x && ls{ArrowDown}|name|default|{Enter}`--all`{Tab}no{Ctrl+Enter}`--dir`{Tab}.{ArrowDown}That is **all**.',
    '# Folivane\n\nA *small* tool for `*.md` files; it costs $5 (3 * 4 = 12).\n\n## Install\n\n' +
      '1. Get it from [the site](https://example.org/a_b?c=d).\n\n2. Run:\n\n```sh\ncd ~/x && ls\n```\n\n' +
      '| name    | default |\n| ------- | ------- |\n| `--all` | no      |\n| `--dir` | .       |\n\nThat is **all**.\n',
  ],
  [
    'minutes, with commands',
    'Minutes{Ctrl+Alt+1}{Enter}We met {Ctrl+B}today{Ctrl+B} and {Ctrl+I}not{Enter}tomorrow.{Enter}' +
      '{Ctrl+H}offers{Enter}{Tab}by *Friday*{Enter}{Shift+Tab}room{Enter}{Enter}' +
      '- [ ] call Ann{Enter}write{Enter}{Enter}> To be continued.{Enter}{Enter}日本語 👩‍🚀 ![plan](plan.png) end',
    '# Minutes\n\nWe met **today** and *not*\n\ntomorrow.\n\n- offers\n\n  - by *Friday*\n\n- room\n\n' +
      '- [ ] call Ann\n\n- [ ] write\n\n> To be continued.\n\n日本語 👩‍🚀 ![plan](plan.png) end\n',
  ],
])('%s becomes the Markdown that its writer means, and undo and redo find both ends', async (_name, keys, expected) => {
  const application = await open()
  await write(application, keys)
  // Read before undo moves the caret, to compare it with the place that redo finds at the end.
  const caret = await beforeCaret(application)
  expect(await application.save(file)).toBe(expected)

  // Undo goes all the way back to the empty document. The shown text is trimmed because blank
  // space may remain where nothing is written.
  await repeat(application, 'Control+Z')
  expect((await application.shownText()).trim()).toBe('')
  await repeat(application, 'Control+Shift+Z')
  expect(await application.save(file)).toBe(expected)
  expect(await beforeCaret(application)).toBe(caret)
})

it('shows what was found far down in a very long paragraph', async () => {
  // Seven characters 8000 times make 56,000 on either side of the needle, all in one paragraph:
  // bringing the paragraph into view is not enough, the match itself has to be there.
  const links = '[a](b) '.repeat(8000)
  const application = await open(`# Title\n\n${links}needle ${links}\n`)
  await write(application, '{Ctrl+F}needle')
  // Without a highlight `top` falls back to -1, so the check is false and is asked again instead
  // of throwing.
  await application.until(() =>
    application.evaluate(`(() => {
      const { top = -1 } = document.querySelector('.vn-highlight')?.getBoundingClientRect() ?? {}
      return top > 0 && top < innerHeight
    })()`),
  )
})

it('leads from the contents to a heading behind a very long paragraph', async () => {
  const lines = 'a<br>'.repeat(8000)
  const application = await open(`# One\n\n${lines}\n\n# Two\n\n${lines}\n\n# Three\n\nlast\n`)
  // The button for the contents may come later than the editor's focus, so it is awaited before
  // the click.
  await application.until(() => application.evaluate('document.querySelector(".segment") !== null'))
  await application.click('.segment:first-child')
  await application.until(() =>
    application.evaluate('document.querySelectorAll(".side-bar-toc .heading").length === 3'),
  )
  // The first heading is in view from the start and would prove nothing. `place` counts from 1 as
  // `nth-child` does, hence the `- 1` for the index into the headings of the text.
  for (const place of [2, 3]) {
    await application.click(`.side-bar-toc .heading:nth-child(${place})`)
    await application.until(() =>
      application.evaluate(`(() => {
        const { top } = document.querySelectorAll('.vn-editor h1')[${place - 1}].getBoundingClientRect()
        return top > 0 && top < innerHeight
      })()`),
    )
  }
})

it('writes on where the last jump has led', async () => {
  const chapter = (number: number) => `# Chapter ${number}\n\n- [ ] task ${number}\n\n${'A line.\n\n'.repeat(60)}`
  const application = await open([1, 2, 3, 4].map(chapter).join(''))
  // Gives the text of the caret's block only if the whole block is in the window. One comparison
  // thus checks both where the caret is and that it can be seen.
  const line = () =>
    application.evaluate<string>(`(() => {
      const text = getSelection().focusNode.parentElement.closest('.vn-content')
      const { top, bottom } = text.getBoundingClientRect()
      return top >= 0 && bottom <= innerHeight ? text.textContent : 'out of view'
    })()`)
  await application.until(() => application.evaluate('document.querySelector(".segment") !== null'))
  await application.click('.segment:first-child')
  await application.until(() => application.evaluate('document.querySelector(".side-bar-toc .heading") !== null'))

  // No click into the text follows: the jump itself has to put the caret into the heading and give
  // the keys back to the editor. The "x" lands behind the "# ", which is part of the block's text.
  await application.click('.side-bar-toc .heading:nth-child(3)')
  await write(application, 'x')
  expect(await line()).toBe('# xChapter 3')

  // The caret is elsewhere when a box is ticked.
  await application.click('.vn-editor input[type="checkbox"]')
  // Ctrl+End takes the caret to the far end first, so undo has to bring both caret and view back
  // to the task whose box was ticked.
  await write(application, '{Ctrl+End}{Ctrl+Z}')
  await application.until(async () => /^task/.test(await line()))

  // The click on the status bar comes between the jump and the typing and must not take the caret
  // out of the heading.
  await application.click('.side-bar-toc .heading:nth-child(4)')
  await application.click('.editor-status-bar')
  await write(application, 'y')
  expect(await line()).toBe('# yChapter 4')
})

it('finds and replaces by keys, far from the window too', async () => {
  const filler = Array.from({ length: 400 }, (_, index) => `Paragraph ${index}.`).join('\n\n')
  // "apple" stands here three times: in the heading, in the second block and, 400 paragraphs
  // further down, in the last. The row of 60 letters is for the pattern `(.*)*x!` below, which can
  // divide it in exponentially many ways before it fails.
  const text = `# An apple\n\napple pie\n\n${'a'.repeat(60)}\n\n${filler}\n\nThe last apple.\n`
  const application = await open(text)
  const counter = () => application.evaluate('document.querySelector(".search-result")?.textContent')
  // The counter follows the typing with a delay, so it is awaited rather than read once.
  const counts = (wanted: string) => application.until(async () => (await counter()) === wanted)

  await write(application, '{Ctrl+F}apple')
  await counts('1 / 3')
  // Going back from the first match wraps round to the last, which also has to scroll into view.
  await write(application, '{Shift+F3}')
  await counts('3 / 3')
  await application.until(() =>
    application.evaluate(`(() => {
      const { top } = document.querySelector('.vn-highlight').getBoundingClientRect()
      return top > 0 && top < innerHeight
    })()`),
  )
  // A closed bar goes on where it was closed.
  await write(application, '{Escape}{F3}')
  // From 3 of 3 the next match is the first again, and from there the one before is the third: the
  // place survives each closing of the bar.
  await counts('1 / 3')
  await write(application, '{Escape}{Shift+F3}')
  await counts('3 / 3')
  // The match stays selected: typing goes over it.
  await write(application, '{Escape}pear')
  expect(await application.save(file)).toBe(text.replace('last apple', 'last pear'))

  // An option that is set by the mouse leaves the keys to the field.
  await write(application, '{Ctrl+F}now')
  // The click is not followed by one into the field. "here" has to join "now" there, and "nowhere"
  // is found nowhere.
  await application.click('.search-bar .icon')
  await write(application, 'here')
  expect(await application.evaluate('document.querySelector(".search-bar input").value')).toBe('nowhere')
  await counts('0 / 0')
  await write(application, '{Escape}{End}!')
  expect(await application.save(file)).toContain('last pear.!')

  // What has only just been selected is asked for.
  const query = () => application.evaluate('document.activeElement.matches("input") && document.activeElement.value')
  // The caret goes to the end of "# An apple" and selects backwards: 2 letters give "le", 5 give
  // "apple". Each round asks for another word than the one before, so a query left over from the
  // last round would be noticed.
  for (const length of [2, 3, 4, 5]) {
    await write(application, `{Ctrl+Home}{End}${'{Shift+ArrowLeft}'.repeat(length)}{Ctrl+F}`)
    // `query` is false while no input has the focus and empty while the field is, so this waits
    // until the field is filled.
    await application.until(query)
    expect(await query()).toBe('apple'.slice(-length))
    await write(application, '{Escape}')
  }
  await write(application, '{Ctrl+End}')

  // Tab leads from the query to the replacement, and Enter there replaces the current match.
  // "last" stood only once, so the count falls to 0.
  await write(application, '{Ctrl+R}last')
  await counts('1 / 1')
  await write(application, '{Tab}ripe{Enter}')
  await counts('0 / 0')
  expect(await application.save(file)).toContain('The ripe pear.!')

  // What is shown is what is replaced, however fast; a pattern without an end is ended; a click into the text counts.
  await write(application, '{Escape}{Ctrl+R}pie{Tab}cake{Enter}')
  expect(await application.save(file)).toContain('apple cake')
  // From here on the query is read as a pattern, as `a(p+)le` shows below. The click is made
  // inside the page and so does not move the mouse's focus.
  await application.evaluate('document.querySelectorAll(".search-bar .icon")[2].click()')
  // The search over the 60 letters would practically never finish; an error message has to appear
  // instead, and the next query has to work again.
  await write(application, '{Ctrl+F}{Ctrl+A}(.*)*x!')
  await application.until(() => application.evaluate('document.querySelector(".search-bar .error-msg") !== null'))
  await write(application, '{Ctrl+A}a(p+)le')
  // Two are left, in the heading and before "cake", since the last apple has become a pear.
  await counts('1 / 2')
  // The bar is still open, but after this click End and "!" belong to the text.
  await application.click('.vn-paragraph-content')
  await write(application, '{End}!')
  expect(await application.save(file)).toContain('apple cake!')
})

it('leaves the reader where he is, far from the caret, when a panel is closed again', async () => {
  const application = await open('Text.\n\n'.repeat(300))
  const scrolled = () => application.evaluate('document.querySelector(".vn-editor").scrollTop')
  // The caret stays in the first paragraph; only the view moves.
  await scrollTo(application, 3000)
  // Each panel takes the focus into an input and gives it back on Escape. Neither may scroll to
  // the caret on the way; the name of the panel is shown with a failure.
  for (const panel of ['Control+F', 'Control+Shift+P']) {
    await application.press(panel)
    await application.until(() => application.evaluate('document.activeElement?.matches("input")'))
    await application.press('Escape')
    await application.until(() => application.evaluate('document.activeElement?.classList.contains("vn-editor")'))
    expect(await scrolled(), panel).toBe(3000)
  }
  // Typing, on the other hand, does bring the view back to the caret, close to the top.
  await write(application, 'x')
  expect(await scrolled()).toBeLessThan(100)
})

it('shows what is being read at the same height as plain text and back, wherever the caret is', async () => {
  const application = await open(Array.from({ length: 400 }, (_, line) => `Line ${line}.\n`).join('\n'))
  // Looks among the lines of the plain text if there are any, otherwise among the rendered blocks.
  // Undefined if no such line is on the page at the moment.
  const topOf = (words: string) =>
    application.evaluate<number | undefined>(`(() => {
      const texts = [...document.querySelectorAll(document.querySelector('.cm-line') ? '.cm-line' : '.vn-content')]
      return texts.find(({ textContent }) => textContent === '${words}')?.getBoundingClientRect().top
    })()`)
  const switchTo = async (isPlain: boolean, words: string, top: number) => {
    await application.press('Control+E')
    await application.until(
      async () => (await application.evaluate('!!document.querySelector(".cm-line")')) === isPlain,
    )
    // Each switch may be off by less than 8 pixels while it settles. The last line of the test is
    // stricter, with less than half a pixel after four switches, so small errors must not add up.
    await application.until(async () => Math.abs(((await topOf(words)) ?? 0) - top) < 8, 3000)
  }
  await scrollTo(application, 5000)
  // The first block that begins below the editor's upper edge; one that is cut off at the top does
  // not count.
  const read = () =>
    application.evaluate<string>(`[...document.querySelectorAll('.vn-content')].find((text) =>
      text.getBoundingClientRect().top > document.querySelector('.vn-editor').getBoundingClientRect().top)?.textContent`)
  await application.until(read)
  const line = await read()
  const top = (await topOf(line)) ?? 0
  for (const isPlain of [true, false, true, false]) await switchTo(isPlain, line, top)
  expect(await topOf(line)).toBeCloseTo(top, 0)
})

it('leaves another tab where it was read while the find bar is open', async () => {
  // Written before the start, because its path is among the arguments.
  const other = join(folder, 'other.md')
  writeFileSync(other, `An apple.\n\n${'Filler.\n\n'.repeat(200)}The end.\n`)
  const application = await open('One apple.\n', [file, other])
  // To the other tab, its caret to the end, back again, and only then the search.
  await write(application, '{Ctrl+Tab}{Ctrl+End}{Ctrl+Tab}{Ctrl+F}apple')
  // Both documents hold one "apple", so the counter says "1 / 1" in either. The number of blocks
  // tells which of them is shown: one in the first, many in the other. `count` is the comparison
  // as source text.
  const isMarked = (count: string) => () =>
    application.evaluate(`document.querySelector('.search-result')?.textContent === '1 / 1' &&
      document.querySelectorAll('.vn-content').length ${count}`)
  await application.until(isMarked('=== 1'))
  await write(application, '{Ctrl+Tab}')
  await application.until(isMarked('> 1'))
  // The "!" goes behind "The end." only if the search has not moved this tab's caret to its own
  // apple.
  await write(application, '{Escape}!')
  expect(await application.save(other)).toContain('The end.!')
})

it('shows the caret that undo brings back at the far end of long lists', async () => {
  // A nested item and two tasks break the row of 3000 equal items, so the list is not uniform
  // throughout.
  const items = Array.from({ length: 3000 }, (_, index) => `- item ${index} of the list`)
  items[1500] += '\n  - nested'
  items[1800] += '\n- [ ] a task\n- [x] done'
  const application = await open(`# List\n\n${items.join('\n')}\n\nEnd.\n`)
  await write(application, '{Ctrl+End}a')
  // Jumps to the middle, near the end and back, so that different stretches of the list have been
  // in view before the undo.
  for (const share of [0.5, 0.9, 0.3]) {
    await application.evaluate(`(() => {
      const view = document.querySelector('.vn-editor')
      view.scrollTop = view.scrollHeight * ${share}
      return new Promise((done) => setTimeout(done, 100))
    })()`)
  }
  await write(application, '{Ctrl+F}item 1500 ')
  await application.until(() =>
    application.evaluate('document.querySelector(".search-result")?.textContent === "1 / 1"'),
  )
  // The found words are still selected: "b" replaces them, Enter divides the item and "c" starts
  // the new one.
  await write(application, '{Escape}b{Enter}c')
  // Each round undoes one step more until the "a" typed first is gone and the caret stands behind
  // "End." again. So the test need not know how many steps the typing made.
  await application.until(async () => {
    await application.press('Control+Z')
    return (await beforeCaret(application)) === 'End.'
  })
  // Gives the view time to come to rest, so that its final place is judged and not one on the way.
  await application.evaluate('new Promise((done) => setTimeout(done, 300))')
  const isSeen = `(() => {
    const { top, bottom } = getSelection().getRangeAt(0).getClientRects()[0]
    const view = document.querySelector('.vn-editor').getBoundingClientRect()
    return top >= view.top && bottom <= view.bottom
  })()`
  expect(await application.evaluate(isSeen)).toBe(true)
})

it('writes where a click has led: above a table with all selected, and twice on rendered HTML', async () => {
  const application = await open('one\n\n| a |\n| - |\n\n<p>two</p>\n')
  // A point 5 pixels in from the table's left edge and 4 above its top, so between the blocks and
  // on neither.
  const above = await application.evaluate<{ x: number; y: number }>(`(() => {
    const { x, y } = document.querySelector('.vn-editor figure').getBoundingClientRect()
    return { x: x + 5, y: y - 4 }
  })()`)
  await application.press('Control+Home')
  await application.press('Control+a')
  await application.press('Control+a')
  await application.holdMouse('press', above)
  await application.holdMouse('release', above)
  // The click may take effect only with the next frame; "x" is typed after that.
  await application.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))')
  await application.type('x')
  await application.click('.vn-html-preview', undefined, { count: 2 })
  await application.type('y')
  // "x" has gone into the first cell and replaced nothing, though all was selected, and "y" stands
  // before the HTML.
  expect(await application.save(file)).toBe('one\n\n| xa |\n| - |\n\ny<p>two</p>\n')
})

it('decides the suggestion that is clicked in the panel, however soon after another, and one with a double click', async () => {
  const application = await open('{++one++} {++two++} {++three++} {++four++}\n')
  await application.press('Control+K')
  await application.until(() => application.evaluate("document.querySelector('.segment') !== null"))
  await application.click('.segment:last-child')
  // The second click of the pair must not decide "two", which moves up into the place of "one".
  // The list then holds two, three and four, so the second item clicked next is "three".
  await application.click('.review-item .actions button', undefined, { count: 2 })
  await application.click('.review-item:nth-child(2) .actions button')
  expect(await application.save(file)).toBe('one {++two++} three {++four++}\n')
})

it('writes on where it was after a click on the word count', async () => {
  const application = await open('one\n')
  await application.press('End')
  await application.click('.status-count')
  // Typed without a click back into the text: the caret has to be where End left it.
  await application.type(' two')
  await application.until(async () => (await application.shownText()).includes('one two'))
})

it('writes on where it was after a click on the status bar has ended suggesting', async () => {
  const application = await open('start\n')
  await application.press('Control+End')
  // The listener is set before the message is sent, so that the answer cannot be missed. The
  // promise ends once the preferences have come back.
  await application.evaluate(`new Promise((known) => {
    desktop.ipc.on('ov::user-preference', () => known())
    desktop.ipc.send('ov::set-user-preference', { reviewInitials: 'AB' })
  })`)
  await application.click('.tb-mode-option.suggesting')
  await application.until(() => application.evaluate("document.querySelector('.suggest-indicator') !== null"))
  await application.click('.suggest-indicator')
  await application.until(() => application.evaluate("document.querySelector('.suggest-indicator') === null"))
  await application.type('x')
  expect(await application.shownText()).toBe('startx')
})

// Each row holds how the tab is left and where the "x" has to arrive: before "two", where
// ArrowDown had led before the search, or in the cell where the drag began.
it.each<[string, (application: Application) => Promise<void>, string]>([
  [
    'the search had the keys',
    async (application) => {
      await application.press('Control+Home')
      await application.press('ArrowDown')
      await application.press('Control+F')
    },
    'one\n\nxtwo\n\n| a |\n| - |\n| b |\n',
  ],
  [
    'cells were selected',
    (application) => application.drag('tr:nth-child(1) .vn-table-cell', 'tr:nth-child(2) .vn-table-cell'),
    'one\n\ntwo\n\n| xa |\n| - |\n| b |\n',
  ],
])('writes on in the same place in a tab that comes back, where %s', async (_, leave, expected) => {
  const application = await open('one\n\ntwo\n\n| a |\n| - |\n| b |\n')
  await leave(application)
  // True while the document with "two" is on the page. It is awaited both ways, gone after Ctrl+T
  // and back after Ctrl+Tab, so that "x" is not typed into the wrong tab.
  const isLeft = "document.querySelector('.vn-editor').innerText.includes('two')"
  await application.press('Control+T')
  await application.until(async () => !(await application.evaluate(isLeft)))
  await application.press('Control+Tab')
  await application.until(() => application.evaluate(isLeft))
  await application.type('x')
  expect(await application.save(file)).toBe(expected)
})

/**
 * The picture is contained in its own address and needs no file. One test below writes the part
 * behind the comma to disk.
 */
const dot =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

it('puts a comment on a selected picture beside it', async () => {
  const application = await open(`one\n\n<img src="${dot}" width="40" height="40" />\n`)
  await application.evaluate(`new Promise((known) => {
    desktop.ipc.on('ov::user-preference', () => known())
    desktop.ipc.send('ov::set-user-preference', { reviewInitials: 'AB' })
  })`)
  await application.click('.vn-image-container img')
  await application.click('.tb-button[title^="Add comment"]')
  await application.type('x')
  // The comment follows the picture's tag directly, with the initials set above before its text.
  expect(await application.save(file)).toBe(`one\n\n<img src="${dot}" width="40" height="40" />{>>AB: x<<}\n`)
})

it('selects the picture in whose address something was found, and writes on behind it', async () => {
  writeFileSync(join(folder, 'harbour.png'), Buffer.from(dot.slice(dot.indexOf(',') + 1), 'base64'))
  // The folder is opened as well, for the search through its files at the end.
  const application = await open('one\n\nThe ![old](harbour.png) quay\n', [folder, file])
  const isSelected = () => application.evaluate("document.querySelector('.vn-inline-image-selected') !== null")

  await application.press('Control+F')
  // "harb" occurs only in the address, never in the words that are shown, so the picture stands
  // for the match and is selected.
  await application.type('harb')
  await application.until(() => application.evaluate("document.querySelector('.vn-highlight') !== null"))
  await application.press('Escape')
  await application.until(isSelected)
  // Typing over a selected match would replace it; with a picture the "x" goes behind it and the
  // picture stays.
  await application.type('x')
  expect(await application.save(file)).toBe('one\n\nThe ![old](harbour.png)x quay\n')

  await application.press('Control+Shift+F')
  await application.type('harb')
  await application.until(() => application.evaluate("document.querySelector('.match') !== null"))
  await application.click('.match')
  await application.until(isSelected)
})

it('composes into a formula right after the click that opens it', async () => {
  const application = await open('text\n\n$$\nx\n$$\n\n```js\ny\n```\n')
  await application.until(() => application.evaluate("document.querySelector('.vn-math-preview .katex') !== null"))
  // Each round leaves the formula by a click into the paragraph and opens it again. Nothing waits
  // between that click and the composition. Each sign lands before the earlier ones: にx, then ほにx,
  // then んほにx.
  for (const text of ['に', 'ほ', 'ん']) {
    await application.click('.vn-paragraph')
    await application.until(() => application.evaluate("document.querySelector('.vn-math-block.vn-active') === null"))
    await application.click('.vn-math-block')
    await application.askBrowser('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 })
    await application.askBrowser('Input.insertText', { text })
  }
  expect(await application.save(file)).toBe('text\n\n$$\nんほにx\n$$\n\n```js\ny\n```\n')
})

it('takes back what was typed in a field, and nothing of the text beside it', async () => {
  const application = await open('![p](missing.png)\n\n```js\nlet a\n```\n')
  await application.click('.vn-code .vn-content')
  // Enter and "N" are followed by three undos, more than were typed, then by one more letter and
  // its undo. The text read next is the measure for the end.
  await write(application, '{End}{Enter}N{Ctrl+Z}{Ctrl+Z}{Ctrl+Z}N{Ctrl+Z}')
  const text = await application.shownText()
  await application.until(() => application.evaluate('!!document.querySelector(".vn-image-fail")'))
  await application.click('.vn-image-fail')
  await application.until(() => application.evaluate('document.activeElement.className === "src"'))
  // Four undos for three letters: the surplus one must not reach the text beside the field.
  await write(application, 'abc{Ctrl+Z}{Ctrl+Z}{Ctrl+Z}{Ctrl+Z}')
  expect(await application.evaluate('document.activeElement.value')).toBe('missing.png')
  expect(await application.shownText()).toBe(text)
})
