/*
 * Mounts real editors and drives the review commands through `vorna`: deciding, selecting and
 * announcing marks, exporting the document and writing comments. In the mounted texts `|` stands
 * for the caret, or a pair of them for a selection; where a test names `¦` instead, pipes can
 * belong to tables. Expected texts are compared as Markdown, mostly with the caret's place where
 * that matters.
 */
import { afterEach, expect, test } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/**
 * Two marks, not three: the initials behind the addition belong to it, while the highlight and its
 * note are one.
 */
const MARKS = 'Keep {++this++}{>>AB<<} and {==that==}{>>XY: why?<<}.'

test('marks are decided one by one, each as a step that undo takes back', () => {
  const editor = mount(`|one\n\n- ${MARKS}`)
  const { vorna } = editor
  expect(vorna.resolveCriticAtCursor('accept')).toBe(false)
  expect(vorna.selectCriticMark(2)).toBe(false)
  expect(vorna.selectCriticMark(0)).toBe(true)
  expect(editor.marked()).toBe('one\n\n- Keep {++this++}{>>AB<<}| and {==that==}{>>XY: why?<<}.')
  expect(vorna.resolveCriticAtCursor('reject')).toBe(true)
  // The blank before the rejected word goes with it, so that one is left between the neighbours.
  expect(editor.marked()).toBe('one\n\n- Keep| and {==that==}{>>XY: why?<<}.')
  const content = vorna.editor.activeContentBlock
  if (!content) throw new Error('No caret')
  // Offsets count in the item's own text, without its bullet. In `Keep and {==that==}` offset 4 is
  // a blank and 9 the brace where the mark starts; only a start is accepted.
  expect(vorna.resolveCriticInBlock(content, 4, 'accept')).toBe(false)
  expect(vorna.resolveCriticInBlock(content, 9, 'accept')).toBe(true)
  expect(editor.markdown).toBe('one\n\n- Keep and that.\n')
  expect(editor.disagreement()).toBeNull()
  vorna.undo()
  expect(editor.markdown).toBe('one\n\n- Keep and {==that==}{>>XY: why?<<}.\n')
  vorna.undo()
  expect(editor.markdown).toBe(`one\n\n- ${MARKS}\n`)

  // A button of a tool that outlives its document.
  vorna.setContent(MARKS)
  // The old content has no outermost block any more, so it is refused before its text is looked
  // at.
  expect(vorna.resolveCriticInBlock(content, 9, 'accept')).toBe(false)
  expect(editor.markdown).toBe(`${MARKS}\n`)
})

// Each row holds the text, then what accepting and what rejecting leaves. An emptied item must
// leave the rest of its list, and an emptied first block must go although no text stands before
// it.
test.each([
  ['a\n\n- b\n- {--c--}{>>AB<<}', 'a\n\n- b\n', 'a\n\n- b\n- c\n'],
  ['a\n\n## {--b--}{>>AB<<}\n\nc', 'a\n\nc\n', 'a\n\n## b\n\nc\n'],
  ['# {--a--}{>>AB<<}\n\nb', 'b\n', '# a\n\nb\n'],
])('a block of which nothing is left goes: %j', (text, accepted, rejected) => {
  for (const [decision, left] of [
    ['accept', accepted],
    ['reject', rejected],
  ] as const) {
    // Every decision needs a new editor, since the one before has already used up the marks.
    const editor = mount(text, { caret: '¦' })
    editor.vorna.resolveAllCritics(decision, 'all')
    expect(editor.markdown).toBe(left)
    expect(editor.disagreement()).toBeNull()
  }
})

test('a mark is announced when the mouse comes to it, not when it comes under the resting mouse', () => {
  const { vorna } = mount(`one|\n\n${MARKS}`)
  const announced: unknown[] = []
  vorna.eventCenter.subscribe('vorna-review-tools', (event) => announced.push(event.reference))
  const mark = vorna.domNode.querySelector('.vn-critic')
  const send = (type: string, clientX: number) =>
    mark?.dispatchEvent(new MouseEvent(type, { clientX, clientY: 5, bubbles: true }))
  // The move tells where the mouse is. An entry at the same point means that the page moved
  // beneath it; one at 6 instead of 5 means that the mouse did.
  send('mousemove', 5)
  send('mouseover', 5)
  expect(announced).toEqual([])
  send('mouseover', 6)
  expect(announced).toEqual([mark])
})

