import { afterEach, describe, expect, test } from 'vitest'
import { mount, unmountAll } from '../../../test/support/editor'

afterEach(unmountAll)

/** Runs a command, then takes it back and does it again: all three must hold together. */
function run(text: string, command: (vorna: ReturnType<typeof mount>['vorna']) => void): string {
  const editor = mount(text)
  const before = editor.markdown
  command(editor.vorna)
  const marked = editor.marked()
  expect(editor.disagreement()).toBeNull()
  const after = editor.markdown
  editor.vorna.undo()
  expect(editor.markdown).toBe(before)
  expect(editor.disagreement()).toBeNull()
  editor.vorna.redo()
  expect(editor.markdown).toBe(after)
  return marked
}

const paragraph: Array<[word: string, before: string, after: string]> = [
  ['heading 1', 'hel|lo', '# hel|lo'],
  ['heading 1', '# hel|lo', 'hel|lo'],
  ['heading 2', '# hel|lo', '## hel|lo'],
  ['heading 2', 'first li|ne\nsecond', '## first li|ne\n\nsecond'],
  ['heading 2', 'first line\nsec|ond', '## first line\n\nsec|ond'],
  ['heading 2', 'te|xt\n===', '## te|xt'],
  ['heading 1', 'te|xt\n===', 'te|xt'],
  ['upgrade heading', 'te|xt', '###### te|xt'],
  ['upgrade heading', '# te|xt', '# te|xt'],
  ['degrade heading', '> - ## te|xt', '> - ### te|xt'],
  ['degrade heading', '###### te|xt', 'te|xt'],
  ['degrade heading', 'te|xt', 'te|xt'],
  ['degrade heading', '- te|xt', '- te|xt'],
  ['ul-bullet', 'te|xt', '- te|xt'],
  ['ul-bullet', '- te|xt', 'te|xt'],
  ['ul-bullet', '- a\n\n- b\n\nte|xt', '- a\n\n- b\n\n- te|xt'],
  ['ul-bullet', '- a\n  - b|\n- c', 'a\n\nb|\n\nc'],
  ['ol-order', '- a\n- b\n- c|', '1. a\n2. b\n3. c|'],
  ['ul-task', '1. a|\n2. b', '- [ ] a|\n- [ ] b'],
  ['ul-bullet', '- [ ] 1. a|', '- 1\\. a|'],
  ['ol-order', '1. a\n   - b|', 'a\n\n- b|'],
  ['loose-list-item', '- a\n- b|', '- a\n\n- b|'],
  ['loose-list-item', '- a\n\n- b|', '- a\n- b|'],
  ['loose-list-item', '> - a\n> - b|', '> - a\n>\n> - b|'],
  ['blockquote', 'te|xt', '> te|xt'],
  ['blockquote', '> > te|xt', 'te|xt'],
  ['blockquote', '# te|xt', '# text\n\n> |'],
  ['paragraph', '- # te|xt', '- te|xt'],
  ['reset-to-paragraph', '- a\n- b|\n\nc', 'a\n\nb|\n\nc'],
  ['reset-to-paragraph', '| a| |\n|---|\n| b |', '| a| |\n| --- |\n| b |'],
  ['hr', '|', '---\n\n|'],
  ['mathblock', '|', '$$\n|\n$$'],
  ['pre', '```js\nco|de\n```', 'co|de'],
  ['pre', 'text\n\n```js\nco|de\n```', 'text\n\nco|de'],
  ['loose-list-item', '- a\n\n  ---\n\n- b|', '- a\n\n  ---\n\n- b|'],
  ['nonsense', 'te|xt', 'te|xt'],
]

test.each(paragraph)('the word "%s" turns %j into %j', (word, before, after) => {
  const text = before.startsWith('| a|') ? before.replace('a|', 'a¦') : before
  if (text !== before) {
    const editor = mount(text, { caret: '¦' })
    editor.vorna.updateParagraph(word)
    expect(editor.markdown.replace(/ +/g, ' ')).toBe('| a |\n| --- |\n| b |\n')
    return
  }
  expect(run(text, (vorna) => vorna.updateParagraph(word))).toBe(after)
})

