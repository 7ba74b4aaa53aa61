/*
 * Drives a mounted editor through its public search, find and replace calls and checks three
 * things: the drawn marks, the markdown, and where the caret or selection ends up. Most tests
 * mount a text, search it, replace in it and compare the whole markdown, so an unwanted change
 * elsewhere in the text fails too. The editor keeps the search between calls: find and replace act
 * on the last search, and a search for an empty text ends it. Many tests also ask disagreement()
 * after an edit, which has to be null. One test reads patterns that would run without end, and two
 * work on thousands of matches.
 */
import { afterEach, expect, test } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/**
 * Gives the words of the marked elements in document order. The active match has the class
 * vn-highlight and the other matches vn-selection, so the two lists together show which match is
 * active.
 */
const marks = (editor: ReturnType<typeof mount>, name: string) =>
  [...editor.vorna.domNode.querySelectorAll(`.${name}`)].map((element) => element.textContent)

// The last column is the number of matches. Case is ignored unless asked for, so "apple" is found
// three times in the first row. A whole word may end in signs: "C++" counts, but not in "C++17",
// where a digit follows. A broken pattern such as "(" finds nothing instead of throwing, and "x*"
// gives only "xx" and "x", since matches of no length are left out.
test.each([
  ['apple', {}, 'apple banana Apple cherry apple', 3],
  ['apple', { isCaseSensitive: true }, 'apple banana Apple', 1],
  ['cat', { isWholeWord: true }, 'a cat in a category', 1],
  ['über', { isWholeWord: true }, 'über überall, kurz darüber', 1],
  ['C++', { isWholeWord: true }, 'in C++ and C++17', 1],
  ['a.c', {}, 'abc a.c', 1],
  ['{[(\\$)]}', {}, 'x {[(\\$)]} y', 1],
  ['(', { isRegexp: true }, 'a ( b', 0],
  ['ap(ple|ricot)', { isRegexp: true }, 'apple apricot', 2],
  ['x*', { isRegexp: true }, 'a xx b x', 2],
  ['**', {}, 'a **bold** word', 2],
])('%j with %j in %j', (value, options, text, count) => {
  expect(mount(text).vorna.search(value, options).matches).toHaveLength(count)
})

test('marks every match, moves the active one round, and leaves it selected', () => {
  const editor = mount('apple banana apple\n\n- apple')
  const search = editor.vorna.search('apple')
  expect([marks(editor, 'vn-highlight'), marks(editor, 'vn-selection')]).toEqual([['apple'], ['apple', 'apple']])
  // Each call moves the one active match, so the order matters: from 0 it goes to 1, to 2, round
  // to 0, and back round to 2. That last match is the one in the list, which is why the selection
  // is expected there at the end.
  expect(['next', 'next', 'next', 'prev'].map((way) => editor.vorna.find(way as 'next').index)).toEqual([1, 2, 0, 2])
  editor.vorna.search('', { selectHighlight: true })
  // The object that the first search returned is read again here. It is empty by now, so a result
  // that is kept follows the later searches.
  expect([marks(editor, 'vn-highlight'), search.matches]).toEqual([[], []])
  expect(editor.marked()).toBe('apple banana apple\n\n- |apple|')
})

// With "cat" the second match is active and becomes the selection when the search ends. With
// "horse" there is no match to select, so the caret has to be behind "dog" as before. The focus is
// in another field meanwhile, as it is when somebody types into a search box.
test.each([
  ['cat', 'dog\n\ncat |cat|'],
  ['horse', 'dog|\n\ncat cat'],
])('stays at its match when all is drawn anew, and the caret at its words: %s', (value, marked) => {
  const editor = mount('dog|\n\ncat cat')
  const { vorna } = editor
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  vorna.search(value)
  vorna.find('next')
  const before = marks(editor, 'vn-highlight')
  vorna.setOptions({ mermaidTheme: 'dark' }, true)
  // Both matches read "cat", so this only shows that one is still active. That it is the second is
  // shown by the selection below.
  expect(marks(editor, 'vn-highlight')).toEqual(before)
  vorna.search('', { selectHighlight: true })
  vorna.focus()
  expect(editor.marked()).toBe(marked)
  field.remove()
})