test('all marks are one step; far texts and code are no exception', () => {
  // Marks stand in a table cell, in code, and behind 900 paragraphs. The code must keep its own,
  // so just two texts change.
  const documentWith = (text: string) =>
    `| a |\n| --- |\n| ${text} |\n\n\`\`\`\n${MARKS}\n\`\`\`\n\n${'word\n\n'.repeat(900)}${text}\n`
  const editor = mount(documentWith(MARKS), { caret: '¦' })
  const { vorna } = editor
  const before = editor.markdown
  expect(vorna.resolveAllCritics('accept', 'changes')).toBe(2)
  expect(vorna.resolveAllCritics('accept', 'changes')).toBe(0)
  // The expected text passes through an editor too, so that both tables are written out in the
  // same way.
  const after = mount(documentWith('Keep this and {==that==}{>>XY: why?<<}.'), { caret: '¦' })
  expect(editor.markdown).toBe(after.markdown)
  expect(editor.disagreement()).toBeNull()
  // Had the second call, which changed nothing, left a step of its own, this would take back only
  // that one.
  vorna.undo()
  expect(editor.markdown).toBe(before)
  vorna.undo()
  expect(editor.markdown).toBe(before)
})

test('the document for another program numbers its comments, and stays as it is here', () => {
  const text = `# {==a==}{>>AB: b<<}\n\n| {>>c<<} |\n| --- |\n\n\`\`\`\n${MARKS}\n\`\`\`\n`
  const { vorna } = mount(text, { caret: '¦' })
  const before = vorna.getMarkdown()
  const tracked = vorna.getMarkdownForExport('tracked')
  // The highlight with its note counts as one comment, the bare note in the table as the next;
  // those in the code get no number.
  expect(tracked.match(/comment-start id="\d"/g)).toEqual(['comment-start id="0"', 'comment-start id="1"'])
  expect(tracked).toContain(MARKS)
  expect(vorna.getMarkdownForExport('accept-all')).toMatch(/^# a\n/)
  expect(vorna.getMarkdown()).toBe(before)
  // An export must work beside the document: neither its text nor its undo history may show a
  // trace.
  expect(vorna.editor.history.canUndo).toBe(false)
})

test('another program reads a formula between backticks, and no tag that is not seen here', () => {
  const { vorna } = mount('|\n\n```math\nx\n```\n\n<my-tag>\n<b>bold</b>\n</my-tag>', {
    isGitlabCompatibilityEnabled: true,
  })
  expect(vorna.getMarkdownForExport('accept-all')).toMatch(/^\$\$\nx\n\$\$\n+<b>bold<\/b>\n+$/)
})

test('another program finds pictures in the place of drawings, whose words nobody reads', () => {
  const drawing = '<svg><title>a</title><path d="M0"/></svg>'
  const { vorna } = mount(`b ${drawing} \`<svg></svg>\`|\n\n<div>\n${drawing}\n</div>\n`)
  const text = vorna.getMarkdownForExport('accept-all')
  // Quotes within a drawing are encoded, so the pattern cannot run past the end of the attribute.
  // The two found are the one in the line and the one in the `div`; the one in code stays text.
  const pictures = text.match(/<img src="data:image\/svg\+xml,[^"]*%3Cpath%20d%3D%22M0%22%2F%3E%3C%2Fsvg%3E">/g)
  expect(pictures).toHaveLength(2)
  // With the pictures taken out, no word of a title may be left over.
  expect(text.replace(/<img[^>]*>/g, '')).toBe('b  `<svg></svg>`\n\n<div>  </div>\n')
})

test('another program finds neither signs nor lines in HTML', () => {
  const { vorna } = mount('|\n\n<p title="*a*">\n  >> b *c*\n  <i>- d</i>\n</p>\n\n<pre>\n*e*\n</pre>\n')
  // Signs in the running text of HTML are escaped and its lines joined by blanks, but attributes
  // and `pre` stay as they were.
  const text = '<p title="*a*"> \\>\\> b \\*c\\* <i>\\- d</i> </p>\n\n<pre>\n*e*\n</pre>\n'
  expect(vorna.getMarkdownForExport('accept-all').trimStart()).toBe(text)
})

test('what is no tag here reaches another program as text', () => {
  const text = '`<i>` <output file> <b>bold</b> a<b <my-tag>x</my-tag> **<T>** <https://a.b> <br> <small>c'
  const { vorna } = mount(text, { caret: '¦' })
  // The pattern puts a backslash before `<output`, `<T` and the `<b` that another `<` follows; the
  // complete `<b>` is left alone.
  expect(vorna.getMarkdownForExport('accept-all').trim()).toBe(text.replace(/<(?=output|b <|T)/g, '\\<'))
  // Signs that are escaped already must not get a second backslash, in a table cell either.
  const escaped = 'a \\<pre> **\\<b>**\n\n| \\<div> |\n| ------ |\n'
  expect(mount(escaped, { caret: '¦' }).vorna.getMarkdownForExport('accept-all')).toBe(escaped)
})

test('a link within the document names its place as that is called', () => {
  const { vorna } = mount('[a](#%C3%BCber-UNS) <a name="X" href="#gone">b</a> [c](#x)|\n\n# Über uns\n')
  // `%C3%BCber-UNS` is decoded and takes the heading's spelling, `x` takes that of the anchor `X`,
  // and `gone`, which leads nowhere, stays.
  const text = '[a](#über-uns) <a name="X" href="#gone">b</a> [c](#X)\n\n# Über uns\n'
  expect(vorna.getMarkdownForExport('accept-all')).toBe(text)
})

// Each row holds a title, the text and its export. Escapes go only where a sign could be misread:
// `2019.` at the start of a line gets one, `2.` within code does not. Empty HTML comments keep
// neighbouring lists apart, and end a word part in underscores before the next letter.
test.each([
  ['backticks without a partner', 'The ``-style with `cm-`', 'The \\`\\`-style with `cm-`'],
  [
    'a backslash before a blank',
    'On C:\\ is **D:\\ too**, not `E:\\ x` nor $a\\ b$\\\nin F:\\',
    'On C:\\\\ is **D:\\\\ too**, not `E:\\ x` nor $a\\ b$\\\nin F:\\\\',
  ],
  [
    'lines that begin with a number',
    'In\n2019. It\n\n- on\n  8.\n\n(a) x `b\n2. c`',
    'In\n2019\\. It\n\n- on\n  8\\.\n\n(a\\) x `b\n2. c`',
  ],
  [
    'signs without a partner',
    '~/.*rc or ~/.*profile, {~~a~>b~~} a_b **c*',
    '\\~/.\\*rc or \\~/.\\*profile, b a\\_b \\**c*',
  ],
  ['code with a title', '```js title="a b"\n# c\n```\n\n```{.c++ .d}\n```', '```js\n# c\n```\n\n```c++\n\n```'],
  ['names of links', '[a_b] [c][*d*] a_b\n\n[a_b]: /e\n[*d*]: /f', '[a_b] [c][*d*] a\\_b\n\n[a_b]: /e\n[*d*]: /f'],
  ['lists with other bullets', '* a\n\n- b\n\n* [ ] c', '* a\n\n<!-- -->\n\n- b\n\n<!-- -->\n\n* [ ] c'],
  ['slanted parts of words', '_가_를 __가__를 _a_ *가*를', '_가_<!-- -->를 __가__<!-- -->를 _a_ *가*를'],
])('another program reads %s as they are', (_, text, expected) => {
  expect(mount(text, { caret: '¦' }).vorna.getMarkdownForExport('accept-all')).toBe(`${expected}\n`)
})

// A note goes behind the selected words. A caret before `# ` is moved behind it, from offset 0 to
// 2, and of a selection over two blocks only the end in the last one counts.
test.each([
  ['The |court| held', 'The {==court==}{>>AB: x|<<} held'],
  ['|# Title', '# {>>AB: x|<<}Title'],
  ['o|ne\n\ntw|o', 'one\n\ntw{>>AB: x|<<}o'],
])('a comment on %s', async (before, after) => {
  const editor = mount(before)
  // A digit is no initial, so nothing is written; `ab` is taken and becomes `AB`.
  expect(editor.vorna.addComment('a1')).toBe(false)
  expect(editor.vorna.addComment('ab')).toBe(true)
  await editor.press('x')
  expect(editor.marked()).toBe(after)
  // Enter ends the note, and leaves the sentence whole.
  await editor.press('{Enter}y')
  expect(editor.marked()).toBe(after.replace('|<<}', '<<}y|'))
  expect(editor.disagreement()).toBeNull()
})

// The closing sign is broken up by a blank, and in suggest mode the typed signs are not marked as
// an addition within the note.
test.each([null, 'AB'])('what would end a note stays in it, written by %s', async (reviewer) => {
  const editor = mount('a{>>AB: |x<<} b')
  editor.vorna.setSuggestMode(reviewer)
  await editor.press('<<}')
  expect(editor.marked()).toBe('a{>>AB: << }|x<<} b')
  expect(editor.disagreement()).toBeNull()
})

test('a table row has its room again when all is rejected', async () => {
  const editor = mount('| a       | b     |\n| ------- | ----- |\n| one ¦two¦ |       |\n', { caret: '¦' })
  // `markdown` is the text as it is now; `editor.markdown` is read anew each time.
  const { markdown, vorna } = editor
  vorna.setSuggestMode('AB')
  await editor.press('x')
  // Makes sure that the typing changed something, or the comparison after the rejection would
  // prove nothing.
  expect(editor.markdown).not.toBe(markdown)
  vorna.resolveAllCritics('reject', 'all')
  expect(editor.markdown).toBe(markdown)
})