describe('several blocks', () => {
  test('become items of one list, and are selected', () => {
    const wrapped = run('# a|a\n\nbb\n\nc|c', (vorna) => vorna.updateParagraph('ul-bullet'))
    expect(wrapped).toBe('- |# aa\n\n- bb\n\n- cc|')
  })

  test('become one quote or one block of code, below the front matter', () => {
    const text = '---\na: 1\n---\n\na|a\n\nbb|'
    expect(run(text, (vorna) => vorna.updateParagraph('blockquote'))).toContain('> |aa\n>\n> bb|')
    const code = mount(text)
    code.vorna.updateParagraph('pre')
    expect(code.markdown).toBe('---\na: 1\n---\n\n```\naa\n\nbb\n```\n')
  })

  test('take a format each on its own', () => {
    expect(run('one t|wo\n\n```\ncode\n```\n\nth|ree four', (vorna) => vorna.format('strong'))).toBe(
      'one t**|wo**\n\n```\ncode\n```\n\n**th|**ree four',
    )
    expect(run('> one t|wo\n>\n> th|ree', (vorna) => vorna.format('link'))).toBe('> one t|wo\n>\n> th|ree')
    // Those that have it keep it until all do.
    expect(run('**o|ne**\n\ntwo|', (vorna) => vorna.format('strong'))).toBe('**o|ne**\n\n**two|**')
    expect(run('**o|ne**\n\n**two|**', (vorna) => vorna.format('strong'))).toBe('**o**|ne\n\ntwo|')
    expect(run('**|one**\n\n---\n\n**two|**', (vorna) => vorna.format('strong'))).toBe('|one\n\n---\n\ntwo|')
  })
})

test('a new block takes the place of the line that was begun for it', async () => {
  const editor = mount('- a|')
  await editor.press('{Shift>}{Enter}{/Shift}')
  editor.vorna.updateParagraph('mathblock')
  await editor.press('b')
  expect(editor.marked()).toBe('- a\n\n  $$\n  b|\n  $$')
})

test('a selection inside one list is acted on, though the caret was elsewhere before', () => {
  expect(run('a\n\n- b|b\n- c|c\n- d', (vorna) => vorna.updateParagraph('ol-order'))).toBe('a\n\n1. b|b\n2. c|c\n3. d')
})

test.each([
  ['strong', '--|-', '--|-'],
  ['strong', 'a |word |here', 'a **|word|** here'],
  ['strong', 'a **|word|** here', 'a |word| here'],
  ['em', '|## wo|rd', '## *|wo|*rd'],
  ['strong', '## |word', '## **|**word'],
  ['strong', '#| word', '#| word'],
])('the format "%s" turns %j into %j', (type, before, after) => {
  expect(run(before, (vorna) => vorna.format(type))).toBe(after)
})

test.each([
  ['a |b *c| d* e', 'a **|b** ***c|** d* e'],
  ['a |b| c', 'a **|b|** c'],
])('what a second press would take off is told to menus: %j', (before, after) => {
  const editor = mount(before)
  let formats: string[] = []
  editor.vorna.on('selection-change', (change) => {
    formats = 'formats' in change ? change.formats.map(({ type }) => type) : []
  })
  editor.vorna.format('strong')
  expect(editor.marked()).toBe(after)
  expect(formats).toContain('strong')
  expect(formats).not.toContain('em')
  editor.vorna.format('strong')
  expect(editor.marked()).toBe(before)
})

test.each<[string, string, (vorna: ReturnType<typeof mount>['vorna']) => void]>([
  ['a\n\nb|b', '|a', (vorna) => vorna.deleteParagraph()],
  ['b|b', '|', (vorna) => vorna.deleteParagraph()],
  ['# a\n\nb|', '# |a', (vorna) => vorna.deleteParagraph()],
  ['# a|', '# a\n\n# |a', (vorna) => vorna.duplicate()],
  ['- a\n\nb|\n\n- c', '- |a\n- c', (vorna) => vorna.deleteParagraph()],
  ['a|a\n\nb', 'aa\n\n|aa\n\nb', (vorna) => vorna.duplicate()],
  ['- a\n- b|', '- a\n- b\n- a\n- |b', (vorna) => vorna.duplicate()],
  ['a|', 'a\n\n|', (vorna) => vorna.insertParagraph()],
  ['- a|', '- a\n\n|', (vorna) => vorna.insertParagraph('after', '', true)],
  [
    'see |',
    'see ![my picture](/a%20b/my%20picture.png)|',
    (vorna) => vorna.insertImage({ src: '/a b/my picture.png' }),
  ],
  ['|', '![x](https://a.org/x%20y.png)|', (vorna) => vorna.insertImage({ src: 'https://a.org/x%20y.png', alt: 'x' })],
])('%j becomes %j', (before, after, command) => {
  expect(run(before, command)).toBe(after)
})