test('a match in the source of a drawing can be seen at once, also when it is the only one left', () => {
  const { vorna } = mount('a cat\n\n```mermaid\ngraph TD\n  cat --> dog\n```')
  // Without a pre element this would be true, as undefined is not 0. The check for false further
  // down therefore also proves that the source is there, only without a width.
  const isSeen = () => vorna.domNode.querySelector<HTMLElement>('.vn-diagram-block pre')?.offsetWidth !== 0
  vorna.search('cat')
  expect(isSeen()).toBe(false)
  // Only the "cat" of the paragraph is replaced. The one in the source is then the only match left
  // and becomes the active one, which has to open the source.
  vorna.replace('horse', { isSingle: false })
  expect(isSeen()).toBe(true)
})

test('replaces one, then the next, then all; each is one step', () => {
  const editor = mount('# cat\n\ncat cat\n\n- cat')
  editor.vorna.search('cat')
  // The index stays 0 because the replaced match is gone from the list and the next one has moved
  // up into its place.
  expect(editor.vorna.replace('dog').index).toBe(0)
  expect(editor.markdown).toBe('# dog\n\ncat cat\n\n- cat\n')
  // Without isRegexp the replacement is plain text, so "$&" is written as it stands and not filled
  // with the match. All three go in one step, which the first undo takes back at once.
  expect(editor.vorna.replace('$&', { isSingle: false }).matches).toHaveLength(0)
  expect(editor.markdown).toBe('# dog\n\n$& $&\n\n- $&\n')
  expect(editor.disagreement()).toBeNull()
  editor.vorna.undo()
  expect(editor.marked()).toBe('# dog\n\n|cat| cat\n\n- cat')
  editor.vorna.undo()
  expect(editor.markdown).toBe('# cat\n\ncat cat\n\n- cat\n')
})

// "cats" holds "cat", so a replaced place still matches. The index has to move on, to 1 and then
// 2; if it stayed at 0, the second call would make "catss" of the first word.
test('goes on behind what it has written, though that holds the searched text', () => {
  const editor = mount('cat cat cat')
  editor.vorna.search('cat')
  for (const index of [1, 2]) expect(editor.vorna.replace('cats').index).toBe(index)
  expect(editor.markdown).toBe('cats cats cat\n')
})

test('expands groups for each match, and leaves a heading its marker', () => {
  const editor = mount('## Ann Lee, Bo Kim')
  editor.vorna.search('(\\w+) (\\w+)', { isRegexp: true })
  // As a pattern, "$2" and "$1" are filled for each match: "Ann Lee" gives "Lee" and "Ann", "Bo
  // Kim" gives "Kim" and "Bo". A "$1" behind a backslash stays as it is, and so does "$7", as
  // there is no seventh group.
  editor.vorna.replace('$2 \\$1 $1$7', { isSingle: false, isRegexp: true })
  expect(editor.markdown).toBe('## Lee \\$1 Ann$7, Kim \\$1 Bo$7\n')
  editor.vorna.search('#')
  editor.vorna.replace('x', { isSingle: false })
  expect(editor.markdown).toContain('## Lee')
})

test('never writes at offsets of an older text', async () => {
  const editor = mount('|cat cat')
  editor.vorna.search('cat')
  // Typing moves both matches two places on, from 0 and 4 to 2 and 6. A replacement at the old
  // offset 0 would write over "a " and part of the first "cat".
  await editor.press('a ')
  editor.vorna.replace('dog')
  expect(editor.markdown).toBe('a dog cat\n')
  editor.vorna.replaceContent('other cat text')
  editor.vorna.replace('dog', { isSingle: false })
  expect(editor.markdown).toBe('other dog text\n')
  expect(editor.disagreement()).toBeNull()
})

test('code has the language that was put in', () => {
  const editor = mount('```js\na\n```')
  editor.vorna.search('js')
  editor.vorna.replace('ts')
  expect(editor.markdown).toBe('```ts\na\n```\n')
  expect(editor.disagreement()).toBeNull()
})

test('a text that becomes another block is one', () => {
  const editor = mount('foo bar\n\ntext')
  editor.vorna.search('foo')
  // The marker turns the start of the paragraph into a list item. No markdown is expected here,
  // only that disagreement() finds nothing after the change of block.
  editor.vorna.replace('- foo')
  expect(editor.disagreement()).toBeNull()
})

test('the caret stays with its words while others before them are replaced', () => {
  const editor = mount('a cat, a cat and a d|og, a cat')
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  editor.vorna.search('cat')
  // Each replacement makes the text two letters longer. Two of them lie before the caret, so its
  // offset has to grow by four to stay between "d" and "og"; the third lies behind it and must not
  // count.
  editor.vorna.replace('horse', { isSingle: false })
  field.remove()
  editor.vorna.focus()
  expect(editor.marked()).toBe('a horse, a horse and a d|og, a horse')
})

