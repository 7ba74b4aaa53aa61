/*
 * Finds words in text and marks the misspelled ones in a live editor, with a dictionary that is a
 * plain function. The first test asks the word finder alone. The others open a document, wait
 * until the marks appear in the browser's highlight registry, and then see which words the
 * dictionary was asked about and which word the context menu is given. Editor and marks are shared
 * variables that are replaced by each call of open and torn down before the next test.
 */
import './fakeBridge'
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Vorna } from 'vorna'
import { SpellingMarks } from '../../src/renderer/src/components/editorView/spelling/marks'
import { GAP, WordFinder } from '../../src/renderer/src/components/editorView/spelling/words'

const wordsOf = (text: string, language: string) => [...new WordFinder(language).find(text)].map((word) => word.text)

// A gap between letters spoils the whole word, so "wr", "on" and "g" are not reported, while a gap
// at the edge of "bold" does no harm. Addresses, paths and names with digits or underscores yield
// nothing, nor do words in a script foreign to the language.
test.for([
  [
    'en-US',
    "don't, don’t (well-known) 'quoted' James' Müller Zu\u0308rich",
    "don't don’t well-known quoted James Müller Zu\u0308rich",
  ],
  ['en-US', 'https://a.example/wrnog me@a.example example.org src/main/fiel.ts C:\\wrnog 3rd utf8 a_b end.', 'end'],
  ['en-US', `wr${GAP}on${GAP}g ${GAP}bold${GAP}, note${GAP}. 日本語の文章とiPhone Привет`, 'bold note iPhone'],
  ['ru-RU', 'Привет, world', 'Привет'],
  ['th-TH', 'ภาษาไทย', 'ภาษา ไทย'],
])('%s: the words of %j', ([language, text, words]) => {
  expect(wordsOf(text!, language!).join(' ')).toBe(words)
})

let vorna: Vorna
let marks: SpellingMarks
const choose = vi.fn()
/**
 * Any word with an x counts as misspelled, which is why the texts below carry an x wherever a mark
 * could appear.
 */
const check = vi.fn(async (words: string[]) => words.filter((word) => word.includes('x')))

async function open(markdown: string): Promise<void> {
  document.body.innerHTML = '<div id="host" style="height: 400px"></div>'
  vorna = new Vorna(document.querySelector<HTMLElement>('#host')!, { markdown, spellcheckEnabled: true })
  vorna.init()
  vorna.domNode.style.height = '400px'
  marks = new SpellingMarks({
    host: vorna.domNode,
    // Asks for the drawn contents at each call, since they change as the document is edited or
    // scrolled.
    texts: () => vorna.editor.scrollPage?.drawnContents().map(({ domNode }) => domNode) ?? [],
    language: async () => 'en-US',
    check,
    choose,
  })
  await marks.begin()
}
/**
 * Highlights are ranges, and a range turns into its text. Sorting makes the result independent of
 * the order in which they were added.
 */
const marked = () => [...(CSS.highlights.get('spelling') ?? [])].map(String).sort().join(' ')

// Nothing exists before the first test, hence the optional calls. The marks stop while the editor
// they watch is still there.
beforeEach(() => {
  marks?.stop()
  vorna?.destroy()
  check.mockClear()
})

test('marks prose only, and only what is in view', async () => {
  const prose =
    '# axa\n\n**bxb** and *well-kxk* [lxl](http://x.example/x) `cxc` $mxm$ wx**ox**x [yy](http://x.example/x)xx {--xx--}{++xy++}a<br>bx\n\n| txt |\n| --- |\n| uxu |\n'
  const source = '```js\nxjs\n```\n\n$$\nxmath\n$$\n\n<div>\nxhtml\n</div>\n'
  // Sixty paragraphs in an editor 400px high keep the last word out of view.
  await open(`---\nxmeta: 1\n---\n\n${prose}\n${source}\n${'filler\n\n'.repeat(60)}xfar\n`)
  await expect.poll(marked).toBe('axa bx bxb kxk lxl ox txt uxu wx x xx yy')
  // Each call holds one argument, a list of words, so two levels are flattened to reach the words.
  expect(check.mock.calls.flat(2)).not.toContain('xfar')
})

test('spares the word that is being written, and selects a marked one for its menu', async () => {
  await open('one\n')
  const content = vorna.editor.scrollPage?.firstContentInDescendant()
  content?.setCursor(3, 3, true)
  await userEvent.keyboard(' txo')
  await expect.poll(() => check.mock.calls.flat(2)).toContain('txo')
  // The dictionary has already been asked about the word, so the missing mark is due to the caret
  // at its end.
  expect(marked()).toBe('')
  await userEvent.keyboard(' ')
  await expect.poll(marked).toBe('txo')

  // From offset 8, behind the space, two steps left lead to 6, inside the word at 4 to 7.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  vorna.domNode.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
  expect(String(document.getSelection())).toBe('txo')
  // The browser announces a new selection later, in an event of its own, and the replacement waits
  // for it.
  await new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }))
  expect(vorna.replaceCurrentWordInlineUnsafe('txo', 'two')).toBe(true)
  expect(vorna.getMarkdown().trim()).toBe('one two')
  vorna.undo()
  expect(vorna.getMarkdown().trim()).toBe('one txo')
})

test('a word that is partly bold is one word, for the dictionary and for its menu', async () => {
  await open('Sp**ex**ling\n')
  // The word spans three text nodes and gets a range in each, though the dictionary sees it whole.
  await expect.poll(marked).toBe('Sp ex ling')
  expect(check.mock.calls.flat(2)).toEqual(['Spexling'])
  vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(1, 1, true)
  vorna.domNode.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
  expect(choose).toHaveBeenLastCalledWith('Spexling')
  await new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }))
  expect(vorna.replaceCurrentWordInlineUnsafe('Spexling', 'Spelling')).toBe(true)
  // Only the x becomes an l, so the bold markers stay around the same two letters.
  expect(vorna.getMarkdown().trim()).toBe('Sp**el**ling')
})

test('the menu knows the word although the click has just shown the syntax around it', async () => {
  await open('a **txo** b\n')
  await expect.poll(marked).toBe('txo')
  // Counted with the two asterisks, offset 6 lies between the x and the o.
  vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(6, 6, true)
  vorna.domNode.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
  expect(choose).toHaveBeenLastCalledWith('txo')
  expect(String(document.getSelection())).toBe('txo')
})