test('a table replaces an empty paragraph and stands below a full one', () => {
  const editor = mount('text|')
  editor.vorna.createTable({ rows: 1, columns: 0 })
  editor.vorna.flush()
  expect(editor.vorna.getState().map(({ name }) => name)).toEqual(['paragraph', 'table'])
  // In a cell there is no place for a table.
  editor.vorna.createTable({ rows: 3, columns: 2 })
  expect(editor.disagreement()).toBeNull()
  const empty = mount('|')
  empty.vorna.createTable({ rows: 3, columns: 2 })
  empty.vorna.flush()
  expect(empty.vorna.getState()).toMatchObject([{ name: 'table', children: [{}, {}, {}] }])
  const code = mount('```\nco|de\n```')
  code.vorna.createTable({ rows: 2, columns: 2 }, { replace: true })
  expect(code.markdown).toContain('code')
})

test('a command is a step of its own, and undo finds the caret where it began', async () => {
  const editor = mount('one|\n\ntwo\n\nthree')
  await editor.press('x')
  editor.vorna.editor.history.cutoff()
  editor.vorna.setCursorByOffset({ anchor: { line: 4, ch: 2 }, focus: { line: 4, ch: 2 } })
  await editor.press('y')
  editor.vorna.updateParagraph('heading 1')
  editor.vorna.undo()
  expect(editor.marked()).toBe('onex\n\ntwo\n\nthy|ree')
  editor.vorna.undo()
  expect(editor.marked()).toBe('onex\n\ntwo\n\nth|ree')
})

/** Every word on every kind of block, with the caret in each of its texts: no letter may be lost. */
test('no conversion loses text', () => {
  const kinds = [
    'paraword',
    '# headword',
    'setword\n===',
    '> quoteword',
    '- itemword\n- otherword',
    '1. orderword',
    '- [x] taskword',
    '| cellword | nextword |\n| --- | --- |\n| bodyword | lastword |',
    '```js\ncodeword\n```',
    '$$\nmathword\n$$',
    '<div>htmlword</div>',
    '---\nfront: matterword\n---\n\nafterword',
    'before\n\n---\n\nafter',
  ]
  const faults: string[] = []
  const words = [
    'paragraph',
    'hr',
    'front-matter',
    'table',
    'mathblock',
    'html',
    'pre',
    'blockquote',
    'heading 1',
    'ul-bullet',
    'ol-order',
    'ul-task',
    'mermaid',
    'upgrade heading',
    'degrade heading',
    'loose-list-item',
    'reset-to-paragraph',
  ]
  for (const text of kinds) {
    const letters = text.match(/\w*word/g) ?? []
    for (const word of words) {
      for (let index = 0; ; index++) {
        const one = mount(text, { caret: '¦' })
        const content = [...(one.vorna.editor.scrollPage?.drawnContents() ?? [])][index]
        if (!content) break
        content.setCursor(0, 0, true)
        one.vorna.updateParagraph(word)
        const after = one.markdown
        const lost = letters.filter((letter) => !after.includes(letter))
        // The empty line in a new HTML block is there to be typed in; left empty, it parts the block.
        const wrong = word === 'html' ? null : one.disagreement()
        if (lost.length > 0 || wrong)
          faults.push(`${word} in text ${index} of ${JSON.stringify(text)}: ${lost} ${wrong}`)
        one.destroy()
      }
      unmountAll()
    }
  }
  expect(faults).toEqual([])
})

test('formats marked cells, which stay marked', () => {
  const { vorna } = mount('| a^ | b |\n| --- | --- |\n| c | |', { caret: '^' })
  const table = vorna.editor.scrollPage?.find(0)
  if (table?.is('table')) vorna.editor.selection.table.selectTable(table)
  vorna.format('strong')
  expect(vorna.getMarkdown()).toContain('| **a** | **b** |')
  expect(vorna.getMarkdown()).toContain('**c**')
  expect(vorna.editor.selection.table.isWholeTableSelected).toBe(true)
  vorna.undo()
  expect(vorna.getMarkdown()).not.toContain('**')
})

test('a picture stays selected for a menu over the page, and for nothing else that is clicked', async () => {
  const { vorna } = mount('a ![b](data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7) c')
  await expect.poll(() => vorna.domNode.querySelector('.vn-inline-image img')).not.toBeNull()
  vorna.domNode.querySelector<HTMLElement>('.vn-inline-image img')?.click()
  const menu = document.documentElement.appendChild(document.createElement('div'))
  menu.click()
  menu.remove()
  expect(vorna.editor.selection.image).not.toBeNull()
  document.body.click()
  expect(vorna.editor.selection.image).toBeNull()
})