test('thousands of matches around the caret take no longer each than a few do', () => {
  // Measures the replacement alone, without mounting and searching, and checks the text so that a
  // fast but wrong result does not pass.
  const timeOf = (count: number) => {
    const editor = mount(`${'word some text '.repeat(count)}e|nd`)
    editor.vorna.search('word')
    const start = performance.now()
    editor.vorna.replace('w', { isSingle: false })
    const time = performance.now() - start
    expect(editor.markdown).toBe(`${'w some text '.repeat(count)}end\n`)
    return time
  }
  const few = Array.from({ length: 10 }, () => timeOf(2000))
  // Ten runs of 2000 replace as many matches as one run of 20,000. If each match costs the same,
  // both sides take about equally long, and the factor of five leaves room for noise. If the cost
  // grew with the square of the count, the long run would take about ten times the sum and fail.
  expect(timeOf(20_000)).toBeLessThan(5 * few.reduce((sum, time) => sum + time))
})

test('finds and replaces in a long document, far from the window too', () => {
  const editor = mount(Array.from({ length: 5000 }, (_, i) => `Paragraph ${i} has a needle and a needle.`).join('\n\n'))
  expect(editor.vorna.search('needle').matches).toHaveLength(10_000)
  // From the first match "prev" goes round to the last one, at the far end of the document. Its
  // mark has to be drawn there, though that place was not in the window before.
  editor.vorna.find('prev')
  expect(marks(editor, 'vn-highlight')).toEqual(['needle'])
  editor.vorna.replace('pin', { isSingle: false })
  expect(editor.markdown.match(/pin/g)).toHaveLength(10_000)
  editor.vorna.undo()
  expect(editor.markdown.match(/needle/g)).toHaveLength(10_000)
})

/**
 * One word in places where it is read, such as plain text, the words of links, code and a table
 * cell, and in places where it is not, such as addresses, titles, labels, formulas, attributes and
 * comments.
 */
const LINKED = [
  'A colour, a [colour](http://x.org/colour "colour") and http://x.org/colour, ![colour](colour.png)',
  'Words: [colour], [colour][], [a colour][colour], $colour$, <i class="colour">colour</i>, \\colour',
  '[colour]: http://x.org/colour',
  '| colour |\n| ------ |\n| `colour` |',
  '$$\ncolour\n$$',
  '<div class="colour">colour <!-- colour --></div>',
].join('\n\n')

// Links that use their own words as the label need care: "[colour]" and "[colour][]" both become
// "[color][colour]", so that they still find their definition. The table is padded anew to its
// widest cell, `color` with its backticks, which is seven wide.
test('replaces the words that show everywhere, and leaves every link where it leads', () => {
  const editor = mount(LINKED, { caret: '¦' })
  editor.vorna.search('colour')
  editor.vorna.replace('color', { isSingle: false })
  expect(editor.markdown).toBe(
    `${[
      'A color, a [color](http://x.org/colour "colour") and http://x.org/colour, ![colour](colour.png)',
      'Words: [color][colour], [color][colour], [a color][colour], $colour$, <i class="colour">color</i>, \\color',
      '[colour]: http://x.org/colour',
      '| color   |\n| ------- |\n| `color` |',
      '$$\ncolour\n$$',
      '<div class="colour">color <!-- colour --></div>',
    ].join('\n\n')}\n`,
  )
  expect(editor.disagreement()).toBeNull()
  editor.vorna.undo()
  // Compared with what a new editor makes of the same text, not with LINKED itself, because the
  // table is not padded there.
  expect(editor.markdown).toBe(mount(LINKED, { caret: '¦' }).markdown)
  expect(editor.disagreement()).toBeNull()
})

/**
 * Holds "(" three times, the straight quote twice and "<" once. These are the numbers that the
 * table of the next but one test expects as left.
 */
const LINKS = 'See [one](http://a.org "first"), [two](b.md), ![three](c.png) and <http://d.org>'

test('the syntax around the active match opens', () => {
  const editor = mount('[a](http://one.org) ![b](two.png) $three$ :smile: <i title="five">c</i> [d][six]\n\n[six]: x')
  for (const hidden of ['one', 'two', 'three', 'smile', 'five', 'six']) {
    editor.vorna.search(hidden)
    const mark = editor.vorna.domNode.querySelector('.vn-highlight')
    // The mark must exist and have no hidden element around it. If there were no mark, closest
    // would give undefined and not null, so the comparison fails then too.
    expect([hidden, mark?.textContent, mark?.closest('.vn-hide')]).toEqual([hidden, hidden, null])
    expect(editor.disagreement()).toBeNull()
  }
})

test('all addresses change once somebody has gone to one', () => {
  const editor = mount('An old [link](http://old.org), an old [one](http://old.org)')
  editor.vorna.search('old')
  // The second match is in the address of the first link. Going there is what makes the next
  // replacement reach addresses; without this step they stay, as the test with "colour" shows.
  editor.vorna.find('next')
  editor.vorna.replace('new', { isSingle: false })
  expect(editor.markdown).toBe('An new [link](http://new.org), an new [one](http://new.org)\n')
  editor.vorna.search('http://new.org')
  // No step is needed here: the text stands in addresses only, so the match that is active from
  // the start is already in one.
  editor.vorna.replace('https://x.org', { isSingle: false })
  expect(editor.markdown).toBe('An new [link](https://x.org), an new [one](https://x.org)\n')
})

test('a note has its new label in all places, and never one that is taken', () => {
  const editor = mount('One[^a] two[^b] a[^a]\n\n> x[^a]\n\n[^a]: A note.\n\n[^b]: Another.', { footnote: true })
  editor.vorna.search('a')
  // The first "a" is the label in "One[^a]". Even a single replacement renames all three
  // references and the definition together, or some would lose their note, while the plain word
  // "a" stays.
  editor.vorna.replace('c')
  expect(editor.markdown).toBe('One[^c] two[^b] a[^c]\n\n> x[^c]\n\n[^c]: A note.\n\n[^b]: Another.\n')
  expect(editor.disagreement()).toBeNull()
  editor.vorna.search('c')
  editor.vorna.replace('b', { isSingle: false })
  expect(editor.markdown).toContain('One[^c] two[^b] a[^c]')
  // One undo leads back to "[^a]". The replacement with the taken label "b" changed nothing, so it
  // left no step of its own to undo.
  editor.vorna.undo()
  expect(editor.markdown).toContain('[^a]: A note.')
  expect(editor.disagreement()).toBeNull()
})

test.each([
  // The brackets and quotes of a link stay, unless all of it goes, or they stand in the new text too.
  ['(', '[', false, LINKS, 3],
  ['"', '“', false, LINKS, 2],
  ['<', '&lt;', false, LINKS, 1],
  ['](http://a', '](http://z', false, LINKS.replace('](http://a', '](http://z'), 0],
  ['!?\\[([^\\]]*)\\]\\([^)]*\\)', '$1', true, 'See one, two, three and <http://d.org>', 0],
])('a link stays one: %j → %j', (value, replacement, isRegexp, expected, left) => {
  const editor = mount(LINKS)
  const search = editor.vorna.search(value, { isRegexp })
  editor.vorna.replace(replacement, { isSingle: false, isRegexp })
  expect([editor.markdown, search.leftHidden]).toEqual([`${expected}\n`, left])
  expect(editor.disagreement()).toBeNull()
})

// The result should read as it looked, so the syntax is adapted where the plain replacement would
// break it. "(x)" between letters cannot be bold with asterisks and gets a strong tag; code that
// now holds a backtick is fenced by two; a blank at the end of bold words moves out of them; a
// blank stays between two formulas. An asterisk is escaped where it could begin a format, and left
// alone in "3 * 4 * 5".
test.each([
  ['**foo** and **bar**', ' and ', '', '**foobar**'],
  ['a **foo** b', 'foo', '', 'a  b'],
  ['a **foo** b', 'foo', 'x ', 'a **x**  b'],
  ['a**foo**b', 'foo', '(x)', 'a<strong>(x)</strong>b'],
  ['a `foo` b', 'foo', 'x`y', 'a ``x`y`` b'],
  ['a $x$ and $y$ b', ' and ', '', 'a $x$ $y$ b'],
  // What was moved meanwhile is left for the next time, and nothing is written over its neighbours.
  ['*foo*foo*foo*', 'foo', 'b*r', '<em>foo</em>b*r<em>b*r</em>'],
  ['a [foo](x.org) b', 'foo', '', 'a  b'],
  // Signs among words stay signs.
  ['one xtwox three x 4', 'x', '*', 'one \\*two\\* three \\* 4'],
  ['3 x 4 x 5', 'x', '*', '3 * 4 * 5'],
  ['a foo b foo', 'foo', '**bar**', 'a **bar** b **bar**'],
  // Who searches for syntax means it.
  ['a **foo** b', '**', '__', 'a __foo__ b'],
  ['one\ntwo\nthree', 'two', '', 'one\n\nthree'],
])('%j reads as it is shown with %j as %j', (text, value, replacement, expected) => {
  const editor = mount(text)
  editor.vorna.search(value)
  editor.vorna.replace(replacement, { isSingle: false })
  expect(editor.markdown).toBe(`${expected}\n`)
  expect(editor.disagreement()).toBeNull()
})

test('what a replacement leaves alone is told', () => {
  const editor = mount('A note[^a], $a$ <!-- a -->\n\n[^a]: A note.\n\n[^b]: B.', { footnote: true })
  // The result is kept and read after the replacement, since leftHidden tells what that
  // replacement passed over. Here only the two words "A" have changed.
  const search = editor.vorna.search('a')
  editor.vorna.replace('b', { isSingle: false })
  expect([editor.markdown, search.leftHidden]).toEqual(['b note[^a], $a$ <!-- a -->\n\n[^a]: b note.\n\n[^b]: B.\n', 3])
})

test('a picture that a text holds itself keeps its data', () => {
  const text = `One ![a png](data:image/png;base64,${'iVBORw0K'.repeat(400)}) two`
  const editor = mount(text)
  for (const value of ['png', 'data', ';', 'AA', '0', '=']) {
    editor.vorna.search(value)
    editor.vorna.find('next')
    // Tries the single replacement first, then all at once. Neither may touch the picture, though
    // find has gone to a match before, which in other links opens the address to changes.
    for (const isSingle of [true, false]) editor.vorna.replace('x', { isSingle })
    expect(editor.markdown).toBe(`${text}\n`)
  }
  // This pattern takes everything from "data:" up to the closing bracket. As the whole address
  // goes and not a part of it, the replacement is allowed.
  editor.vorna.search('data:[^)]*', { isRegexp: true })
  editor.vorna.replace('a.png', { isSingle: false, isRegexp: true })
  expect(editor.markdown).toBe('One ![a png](a.png) two\n')
})

test('two blanks that break a line stay', () => {
  const editor = mount('one  two  \nthree')
  // The pair of blanks between the words is replaced. The pair before the line break is what makes
  // it a break, so it stays.
  editor.vorna.search('  ')
  editor.vorna.replace(' ', { isSingle: false })
  expect(editor.markdown).toBe('one two  \nthree\n')
})

// Nested repeats such as "(a+)+" can divide 40 letters in a vast number of ways, all of which are
// tried when the end does not fit. read() answers false for such a pattern, and a search for it
// afterwards finds nothing instead of hanging. The second pattern ends well, as the "!" it wants
// is there.
test('a pattern that has no end is ended, also behind a replacement', async () => {
  const editor = mount(`${'a'.repeat(40)}!\n\n\`\`\`\n${'word \n\n'.repeat(20)}\n\`\`\``)
  const search = editor.vorna.editor.searchModule
  const options = { isRegexp: true }
  expect(await search.read('(\\w+\\s*)+\\?', options)).toBe(false)
  expect(search.search('(\\w+\\s*)+\\?', options).matches).toEqual([])
  expect(await search.read('^(a+)+!$', options)).toBe(true)
  expect(search.search('^(a+)+!$', options).matches).toHaveLength(1)
  // The third argument is the replacement. It would turn the "!" into "?", and on that new text
  // the same pattern no longer fits and has no end, so the answer is now false.
  expect(await search.read('^(a+)+!$', options, '$1?')).toBe(false)
})

test('scrolls a wide table to the active match', () => {
  const row = (word: string) => `| ${Array.from({ length: 14 }, (_, index) => `${word}number${index}`).join(' | ')} |`
  // The second row is built like the others and then stripped of "number0" and so on, which leaves
  // "---" in each column. The caret sign is "^" because "|" divides the cells.
  const editor = mount([row('column'), row('---').replace(/[a-z]+\d+/g, ''), row('cell')].join('\n'), { caret: '^' })
  // The first word lies far to the right, the second at the very left, so the table has to scroll
  // there and back.
  for (const word of ['cellnumber12', 'cellnumber0']) {
    editor.vorna.search(word)
    const match = editor.vorna.domNode.querySelector('.vn-highlight')?.getBoundingClientRect()
    const table = editor.vorna.domNode.querySelector('.vn-table')?.getBoundingClientRect()
    // NaN stands in for a missing table, since no comparison with it holds and the test fails.
    expect(match?.left).toBeGreaterThanOrEqual(table?.left ?? Number.NaN)
    expect(match?.right).toBeLessThanOrEqual(table?.right ?? Number.NaN)
  }
})
